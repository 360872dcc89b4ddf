#pragma once

#include <map>
#include <stdexcept>
#include <string>
#include <vector>

/// The verbs of `tmutil`. A verb prints its answer and returns. On failure it throws, and the exception's text goes to
/// standard error.
namespace platform::timemachine {

/// What follows the verb.
struct Arguments {
    std::vector<std::string> items;
    std::map<std::string, std::string> options; // by name with the dashes; "" for one that takes no value

    bool has(const std::string& option) const { return options.count(option) != 0; }
    const std::string& item(std::size_t index) const;
};

class UsageError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

struct Verb {
    void (*run)(const Arguments&);
    const char* usage; // the arguments; each option stands in brackets, "[-p]" or "[--at DATE]"
};

extern const std::map<std::string, Verb> readingVerbs;
extern const std::map<std::string, Verb> changingVerbs;

} // namespace platform::timemachine

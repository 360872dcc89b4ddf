#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace platform {

/// Which plural form a language uses for a number, by the rule in a catalogue's header: "nplurals=2; plural=(n != 1);".
class PluralRule {
public:
    /// The English rule: one, and other.
    PluralRule() : PluralRule("nplurals=2; plural=(n != 1);") {}
    /// Throws `std::invalid_argument` for a text that is no such rule.
    explicit PluralRule(std::string_view text);

    /// The form's index, always below `forms()`.
    std::size_t form(std::uint64_t number) const;
    std::size_t forms() const { return forms_; }

private:
    struct Parser;
    struct Node {
        enum class Kind : std::uint8_t { number, variable, negation, binary, choice } kind;
        char operation = 0; // of a binary node
        std::uint64_t value = 0;
        std::size_t first = 0, second = 0, third = 0; // indexes of nodes
    };
    std::uint64_t evaluate(const Node& node, std::uint64_t number) const;

    std::size_t forms_ = 0;
    std::vector<Node> nodes_; // children before parents; the last is the root
};

} // namespace platform

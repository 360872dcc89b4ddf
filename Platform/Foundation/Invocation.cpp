/*
 * Reads this process's arguments from procfs once, and its environment anew at each call.
 */
#include "Platform/Foundation/Invocation.h"

#include <unistd.h>

#include <fstream>
#include <string_view>

namespace platform::invocation {

const std::vector<std::string>& arguments()
{
    // The vector is never deleted, so the reference stays valid even while static objects are
    // destroyed at exit.
    static const auto& words = *new std::vector<std::string>([] {
        std::vector<std::string> found;
        std::ifstream commandLine("/proc/self/cmdline");
        for (std::string word; std::getline(commandLine, word, '\0');)
            found.push_back(word);
        return found;
    }());
    return words;
}

std::map<std::string, std::string> environment()
{
    std::map<std::string, std::string> variables;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        // Splits at the first equals sign: "A=b=c" gives "A" and "b=c". Of duplicate names the
        // first is kept.
        if (const std::size_t equals = text.find('='); equals != std::string_view::npos)
            variables.emplace(text.substr(0, equals), text.substr(equals + 1));
    }
    return variables;
}

} // namespace platform::invocation

#pragma once

#include <cstddef>
#include <string>

namespace corvane {

/// Two property lists as texts that can be compared.
struct PropertyListTexts {
    enum class Outcome { converted, tooLarge, notNeeded };

    /// Both become XML as soon as one of them is binary, so that they are laid out alike. `notNeeded`: neither is, or
    /// they can't be read. `tooLarge`: an XML text would have more than `limit` bytes, roughly; it isn't made then.
    static PropertyListTexts convert(const std::string& oldData, const std::string& newData, std::size_t limit);

    Outcome outcome = Outcome::notNeeded;
    std::string oldText;
    std::string newText;
};

} // namespace corvane

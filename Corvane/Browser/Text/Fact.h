#pragma once

#include <optional>
#include <string>

namespace corvane {

/// One line of an inspector's grid of facts. The labels of one grid differ: the label is the line's identity.
struct Fact {
    std::string label;
    std::string value;
    bool attention = false;
    std::optional<std::string> help = {}; // with it the value gets an info symbol and a tooltip

    friend bool operator==(const Fact&, const Fact&) = default;
};

} // namespace corvane

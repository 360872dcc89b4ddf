#pragma once

#include <string>

namespace corvane {

/// Why an item is left out of what a file manager shows, and the path whose name, flag or choice it is: that of the
/// item itself or of a folder around it.
struct HiddenReason {
    enum class Kind {
        dotName,
        hiddenFlag,
        yourChoice, // the user hid it
    };

    Kind kind = Kind::dotName;
    std::string path;

    friend bool operator==(const HiddenReason&, const HiddenReason&) = default;
};

} // namespace corvane

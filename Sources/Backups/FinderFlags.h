#pragma once

namespace corvane {

/// What decides whether a file manager shows an item.
struct FinderFlags {
    bool isDirectory = false;
    bool isHidden = false; // the item's own flag, not its name

    friend bool operator==(const FinderFlags&, const FinderFlags&) = default;
};

} // namespace corvane

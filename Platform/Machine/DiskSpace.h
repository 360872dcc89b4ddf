#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// An amount of disk space. A disk is full when either figure runs out.
struct Space {
    std::int64_t bytes = 0;
    std::int64_t inodes = 0;

    Space& operator+=(Space more) { return *this = *this + more; }
    friend Space operator+(Space a, Space b) { return {a.bytes + b.bytes, a.inodes + b.inodes}; }
    bool fitsIn(Space room) const { return bytes <= room.bytes && inodes <= room.inodes; }
};

/// What an ordinary user may still use on the file system of `folder`. Throws `SystemError`.
Space freeSpace(const std::string& folder);

/// The part of the file system of `folder` that local snapshots leave to the user: a tenth, but at most 10 GB.
Space userReserve(const std::string& folder);

/// The first of `snapshots` (their folders) that have to go so that `needed` is free on the file system of `folder`.
/// Those in use are passed over. Nothing if not even all are enough.
std::optional<std::vector<std::string>> deletionsFor(
    Space needed, const std::string& folder, std::vector<std::string> snapshots);

/// Deletes what `deletionsFor` gave. `willDelete` is called before each deletion. False if one has come into use.
bool deleteFor(Space needed, const std::string& folder, const std::vector<std::string>& snapshots,
    const std::function<void()>& willDelete = nullptr);

} // namespace platform::timemachine

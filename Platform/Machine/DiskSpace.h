#pragma once

#include <cstdint>
#include <functional>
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

/// Frees `needed` on the file system of `folder` by deleting `snapshots` (their folders) in the given order. Deletes
/// only as many as it takes, none that is in use, and none at all if that wouldn't be enough. Returns whether the space
/// is free now. `willDelete` is called before each deletion.
bool makeRoom(const std::string& folder, Space needed, const std::vector<std::string>& snapshots,
    const std::function<void()>& willDelete = nullptr);

/// Whether `makeRoom` would free the space.
bool canMakeRoom(const std::string& folder, Space needed, const std::vector<std::string>& snapshots);

} // namespace platform::timemachine

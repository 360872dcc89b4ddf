#pragma once

#include "Platform/Foundation/Time.h"

#include <string>

namespace platform::timemachine {

/// A snapshot or backup under construction. It is deleted at the end of its scope unless it has been published.
class NewTree {
public:
    /// Creates the folder. Throws `SystemError`.
    explicit NewTree(std::string path);
    ~NewTree();
    NewTree(const NewTree&) = delete;
    NewTree& operator=(const NewTree&) = delete;

    const std::string& path() const { return path_; }

    /// Dates the folder and renames it to `place`. With `waitsForDisk` its contents reach the disk before the name
    /// does, so that no power loss leaves a damaged tree that later copies would link to. Throws `SystemError`.
    void publish(const std::string& place, Time date, bool waitsForDisk);

private:
    std::string path_;
};

} // namespace platform::timemachine

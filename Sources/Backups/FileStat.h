#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/ItemState.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>

namespace corvane {

/// An item's `lstat` data.
struct FileStat {
    ItemState state = ItemState::file;
    std::int64_t size = 0;
    platform::Time mtime;
    std::uint64_t inode = 0;             // a live item's `platform::files::identity`; inside backups the plain inode
    std::optional<platform::Time> ctime; // always there for live items
    bool isDataless = false;             // a cloud placeholder: the content is not on disk

    bool isDatalessFile() const { return isDataless && state == ItemState::file; }

    friend bool operator==(const FileStat&, const FileStat&) = default;
};

} // namespace corvane

template <>
struct std::hash<corvane::FileStat> {
    std::size_t operator()(const corvane::FileStat& stat) const noexcept;
};

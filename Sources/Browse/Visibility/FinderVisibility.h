#pragma once

#include "Sources/Backups/FinderFlags.h"
#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Base/SharedOptional.h"
#include "Sources/Browse/Visibility/HiddenReason.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

namespace corvane {

/// How an item is shown.
struct Placement {
    SharedOptional<HiddenReason> hidden;       // absent when it is shown
    SharedOptional<std::string> package;       // the outermost package around the item, or the item itself
    SharedOptional<std::string> shownByChoice; // the path of the user's choice that shows it

    friend bool operator==(const Placement&, const Placement&) = default;
};

/// Whether the file manager hides an item, and in which package it lies. Folders' flags are cached, so each folder is
/// probed once. Thread-safe.
class FinderVisibility {
public:
    static constexpr std::size_t defaultMemoLimit = 50'000; // folders

    /// Without a probe only names count.
    explicit FinderVisibility(
        std::string home, std::shared_ptr<FileSystemProbe> files = nullptr, std::size_t memoLimit = defaultMemoLimit);

    const std::string& homeDirectory() const { return home_; }

    Placement placement(const std::string& path, bool isFolder);

    /// Probes the cached folders again; true if earlier results may be stale. Callers that cache results call it before
    /// using them.
    bool revalidate();

private:
    using Flags = std::optional<FinderFlags>; // absent: nothing was found there

    struct Facts {
        SharedOptional<HiddenReason> hidden;
        SharedOptional<std::string> package;
        bool isOnDisk = false;
        std::optional<Flags> seen; // absent if not probed
    };

    bool isStop(const std::string& path) const;
    Facts facts(const std::string& folder);
    Facts look(const std::string& folder, const Facts& parent);
    void remember(const std::string& folder, const Facts& facts, std::uint64_t epoch);

    const std::string home_;
    const std::array<std::string, 2> cloudRoots_;
    const std::shared_ptr<FileSystemProbe> files_;
    const std::size_t memoLimit_;

    std::mutex lock_; // guards what follows; never held while the probe works
    std::unordered_map<std::string, Facts> folders_;
    std::uint64_t epoch_ = 0; // incremented whenever the cache is cleared
    bool wasFull_ = false;    // the cache overflowed since the last `revalidate`
};

} // namespace corvane

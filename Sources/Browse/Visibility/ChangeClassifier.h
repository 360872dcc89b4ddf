#pragma once

#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/Visibility/FinderVisibility.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <memory>
#include <string>

namespace corvane {

/// How changes are shown: as the file manager shows their items, unless the user chose otherwise. A value; copies share
/// the folder cache.
class ChangeClassifier {
public:
    /// Without a `finder` only names count.
    ChangeClassifier(std::string home, FolderOverrides overrides, std::shared_ptr<FinderVisibility> finder = nullptr);

    const std::string& homeDirectory() const { return home_; }
    const FolderOverrides& overrides() const { return overrides_; }
    const std::shared_ptr<FinderVisibility>& finder() const { return finder_; }

    /// The placement of an item, regardless of where it was moved from.
    Placement placement(const std::string& path, bool isFolder) const;
    /// The placement of a change: a move from a visible place to a hidden one stays visible.
    Placement placement(const BrowseChange& change) const;
    BrowseChange apply(BrowseChange change) const;

    /// Regardless of where the item was moved from.
    bool isHidden(const std::string& path, bool isFolder) const { return placement(path, isFolder).hidden.has_value(); }

private:
    std::string home_;
    FolderOverrides overrides_;
    std::shared_ptr<FinderVisibility> finder_;
};

} // namespace corvane

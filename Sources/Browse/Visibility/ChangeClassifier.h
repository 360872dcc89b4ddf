#pragma once

#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/Visibility/FinderVisibility.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <memory>
#include <string>

namespace corvane {

/// How changes are shown: as the file manager shows their items, unless the user chose otherwise. A value; copies share
/// what is remembered of folders.
class ChangeClassifier {
public:
    /// Without a `finder` only names count.
    ChangeClassifier(std::string home, FolderOverrides overrides, std::shared_ptr<FinderVisibility> finder = nullptr);

    const std::string& homeDirectory() const { return home_; }
    const FolderOverrides& overrides() const { return overrides_; }
    const std::shared_ptr<FinderVisibility>& finder() const { return finder_; }

    /// Of an item, wherever it was before.
    Placement placement(const std::string& path, bool isFolder) const;
    /// Of a change: what moved from a visible place into a hidden one stays in view.
    Placement placement(const BrowseChange& change) const;
    BrowseChange apply(BrowseChange change) const;

    /// Of an item, wherever it was before.
    bool isHidden(const std::string& path, bool isFolder) const { return placement(path, isFolder).hidden.has_value(); }

private:
    std::string home_;
    FolderOverrides overrides_;
    std::shared_ptr<FinderVisibility> finder_;
};

} // namespace corvane

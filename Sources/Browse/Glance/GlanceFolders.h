#pragma once

#include "Sources/Browse/Glance/GlanceBuilder.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace corvane {

/// Chooses the folders under which At a Glance groups documents. Use one object for a whole build, since it caches its
/// look-ups.
class GlanceFolders {
public:
    GlanceFolders(std::string home, const GlanceBuilder::FolderTest& isProjectFolder);

    /// Where the gathering of a path's folders stops: the home folder, a cloud folder in it, or "/" for everything
    /// outside.
    std::string root(std::string_view path) const;

    /// The path's ancestors, starting with the one directly below its root. They are views into `path`.
    std::vector<std::string_view> chain(std::string_view path) const;

    bool isProject(std::string_view folder);

    /// The folder under which each path is grouped; empty for an ungrouped path. A project groups three or more
    /// documents, any other folder at least `minimum`; the deepest such folder wins.
    std::vector<std::string_view> group(const std::vector<std::string_view>& paths, std::size_t minimum);

private:
    using Chains = std::vector<std::vector<std::string_view>>;

    void groupProjects(const Chains& chains, std::vector<std::string_view>& folders);

    std::string home_;
    std::string cloudDrive_;
    std::vector<std::string> cloudContainers_; // each folder in them is a root of its own
    const GlanceBuilder::FolderTest& isProjectFolder_;
    std::unordered_map<std::string, bool> projects_;
};

} // namespace corvane

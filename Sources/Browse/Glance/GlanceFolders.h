#pragma once

#include "Sources/Browse/Glance/GlanceBuilder.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace corvane {

/// The folders under which At a Glance gathers documents. One serves a whole build: it remembers what it asked.
class GlanceFolders {
public:
    GlanceFolders(std::string home, const GlanceBuilder::FolderTest& isProjectFolder);

    /// Where the gathering of a path's folders stops: the home folder, a cloud folder in it, or "/" for everything
    /// outside.
    std::string root(std::string_view path) const;

    /// The folders around a path, the one right below its root first. They live as long as the path's text.
    std::vector<std::string_view> chain(std::string_view path) const;

    bool isProject(std::string_view folder);

    /// The folder that stands for each path; empty where a path stands for itself. A project stands for three documents
    /// or more, any other folder for `minimum`; of several the deepest one does.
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

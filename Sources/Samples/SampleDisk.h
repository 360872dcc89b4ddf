#pragma once

#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Samples/SampleData.h"

namespace corvane {

/// The disk that the visibility rules see for sample paths. It reads no file, and knows one fact: the Library folder
/// of the sample home folder is hidden.
class SampleDisk final : public FileSystemProbe {
public:
    std::optional<FileStat> stat(const std::string&) override { return std::nullopt; }
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string&) override { return std::nullopt; }
    FileLookup lookup(const std::string&) override { return FileLookup::missing(); }
    bool isPackage(const std::string&) override { return false; }

    std::optional<FinderFlags> finderFlags(const std::string& path) override
    {
        const std::string_view home = SampleData::home;
        if (path.starts_with(home) && std::string_view(path).substr(home.size()) == "/Library")
            return FinderFlags{.isDirectory = true, .isHidden = true};
        return std::nullopt;
    }
};

} // namespace corvane

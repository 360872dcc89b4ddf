#pragma once

#include "Sources/Backups/Ports/FileSystemProbe.h"

namespace corvane {

/// The items on this computer as they are at each call.
class LiveFileSystem final : public FileSystemProbe {
public:
    std::optional<FileStat> stat(const std::string& path) override;
    bool isReadable(const std::string& path) override;
    /// In no order.
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string& path) override;
    FileLookup lookup(const std::string& path) override;
    std::optional<FinderFlags> finderFlags(const std::string& path) override;
    bool isPackage(const std::string& path) override;
};

} // namespace corvane

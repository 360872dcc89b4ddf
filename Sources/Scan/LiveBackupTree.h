#pragma once

#include "Platform/Foundation/OpenFolder.h"
#include "Sources/Scan/BackupTree.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace corvane {

/// A backup that is mounted at a folder. Below that folder no link is followed. No descriptor stays open between calls.
/// Once the backup is gone, every failure is reported as that.
class LiveBackupTree final : public BackupTree {
public:
    /// `stillMounted` is supplied by the code that mounted the backup. Null if there is no folder at `root`.
    static std::shared_ptr<const LiveBackupTree> open(std::string root, std::function<bool()> stillMounted);

    const std::string& root() const { return root_; }

    std::vector<ScanItem> listInterruptible(const std::string& path, const StopTest& shouldStop) const override;
    std::optional<ScanItem> item(const std::string& path) const override;
    bool isStillMounted() const override;
    Comparison compare(const std::string& path, const BackupTree& other, const StopTest& shouldStop) const override;

private:
    class Listing;

    LiveBackupTree(std::string root, std::uint64_t device, std::function<bool()> stillMounted);

    platform::OpenFolder openFolder(const std::string& path) const;
    BackupTreeError error(const std::string& path, int number) const;

    std::string root_;
    std::uint64_t device_;
    std::function<bool()> stillMounted_;
};

} // namespace corvane

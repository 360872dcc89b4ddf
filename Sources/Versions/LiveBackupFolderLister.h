/*
 * Lets callers that know only `BackupFolderListing` list folders through a `LiveVersionProvider`,
 * passing arguments, result and exceptions on unchanged.
 */
#pragma once

#include "Sources/Versions/BackupFolderListing.h"
#include "Sources/Versions/LiveVersionProvider.h"

#include <memory>

namespace corvane {

class LiveBackupFolderLister final : public BackupFolderListing {
public:
    explicit LiveBackupFolderLister(std::shared_ptr<LiveVersionProvider> provider) : provider_(std::move(provider)) {}

    BackupFolder listFolder(const std::string& path, const BrowseBackup& backup,
        const BackupFolderEntry::CountsItems& countsItems, const std::function<bool()>& isCancelled,
        const std::function<void(BackupObservation::Source)>& progress) override
    {
        return provider_->listFolder(path, backup, countsItems, isCancelled, progress);
    }

private:
    // Shared ownership keeps the provider alive for as long as this object, whoever else lets go
    // of it.
    const std::shared_ptr<LiveVersionProvider> provider_;
};

} // namespace corvane

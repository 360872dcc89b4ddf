/*
 * Answers `BackupStatReading` calls through a shared `LiveVersionProvider`, which chooses the
 * source and does the reading.
 */
#pragma once

#include "Sources/Versions/BackupStatReading.h"
#include "Sources/Versions/LiveVersionProvider.h"

#include <memory>

namespace corvane {

class LiveBackupStatReader final : public BackupStatReading {
public:
    explicit LiveBackupStatReader(std::shared_ptr<LiveVersionProvider> provider) : provider_(std::move(provider)) {}

    bool isFreeToRead(const BrowseBackup& backup) override
    {
        // Asked with `false`, because for a folder the provider answers `unavailable`, which never
        // counts as free to read.
        return provider_->isFreeToRead(provider_->source(backup, false));
    }

    BackupStat statItem(const std::string& readPath, const BrowseBackup& backup, bool quick,
        const std::function<bool()>& isCancelled) override
    {
        return provider_->statItem(readPath, backup, quick, isCancelled);
    }

private:
    const std::shared_ptr<LiveVersionProvider> provider_;
};

} // namespace corvane

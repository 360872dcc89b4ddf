#pragma once

#include "Sources/Backups/VersionSource.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Versions/Restorer.h"
#include "Sources/Versions/VersionReader.h"
#include "Sources/Versions/VersionSourcing.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>

namespace corvane {

/// How the browser gets at items as they were in backups. Any thread may call; `read` and `restore` block for long.
class VersionProviding {
public:
    virtual ~VersionProviding() = default;

    virtual VersionSource source(const BrowseBackup& backup, bool isFolder) = 0;
    /// When the local snapshot was taken from which the backup was made.
    virtual std::optional<SnapshotDate> snapshotDate(const BrowseBackup& backup) = 0;

    virtual std::optional<std::string> cachedCopy(const std::string& path, std::int64_t backupID) = 0;
    /// Sets the copies that are on screen; all others may be evicted.
    virtual void releaseCopies(const std::set<std::string>& stillInUse) = 0;

    /// The copy of that version. Throws `ReadError`, as `VersionReader::read` does.
    virtual std::string read(const VersionReader::Request& request, const VersionReader::CancellationTest& isCancelled,
        const VersionReader::StageCallback& progress) = 0;

    /// Throws `RestoreError`.
    virtual Restorer::Result restore(const std::string& path, const BrowseBackup& backup, const std::string& folder,
        const std::string& name, const VersionReader::CancellationTest& isCancelled,
        const std::function<void(const Restorer::Stage&)>& progress) = 0;
};

} // namespace corvane

#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/VersionSource.h"
#include "Sources/Versions/VersionReader.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

namespace corvane {

/// The version's source and the cache are being looked up.
struct VersionChecking {
    friend bool operator==(const VersionChecking&, const VersionChecking&) = default;
};

struct VersionNeedsClick {
    std::optional<std::int64_t> size; // set where the size is what prevents an automatic read

    friend bool operator==(const VersionNeedsClick&, const VersionNeedsClick&) = default;
};

struct VersionUnavailable {
    VersionSource::Unavailable reason = VersionSource::Unavailable::thinned;

    friend bool operator==(const VersionUnavailable&, const VersionUnavailable&) = default;
};

struct VersionBeingRead {
    std::optional<VersionReader::Stage> stage; // none until the reader reports one
    bool fromBackupDisk = false;

    friend bool operator==(const VersionBeingRead&, const VersionBeingRead&) = default;
};

struct VersionReady {
    std::string url; // of the copy in the version cache

    friend bool operator==(const VersionReady&, const VersionReady&) = default;
};

struct VersionFailed {
    std::string text;
    bool canRetry = false;

    friend bool operator==(const VersionFailed&, const VersionFailed&) = default;
};

/// How far one version is on its way from a backup into the version cache.
using VersionState =
    std::variant<VersionChecking, VersionNeedsClick, VersionUnavailable, VersionBeingRead, VersionReady, VersionFailed>;

/// Where a version would be read from.
struct VersionInfo {
    VersionSource source;
    std::optional<platform::Time> exactSnapshotDate;

    bool isOnBackupDisk() const { return source.kind == VersionSource::Kind::backup; }

    friend bool operator==(const VersionInfo&, const VersionInfo&) = default;
};

} // namespace corvane

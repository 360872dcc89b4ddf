#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Index/VersionSignature.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One read of an item in one backup.
struct BackupObservation {
    enum class State {
        absent,
        present,
        notComparable, // it is there, but its versions can't be told apart
        dataless,      // a placeholder whose content was only in the cloud
    };
    friend constexpr auto caseNames(State)
    {
        return std::to_array<std::string_view>({"absent", "present", "notComparable", "dataless"});
    }

    enum class Source {
        localSnapshot, // the backup's local snapshot on this Mac
        mountedBackup, // a backup that Time Machine had mounted
        backupDisk,    // mounted read-only for a moment
        assumed,       // not read: taken to hold what the backups before and after it hold
    };
    friend constexpr auto caseNames(Source)
    {
        return std::to_array<std::string_view>({"localSnapshot", "mountedBackup", "backupDisk", "assumed"});
    }

    std::string path; // the item's path now
    std::int64_t backupKey = 0;
    std::string readPath; // where it was looked up: a moved item's older path
    State state = State::absent;
    std::optional<VersionSignature> signature; // only of what is present or dataless
    std::optional<std::uint64_t> inode;
    Source source = Source::backupDisk;
    platform::Time readAt;

    BackupObservation() = default;
    /// Without a `read` path the item was looked up at its path now.
    BackupObservation(std::string now, std::int64_t key, std::optional<std::string> read, State found,
        std::optional<VersionSignature> version, std::optional<std::uint64_t> number, Source origin,
        platform::Time time)
        : path(std::move(now)),
          backupKey(key),
          readPath(read ? std::move(*read) : path),
          state(found),
          inode(number),
          source(origin),
          readAt(time)
    {
        if (state == State::present || state == State::dataless)
            signature = version;
    }

    bool isReadAtPath() const { return readPath == path; }

    /// Whether both observations are known to agree: the item is absent in both, or is the same version.
    bool matches(const BackupObservation& other) const
    {
        if (state != other.state || state == State::notComparable)
            return false;
        return state == State::absent || (signature && signature == other.signature);
    }

    friend bool operator==(const BackupObservation&, const BackupObservation&) = default;
};

} // namespace corvane

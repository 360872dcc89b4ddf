#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/SharedOptional.h"
#include "Sources/Browse/BackupTrust.h"
#include "Sources/Browse/SpanningSet.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One backup as the browser shows it.
struct BrowseBackup {
    std::int64_t id = 0; // its key: the date in whole seconds since 1970
    platform::Time date;
    BackupTrust trust = BackupTrust::unknown;
    bool isThinned = false;                   // Time Machine has removed it since
    std::optional<std::string> destinationID; // the destination that holds it
    std::optional<std::string> disk;          // that disk's name
    bool diskIsNetwork = false;
    SharedOptional<SpanningSet> span;       // the spanning set that ends at this backup
    SharedOptional<SpanningSet> listedWith; // the spanning set that this backup lies inside

    static BrowseBackup forKey(std::int64_t key, BackupTrust trust = BackupTrust::unknown, bool isThinned = false)
    {
        BrowseBackup backup;
        backup.id = key;
        backup.date = {static_cast<double>(key)};
        backup.trust = trust;
        backup.isThinned = isThinned;
        return backup;
    }

    friend bool operator==(const BrowseBackup&, const BrowseBackup&) = default;
};

} // namespace corvane

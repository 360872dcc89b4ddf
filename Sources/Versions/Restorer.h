#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Versions/RestoreError.h"
#include "Sources/Versions/RestoreLedger.h"
#include "Sources/Versions/VersionReader.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace corvane {

class TreeCopier;

/// Copies a version of an item out of a backup into a folder of the user's. It never overwrites, and the restore is
/// atomic: the copy is made under a hidden temporary name, flushed to disk, then renamed.
class Restorer {
public:
    struct Stage {
        enum class Kind { reading, copying, measuring, finishing };

        Kind kind = Kind::reading;
        VersionReader::Stage reading = VersionReader::Stage::connecting; // `reading`: how far the reader is
        std::int64_t done = 0;                                           // `copying`: bytes
        std::int64_t total = 0;

        friend bool operator==(const Stage&, const Stage&) = default;
    };

    struct Result {
        std::string url;
        bool renamed = false; // the name was taken
        std::int64_t bytes = 0;
        int skippedOnlyInCloud = 0; // items that the backup holds only as placeholders

        friend bool operator==(const Result&, const Result&) = default;
    };

    struct Request {
        std::string path; // as it was on this computer
        VersionSource source;
        std::string folder; // where it goes
        std::string name;   // what it is called there
        platform::Time backupDate;
        bool mayAttach = false;
    };

    using FreeSpace = std::function<std::optional<std::int64_t>(const std::string& folder)>;

    explicit Restorer(std::shared_ptr<VersionReader> reader, std::shared_ptr<RestoreLedger> ledger = nullptr);
    Restorer(std::shared_ptr<VersionReader> reader, std::shared_ptr<RestoreLedger> ledger, FreeSpace freeSpace);

    /// Blocks. Throws `RestoreError`, leaving the folder unchanged.
    Result restore(const Request& request, const VersionReader::CancellationTest& isCancelled,
        const std::function<void(const Stage&)>& progress) const;

    static bool nameIsTaken(const std::string& name, const std::string& folder);

private:
    struct Job;
    Result copy(const Job& job) const;
    void checkDestination(const std::string& folder) const;

    const std::shared_ptr<VersionReader> reader_;
    const std::shared_ptr<RestoreLedger> ledger_;
    const FreeSpace freeSpace_;
};

} // namespace corvane

#pragma once

#include "Sources/Scanner/Pairs/ScanPair.h"
#include "Sources/Scanner/ScannerContext.h"

#include <cstdint>
#include <map>
#include <optional>
#include <variant>

namespace corvane {

/// The backups that the scanner has open: those of one pair at most. While there are any, the scanner has the turn at
/// the backup disk. Used only on the scanner's thread.
class OpenBackups {
public:
    using Phase = ScannerContext::Phase;

    explicit OpenBackups(ScannerContext& context) : context_(context) {}

    struct Failure {
        enum class Kind {
            notAttached, // there is no disk
            passing,
            permanent,
        };
        Kind kind = Kind::passing;
        ScanBackupRef backup;
        LogText error;
    };
    /// A `Phase` means that a gate holds the scanner back.
    using Result = std::variant<PairTrees, Phase, Failure>;
    Result open(const ScanPair& pair);

    void closeAll();
    bool isEmpty() const { return open_.empty(); }
    bool areStillWanted() const;

    /// Remembers a pair whose scan goes on in the next step.
    void keepFor(BackupScanStore::PairKeys keys) { kept_ = keys; }
    void forgetKept() { kept_.reset(); }
    /// Whether `keepFor` was called for this pair. Clears the kept pair either way.
    bool takeKept(BackupScanStore::PairKeys keys);

private:
    void closeOthers(const ScanPair& pair);
    std::optional<Phase> reasonToWait() const;
    std::variant<std::shared_ptr<const BackupTree>, Phase, Failure> open(const ScanBackupRef& backup);

    ScannerContext& context_;
    std::map<std::int64_t, OpenedBackup> open_; // by key
    std::optional<BackupScanStore::PairKeys> kept_;
};

} // namespace corvane

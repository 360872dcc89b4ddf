#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Ports/DiskImageEjecting.h"
#include "Sources/Scan/BackfillPlan.h"
#include "Sources/Scanner/BackupScannerStatus.h"
#include "Sources/Scanner/ScannerServices.h"

#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

namespace corvane {

/// A scan that the user started, from the start to its end.
struct UserScan {
    std::int64_t id = 0;
    std::optional<std::string> destinationID;
    std::vector<std::string> devices;                       // of the backup disk, while it is connected
    std::set<AttachedImage> ejectable;                      // what was attached for it
    std::int64_t reconnects = 0;                            // since a backup was last saved
    std::map<BackfillPlan::PairKeys, double> activeAtStart; // what each pair had taken before it
};

/// An ejection that failed and is tried once more.
struct EjectRetry {
    AttachedImage image;
    platform::Time due;
    std::int64_t sessions = 0; // how many scans the user had started by then
};

/// The state that the scanner's thread shares with other threads, under one mutex: the published status and the
/// user-started scans. It also provides the thread's interruptible sleep.
class ScannerState {
public:
    struct Fields {
        BackupScannerStatus status;
        bool isStopped = false;
        bool hasLetGo = false; // after the user stopped a scan: the backup that was read is closed
        std::optional<platform::Time> automaticFrom;
        std::optional<platform::Time> wokeAt;
        std::optional<std::string> listDestinationID; // of the last list that was accepted

        std::optional<UserScan> session;
        std::int64_t sessionCount = 0;
        std::int64_t sessionsEnded = 0; // a change tells earlier work to stop
        std::vector<AttachedImage> pendingEjects;
        std::vector<EjectRetry> ejectRetries;
        std::set<AttachedImage> attachedBySessions; // in this process, as far as they are still there
    };

    /// `services` must outlive this object.
    explicit ScannerState(const ScannerServices& services) : services_(services) {}

    template <class Reader>
    auto read(Reader&& reader) const
    {
        const std::lock_guard guard(lock_);
        return reader(fields_);
    }

    /// Every change goes through here, so that what depends on the status follows it. `change` must not
    /// call the scanner.
    template <class Change>
    auto update(Change&& change)
    {
        const std::lock_guard guard(lock_);
        if constexpr (std::is_void_v<std::invoke_result_t<Change&, Fields&>>) {
            change(fields_);
            follow();
        } else {
            auto result = change(fields_);
            follow();
            return result;
        }
    }

    BackupScannerStatus status() const
    {
        return read([](const Fields& fields) { return fields.status; });
    }

    void setPhase(BackupScannerStatus::Phase phase)
    {
        update([&](Fields& fields) { fields.status.setPhase(phase); });
    }

    /// Returns after `seconds`, or earlier if `wake` was called since the last sleep or the scanner stops.
    void sleep(double seconds);
    void wake();

private:
    void follow();

    const ScannerServices& services_;
    mutable std::mutex lock_;
    std::condition_variable woken_;
    bool isWoken_ = false;
    bool preventsSleep_ = false;
    Fields fields_;
};

} // namespace corvane

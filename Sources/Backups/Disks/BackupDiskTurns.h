#pragma once

#include "Platform/Foundation/Time.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

namespace corvane {

/// Arbitrates the backup disk between the user's interactive reads and the background scan of older backups. The user
/// has priority: the scan gets the disk only when no user read is running, waiting or just finished. A user read that
/// finds the scan at the disk waits for the scan to release it.
class BackupDiskTurns {
public:
    /// `grace`: for how many seconds after a user read the scan stays away.
    explicit BackupDiskTurns(platform::Clock now = platform::Time::now, double userTimeout = 180, double grace = 90);

    using CancellationTest = std::function<bool()>;

    /// Waits for the disk, then runs `body`. Throws `ReadError` (`cancelled`, or `failed` when the scan didn't release
    /// the disk in time) and what `body` throws. `isCancelled` must not call this object.
    template <class Body>
    auto withUserRead(std::optional<double> timeout, const CancellationTest& isCancelled, Body&& body)
    {
        const UserRead read(*this);
        waitForTurn(timeout.value_or(userTimeout_), isCancelled);
        return body();
    }

    /// Takes the disk for the scan; false while the user has priority.
    bool backfillTryHold();
    void backfillRelease();

    bool userHoldsDisk() const;
    bool isBackfillHolding() const;

private:
    /// Registers a user read for its lifetime, including the wait for the disk.
    class UserRead {
    public:
        explicit UserRead(BackupDiskTurns& turns);
        ~UserRead();
        UserRead(const UserRead&) = delete;
        UserRead& operator=(const UserRead&) = delete;

    private:
        BackupDiskTurns& turns_;
    };

    using Guard = std::unique_lock<std::mutex>;
    bool userHoldsDisk(const Guard&) const;
    void waitForTurn(double timeout, const CancellationTest& isCancelled);

    const platform::Clock now_;
    const double userTimeout_;
    const double grace_;

    mutable std::mutex lock_;
    std::condition_variable changed_;
    int userReads_ = 0;
    bool backfillHolds_ = false;
    std::optional<platform::Time> lastUserEnd_;
};

} // namespace corvane

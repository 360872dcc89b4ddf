#pragma once

#include "Platform/Foundation/Time.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

namespace corvane {

/// Who may read the backup disk: the user, who waits for an answer, or the scan of older backups, which reads for
/// hours. The user comes first. The scan takes the disk only when no user's read runs, waits or ended a moment ago; a
/// read that finds the scan at the disk waits for it to let go.
class BackupDiskTurns {
public:
    /// `grace`: how long after a user's read the scan still keeps off.
    explicit BackupDiskTurns(platform::Clock now = platform::Time::now, double userTimeout = 180, double grace = 90);

    using CancellationTest = std::function<bool()>;

    /// Runs `body` when it is the user's turn. Throws `ReadError` (`cancelled`, or `failed` when the scan didn't let go
    /// in time) and what `body` throws. `isCancelled` must not call this object.
    template <class Body>
    auto withUserRead(std::optional<double> timeout, const CancellationTest& isCancelled, Body&& body)
    {
        const UserRead read(*this);
        waitForTurn(timeout.value_or(userTimeout_), isCancelled);
        return body();
    }

    /// Takes the disk for the scan; false while it is the user's.
    bool backfillTryHold();
    void backfillRelease();

    bool userHoldsDisk() const;
    bool isBackfillHolding() const;

private:
    /// Counts for as long as it lives, also while it waits.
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

#pragma once

#include "Sources/Scanner/ScannerContext.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// The scans that the user starts: Time Machine is asked to connect a network destination for them, and what it
/// attached is ejected afterwards. There is one at a time. Any thread may call it.
class UserScans : public std::enable_shared_from_this<UserScans> {
public:
    using Failure = ManualScanStatus::Failure;

    explicit UserScans(std::shared_ptr<ScannerContext> context) : context_(std::move(context)) {}

    /// False where there is nothing to start.
    bool start();
    /// Without a scan it does nothing. With `letsGo`, the running work is stopped too.
    void end(const LogText& reason, const std::optional<Failure>& failure = std::nullopt, bool letsGo = false);

    /// A scan that waits for the first indexing run goes on when that is over.
    void checkFirstIndexRun();
    /// Has the backup disk connected, on another thread; `isAgain` when the connection was lost.
    void connect(bool isAgain);
    /// Whether a failure to open a backup is attributed to the connection. Too many such failures end the scan.
    bool noteOpenFailure(const LogText& error);

    void notePairBegun(BackfillPlan::PairKeys keys, double activeSeconds);
    void notePairSaved(BackfillPlan::PairKeys keys, double activeSeconds);

private:
    /// One connection attempt, which may outlive the scan that started it.
    struct Connecting {
        std::int64_t id = 0; // of the scan
        bool isAgain = false;
        std::optional<platform::Time> wokeAt;
    };
    struct Connected {
        std::vector<std::string> devices;
        std::optional<std::string> error;
        std::set<AttachedImage> newImages;
    };

    static void attach(const std::weak_ptr<UserScans>& scans, const Connecting& connecting);
    /// False when the scan ended meanwhile.
    static bool waitForNetwork(const std::weak_ptr<UserScans>& scans, const Connecting& connecting);
    bool isConnecting(const Connecting& connecting) const;
    void finish(const Connecting& connecting, Connected connected);

    const std::shared_ptr<ScannerContext> context_;
};

} // namespace corvane

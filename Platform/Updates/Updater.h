#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Defaults.h"
#include "Platform/Threads/RepeatingTimer.h"
#include "Platform/Threads/Task.h"
#include "Platform/Updates/Download.h"
#include "Platform/Updates/UpdateFeed.h"

#include <functional>
#include <optional>
#include <string>

namespace platform::updates {

/// Looks for a newer release in a signed feed: once a day, unless the user turns that off, and on request. It installs
/// nothing. Main thread only.
class Updater {
public:
    struct Options {
        std::string feed;      // its https address
        std::string publicKey; // 32 bytes
        std::int64_t runningBuild = 0;
        Defaults* preferences = nullptr; // keep the user's choice and the time of the last check
        Clock now = Time::now;
        std::function<Task<std::string>(const std::string& url)> fetch = [](const std::string& url) {
            return download(url);
        };
    };
    /// Starts the daily checks. `foundUpdate` is called when one of them finds a newer release.
    Updater(Options options, std::function<void(const Release&)> foundUpdate);

    bool automaticallyChecks() const;
    void setAutomaticallyChecks(bool isOn);

    struct Outcome {
        std::optional<Release> update; // the newest release, if it is newer than the running build
        std::optional<UpdateError::Kind> failure;

        friend bool operator==(const Outcome&, const Outcome&) = default;
    };
    /// Checks now. The task must not outlive the updater.
    Task<Outcome> check();

private:
    void checkIfDue();
    Task<> scheduledCheck();

    const Options options_;
    const std::function<void(const Release&)> foundUpdate_;
    RepeatingTimer timer_;
    TaskHandle scheduled_;
    OwnedTasks tasks_;
};

} // namespace platform::updates

/*
 * Looks for a newer release by timer and on request. Both ways run `check`, which fetches and
 * verifies the feed, compares builds and stores the time in the preferences. The timer's way
 * starts in `checkIfDue`, which compares that stored time with the clock, and ends by handing a
 * find to the callback; a direct caller gets the outcome instead.
 */
#include "Platform/Updates/Updater.h"

#include "Platform/Foundation/Log.h"

#include <algorithm>
#include <cmath>

namespace platform::updates {
namespace {

const Log log("updates");

constexpr const char* automaticChecksKey = "automaticallyChecksForUpdates";
constexpr const char* lastCheckKey = "lastUpdateCheck";

} // namespace

Updater::Updater(Options options, std::function<void(const Release&)> foundUpdate)
    : options_(std::move(options)),
      foundUpdate_(std::move(foundUpdate)),
      timer_(durations::hour, 5 * durations::minute, [this] { checkIfDue(); })
{
    // Has to precede the first `checkIfDue`, which already reads this setting.
    options_.preferences->registerDefaults({{automaticChecksKey, true}});
    checkIfDue();
}

bool Updater::automaticallyChecks() const { return options_.preferences->boolean(automaticChecksKey); }

void Updater::setAutomaticallyChecks(bool isOn) { options_.preferences->set(automaticChecksKey, isOn); }

void Updater::checkIfDue()
{
    // The distance counts in both directions: a clock that was once set ahead must not suspend the checks.
    const std::optional<double> last = options_.preferences->number(lastCheckKey);
    // Without a stored time a check is due at once. One made three hours ago is recent enough; one
    // dated two days ahead of the clock is not.
    const bool isDue = !last || std::abs(options_.now().seconds - *last) >= durations::day;
    // The time is stored only when a check ends, so a slow one still looks due at the next tick;
    // `isFinished` keeps a second from starting beside it.
    if (isDue && automaticallyChecks() && scheduled_.isFinished())
        scheduled_ = tasks_.start([this] { return scheduledCheck(); });
}

Task<> Updater::scheduledCheck()
{
    const Outcome outcome = co_await check();
    if (outcome.update)
        foundUpdate_(*outcome.update);
}

Task<Updater::Outcome> Updater::check()
{
    Outcome outcome;
    try {
        const std::string feed = co_await options_.fetch(options_.feed);
        const std::vector<Release> releases = readFeed(feed, options_.publicKey);
        // The build decides, not the version text: if 12 is running, another release with build 12
        // is not offered. A feed without releases gives `end`, which is an outcome without an
        // update and no failure.
        const auto newest = std::ranges::max_element(releases, {}, &Release::build);
        if (newest != releases.end() && newest->build > options_.runningBuild)
            outcome.update = *newest;
    } catch (const UpdateError& error) {
        log.error("updates: check failed: ", error.what());
        // A bad signature or format still stores the time below, so the next scheduled check waits
        // a day.
        outcome.failure = error.kind;
    }
    // Without a network, as right after login, the next attempt comes within the hour.
    if (outcome.failure != UpdateError::Kind::download)
        options_.preferences->set(lastCheckKey, options_.now().seconds);
    co_return outcome;
}

} // namespace platform::updates

/*
 * Tracks the outcome of attempts to open the store and derives from it the state to show and the
 * wait before the next attempt. Failures in a row are counted; whether an attempt ever succeeded
 * decides how soon a failure is shown and whether a retry is scheduled.
 */
#include "Sources/Browse/BrowseReadiness.h"

#include "Sources/Index/Store/ChangeIndexErrors.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace corvane {
namespace {

/// Before a store was ever open, so many failures in a row are no reason for worry: it may still be made.
constexpr std::int64_t quietFailures = 4;

} // namespace

void BrowseReadiness::enter(State state, std::string message)
{
    state_ = state;
    message_ = std::move(message);
}

void BrowseReadiness::recordSuccess(std::size_t locations)
{
    hasOpened_ = true;
    failures_ = 0;
    enter(locations > 0 ? State::ready : State::building);
}

void BrowseReadiness::recordFailure(const std::exception& error)
{
    if (dynamic_cast<const Unavailable*>(&error)) {
        enter(State::refused, error.what());
        return;
    }
    if (const auto* unreadable = dynamic_cast<const ChangeIndexReadOnlyError*>(&error)) {
        if (!unreadable->notNewerSchema()) {
            enter(State::refused, error.what());
            return;
        }
        failures_ = 0;
        enter(State::building);
        return;
    }
    ++failures_;
    // Until the store has opened once, the first four failures still show as building; the fifth
    // shows as failing.
    if (failures_ > quietFailures || hasOpened_)
        enter(State::failing, error.what());
    else
        enter(State::building);
}

void BrowseReadiness::noteLoaded()
{
    if (state_ != State::failing || !hasOpened_)
        return;
    failures_ = 0;
    enter(State::ready);
}

std::optional<double> BrowseReadiness::retryDelay() const
{
    if (state_ != State::building && state_ != State::failing)
        return std::nullopt;
    if (failures_ == 0)
        return state_ == State::building ? std::optional(buildingRetry) : std::nullopt;
    if (hasOpened_)
        return std::nullopt;
    // Doubles with each failure: 1, 2, 4, 8, 16 seconds, then 32 cut to 30. The exponent stops at
    // 5.
    return std::min(std::ldexp(1.0, static_cast<int>(std::min<std::int64_t>(failures_ - 1, 5))), longestRetry);
}

} // namespace corvane

/*
 * Keeps the published state, the shutdown deadline and the write gate under a mutex each, so a
 * slow journal write doesn't by itself hold up readers of the state or waits that check their
 * deadline. `endBy` shortens the waits, `end` shuts the gate.
 */
#include "Sources/Journal/Recording/RecorderContext.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Recording/JournalRecorder.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace corvane {

using platform::Deadline;

namespace {

Deadline earlier(const Deadline& one, const std::optional<Deadline>& other)
{
    return other && other->moment() < one.moment() ? *other : one;
}

} // namespace

RecorderContext::RecorderContext(std::shared_ptr<JournalStore> store_, std::shared_ptr<const EventSource> source_,
    RecorderConfiguration configuration_, platform::Clock now_, EngineLog log_)
    : store(std::move(store_)),
      source(std::move(source_)),
      configuration(std::move(configuration_)),
      now(std::move(now_)),
      log(std::move(log_))
{}

RecorderState RecorderContext::state() const
{
    const std::lock_guard guard(lock_);
    return state_;
}

void RecorderContext::update(const std::function<void(RecorderState&)>& change)
{
    const std::lock_guard guard(lock_);
    // Runs under the state's lock, which isn't recursive: `change` must not call `state`, `update`
    // or `fail`.
    change(state_);
}

void RecorderContext::fail(const std::string& text)
{
    update([&](RecorderState& state) { state.lastError = text; });
    log(PipelineLogLevel::error, text);
}

bool RecorderContext::write(const std::function<void()>& change)
{
    const std::lock_guard guard(writingLock_);
    // The lock is held during the whole change, so writes run one at a time and a change must not
    // start another one.
    if (!hasEnded_)
        change();
    return !hasEnded_;
}

bool RecorderContext::write(const std::function<void()>& change, std::string_view before, std::string_view after)
{
    try {
        // A throwing change has released the write lock by the time the error is reported.
        return write(change);
    } catch (const std::exception& error) {
        fail(platform::concat(before, error.what(), after));
        return false;
    }
}

void RecorderContext::updateCoverageHead(const std::optional<std::string>& storeUUID)
{
    const auto head = JournalRecorder::coverageHead(store->coverageRows(), configuration.paths, storeUUID);
    update([&](RecorderState& state) { state.coverageHead = head; });
}

// MARK: The end

void RecorderContext::endBy(const Deadline& deadline)
{
    const std::lock_guard guard(endingLock_);
    // The deadline only ever moves forward in time: after 10 s, a later call with 30 s changes
    // nothing.
    endBy_ = earlier(deadline, endBy_);
}

bool RecorderContext::isEnding() const
{
    const std::lock_guard guard(endingLock_);
    return endBy_.has_value();
}

MovingDeadline RecorderContext::deadlineAfter(double timeout) const
{
    // The timeout is fixed here, but the shutdown deadline is read at each call: a 60 s wait
    // already running is cut short by a later `endBy` of 5 s. The function must not outlive this
    // context.
    return [this, deadline = Deadline::after(timeout)] {
        const std::lock_guard guard(endingLock_);
        return earlier(deadline, endBy_);
    };
}

void RecorderContext::end()
{
    const std::lock_guard guard(writingLock_);
    // Set under the write lock: a change has either finished by now or will find the gate shut.
    hasEnded_ = true;
}

} // namespace corvane

/*
 * Keeps one widget's picture current by asking its program, in one task that runs until it is
 * cancelled. `keepUpToDate` shows a placeholder until a real entry has been drawn, then runs
 * `showTimeline`, which returns when a new timeline is wanted and throws on failure or
 * cancellation. `draw` and `reload` replace the task, so a new look starts again with the
 * questions.
 */
#include "Platform/Widgets/HostedWidget.h"

#include "Platform/Foundation/Log.h"

#include <algorithm>

namespace platform::ui {

namespace {

constexpr double retryDelay = 60;

/// The last entry that has begun, else the first one.
std::size_t dueEntry(const std::vector<Time>& dates, Time now)
{
    // Needs dates in ascending order. With entries at 9:00, 10:00 and 11:00, the time 10:30 finds
    // 11:00 at index 2, so entry 1 is due, as it is at exactly 10:00. At 8:00 the result is 0.
    const auto next = std::upper_bound(dates.begin(), dates.end(), now);
    return next == dates.begin() ? 0 : static_cast<std::size_t>(next - dates.begin()) - 1;
}

} // namespace

void HostedWidget::draw(ColorScheme scheme, double scale)
{
    look_.colorScheme = scheme;
    look_.scale = scale;
    reload();
}

void HostedWidget::reload()
{
    running_.cancel();
    running_ = tasks_.start([this] { return keepUpToDate(); });
}

Task<> HostedWidget::keepUpToDate()
{
    for (bool hasFailed = false; !isTaskCancelled();) {
        try {
            // Stays false after the first real entry, so a later reload keeps the old picture
            // until the new one arrives.
            if (isPlaceholder.get())
                co_await showPlaceholder();
            co_await showTimeline();
            // Only failures in a row add up: the first is followed by a new attempt at once, each
            // further one by a pause of 60 seconds.
            hasFailed = false;
            continue;
        } catch (const TaskCancelled&) {
            // Passed on ahead of the general handler, so that a cancellation ends the task and
            // isn't retried as a failure.
            throw;
        } catch (const std::exception& error) {
            Log("widgets").notice("a widget's program didn't answer: ", Private{error.what()});
        }
        // The program may have been ended on purpose, for a new version of it: the next question starts it again.
        if (std::exchange(hasFailed, true))
            co_await sleepFor(retryDelay);
    }
}

Task<> HostedWidget::showPlaceholder()
{
    co_await entries(WidgetConfiguration::Question::placeholder);
    co_await show(0);
}

/// Until the timeline wants to be replaced.
Task<> HostedWidget::showTimeline()
{
    const WidgetDates timeline = co_await entries(WidgetConfiguration::Question::timeline);
    if (timeline.entries.empty())
        throw std::runtime_error("its timeline is empty");
    for (;;) {
        const Time now = Time::now();
        if (timeline.reloadAfter && *timeline.reloadAfter <= now)
            co_return;
        const std::size_t due = dueEntry(timeline.entries, now);
        co_await show(due);
        isPlaceholder = false;

        constexpr double longestWait = 3600; // the clock may be set meanwhile
        // Wakes at the earliest of up to four moments: in an hour, when the picture itself
        // changes, at the next entry, or when a new timeline is wanted. At 10:00, with the next
        // entry at 10:20 and a picture that changes after 300 seconds, that is 10:05, and the same
        // entry is drawn again.
        Time next = now + std::min(longestWait, picture.get().changesAfter.value_or(longestWait));
        if (due + 1 < timeline.entries.size())
            next = std::min(next, timeline.entries[due + 1]);
        if (timeline.reloadAfter)
            next = std::min(next, *timeline.reloadAfter);
        if (!co_await sleepFor(next - Time::now()))
            throw TaskCancelled();
    }
}

Task<WidgetDates> HostedWidget::entries(WidgetConfiguration::Question question)
{
    const std::function<WidgetDates(WidgetProcess&)> ask = [=, kind = kind_, family = look_.family](
                                                               WidgetProcess& process) {
        return process.entries(kind, question, {family});
    };
    co_return co_await program_->ask(ask);
}

Task<> HostedWidget::show(std::size_t entry)
{
    WidgetLook look = look_;
    look.now = Time::now();
    const std::function<WidgetPicture(WidgetProcess&)> ask = [=, kind = kind_](WidgetProcess& process) {
        return process.picture(kind, entry, look);
    };
    WidgetPicture drawn = co_await program_->ask(ask);
    // The answer may come after `reload` has started another task with a new look; an old picture
    // must not replace the newer one.
    if (isTaskCancelled())
        throw TaskCancelled();
    picture = std::move(drawn);
}

} // namespace platform::ui

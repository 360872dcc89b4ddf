#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Widgets/WidgetProcess.h"
#include "Tests/Support/TestFolder.h"
#include "WidgetModel/WidgetShared.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <cstdio>
#include <cstdlib>
#include <functional>

// From the start of a process to its first picture: the large widget, made from a day's snapshot, and a bare program of
// the toolkit that shows one label.

namespace {

using namespace corvane;
using namespace platform;
using namespace platform::ui;

/// As many entries and strips as a day has, with everything that the widget can show.
WidgetSnapshot snapshotOfADay()
{
    const Time now = Time::now();
    WidgetStrip strip;
    for (int day = 5; day <= 18; ++day)
        strip.days.push_back({"Tue", std::to_string(day), day > 6, 5 + day % 9, day % 5 == 0, day % 7 == 0});
    strip.title = "Last 14 days";
    strip.months = "Nov";
    strip.backupsLabel = "Backups";
    strip.problemsLabel = "Didn’t finish or stalled";
    strip.attemptsUnknownLabel = "Attempts not known";
    strip.unknownLabel = "Not known";

    WidgetContent content;
    content.badge = WidgetContent::Badge::protected_;
    content.headline = "Backed up";
    content.subtitle = WidgetText{"Studio SSD · \uFFFC ago", "Studio SSD", "\uFFFC ago"};
    content.elapsed = WidgetElapsed{now - 720, "en_US"};
    content.lines = {{"pending", "doc.badge.clock", "1,214 documents changed since 13:48"},
        {"risk", "exclamationmark.triangle", "Last copy of 12 documents at risk"}};
    content.facts = {{"span", "Backups go back to", "3 Sep 2024 (441 days)", {}}};
    content.checked = "Checked 14:00";

    WidgetSnapshot snapshot;
    snapshot.clock = WidgetClock::current();
    for (int quarter = 0; quarter < 26 * 4; ++quarter)
        snapshot.entries.push_back({now + quarter * 900.0, content});
    snapshot.strips = {{now, strip}, {now + 36000, strip}};
    snapshot.staleEntries = snapshot.entries;
    return snapshot;
}

/// The most memory that the one child process has had, in MB.
double childMemory()
{
    const std::string child = trimmed(files::read("/proc/thread-self/children"));
    for (const std::string& line : split(files::read(concat("/proc/", child, "/status")), '\n'))
        if (std::int64_t kilobytes = 0;
            line.starts_with("VmHWM:") && parseNumber(trimmed(line.substr(6, line.rfind(' ') - 6)), kilobytes))
            return static_cast<double>(kilobytes) / 1000;
    return 0;
}

/// How long one of the two takes, by name; it ends when its first picture is there.
double firstPicture(const char* program, const std::function<void(WidgetProcess&)>& show, bool tellsMemory = false)
{
    WidgetProcess process(paths::append(std::getenv("CORVANE_PROGRAMS"), program));
    const double seconds = measure::secondsFor([&] { show(process); });
    if (tellsMemory)
        std::printf("%-44s %9.0f MB\n", program, childMemory());
    return seconds;
}

void showWidget(WidgetProcess& process)
{
    const std::string& kind = WidgetShared::widgetKind();
    const WidgetFamily family = WidgetFamily::systemLarge;
    process.entries(kind, WidgetConfiguration::Question::timeline, {family});
    process.picture(kind, 0, {.family = family, .now = Time::now()});
}

void showLabel(WidgetProcess& process) { process.widgets(); }

} // namespace

int main()
{
    const TestFolder folder;
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    snapshotOfADay().save(WidgetShared::groupFolder());

    firstPicture("CorvaneWidget", showWidget, true);
    firstPicture("barelabel", showLabel, true);
    measure::compare("picture", {"the large widget", [] { return firstPicture("CorvaneWidget", showWidget); }},
        {"a bare program with one label", [] { return firstPicture("barelabel", showLabel); }}, 1, "pictures", 60);
    return 0;
}

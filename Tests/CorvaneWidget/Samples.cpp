/*
 * Builds widget contents by hand from one set of English texts, so that expected words don't
 * depend on the builder or on a catalogue. The small helpers make days, strips and titled
 * contents; a function for each state combines them, and running starts from normal and changes
 * it. Dates, counts and texts are chosen to agree with the fixed moment samples::now. Other tests
 * pick from contents() by position, so its order is part of what it offers.
 */
#include "Tests/CorvaneWidget/Samples.h"

#include <array>

using namespace corvane;

namespace samples {
namespace {

/// The application's texts, as it puts them together.
struct Words {
    // The texts are filled in by position, so the order of these fields must match the list in
    // englishWords(). Two swapped strings would still compile.
    std::string locale;
    std::string backedUp, minutesAgo, backingUp, copying, noBackup, connect, unreadable, needsAccess, firstBackup,
        preparing;
    std::string pending, risk, next, trackingStopped;
    std::string needsAccessNote, span, spanValue, trying, tryingValue, checked;
    std::string notRunning, openIt, notChecked, openToCheck;
    std::string today, title, backups, problems, attemptsUnknown, unknown;
    std::array<std::string, 7> weekdays; // from Wednesday on
    std::string months;
};

const Words& englishWords()
{
    // U+FFFC, the object replacement character, keeps a place in the text for the running time
    // that normal() supplies in elapsed. The other figures fit samples::now: from 3 Sep 2024 to 18
    // Nov 2025 are 441 days, and 13:48 is 12 minutes before 14:00.
    static const Words english{"en_US", "Backed up", "\uFFFC ago", "Backing up now", "Copying 42%",
        "No backup for 3 days", "Connect it to back up", "Quillmere can’t read Time Machine status",
        "Full Disk Access is needed", "First backup in progress", "Preparing",
        "1,214 documents and 3 projects changed since 13:48", "Last copy of 12 documents at risk",
        "Next backup around 15:00", "Change tracking stopped", "Needs Full Disk Access", "Backups go back to",
        "3 Sep 2024 (441 days)", "Trying since", "today 09:40", "Checked 14:00", "Quillmere isn’t running",
        "Open it to keep watching your backups", "Not checked since yesterday 11:40", "Open Quillmere to check backups",
        "Today", "Last 14 days", "Backups", "Didn’t finish or stalled", "Attempts not known", "Not known",
        {"Wed", "Thu", "Fri", "Sat", "Sun", "Mon", "Tue"}, "Nov"};
    return english;
}

// Takes the days oldest first and fills in their names and numbers, so callers give only the
// counts. The list must not be empty, because its last day becomes today.
WidgetStrip strip(const Words& words, std::vector<WidgetDay> days)
{
    for (std::size_t index = 0; index < days.size(); ++index) {
        days[index].weekday = words.weekdays[index % 7];
        // With 14 days, index 0 gives 18 - 13 = 5 and index 13 gives 18. Up to 18 days stay within
        // the month; beyond that the unsigned result would wrap round.
        days[index].dayNumber = std::to_string(18 - (days.size() - 1 - index));
    }
    // This comes after the loop, which has just given the last day its ordinary weekday.
    days.back().weekday = words.today;
    days.back().isToday = true;
    return {std::move(days), words.title, words.months, words.backups, words.problems, words.attemptsUnknown,
        words.unknown, "week", "two weeks"};
}

// The true marks a day on which attempts were observed, so a zero here means that nothing
// happened. In keptOnly and notKnown it is false, and a zero says nothing about attempts.
WidgetDay watched(std::int64_t completed, std::int64_t unfinished = 0, std::int64_t stalls = 0)
{
    return {"", "", true, completed, unfinished, stalls};
}
WidgetDay keptOnly(std::int64_t completed) { return {"", "", false, completed}; }
WidgetDay notKnown() { return {"", "", false}; }

// Gives the joined text and also its two parts: "Studio SSD" and "Copying 42%" become "Studio SSD
// · Copying 42%", "Studio SSD" and "Copying 42%".
WidgetText onDisk(const std::string& disk, const std::string& rest) { return {disk + " · " + rest, disk, rest}; }

WidgetContent titled(WidgetContent::Badge badge, const std::string& headline, WidgetText subtitle)
{
    WidgetContent content;
    content.badge = badge;
    content.headline = headline;
    // The label reads subtitle.full, so it must be built before the next line moves the subtitle
    // away.
    content.accessibilityLabel = headline + ", " + subtitle.full;
    content.subtitle = std::move(subtitle);
    return content;
}

WidgetContent normal(const Words& words, const std::string& disk)
{
    WidgetContent content = titled(WidgetContent::Badge::protected_, words.backedUp, onDisk(disk, words.minutesAgo));
    // Twelve minutes before samples::now, in step with the 13:48 in the pending text.
    content.elapsed = WidgetElapsed{now - 12 * 60, words.locale};
    content.footLine = WidgetLine{"next", "clock", words.next, false, WidgetLink::health};
    content.lines = {{"pending", "doc.badge.clock", words.pending, false, WidgetLink::notBackedUpYet},
        {"risk", "exclamationmark.triangle", words.risk, false, WidgetLink::lastCopyAtRisk}};
    // Mostly good days, with one unfinished backup on the 9th, none at all on the 14th and a stall
    // on the 16th, so a normal strip also shows marks and a gap.
    content.strip =
        strip(words, {watched(12), watched(14), watched(9), watched(6), watched(13, 1), watched(15), watched(12),
                         watched(7), watched(11), watched(0), watched(13), watched(16, 0, 1), watched(12), watched(9)});
    content.facts = {{"span", words.span, words.spanValue, WidgetLink::health}};
    content.checked = words.checked;
    return content;
}

WidgetContent late(const Words& words)
{
    WidgetContent content =
        titled(WidgetContent::Badge::attention, words.noBackup, onDisk("Anna’s Backup Disk 2024", words.connect));
    content.attention = true;
    content.footLine =
        WidgetLine{"tracking", "exclamationmark.triangle.fill", words.trackingStopped, true, WidgetLink::health};
    // The first line repeats the foot line, which therefore has to be set before this.
    content.lines = {*content.footLine,
        {"pending", "doc.badge.clock", words.pending, false, WidgetLink::notBackedUpYet},
        {"risk", "exclamationmark.triangle", words.risk, false, WidgetLink::lastCopyAtRisk}};
    // Three unknown days, two known only by the backups that were kept, then nine watched ones.
    // The last three have no completed backup, which agrees with "No backup for 3 days".
    content.strip = strip(
        words, {notKnown(), notKnown(), notKnown(), keptOnly(3), keptOnly(9), watched(14), watched(11, 2), watched(15),
                   watched(16), watched(10, 3, 1), watched(4, 1), watched(0, 2), watched(0, 3, 1), watched(0, 1)});
    content.facts = {{"span", words.span, words.spanValue, WidgetLink::health}};
    content.checked = words.checked;
    content.link = WidgetLink::health;
    return content;
}

WidgetContent running(const Words& words)
{
    WidgetContent content = normal(words, "Studio SSD");
    content.badge = WidgetContent::Badge::inProgress;
    content.headline = words.backingUp;
    content.subtitle = onDisk("Studio SSD", words.copying);
    // The new subtitle has no place for a running time, so the elapsed value taken over from
    // normal() has to go.
    content.elapsed.reset();
    // Removes the pending line and keeps the one about risk. This relies on pending being first in
    // normal().
    content.lines.erase(content.lines.begin());
    content.strip->days.back().running = true;
    content.strip->days.back().completed = 2;
    return content;
}

WidgetContent first(const Words& words)
{
    WidgetContent content =
        titled(WidgetContent::Badge::inProgress, words.firstBackup, onDisk("Studio SSD", words.preparing));
    // Watched days with zero backups, not unknown ones: before a first backup it is known that
    // there was none.
    content.strip = strip(words, std::vector<WidgetDay>(14, watched(0)));
    content.strip->days.back().running = true;
    content.facts = {{"trying", words.trying, words.tryingValue, WidgetLink::health}};
    content.checked = words.checked;
    content.firstBackup = true;
    return content;
}

WidgetContent unreadable(const Words& words)
{
    // Without a disk to name, only the full text is given and both parts stay empty. No strip is
    // set either; stripNote carries a text instead.
    WidgetContent content = titled(WidgetContent::Badge::unknown, words.unreadable, {words.needsAccess, {}, {}});
    content.stripNote = words.needsAccessNote;
    content.checked = words.checked;
    content.link = WidgetLink::health;
    return content;
}

} // namespace

std::vector<Sample> contents()
{
    const Words& own = englishWords();
    WidgetContent notRunning = titled(WidgetContent::Badge::notRunning, own.notRunning, {own.openIt, {}, {}});
    notRunning.kind = WidgetContent::Kind::notRunning;
    WidgetContent stale = titled(WidgetContent::Badge::stale, own.notChecked, {own.openToCheck, {}, {}});
    stale.kind = WidgetContent::Kind::stale;
    // Append new samples at the end: the provider tests use positions 0, 1, 2 and 5.
    return {{"normal", normal(own, "Studio SSD")}, {"late", late(own)}, {"running", running(own)},
        {"first", first(own)}, {"unreadable", unreadable(own)}, {"not-running", notRunning}, {"stale", stale}};
}

std::vector<std::string> hardNames()
{
    // Markup with a format sign, a name far too long for a line, right-to-left script, a line
    // break, and bytes that are not valid UTF-8.
    return {"<b>x</b> &amp; %@", std::string(300, 'w'), "نسخة احتياطية للاستوديو", "a\nb", "\xff\xfe"};
}

corvane::WidgetContent onDiskNamed(const std::string& disk) { return normal(englishWords(), disk); }

} // namespace samples

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Health/BackupSpan.h"

namespace corvane {

using platform::counted;
using platform::Time;

namespace {

constexpr std::string_view noBreakSpace = "\u00A0";
constexpr std::string_view noBreakHyphen = "\u2011";
constexpr std::string_view separator = "\u00A0· ";

std::string replacing(std::string text, std::string_view old, std::string_view replacement)
{
    for (std::size_t at = 0; (at = text.find(old, at)) != std::string::npos; at += replacement.size())
        text.replace(at, old.size(), replacement);
    return text;
}

std::string withoutBreaks(std::string text)
{
    return replacing(replacing(std::move(text), " ", noBreakSpace), "-", noBreakHyphen);
}

std::string countText(std::int64_t count)
{
    // tr: Widget VoiceOver: completed backups in the strip's days, after “Last 7 days: ”. Also At a Glance's line under
    // the week strip, its first part before “ · ”: how many backups Time Machine lists.
    return engineString({counted("%lld backup", "%lld backups"), count});
}

std::string countText(std::int64_t count, const BackupSpan::Destination& destination)
{
    if (destination.name)
        // tr: At a Glance's line under the week strip, its first part before “ · ”, with several backup destinations:
        // how many backups Time Machine lists on the one counted. %1$lld: the count; %2$@: the backup disk's name, such
        // as “Studio NAS”.
        return engineString({counted("%lld backup on %@", "%lld backups on %@"), count, *destination.name});
    // tr: At a Glance's line under the week strip, its first part before “ · ”, with several backup destinations: how
    // many backups Time Machine lists on the one counted, whose name isn't known.
    return engineString({counted("%lld backup on the backup disk", "%lld backups on the backup disk"), count});
}

std::string backTo(const std::string& day, std::int64_t days)
{
    // tr: At a Glance's line under the week strip, after “43 backups · ”: how far back the backups go. %1$@: the oldest
    // backup's day, such as “3 Sep”; %2$lld: how many calendar days ago that is.
    return engineString({counted("back to %@ (%lld day)", "back to %@ (%lld days)"), day, days});
}

std::string since(const std::string& moment)
{
    // tr: Time span inside “Changes made %@: …” (Backup Health), still going on. Also At a Glance's line under the week
    // strip, after “1 backup · ”, when the oldest backup is from today. %@ is a day and time inside a sentence, such as
    // “today, 21:40”.
    return engineString({"since %@", moment});
}

std::string oldestIsFrom(const std::string& date, const std::optional<BackupSpan::Destination>& destination)
{
    if (!destination)
        // tr: Tooltip of At a Glance's line under the week strip. %@: the oldest backup's date and time, such as “Thu 3
        // Sep 2026, 17:10”.
        return engineString({"The oldest backup is from %@.", date});
    if (destination->name)
        // tr: Tooltip of At a Glance's line under the week strip, with several backup destinations. %1$@: the backup
        // disk's name, such as “Studio NAS”; %2$@: the oldest backup's date and time, such as “Thu 3 Sep 2026, 17:10”.
        return engineString({"The oldest backup on %@ is from %@.", *destination->name, date});
    // tr: Tooltip of At a Glance's line under the week strip, with several backup destinations, the counted one's name
    // not known. %@: the oldest backup's date and time, such as “Thu 3 Sep 2026, 17:10”.
    return engineString({"The oldest backup on the backup disk is from %@.", date});
}

} // namespace

std::string BackupSpan::goesBackText(Time now, const platform::Calendar& calendar, const TimeText& day) const
{
    const std::int64_t days = daysSinceOldest(now, calendar);
    if (days < 1)
        // tr: Backup Health: how far back the backups go, when the oldest one is from today.
        return engineString("The oldest backup is from today");
    return engineString(
        // tr: Backup Health: how far back the backups go. %1$@ is the oldest backup's day, such as “3 Sep”; %2$lld how
        // many days ago that is.
        {counted("Backups go back to %@ (%lld day)", "Backups go back to %@ (%lld days)"), day(oldest), days});
}

BackupSpan::GlanceLine BackupSpan::glanceLine(Time now, const platform::Calendar& calendar,
    const std::optional<Destination>& destination, const std::optional<Jump>& jump, const std::optional<Move>& move,
    const TimeTexts& texts) const
{
    const Time date = std::min(now, oldest); // never one in the future
    GlanceLine line;
    line.parts.push_back(withoutBreaks(destination ? countText(count, *destination) : countText(count)));
    if (destination)
        line.unnamedCount = withoutBreaks(countText(count));

    const std::int64_t days = daysSinceOldest(now, calendar);
    line.parts.push_back(withoutBreaks(days > 0 ? backTo(texts.day(date), days) : since(texts.moment(date))));
    if (jump) {
        // tr: At a Glance's line under the week strip, its last part after “ · ”, while Backup Health warns that more
        // of the oldest backups were deleted at once than usual. Lower-case, quiet.
        line.parts.push_back(withoutBreaks(engineString("old backups deleted")));
        line.help = platform::concat(jump->warningText(), ". ", jump->noticedText(texts.moment), ". ");
    } else if (move) {
        line.help = platform::concat(move->earlierText(texts.moment, texts.day), ". ");
    }
    // tr: Tooltip of At a Glance's line under the week strip, and of its scan line (“Older backups: 3 of 31 scanned ·
    // …”), its last sentence: a click opens Backup Health.
    const std::string hint = engineString("Click for Backup Health.");
    line.help += platform::concat(oldestIsFrom(texts.full(date), destination), " ", hint);
    return line;
}

std::string BackupSpan::GlanceLine::text() const { return platform::join(parts, separator); }

std::string BackupSpan::GlanceLine::plainText() const
{
    return replacing(replacing(text(), noBreakSpace, " "), noBreakHyphen, "-");
}

std::optional<BackupSpan::GlanceLine> BackupSpan::GlanceLine::withoutName() const
{
    if (!unnamedCount || parts.empty())
        return std::nullopt;
    GlanceLine line{parts, help, std::nullopt};
    line.parts.front() = *unnamedCount;
    return line;
}

std::string BackupSpan::Jump::warningText() const
{
    // tr: Backup Health warning: more of the oldest backups went at once than Time Machine's thinning takes. %lld:
    // about how many weeks of backups went (2 or more).
    return engineString({"About %lld weeks of the oldest backups were deleted", weeks});
}

std::string BackupSpan::Jump::noticedText(const TimeText& moment) const
{
    // tr: Backup Health, under the warning that old backups were deleted: when Quillmere noticed it (not when they were
    // deleted). %@: a day and time inside a sentence, such as “today, 14:10”.
    return engineString({"Noticed %@", moment(noticedAt)});
}

std::string BackupSpan::Move::earlierText(const TimeText& moment, const TimeText& day) const
{
    return engineString(
        // tr: Backup Health, under “Backups go back to …”: the oldest backup moved by more than a week while Quillmere
        // couldn't watch (not a warning). %1$@: the earlier oldest backup's day, such as “20 Aug”; %2$@: when Quillmere
        // noticed the change (not when it happened), a day and time inside a sentence, such as “today, 09:22”.
        {"Earlier they went back to %@ · change noticed %@", day(previous.value_or(oldest)), moment(observedAt)});
}

std::string BackupSpan::deletedHelp()
{
    return engineString(
        // tr: Help on Backup Health's warning that old backups were deleted.
        "Time Machine deletes its oldest backups when the backup disk is full; backups deleted by hand, "
        "or a backup started over, show the same way.");
}

std::string BackupSpan::deletedSidebarNote()
{
    // tr: A quiet note under the sidebar's health line: more of the oldest backups were deleted at once than usual.
    return engineString("Old backups deleted");
}

} // namespace corvane

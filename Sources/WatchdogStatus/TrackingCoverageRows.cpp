#include "Sources/Base/ByteSize.h"
#include "Sources/WatchdogStatus/StatusTexts.h"
#include "Sources/WatchdogStatus/TrackingBuilder.h"

#include <algorithm>
#include <map>

namespace corvane {

using platform::counted;
using platform::Time;
using Hole = TrackingStore::Hole;
using SetRow = TrackingStore::SetRow;
using SetStatus = ChangeSetRecord::Status;

namespace {

bool isOpen(const Hole& hole) { return hole.range.upperInclusive == EventRange::open; }
bool isUndated(const Hole& hole) { return !hole.after && !hole.before; }

std::string missingHeadline()
{
    // tr: Backup Health: Change Tracking headline (and a quiet sidebar line) when the recording has gaps.
    return engineString("Some changes may be missing");
}

std::string unknownText(SetStatus status, const std::string& backup)
{
    if (status == SetStatus::pending)
        // tr: Backup Health, Coverage row. %@ is a day and time inside a sentence, such as “today, 14:10”.
        return engineString(
            {"Changes aren’t known for the newest backup, from %@: its start isn’t known yet.", backup});
    if (status == SetStatus::needsFallback)
        // tr: Backup Health, Coverage row. %@ is a day and time inside a sentence, such as “today, 14:10”.
        return engineString(
            {"Changes aren’t known for the newest backup, from %@: the recording doesn’t cover it.", backup});
    // tr: Backup Health, Coverage row. %@ is a day and time inside a sentence, such as “today, 14:10”.
    return engineString({"Changes aren’t known for the newest backup, from %@: reading it failed.", backup});
}

std::string completeText(const std::string& since, std::ptrdiff_t holes)
{
    if (holes == 0)
        // tr: Backup Health, Coverage row. %@ is a day and time inside a sentence, such as “today, 14:10”.
        return engineString({"Complete since %@", since});
    if (holes == 1)
        // tr: Backup Health, Coverage row, above one “May be missing” row. %@ is a day and time inside a sentence, such
        // as “today, 14:10”.
        return engineString({"Complete since %@, except the time below", since});
    // tr: Backup Health, Coverage row, above several “May be missing” rows. %@ is a day and time inside a sentence,
    // such as “today, 14:10”.
    return engineString({"Complete since %@, except the times below", since});
}

std::string lostText(TrackingStore::HoleKind kind, const std::string& timeSpan)
{
    if (kind == TrackingStore::HoleKind::givenUpGap)
        // tr: Backup Health, May be missing row. %@ is a time span phrase, such as “between today, 21:40 and 22:05”,
        // “since today, 21:40”, “before Mon 5 Oct, 08:00” or “at a time Quillmere can’t tell”. “Changes not known” is a
        // note shown in the change list.
        return engineString(
            {"Changes made %@: the file system’s history has a break there that can’t be filled. Backups "
             "that span this time may show “Changes not known”.",
                timeSpan});
    // tr: Backup Health, May be missing row. %@ is a time span phrase, such as “between today, 21:40 and 22:05”, “since
    // today, 21:40”, “before Mon 5 Oct, 08:00” or “at a time Quillmere can’t tell”. “Changes not known” is a note shown
    // in the change list.
    return engineString(
        {"Changes made %@: macOS lost them before Quillmere could record them. Backups that span this time "
         "may show “Changes not known”.",
            timeSpan});
}

} // namespace

void TrackingBuilder::addCatchingUp(const RecorderState& recorder)
{
    // tr: Row label in Backup Health's Change Tracking section: filling gaps in the recording from history.
    const std::string label = engineString("Catching up");
    if (recorder.fill) {
        const std::string events = BuildProgress::eventCountText(recorder.fill->events, phrases_.texts.locale);
        // tr: Backup Health, Catching up row. %@ is a count of file events, such as “12,400 events”.
        rows_.push_back({label,
            engineString({"Filling a gap in the recording from the file system’s history… %@ so far", events})});
        return;
    }
    if (recorder.fillsPending)
        return;
    const auto isGivenUp = [this](const EventRange& gap) {
        return facts_.store && std::ranges::any_of(facts_.store->holes, [&](const Hole& hole) {
            return hole.kind == TrackingStore::HoleKind::givenUpGap && hole.range == gap;
        });
    };
    const std::ptrdiff_t gaps = std::ranges::count_if(recorder.pendingGaps, std::not_fn(isGivenUp));
    if (gaps == 0)
        return;
    const std::string text =
        gaps == 1
            // tr: Backup Health, Catching up row (one gap).
            ? engineString(
                  "A gap in the recording couldn’t be filled from history yet; Quillmere tries again at its next "
                  "launch. Until then, changes in it may be missing.")
            // tr: Backup Health, Catching up row. %lld is how many gaps (2 or more).
            : engineString(
                  {"%lld gaps in the recording couldn’t be filled from history yet; Quillmere tries again at its "
                   "next launch. Until then, changes in them may be missing.",
                      gaps});
    rows_.push_back({label, text, Tone::note});
    problems_.push_back({missingHeadline(), Tone::note, std::nullopt});
}

void TrackingBuilder::addCoverage(const TrackingStore& store)
{
    const std::vector<Hole> holes = listedHoles(store);
    rows_.push_back(coverageRow(store, holes));

    // tr: Row label in Backup Health's Change Tracking section: a time whose changes Quillmere couldn't record.
    const std::string label = engineString("May be missing");
    const auto shown = std::min(static_cast<std::int64_t>(holes.size()), thresholds_.maxHoles);
    for (std::int64_t i = 0; i < shown; ++i) {
        const Hole& hole = holes[static_cast<std::size_t>(i)];
        rows_.push_back({label, lostText(hole.kind, timeSpan(hole)), Tone::note});
    }
    const std::int64_t left = static_cast<std::int64_t>(holes.size()) - shown;
    if (left > 0)
        // tr: Backup Health, last May be missing row: how many more such times aren't listed.
        rows_.push_back(
            {label, engineString({counted("%lld earlier time like this.", "%lld earlier times like this."), left}),
                Tone::note});
    if (!holes.empty()) {
        problems_.push_back({missingHeadline(), Tone::note, std::nullopt});
        if (std::ranges::any_of(holes, [this](const Hole& hole) { return isRecent(hole); }))
            problems_.back().sidebar = {missingHeadline(), std::nullopt, Tone::note};
    }

    if (store.fileBytes) {
        const std::string size = ByteSize::string(*store.fileBytes, phrases_.texts.locale);
        // tr: Row label in Backup Health's Change Tracking section: the size of Quillmere's file.
        rows_.push_back({engineString("Storage"),
            // tr: Backup Health, Storage row. %@ is a size, such as “1.2 GB”.
            engineString({"%@ for the recording and the index", size})});
    }
}

TrackingStatus::Row TrackingBuilder::coverageRow(const TrackingStore& store, const std::vector<Hole>& holes) const
{
    // tr: Row label in Backup Health's Change Tracking section: since when Quillmere knows every change.
    const std::string label = engineString("Coverage");
    std::map<std::string, std::vector<SetRow>> scopes;
    for (const SetRow& set : store.sets) {
        if (facts_.scopes.empty() || std::ranges::find(facts_.scopes, set.scope) != facts_.scopes.end())
            scopes[set.scope].push_back(set);
    }
    if (scopes.empty())
        // tr: Backup Health, Coverage row.
        return {label, engineString("No backup indexed yet")};

    std::optional<SetRow> unknown;
    Time coveredSince = Time::distantPast();
    for (auto& [scope, sets] : scopes) {
        std::ranges::stable_sort(sets, std::greater(), &SetRow::newer);
        const auto end =
            std::ranges::find_if(sets, [](const SetRow& set) { return set.status != SetStatus::complete; });
        if (end != sets.begin())
            coveredSince = std::max(coveredSince, std::prev(end)->older);
        else if (!unknown || end->newer > unknown->newer)
            unknown = *end;
    }
    if (unknown)
        return {label, unknownText(unknown->status, dayAndTime(unknown->newer)), Tone::note};
    const std::ptrdiff_t later =
        std::ranges::count_if(holes, [&](const Hole& hole) { return endOf(hole).value_or(now_) > coveredSince; });
    return {label, completeText(dayAndTime(coveredSince), later)};
}

/// An undated hole has no end, unless it goes on.
std::optional<Time> TrackingBuilder::endOf(const Hole& hole) const
{
    if (isOpen(hole))
        return now_;
    return hole.before ? hole.before : hole.after;
}

std::vector<Hole> TrackingBuilder::listedHoles(const TrackingStore& store) const
{
    std::vector<Hole> holes = store.holes;
    std::erase_if(holes, [this](const Hole& hole) {
        const std::optional<Time> end = endOf(hole);
        return end && now_ - *end > thresholds_.holeListAge;
    });
    std::ranges::stable_sort(holes, std::greater(), [this](const Hole& hole) { return endOf(hole); });
    return holes;
}

bool TrackingBuilder::isRecent(const Hole& hole) const
{
    const std::optional<Time> end = endOf(hole);
    return end && now_ - *end <= thresholds_.recentHole;
}

std::string TrackingBuilder::timeSpan(const Hole& hole) const
{
    if (isUndated(hole))
        // tr: Time span inside “Changes made %@: …” (Backup Health) when it isn't dated.
        return engineString("at a time Quillmere can’t tell");
    if (!hole.after)
        // tr: Time span inside “Changes made %@: …” (Backup Health), start unknown. %@ is a day and time inside a
        // sentence, such as “Mon 5 Oct, 08:00”.
        return engineString({"before %@", dayAndTime(*hole.before)});
    const std::string after = dayAndTime(*hole.after);
    if (!hole.before && isOpen(hole))
        // tr: Time span inside “Changes made %@: …” (Backup Health), still going on. %@ is a day and time inside a
        // sentence, such as “today, 21:40”.
        return engineString({"since %@", after});
    if (!hole.before)
        // tr: Time span inside “Changes made %@: …” (Backup Health), end unknown. %@ is a day and time inside a
        // sentence, such as “today, 21:40”.
        return engineString({"after %@", after});
    const bool isOneDay = phrases_.calendar.isSameDay(*hole.after, *hole.before);
    // tr: Time span inside “Changes made %@: …” (Backup Health). %1$@ is a day and time inside a sentence, such as
    // “today, 21:40”; %2$@ a time (same day) or another day and time.
    return engineString({"between %@ and %@", after, isOneDay ? timeOfDay(*hole.before) : dayAndTime(*hole.before)});
}

} // namespace corvane

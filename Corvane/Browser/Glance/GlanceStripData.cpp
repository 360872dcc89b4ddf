/*
 * Works out once, for one At a Glance result, what the week strip draws from. barsOf runs twice,
 * over the single backups and over the day tallies, and gives each its slots, tooltips, notes and
 * scale. daySlotKeys then ties single backups to the finished day slots, and the constructor's
 * body adds the lookups for inner backups and unknown runs. Slots are keyed throughout by their
 * last backup's number, so a key found in one table works in the others.
 */
#include "Corvane/Browser/Glance/GlanceStripData.h"

#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Sources/Browse/Glance/Glance.h"

#include <algorithm>

namespace corvane {

using namespace wording;
using platform::Time;

namespace {

/// So that a single change never makes a bar of full height.
constexpr std::int64_t leastMaxCount = 10;
/// A bar tells since when its changes are counted only where the backup before it is older than this.
constexpr double usualBackupDistance = 2 * platform::durations::hour;

/// `previous`: the last backup of the slot before.
std::string slotHelp(const GlanceStripSlot& slot, std::optional<Time> previous, const BrowserText& text)
{
    // A run is told by its count and its range of days alone, so it is settled before a single
    // tally is asked for.
    if (slot.isUnknownRun()) {
        const StripDayNames names{text.now, text.calendar, text.locale, today()};
        return text.stripRunTooltip(slot.backupCount(), names.dayRangeText(slot.firstDate(), slot.lastDate()));
    }
    const GlanceBackupTally& tally = slot.tally();
    if (slot.isListedWithLater())
        return text.innerBackupTooltip(tally);

    // A tally of several backups skips both branches below: neither one backup's stretch nor the
    // distance to the slot before would describe them all.
    const bool isOneBackup = tally.backups < 2;
    if (const auto& stretch = tally.backup.span; stretch && isOneBackup)
        return text.stripBarTooltip(tally, stretch->since.date, text.stretchIncludesNote(*stretch));
    // With the slot before at 9:00, a backup at 10:30 says nothing of it, while one at 12:00 names
    // 9:00 as its start. Exactly two hours is not enough, and the first slot has nothing to
    // measure from.
    if (!tally.since && isOneBackup && previous && tally.date() - *previous > usualBackupDistance)
        return text.stripBarTooltip(tally, previous);
    return text.stripBarTooltip(tally, tally.since);
}

std::string fillInNote(std::int64_t backups)
{
    if (backups < 2)
        // tr: After the tooltip of a bar whose changes are not known yet.
        return localized({"Quillmere wasn’t recording for all of the time this backup covers (before it was installed "
                          "or while it wasn’t running). It scans it in the background while the backup disk is "
                          "connected and the Mac is on power."});
    // tr: After the tooltip of several backups whose changes are not known yet.
    return localized({"Quillmere wasn’t recording for all of the time these backups cover (before it was installed or "
                      "while it wasn’t running). It scans them in the background while the backup disk is connected "
                      "and the Mac is on power."});
}

// Gives the first reason that fits: the background scan will fill the slot in, or a scan waits for
// one disk. Nothing is returned where neither holds.
std::optional<std::string> slotNote(const GlanceStripSlot& slot, const Glance& glance)
{
    if (slot.fillsInByItself(glance.fillsInByItself))
        return fillInNote(slot.backupCount());
    const auto waits = [&](const GlanceBackupTally& tally) {
        return glance.unknownWithSeveralDestinations.contains(tally.id());
    };
    // One waiting backup is enough for the note, even in a run whose others don't wait.
    if (!slot.isKnown() && std::ranges::any_of(slot.tallies, waits))
        return scanWaitsForOneDisk();
    return std::nullopt;
}

// Relies on slots that run from old to new: in reverse, the distance that slotHelp measures would
// be negative and never long enough to be told.
GlanceStripData::Bars barsOf(
    const std::vector<GlanceBackupTally>& tallies, const Glance& glance, const BrowserText& text)
{
    GlanceStripData::Bars bars;
    bars.slots = GlanceStripGeometry::slots(tallies);
    bars.marks = GlanceStripGeometry::marks(tallies);
    if (glance.isExtended)
        bars.breaks = GlanceStripGeometry::breaks(bars.slots, text.calendar);
    // The pending bar shares the scale: 14 documents and 3 projects start it at 17, and a known
    // slot with 40 changes raises it to 40. Without anything pending it starts at 10.
    bars.maxCount = std::max(leastMaxCount, glance.pending ? glance.pending->documents + glance.pending->projects : 0);

    std::optional<Time> previous;
    for (const GlanceStripSlot& slot : bars.slots) {
        // Every slot needs an entry here, since showsSlot looks for keys in `help` to tell whether
        // a slot exists.
        bars.help[slot.lastBackupID()] = slotHelp(slot, previous, text);
        if (std::optional<std::string> note = slotNote(slot, glance))
            bars.notes[slot.lastBackupID()] = std::move(*note);
        // Slots that aren't known are left out, so they can't stretch the scale.
        if (slot.isKnown())
            bars.maxCount = std::max(bars.maxCount, slot.tally().total());
        previous = slot.lastDate();
    }
    return bars;
}

// Works in two passes. If the day tallies have backup 42 for a day, 42 gets itself as key and
// claims the day; 40 and 41 of that day, found only among the single tallies, then get 42 too. A
// backup whose day no slot claims gets no key.
std::map<std::int64_t, std::int64_t> daySlotKeys(
    const Glance& glance, const GlanceStripGeometry::Slots& daySlots, const BrowserText& text)
{
    std::map<std::int64_t, std::int64_t> keys;
    std::map<Time, std::int64_t> keyOfDay;
    for (const GlanceStripSlot& slot : daySlots) {
        for (const GlanceBackupTally& tally : slot.tallies) {
            keys[tally.id()] = slot.lastBackupID();
            // A thinned backup doesn't claim its day, or others of that day would be folded into
            // its slot.
            if (!tally.backup.isThinned)
                keyOfDay[text.calendar.startOfDay(tally.date())] = slot.lastBackupID();
        }
    }
    // Backups of today and thinned ones keep slots of their own; every other one is folded into its day's.
    for (const GlanceBackupTally& tally : glance.tallies) {
        if (tally.backup.isThinned || text.calendar.isSameDay(tally.date(), text.now))
            continue;
        // `emplace` leaves the keys from the first pass as they are.
        if (const auto day = keyOfDay.find(text.calendar.startOfDay(tally.date())); day != keyOfDay.end())
            keys.emplace(tally.id(), day->second);
    }
    return keys;
}

} // namespace

std::string GlanceStripData::Bars::barHelp(std::int64_t key) const
{
    // A slot without a reason has no entry in `notes`, so a missing key reads as an empty text;
    // `at` alone would throw.
    const auto entry = [key](const Texts& texts) { return texts.contains(key) ? texts.at(key) : std::string(); };
    return joined({entry(help), entry(notes)}, ". ");
}

// Members are initialized in the order the header declares them, so `days` must stay above
// `dayOf`, which reads its slots.
GlanceStripData::GlanceStripData(const Glance& glance, const BrowserText& text)
    : backups(barsOf(glance.tallies, glance, text)),
      days(barsOf(glance.dayTallies, glance, text)),
      byDate(glance.isExtended),
      since(glance.since),
      dayOf(daySlotKeys(glance, days.slots, text))
{
    hasToday = std::ranges::any_of(glance.tallies,
        [&](const GlanceBackupTally& tally) { return text.calendar.isSameDay(tally.date(), text.now); });
    for (const GlanceStripSlot& slot : backups.slots) {
        // The stretch is read from `listedWith` without a further check, so this condition must
        // imply that it is set.
        if (slot.isListedWithLater())
            inner.emplace(slot.lastBackupID(), *slot.tally().backup.listedWith);
        if (slot.isUnknownRun()) {
            // In a run of 5, 6 and 7 all three lead to 7, the run's key.
            for (const GlanceBackupTally& tally : slot.tallies)
                runOf[tally.id()] = slot.lastBackupID();
        }
    }
}

// A key of either resolution stands for itself; only then is the backup looked for in a run.
// `dayOf` isn't consulted, so folding into a day doesn't change the answer.
std::optional<std::int64_t> GlanceStripData::slotKey(std::int64_t backup) const
{
    if (showsSlot(backup))
        return backup;
    const auto run = runOf.find(backup);
    return run == runOf.end() ? std::nullopt : std::optional(run->second);
}

} // namespace corvane

/*
 * Stores and loads the snapshot and works out what the widget shows from it. Both planTimeline()
 * and contentAt() look at `quit` first, then pick the entry in force and merge in its strip. Only
 * planTimeline() considers the snapshot's age. The lookups rely on each list being in the order of
 * its dates.
 */
#include "WidgetModel/WidgetSnapshot.h"

#include "Platform/Foundation/Files.h"
#include "WidgetModel/WidgetShared.h"

#include <algorithm>
#include <iterator>

namespace corvane {

using namespace platform;

namespace {

/// The last one at or before `date`, else the first one.
template <class Dated>
auto inForce(const std::vector<Dated>& list, Time date)
{
    // Searches from the back; base() points one past the match, hence std::prev. An empty list
    // gives its end, so callers check for that before using the result.
    const auto found = std::find_if(list.rbegin(), list.rend(), [=](const Dated& one) { return one.date <= date; });
    return found == list.rend() ? list.begin() : std::prev(found.base());
}

} // namespace

std::optional<WidgetSnapshot> WidgetSnapshot::load(const std::string& folder)
{
    try {
        return fromJSON(files::read(WidgetShared::snapshotFile(folder)));
    } catch (const std::runtime_error&) { // the widget then says that the application isn't running
        return std::nullopt;
    }
}

void WidgetSnapshot::save(const std::string& folder) const
{
    // toJSON() finishes before the write begins, so a snapshot that can't be encoded leaves the
    // former file alone.
    files::createFolders(folder);
    // A crash of the machine may cost the file, and then the application doesn't run either.
    files::writeQuickly(WidgetShared::snapshotFile(folder), toJSON());
}

std::vector<WidgetSnapshot::Entry> WidgetSnapshot::mergedEntries(const std::vector<Entry>& of) const
{
    std::vector<Entry> merged = of;
    if (!strips.empty())
        for (Entry& entry : merged)
            if (entry.content.kind == WidgetContent::Kind::status)
                entry.content.strip = inForce(strips, entry.date)->strip;
    return merged;
}

std::vector<WidgetSnapshot::Entry> WidgetSnapshot::entriesFrom(Time date, std::vector<Entry> entries)
{
    if (!entries.empty()) {
        entries.erase(entries.begin(), inForce(entries, date));
        // Dated anew so that the timeline starts at `date`, whether the entry began earlier or is
        // the first of the future ones.
        entries.front().date = date;
    }
    return entries;
}

WidgetSnapshot::Plan WidgetSnapshot::planTimeline(Time now, const WidgetClock& current) const
{
    if (quit)
        return {{{now, notRunning}}, std::nullopt};
    const double awake = age(current);
    const double known = awake > 0 ? awake : 0; // also where it is no number
    // No reload date here: waiting longer can't make a stale snapshot fresh.
    if (known >= staleAfter)
        return {entriesFrom(now, staleEntries.empty() ? mergedEntries(entries) : staleEntries), std::nullopt};

    // At an age of 900 the snapshot turns stale in 300 seconds, so the widget asks again then.
    Plan plan{{}, now + (staleAfter - known)};
    // Later entries are compared with the last one kept, not with their neighbour, so a run of
    // equal looks shrinks to its first entry.
    for (Entry& entry : entriesFrom(now, mergedEntries(entries)))
        if (plan.entries.empty() || entry.date <= now + liveWindow ||
            entry.content.renderKey() != plan.entries.back().content.renderKey())
            plan.entries.push_back(std::move(entry));
    return plan;
}

std::optional<WidgetContent> WidgetSnapshot::contentAt(Time date) const
{
    if (quit)
        return notRunning;
    if (entries.empty())
        return std::nullopt;
    return mergedEntries({*inForce(entries, date)}).front().content.asOf(date);
}

} // namespace corvane

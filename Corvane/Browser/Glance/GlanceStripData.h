#pragma once

#include "CorvaneAppModel/GlanceStripGeometry.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class Glance;
struct BrowserText;

/// What the week strip shows, worked out once for each At a Glance result. Maps are keyed by backup numbers; a slot's
/// key is its `lastBackupID`.
struct GlanceStripData {
    using Texts = std::map<std::int64_t, std::string>;

    /// The strip's content at one resolution.
    struct Bars {
        GlanceStripGeometry::Slots slots;
        Texts help;  // every slot's tooltip
        Texts notes; // why a slot's changes are missing, where that can be told
        GlanceStripGeometry::Marks marks;
        std::int64_t maxCount = 0; // that the tallest bar stands for
        GlanceStripGeometry::Breaks breaks;

        /// The slot's tooltip followed by its note; empty for an unknown key.
        std::string barHelp(std::int64_t key) const;

        friend bool operator==(const Bars&, const Bars&) = default;
    };

    Bars backups; // a slot for each backup
    Bars days;    // a slot for each day before today, for a narrow strip; may have no slots
    bool hasToday = false;
    bool byDate = false; // it reaches further back than usual: days are named by number, and long gaps are marked
    platform::Time since;
    std::map<std::int64_t, SpanningSet> inner;  // the stretch of each slot that is listed with a later backup
    std::map<std::int64_t, std::int64_t> runOf; // the key of the unknown run that holds a backup
    std::map<std::int64_t, std::int64_t> dayOf; // the key of the day's slot that shows a backup

    GlanceStripData(const Glance& glance, const BrowserText& text);

    /// Whether a slot of either resolution has this key.
    bool showsSlot(std::int64_t key) const { return backups.help.contains(key) || days.help.contains(key); }
    /// The key of the slot that shows the backup; nothing where none does.
    std::optional<std::int64_t> slotKey(std::int64_t backup) const;

    friend bool operator==(const GlanceStripData&, const GlanceStripData&) = default;
};

} // namespace corvane

/*
 * Builds the sample values that the widget tests share: a content with all its fields set, one
 * with just a headline, and a snapshot made of both. Each call returns a fresh value, so a test
 * may change its own. Several tests expect these exact texts, times and positions, so a change
 * here must be followed there.
 */
#pragma once

#include "WidgetModel/WidgetSnapshot.h"

namespace samples {

/// A content with every field filled.
inline corvane::WidgetContent fullContent()
{
    using namespace corvane;
    WidgetContent content;
    content.kind = WidgetContent::Kind::status;
    content.badge = WidgetContent::Badge::protected_;
    // This and `firstBackup` are false by default. They are true here so that a reader that loses
    // them is noticed.
    content.attention = true;
    content.headline = "Backed up";
    content.subtitle = WidgetText{"Studio · \uFFFC ago", "Studio \uFFFC", "\uFFFC ago"};
    content.wideSubtitle = WidgetText{"Backed up to Studio \uFFFC ago", {}, {}};
    content.footLine = WidgetLine{"next", "clock", "Next backup 15:00", false, WidgetLink::health};
    content.lines = {{"pending", "doc.badge.clock", "12 not backed up yet", false, WidgetLink::notBackedUpYet},
        {"risk", "exclamationmark.triangle", "3 last copies at risk", true, WidgetLink::lastCopyAtRisk}};
    content.strip = WidgetStrip{
        {{"Thu", "2", true, 12, 0, 0, false, false}, {"Today", "3", false, 4, 1, 2, true, true}}, "Last 14 days", "Jan",
        "Backups", "Didn’t finish or stalled", "Attempts not known", "Not known", "week", "two weeks"};
    content.stripNote = "Needs Full Disk Access";
    content.facts = {{"span", "Backups go back to", "3 Sep (35 days)", WidgetLink::health}, {"plain", "a", "b", {}}};
    content.checked = "Checked 14:22";
    content.link = WidgetLink::notBackedUpYet;
    content.accessibilityLabel = "Backed up, Studio, \uFFFC ago";
    content.firstBackup = true;
    // The quarter of a second shows whether fractions survive being written and read.
    content.elapsed = WidgetElapsed{{1'700'000'000.25}, "en_US"};
    return content;
}

inline corvane::WidgetContent plainContent(const std::string& headline)
{
    corvane::WidgetContent content;
    content.headline = headline;
    return content;
}

inline corvane::WidgetSnapshot snapshot()
{
    corvane::WidgetSnapshot snapshot;
    snapshot.writtenAt = {1'700'000'100.123456};
    snapshot.clock = {5000.5, "A"};
    // The order matters: tests expect the full content at index 0 and the plain one, with its
    // optional fields absent, at index 1.
    snapshot.entries = {{{1'700'000'100}, fullContent()}, {{1'700'003'600}, plainContent("Later")}};
    // The second item has no strip, to cover the case where its key is missing from the JSON.
    snapshot.strips = {{{1'700'000'100}, fullContent().strip}, {{1'700'050'000}, {}}};
    snapshot.staleEntries = {{{1'700'000'100}, plainContent("Not checked since 11:40")}};
    snapshot.notRunning = plainContent("Quillmere isn’t running");
    return snapshot;
}

} // namespace samples

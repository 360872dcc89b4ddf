#pragma once

#include "Platform/Foundation/Time.h"
#include "WidgetModel/WidgetLink.h"
#include "WidgetModel/WidgetStrip.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// A text whose beginning, a disk's name, may be drawn apart from the rest where the whole doesn't fit.
struct WidgetText {
    std::string full;
    std::optional<std::string> name;
    std::optional<std::string> detail;

    friend bool operator==(const WidgetText&, const WidgetText&) = default;
};

struct WidgetLine {
    std::string id;
    std::string symbol;
    std::string text;
    bool attention = false;
    WidgetLink link = WidgetLink::glance;

    friend bool operator==(const WidgetLine&, const WidgetLine&) = default;
};

struct WidgetFact {
    std::string id;
    std::string label;
    std::string value;
    std::optional<WidgetLink> link;

    friend bool operator==(const WidgetFact&, const WidgetFact&) = default;
};

/// A duration that counts up live in the widget. Texts hold `marker` where it belongs.
struct WidgetElapsed {
    static constexpr std::string_view marker = "\uFFFC";

    platform::Time since;
    std::string locale; // identifier of the locale that the duration is written in

    /// From `since` to `date`, in whole minutes: "125 min".
    std::string duration(platform::Time date) const;
    /// The text with the duration in place of each marker.
    std::string resolve(std::string_view text, platform::Time date) const;

    friend bool operator==(const WidgetElapsed&, const WidgetElapsed&) = default;
};

/// All that the widget shows at one time, in finished words.
struct WidgetContent {
    enum class Kind { status, notRunning, stale };
    enum class Badge { protected_, inProgress, attention, unknown, notRunning, stale };

    Kind kind = Kind::status;
    Badge badge = Badge::unknown;
    bool attention = false; // it needs the user's attention
    std::string headline;
    std::optional<WidgetText> subtitle;
    std::optional<WidgetText> wideSubtitle; // in its place where there is room
    std::optional<WidgetLine> footLine;
    std::vector<WidgetLine> lines;
    std::optional<WidgetStrip> strip;
    std::optional<std::string> stripNote; // where there is no strip
    std::vector<WidgetFact> facts;
    std::optional<std::string> checked;
    WidgetLink link = WidgetLink::glance;
    std::string accessibilityLabel;
    bool firstBackup = false; // no destination has a backup yet
    std::optional<WidgetElapsed> elapsed;

    /// The content as it reads at `date`, with live durations frozen.
    WidgetContent asOf(platform::Time date) const;

    /// Equal for two contents whose difference isn't worth a reload of the widget.
    std::string renderKey() const;

    friend bool operator==(const WidgetContent&, const WidgetContent&) = default;
};

/// Their names in the snapshot file.
constexpr auto caseNames(WidgetContent::Kind)
{
    return std::to_array<std::string_view>({"status", "notRunning", "stale"});
}
constexpr auto caseNames(WidgetContent::Badge)
{
    return std::to_array<std::string_view>({"protected", "inProgress", "attention", "unknown", "notRunning", "stale"});
}

} // namespace corvane

#pragma once

#include "Platform/Widgets/WidgetConfiguration.h"
#include "Platform/Widgets/WidgetPicture.h"

#include <nlohmann/json.hpp>

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

/// The messages between a widget's program and its host, as lines of JSON. Private to the layer.

template <class Value>
struct nlohmann::adl_serializer<std::optional<Value>> {
    static void to_json(json& object, const std::optional<Value>& value) { object = value ? json(*value) : json(); }
    static void from_json(const json& object, std::optional<Value>& value)
    {
        value = object.is_null() ? std::nullopt : std::optional(object.get<Value>());
    }
};

namespace platform {

inline void to_json(nlohmann::json& object, const Time& time) { object = time.seconds; }
inline void from_json(const nlohmann::json& object, Time& time) { time.seconds = object.get<double>(); }

} // namespace platform

namespace platform::ui {

NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Rect, x, y, width, height)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(WidgetLook, family, mode, colorScheme, scale, now)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(WidgetPicture::Area, frame, label, url)

/// The host's questions: which widgets there are; what one shows, and when; a picture of an entry that was given last.
struct WidgetRequest {
    enum class Kind { widgets, entries, picture };

    Kind request = Kind::widgets;
    std::string kind;
    WidgetConfiguration::Question question = WidgetConfiguration::Question::timeline;
    bool isPreview = false;
    std::size_t entry = 0;
    WidgetLook look;
};
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(WidgetRequest, request, kind, question, isPreview, entry, look)

struct WidgetDescription {
    std::string kind;
    std::string displayName;
    std::string description;
    std::vector<WidgetFamily> supportedFamilies;
};
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(WidgetDescription, kind, displayName, description, supportedFamilies)

using WidgetDates = WidgetTimeline<Time>;
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(WidgetDates, entries, reloadAfter)

/// Followed by the picture's pixels, row by row.
struct WidgetPictureLine {
    int width = 0;
    int height = 0;
    std::string url;
    std::vector<WidgetPicture::Area> areas;
    std::optional<double> changesAfter;
};
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(WidgetPictureLine, width, height, url, areas, changesAfter)

} // namespace platform::ui

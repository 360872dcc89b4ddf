#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/Glance/GlanceItem.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

/// A row of At a Glance: a deleted or changed document, or a folder that stands for several.
struct GlanceRow {
    std::shared_ptr<const GlanceItem> item; // shared with its page, since a folder may hold thousands
    BrowserText text;
    std::optional<std::string> parent = {}; // the folder of the open row under which it stands
    std::optional<bool> expanded = {};      // a folder's row alone
    platform::ui::Handler<> toggle = {};
    double timeWidth = 0; // of the page's widest time, so that the notes of all rows end below each other

    /// The width that the item's time needs.
    static double timeWidthOf(const GlanceItem& item, const BrowserText& text);

    std::string title() const;
    std::string subtitle() const;

    platform::ui::Element body() const;
};

struct GlanceSectionHeader {
    std::string title;
    std::string icon;

    platform::ui::Element body() const;

    friend bool operator==(const GlanceSectionHeader&, const GlanceSectionHeader&) = default;
};

} // namespace corvane

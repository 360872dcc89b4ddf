#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/FileHistory.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

namespace corvane {

/// An item's history as a time line of cards, oldest first. It scrolls sideways and starts at the selected card.
struct VersionStrip {
    std::shared_ptr<const FileHistory> history;
    std::optional<std::int64_t> selected; // versions are named by `FileVersion::id`
    BrowserText text;
    bool attention = false;                               // what isn't backed up yet gets the attention colour
    std::map<std::int64_t, platform::Time> lastCopy = {}; // when thinning removes a version's last backup
    bool reading = false;                                 // the unknown backups are being read
    platform::ui::Handler<void(std::int64_t)> pick = {};

    platform::ui::Element body() const;

    friend bool operator==(const VersionStrip&, const VersionStrip&) = default;
};

} // namespace corvane

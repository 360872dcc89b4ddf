#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <cstdint>

namespace corvane {

/// The change list's line for backups whose changes are listed with a later backup. Its link calls `reveal` with that
/// backup. Empty for every other header.
struct InnerBackupLine {
    ChangeGroup::Header header;
    BrowserText text;
    platform::ui::Handler<void(std::int64_t)> reveal;

    platform::ui::Element body() const;
};

} // namespace corvane

#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

/// The line above a group of the change list: its backup, and what is uncertain or missing in it.
struct GroupHeader {
    std::shared_ptr<const ChangeGroup> group; // shared with its listing, since a group may be large
    BrowserText text;
    bool attention = false; // the backups' status calls for attention
    bool backingUp = false;

    platform::ui::Element body() const;
};

} // namespace corvane

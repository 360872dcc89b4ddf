#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class FindInBackupsModel;

/// The fields of Find in Backups: Folder, Name and Last had it.
struct FindInBackupsForm {
    std::shared_ptr<FindInBackupsModel> sheet;
    BrowserText text;

    platform::ui::Element body() const;
};

} // namespace corvane

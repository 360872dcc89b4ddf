#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class FindInBackupsModel;

/// The shown entries of the listed folder. It is as high as its rows need, up to a limit, and gives way in a low
/// window.
struct FindInBackupsTable {
    std::shared_ptr<FindInBackupsModel> sheet;
    BrowserText text;

    platform::ui::Element body() const;

    friend bool operator==(const FindInBackupsTable&, const FindInBackupsTable&) = default;
};

} // namespace corvane

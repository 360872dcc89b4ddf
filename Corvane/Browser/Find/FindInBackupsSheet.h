#pragma once

#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;
class FindInBackupsModel;

/// The sheet Find in Backups: the form, what the lookup has found, and the buttons. It stops the lookup when it goes
/// away.
struct FindInBackupsSheet {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<FindInBackupsModel> sheet;

    platform::ui::Element body() const;

    friend bool operator==(const FindInBackupsSheet&, const FindInBackupsSheet&) = default;
};

} // namespace corvane

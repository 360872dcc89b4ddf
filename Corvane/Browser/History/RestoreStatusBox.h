#pragma once

#include "CorvaneAppModel/RestoreState.h"
#include "CorvaneAppModel/VersionKey.h"
#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The progress of a restore with its Cancel button, its result, or its error.
struct RestoreStatusBox {
    std::shared_ptr<BrowserModel> model;
    VersionKey key;
    RestoreState restore;

    platform::ui::Element body() const;
};

} // namespace corvane

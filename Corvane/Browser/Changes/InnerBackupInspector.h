#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/ChangeGroup.h"

#include <memory>

namespace corvane {

class BrowserModel;

/// The inspector of a selected `InnerBackupLine`: where the backup's changes are listed, and why. Empty for the header
/// of any other group.
struct InnerBackupInspector {
    std::shared_ptr<BrowserModel> model;
    ChangeGroup::Header header;

    platform::ui::Element body() const;

    friend bool operator==(const InnerBackupInspector&, const InnerBackupInspector&) = default;
};

} // namespace corvane

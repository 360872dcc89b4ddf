#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Sources/Browse/ChangeListRow.h"

#include <memory>
#include <string>

namespace corvane {

/// The chevron of a row that opens. It takes 10 by 16 points, and takes clicks in a larger area. Screen readers skip
/// it: the row carries `disclosureSpeech`.
struct DisclosureButton {
    bool expanded = false;
    platform::ui::Handler<> toggle;

    platform::ui::Element body() const;
};

/// Makes a row one element for screen readers, with its state and the action that opens or closes it.
platform::ui::Modifier disclosureSpeech(bool expanded, platform::ui::Handler<> toggle);

/// A folder or package that stands for several changes.
struct FolderRowView {
    std::shared_ptr<const FolderRow> row; // shared with its listing, since an open folder may be large
    std::string title;
    bool expanded = false;
    bool atLeast = false; // the list limit cut the group, so the counts are lower bounds
    platform::ui::Handler<> toggle;

    platform::ui::Element body() const;
};

/// The row that collects a group's hidden changes.
struct HiddenHeaderRow {
    ChangeCounts counts;
    bool expanded = false;
    platform::ui::Handler<> toggle;

    platform::ui::Element body() const;
};

} // namespace corvane

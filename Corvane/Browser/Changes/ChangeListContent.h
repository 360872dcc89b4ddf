#pragma once

#include "Corvane/Browser/Changes/ChangeList.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "CorvaneAppModel/ChangeRows.h"
#include "Platform/Interface/Lists.h"

#include <memory>
#include <string>
#include <vector>

namespace corvane {

/// A change list's rows, laid out once for the model's open rows, and the views that show them.
class ChangeListContent {
public:
    /// Reads the model's open rows and level errors, so it belongs in a view's `body()`.
    explicit ChangeListContent(ChangeList list);

    /// The sections keep `content` alive.
    static std::vector<platform::ui::ListSection> sections(const std::shared_ptr<const ChangeListContent>& content);

    /// Null for the rows that belong to no group's layout, and for unknown ids.
    const ChangeRows::Row* row(const std::string& id) const;

private:
    platform::ui::Element rowView(const ChangeRows::Row& row, const ChangeGroup& group) const;
    platform::ui::ListRows closingRows() const;

    const ChangeList list_;
    BrowserText text_;
    ChangeRows::OpenRows expanded_;
    std::vector<std::vector<ChangeRows::Row>> rows_; // by group
};

} // namespace corvane

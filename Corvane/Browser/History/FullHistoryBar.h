#pragma once

#include "Platform/Interface/Element.h"

#include <memory>

namespace corvane {

class BrowserModel;
struct FileHistory;

/// Says how far a history reaches and offers to read the rest from the backups; shows that read's progress, or why it
/// stopped short.
struct FullHistoryBar {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const FileHistory> history;
    bool isFromFindInBackups = false;

    platform::ui::Element body() const;
};

} // namespace corvane

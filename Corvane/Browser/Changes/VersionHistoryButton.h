#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"

#include <memory>
#include <string>

namespace corvane {

class BrowserModel;
struct FileHistory;

/// Opens the item's file history; shows how many versions it has.
struct VersionHistoryButton {
    VersionHistoryButton(std::shared_ptr<BrowserModel> model, const FileHistory& history, const BrowserText& text);

    std::shared_ptr<BrowserModel> model;
    std::string path;
    std::string versionCount;

    platform::ui::Element body() const;
};

} // namespace corvane

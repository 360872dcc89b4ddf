#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/FindInBackupsHint.h"

#include <string>

/// The views that offer Find in Backups where the index falls short.
namespace corvane {

/// "Find in Backups…", the title of every button that opens it.
std::string findInBackupsButtonTitle();

/// Above search results: why the index may not hold what was searched for.
struct FindInBackupsBanner {
    FindInBackupsHint hint;
    bool hasResults = false;
    BrowserText text;
    platform::ui::Handler<> open;

    platform::ui::Element body() const;
};

/// The same offer in one line, under search results.
struct FindInBackupsFootnote {
    platform::ui::Handler<> open;

    platform::ui::Element body() const;
};

/// On a page that has nothing to list because backups are not indexed. `choose` asks for a folder.
struct FindInBackupsCard {
    platform::ui::Handler<> choose;

    platform::ui::Element body() const;
};

} // namespace corvane

#include "Corvane/Browser/Changes/VersionHistoryButton.h"

#include "Corvane/Browser/Changes/InspectorParts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Numbers.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

VersionHistoryButton::VersionHistoryButton(
    std::shared_ptr<BrowserModel> browser, const FileHistory& history, const BrowserText& text)
    : model(std::move(browser)), path(history.path)
{
    const std::int64_t count = std::ssize(history.versions);
    if (history.isComplete()) {
        versionCount = platform::numberText(count, text.locale);
    } else {
        // tr: The inspector's Version History button: a lower bound of versions.
        versionCount = UILanguage::localized({"at least %lld", count});
    }
}

Element VersionHistoryButton::body() const
{
    // tr: The inspector's button that opens a file's history.
    return InspectorLink{{Text(UILanguage::localized("Version History")) | fillWidth(Horizontal::leading),
                             Text(versionCount) | foreground(Color::secondary) | idealSize()},
        [this] { model->openHistory(path); }};
}

} // namespace corvane

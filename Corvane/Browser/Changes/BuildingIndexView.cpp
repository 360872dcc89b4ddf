#include "Corvane/Browser/Changes/BuildingIndexView.h"

#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {

Element BuildingIndexView::body() const
{
    std::string description;
    if (progress.bar) {
        // tr: Under “Quillmere is still building its index”.
        description = UILanguage::localized("Changes appear here once a backup has been indexed.");
    } else {
        // tr: Under “Quillmere is still building its index”. %@: what the index does now, a sentence of its own.
        description = UILanguage::localized({"Changes appear here once a backup has been indexed. %@", progress.text});
    }
    const auto progressView = [&](const BuildProgress::Bar& bar) {
        return VStack({.spacing = 6},
                   {
                       ProgressBar(bar.fraction) | frame({.width = 300}),
                       Text(progress.text) | idealHeight(),
                       when(progress.detail,
                           [](const std::string& detail) {
                               return Text(detail) | equalDigits() | foreground(Color::secondary) | idealHeight();
                           }),
                   }) |
               font(Font::callout) | speech({.children = Speech::Children::combined});
    };
    // tr: Title of an empty page before the first backup is indexed.
    return EmptyPage(UILanguage::localized("Quillmere is still building its index"), "hourglass", description,
        {VStack({.spacing = 20}, {when(progress.bar, progressView),
                                     when(findInBackups, [&] { return FindInBackupsCard{findInBackups}; })})});
}

} // namespace corvane

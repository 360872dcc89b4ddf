#include "Corvane/Browser/Glance/GlanceEmptyState.h"

#include "Corvane/Browser/Find/FindInBackupsBanner.h"
#include "Corvane/Browser/Find/FindInBackupsFolder.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Views.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

Element noBackupsPage(const Glance& glance)
{
    // tr: Title of At a Glance without a backup in its days. %lld: 7.
    return EmptyPage(localized({"No backups in the last %lld days", glance.days}), "clock.badge.questionmark",
        // tr: Under “No backups in the last 7 days”.
        localized({"At a Glance lists the documents of the backups made in the last %lld days.", glance.days}));
}

std::string noDocumentsTitle(const Glance& glance, const BrowserText& text)
{
    if (std::ranges::any_of(glance.tallies, &GlanceBackupTally::hasFolderChange))
        return foldersAddedOrDeleted();
    if (2 * glance.unknownBackups().size() > glance.backups.size())
        return changesNotKnown();
    if (glance.isExtended)
        // tr: Title of At a Glance where it lists nothing and reaches further back than usual. %@: “16 Nov”.
        return localized({"No documents deleted or changed in the backups since %@", text.shortDay(glance.since)});
    // tr: Title of At a Glance where it lists nothing. %lld: 7.
    return localized({"No documents deleted or changed in the backups of the last %lld days", glance.days});
}

std::string notIndexedMessage(const Glance& glance, const BrowserText& text)
{
    if (glance.isExtended)
        // tr: At a Glance with no backup indexed, where it reaches further back than usual. %@: “16 Nov”.
        return localized({counted("Quillmere hasn’t indexed the %lld backup since %@.",
                              "Quillmere hasn’t indexed the %lld backups since %@."),
            glance.backups.size(), text.shortDay(glance.since)});
    // tr: At a Glance with no backup indexed. The numbers: the backups, and 7.
    return localized({counted("Quillmere hasn’t indexed the %lld backup of the last %lld days.",
                          "Quillmere hasn’t indexed the %lld backups of the last %lld days."),
        glance.backups.size(), glance.days});
}

} // namespace

Element GlanceEmptyState::body() const
{
    if (glance->backups.empty())
        return noBackupsPage(*glance);

    const BrowserText text = model->text();
    if (glance->hasKnownBackup()) {
        return EmptyPage(noDocumentsTitle(*glance, text), "doc.text.magnifyingglass",
            // tr: At a Glance where it lists nothing. %@: “3 visible changes and 40 hidden changes in these backups.”
            localized({"%@ All Changes lists every change.", BrowserText::glanceFooter(*glance)}),
            {showAllChangesButton(model)});
    }
    if (glance->unknownWithSeveralDestinations.empty())
        return EmptyPage(changesNotKnown(), "questionmark.circle", notIndexedMessage(*glance, text));

    // tr: After “Quillmere hasn’t indexed the 9 backups of the last 7 days.”
    const std::string waits = localized({"Scanning older backups waits while more than one backup disk is in use. "
                                         "Search, Find in Backups and Version History still read the backups."});
    return EmptyPage(changesNotKnown(), "questionmark.circle", sentences({notIndexedMessage(*glance, text), waits}),
        {FindInBackupsCard{[this] { findInChosenFolder(model); }}});
}

Element showAllChangesButton(const std::shared_ptr<BrowserModel>& model)
{
    // tr: Button of At a Glance that opens the page All Changes.
    return Button(
        localized({"Show All Changes"}), [model] { model->setSection(BrowserSection::filter(ChangeFilter::all)); });
}

} // namespace corvane

#include "Corvane/Browser/Changes/ChangeBrowser.h"

#include "Corvane/Browser/Changes/BuildingIndexView.h"
#include "Corvane/Browser/Changes/ChangeInspector.h"
#include "Corvane/Browser/Changes/ChangeList.h"
#include "Corvane/Browser/Changes/FollowingInspector.h"
#include "Corvane/Browser/Changes/InnerBackupInspector.h"
#include "Corvane/Browser/Changes/PinnedFolderNote.h"
#include "Corvane/Browser/Find/FindInBackupsFolder.h"
#include "Corvane/Browser/Glance/GlanceView.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Risk/RiskView.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

// tr: Beside the spinner while a page loads.
Element loadingPage() { return Spinner(Text(UILanguage::localized("Loading changes…"))) | fill(); }

Element errorPage(const std::string& message)
{
    // tr: Title over the error of loading a page.
    return EmptyPage(UILanguage::localized("Changes can’t be read"), "exclamationmark.triangle", message);
}

/// An empty listing means "nothing at risk" only where the backups could be judged.
Element emptyRiskPage(const RiskListing* risk)
{
    if (!risk || !(risk->noBackupList || risk->severalDestinations)) {
        // tr: Title of Last Copy at Risk where it lists nothing.
        return EmptyPage(UILanguage::localized("Nothing found at risk"), "exclamationmark.triangle",
            // tr: Under “Nothing found at risk”.
            UILanguage::localized("Quillmere found no document whose last backed-up copy is about to be removed, in "
                                  "the backups it has indexed."));
    }
    std::string reason;
    if (risk->severalDestinations) {
        // tr: Under “Can’t tell what is at risk”.
        reason = UILanguage::localized(
            "With several backup disks, Quillmere can’t tell when a document’s last backed-up copy will be removed.");
    } else {
        // tr: Under “Can’t tell what is at risk”.
        reason = UILanguage::localized("Without Time Machine’s list of backups, Quillmere can’t tell when a document’s "
                                       "last backed-up copy will be removed.");
    }
    // tr: Title of the Last Copy at Risk page when no backup could be judged.
    return EmptyPage(UILanguage::localized("Can’t tell what is at risk"), "exclamationmark.triangle", reason);
}

Element emptySectionPage(const BrowserModel& model)
{
    const BrowserSection& section = model.section;
    if (section.isLocation()) {
        // tr: Title of a location's page without changes. %@: the location's name.
        return EmptyPage(UILanguage::localized({"No changes in %@", model.locationTitle(section.path)}), "folder",
            // tr: Under “No changes in …”.
            UILanguage::localized("Nothing changed here in the indexed backups."));
    }
    if (section == BrowserSection::filter(ChangeFilter::deleted))
        // tr: Title of the page Deleted where it lists nothing.
        return EmptyPage(UILanguage::localized("Nothing deleted"), "trash",
            // tr: Under “Nothing deleted”.
            UILanguage::localized("No deletions in the indexed backups."));
    if (section.isRisk())
        return emptyRiskPage(model.risk->get());
    // tr: Title of All Changes where it lists nothing.
    return EmptyPage(UILanguage::localized("No changes yet"), "clock.arrow.circlepath",
        UILanguage::localized(
            // tr: Under “No changes yet”. %@: what the index does now, a sentence of its own.
            {"Changes appear here once Quillmere has indexed a backup. %@", model.buildProgress().text}));
}

/// The section's own page; empty while the model has nothing to list for it.
Element loadedPage(const ChangeBrowser& browser)
{
    const auto& model = browser.model;
    if (model->section->isGlance()) {
        return when(*model->glance, [&] { return GlanceView{model, *model->glance, browser.status}; });
    }
    if (model->section->isRisk())
        return when(*model->risk && !(*model->risk)->items.empty(), [&] { return RiskView{model, *model->risk}; });
    return when(*model->listing && !(*model->listing)->isEmpty(), [&] {
        // Each section has a list of its own, which starts at its selection and not where the last one was scrolled to.
        const BrowserSection listed = model->listingSection->value_or(model->section);
        return ChangeList{model, *model->listing, browser.status.attention, browser.status.backingUp} |
               identity(std::string(caseName(listed.changeFilter)) + listed.path);
    });
}

/// A view of its own, so that a new selection does not rebuild the page.
struct InspectedPage {
    std::shared_ptr<BrowserModel> model;
    bool attention = false;
    Element page;

    Element body() const
    {
        if (const auto& selected = *model->resolvedSelection) {
            return page | FollowingInspector{selected->change.id(), [this, change = selected->change] {
                                                 return ChangeInspector{model, change, attention};
                                             }};
        }
        if (const ChangeGroup* group = model->selectedInnerGroup())
            return page | FollowingInspector{BrowserSelection::innerID(*group), [this, header = group->header] {
                                                 return InnerBackupInspector{model, header};
                                             }};
        return page | FollowingInspector{};
    }
};

Element sectionPage(const ChangeBrowser& browser)
{
    const auto& model = browser.model;
    const BrowseReadiness& readiness = model->readiness;
    if (readiness.state() == BrowseReadiness::State::building) {
        return BuildingIndexView{model->buildProgress(), [model] {
                                     if (const auto folder = chooseFindInBackupsFolder())
                                         model->openFindInBackups(std::nullopt, *folder);
                                 }};
    }
    if (Element page = loadedPage(browser))
        return page;
    if (readiness.state() == BrowseReadiness::State::checking)
        return loadingPage();
    if (readiness.state() != BrowseReadiness::State::ready)
        return errorPage(readiness.message());
    if (model->isLoading)
        return loadingPage();
    return *model->loadError ? errorPage(**model->loadError) : emptySectionPage(*model);
}

} // namespace

Element ChangeBrowser::body() const
{
    return InspectedPage{model, status.attention, sectionPage(*this) | topInset(PinnedFolderNote{model})};
}

} // namespace corvane

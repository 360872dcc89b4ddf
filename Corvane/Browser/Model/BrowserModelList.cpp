/*
 * Switches sections, loads the listing of changes and keeps the selection fitting to what is
 * shown. reload picks the load for the current section; beginSectionLoad hands out a token and
 * endSectionLoad uses it to reject overtaken answers. applyListing stores the result, restores
 * open levels and selection, and carries out a pending request to reveal a backup. The selection
 * has two parts, the id and what it resolves to, and the second is worked out again when the id or
 * the listing changes.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"

#include <algorithm>

namespace corvane {

void BrowserModel::setSection(BrowserSection shown)
{
    if (!section.set(std::move(shown)))
        return;
    // A pending reveal survives only a switch to all changes, which is the section showBackup
    // opens for it.
    if (*section != BrowserSection::filter(ChangeFilter::all))
        backupToReveal_.reset();
    // Lets resolveSelection keep the resolved item while the new section has not loaded and the id
    // cannot be found.
    keptAcrossSwitch_ = selection;
    setMode(BrowserMode::list());
    setQuery("");
    // Must run before the clear below, since expandedByUser uses hiddenOpenedByPin_ to leave out
    // the rows a pin opened.
    expanded = expandedByUser();
    hiddenOpenedByPin_.clear();
    hiddenSeenByPin_.clear();
    resolveSelection(true);
    if (!isRestoringKept_)
        reload(false);
}

/// Also leaves a search or a file's history where the section is the current one.
void BrowserModel::showSection(const BrowserSection& shown)
{
    // Returns early if the section is unchanged, so the query and mode are reset here as well.
    setSection(shown);
    setQuery("");
    setMode(BrowserMode::list());
}

void BrowserModel::setSelection(OptionalText id)
{
    if (!selection.set(std::move(id)))
        return;
    resolveSelection(false);
    loadSelectionHistory(mode->isList());
}

void BrowserModel::resolveSelection(bool withHistory)
{
    auto resolved = BrowserSelection::resolve(selection, section, glance->get(), risk->get(), listing->get());
    // Returning here leaves the old resolvedSelection in place until finishSectionApply ends the
    // switch.
    if (!resolved && *selection && *selection == keptAcrossSwitch_)
        return;
    resolvedSelection = std::move(resolved);
    if (withHistory)
        loadSelectionHistory(false);
}

void BrowserModel::reload(bool quiet)
{
    if (section->isGlance())
        return reloadGlance(quiet);
    if (section->isRisk())
        return reloadRisk(quiet);
    const std::optional<ChangeQuery> request = changeQuery();
    // A section with no query, such as health, starts no load.
    if (!request)
        return;
    startLoad(
        tasks_, "Browser: list", [source = source, request] { return source->changes(*request); },
        [this, load = beginSectionLoad(quiet)](LoadAnswer<ChangeListing> answer) {
            if (endSectionLoad(load))
                applyListing(std::move(answer));
        });
}

BrowserModel::SectionLoad BrowserModel::beginSectionLoad(bool quiet)
{
    // A quiet load doesn't raise the flag, but endSectionLoad clears it for either kind. A quiet
    // load that overtakes a loud one therefore still ends the loading state.
    if (!quiet)
        isLoading = true;
    return {++listGeneration_, section};
}

bool BrowserModel::endSectionLoad(const SectionLoad& load)
{
    // isLoading stays untouched here because it belongs to the newer load.
    if (load.generation != listGeneration_)
        return false;
    isLoading = false;
    // The section can change without a newer load starting, so the generation alone does not prove
    // that the answer is still wanted.
    return load.section == *section;
}

void BrowserModel::noteLoadSucceeded()
{
    updateToday();
    loadError = std::nullopt;
    BrowseReadiness next = readiness;
    next.noteLoaded();
    readiness = std::move(next);
}

void BrowserModel::noteLoadFailed(const LoadFailure& failure)
{
    // Shown only while the readiness, which may become known later, has nothing to say.
    loadError = failure.isIndexUnopened() ? std::nullopt : OptionalText(failure.message());
    setSelection(std::nullopt);
}

void BrowserModel::finishSectionApply()
{
    // Must come before resolveSelection, which would otherwise go on keeping an item that the
    // loaded section doesn't have.
    keptAcrossSwitch_.reset();
    resolveSelection(true);
}

ChangeQuery BrowserModel::listQuery(ChangeFilter filter, OptionalText location) const
{
    return {filter, std::move(location), false, listLimit, overrides, backupLimit};
}

std::optional<ChangeQuery> BrowserModel::changeQuery() const
{
    if (section->isGlance() || section->isRisk() || section->isHealth())
        return std::nullopt;
    return listQuery(section->changeFilter, section->isLocation() ? OptionalText(section->path) : std::nullopt);
}

void BrowserModel::applyListing(LoadAnswer<ChangeListing> answer)
{
    // Taken out before the outcome is known, so a failed load does not leave a reveal behind for a
    // later listing.
    const std::optional<std::int64_t> backup = std::exchange(backupToReveal_, std::nullopt);
    if (!answer.value) {
        storeListing(nullptr);
        listingSection = std::nullopt;
        noteLoadFailed(answer.failure);
        return finishSectionApply();
    }

    ChangeListing next = std::move(*answer.value);
    // Equal counts prove equal contents only if one section includes the other, which two locations need not.
    const BrowserSection everything = BrowserSection::filter(ChangeFilter::all);
    // Compared before listingSection is overwritten below. The same section means a refresh, a
    // different one means a switch.
    const bool isRefresh = *listingSection == *section;
    if (*listing && (isRefresh || *listingSection == everything || *section == everything))
        next = BrowserSelection::carryLoadedLevels(std::move(next), **listing, isRefresh);
    listingSection = std::optional(*section);
    const OptionalText belowLink =
        *listing && isRefresh ? BrowserSelection::rowInPlaceOfLink(selection, **listing, next, expanded) : std::nullopt;
    // An equal listing keeps its pointer, so nothing is replaced or resolved again here.
    if (!*listing || next != **listing)
        storeListing(std::make_shared<const ChangeListing>(std::move(next)));
    levelErrors.set({});
    noteLoadSucceeded();
    // Needs the listing and listingSection stored above, and returns early if the section differs.
    applyPinStates();
    loadExpandedLevels(true);
    if (belowLink && belowLink != *selection)
        scrollTarget = std::optional(ChangeRows::ScrollTarget{*belowLink, true});
    setSelection(belowLink ? belowLink : BrowserSelection::keptAfterListing(**listing, selection, expanded));
    // Comes after the selection has been restored, so the revealed backup has the last word.
    if (backup)
        revealInListing(*backup);
    finishSectionApply();
}

void BrowserModel::storeListing(std::shared_ptr<const ChangeListing> value)
{
    listing = std::move(value);
    // The resolved selection was taken from the old listing, so it is looked up again in the new
    // one.
    resolveSelection(true);
}

void BrowserModel::setListLimit(std::int64_t limit)
{
    // A new limit updates the coverage and the older-changes offer but not the listing, which the
    // caller has to reload.
    if (listLimit.set(limit)) {
        reloadAllChangesCoverage();
        applyOlderChanges();
    }
}

void BrowserModel::setBackupLimit(std::int64_t limit)
{
    if (backupLimit.set(limit)) {
        reloadAllChangesCoverage();
        applyOlderChanges();
    }
}

void BrowserModel::showMoreBackups()
{
    setBackupLimit(backupLimit + BrowserKept::defaultBackupLimit);
    reload(true);
}

bool BrowserModel::revealInListing(std::int64_t backup)
{
    const auto reveal = *listing ? BrowserSelection::reveal(backup, **listing, expanded) : std::nullopt;
    if (!reveal)
        return false;
    if (reveal->scrollTarget)
        scrollTarget = reveal->scrollTarget;
    setSelection(reveal->selection);
    return true;
}

void BrowserModel::revealBackup(std::int64_t backup)
{
    // Tries the loaded listing first; if the backup can't be revealed there, showBackup loads all
    // changes.
    if (section->isGlance() || section->isRisk() || !revealInListing(backup))
        showBackup(backup);
}

void BrowserModel::showBackup(std::int64_t backup)
{
    setGlanceStripSelection(std::nullopt);
    // Set before either load below, because applyListing picks it up when the answer arrives.
    backupToReveal_ = backup;
    // setSection does nothing when the section is already current, so the listing is reloaded
    // directly.
    if (*section == BrowserSection::filter(ChangeFilter::all))
        reload(true);
    else
        setSection(BrowserSection::filter(ChangeFilter::all));
}

const ChangeGroup* BrowserModel::selectedInnerGroup() const
{
    if (section->isGlance() || section->isRisk() || !*listing)
        return nullptr;
    return BrowserSelection::innerGroup(selection, (*listing)->groups);
}

std::optional<ChangeGroup::Header> BrowserModel::inspectedHeader(const BrowseChange& change) const
{
    // This also covers the selected item of At a Glance and of Last Copy at Risk.
    if (const auto& selected = *resolvedSelection; selected && selected->change == change)
        return selected->header;

    // A search result may not be in the listing, so its header is built from other sources:
    // NotBackedUpYet without a backup id, then the matching backup in the loaded history, and
    // failing that one made from the id and the change's span.
    if (const SearchResult* result = selectedSearchResult(); result && result->lastChange == change) {
        if (!change.backupID)
            return NotBackedUpYet{};
        if (const auto& history = *selectionHistory; history && history->path == change.path) {
            for (const FileHistory::Presence& presence : history->presence) {
                if (presence.backup.id == change.backupID)
                    return presence.backup;
            }
        }
        BrowseBackup backup = BrowseBackup::forKey(*change.backupID, BackupTrust::exact);
        backup.span = change.span;
        return backup;
    }

    if (section->isRisk() || !*listing)
        return std::nullopt;
    for (const ChangeGroup& group : (*listing)->groups) {
        // The id alone is not enough: the listed change must equal the given one in full before
        // its group's header is used.
        if (const BrowseChange* listed = ChangeRows::findChange(change.id(), group); listed && *listed == change)
            return group.header;
    }
    return std::nullopt;
}

} // namespace corvane

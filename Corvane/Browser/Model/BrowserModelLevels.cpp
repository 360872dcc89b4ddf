/*
 * Fills in the folders and Hidden rows of a listing as they are opened. loadExpandedLevels
 * collects the open levels that need rows, loadLevel requests each one, and applyLevel inserts the
 * answer into a copy of the listing that then replaces the old one. applyLevel ends by searching
 * again, so nested open levels load one depth after another. levelLoads_ allows one load per key
 * at a time, and listGeneration_ tells whether the listing was reloaded in the meantime.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"

#include <algorithm>

namespace corvane {
namespace {

/// Finds the keys of the open levels of one group that need a load.
struct OpenLevelSearch {
    const ChangeGroup& group;
    const ChangeRows::OpenRows& open;
    bool includesCarried = false; // also the loaded levels that a refresh carries over from the old listing
    std::vector<std::string> keys = {};

    void search()
    {
        searchRows(group.rows(), false);
        const std::string key = ChangeRows::hiddenRowID(group);
        // While the Hidden row is closed, nothing below it is searched, even if folders there are
        // still marked open.
        if (group.hidden.isEmpty() || !open.contains(key))
            return;
        if (!group.hidden.isLoaded || includesCarried)
            keys.push_back(key);
        searchRows(group.hidden.rows, true);
    }

    void searchRows(const std::vector<ChangeListRow>& rows, bool isHidden)
    {
        for (const ChangeListRow& row : rows) {
            const FolderRow* folder = row.folder();
            // A closed folder ends the search on its branch. Open folders below it are found once
            // it is opened again.
            if (!folder || !open.contains(ChangeRows::folderRowID(group, *folder)))
                continue;
            if (!folder->isLoaded || (includesCarried && (isHidden || group.levelIsLoaded(folder->path))))
                keys.push_back(ChangeRows::folderRowID(group, *folder));
            searchRows(folder->rows, isHidden);
        }
    }
};

} // namespace

void BrowserModel::setExpanded(const std::string& id, bool isOpen)
{
    // Once the user has opened or closed the row, it no longer counts as opened by a pin, so
    // expandedByUser stops filtering it out.
    hiddenOpenedByPin_.erase(id);
    if (isOpen) {
        expanded.edit([&](ChangeRows::OpenRows& rows) { rows.insert(id); });
        // A level that was closed has missed the refreshes.
        const auto level = *listing ? BrowserSelection::level(id, (*listing)->groups) : std::nullopt;
        return loadExpandedLevels(level && std::holds_alternative<NotBackedUpYet>(level->group->header));
    }
    expanded.edit([&](ChangeRows::OpenRows& rows) { rows.erase(id); });
    // If the selection was below the closed row, it moves to a row that is still shown.
    if (auto row = *listing ? BrowserSelection::collapsedAncestor(selection, **listing, expanded) : std::nullopt)
        setSelection(std::move(row));
}

ChangeRows::OpenRows BrowserModel::expandedByUser() const
{
    ChangeRows::OpenRows rows = expanded;
    std::erase_if(rows, [&](const std::string& id) { return hiddenOpenedByPin_.contains(id); });
    return rows;
}

/// `refreshesPending`: the open levels of "Not backed up yet" are read again while their rows stay on screen. That
/// group keeps its id from backup to backup, so equal counts don't prove equal contents there.
void BrowserModel::loadExpandedLevels(bool refreshesPending)
{
    if (!*listing)
        return;
    for (const ChangeGroup& group : (*listing)->groups) {
        // Loaded levels are read again only in the group whose header is NotBackedUpYet; in other
        // groups only unloaded ones are.
        OpenLevelSearch levels{
            group, expanded, refreshesPending && std::holds_alternative<NotBackedUpYet>(group.header)};
        levels.search();
        for (const std::string& key : levels.keys)
            loadLevel(key);
    }
}

std::int64_t BrowserModel::levelLimit(const std::string& key) const
{
    return levelLimits_.contains(key) ? levelLimits_.at(key) : levelStep;
}

void BrowserModel::showMoreInLevel(const std::string& key)
{
    // The right side is evaluated before operator[] creates the entry, so a first call still
    // starts from levelStep. With a step of 50, the limit goes from 50 to 100, then to 150. If the
    // key is already loading, loadLevel returns and applyLevel picks up the higher limit.
    levelLimits_[key] = levelLimit(key) + levelStep;
    loadLevel(key);
}

void BrowserModel::loadLevel(const std::string& key)
{
    const std::optional<ChangeQuery> request = changeQuery();
    const auto level = *listing ? BrowserSelection::level(key, (*listing)->groups) : std::nullopt;
    // The insert stands last so that a key is marked as loading only when a load really starts.
    // The callback is what removes the mark.
    if (!request || !level || !levelLoads_.insert(key).second)
        return;
    if (levelErrors->contains(key))
        levelErrors.edit([&](ChangeRows::LevelErrors& errors) { errors.erase(key); });

    const std::int64_t limit = levelLimit(key);
    const auto work = [source = source, request, limit, header = level->group->header, folder = level->folder,
                          isHidden = level->isHidden] {
        return isHidden ? source->hiddenLevel(header, *request, folder, limit)
                        : source->level(header, *request, *folder, limit);
    };
    startLoad(tasks_, "Browser: level", work,
        [this, key, limit, generation = listGeneration_](LoadAnswer<ChangeLevel> answer) {
            // Must come first: with the key still marked, the loadLevel calls below would return
            // without doing anything.
            levelLoads_.erase(key);
            if (generation == listGeneration_)
                applyLevel(key, limit, std::move(answer));
            else if (*listingSection == *section && expanded->contains(key))
                loadLevel(key); // a refresh overtook the load, and left the level to it
        });
}

void BrowserModel::applyLevel(const std::string& key, std::int64_t limit, LoadAnswer<ChangeLevel> answer)
{
    // Looked up anew, because the listing may have been replaced since the request and the level
    // may be gone.
    const auto level = *listing ? BrowserSelection::level(key, (*listing)->groups) : std::nullopt;
    if (!level)
        return;
    // Returns before the search at the end, which would find this level still unloaded and request
    // it again at once.
    if (!answer.value)
        return levelErrors.edit([&](ChangeRows::LevelErrors& errors) { errors[key] = answer.failure.message(); });

    // Read now, because the answer is moved into the group further down.
    const bool isCut = answer.value->moreChanges > 0;
    const auto holdsSelection = [&](const ChangeGroup& of) {
        return *selection && ChangeRows::ancestorKeys(**selection, of).has_value();
    };
    const bool heldSelection = holdsSelection(*level->group);
    if (std::holds_alternative<NotBackedUpYet>(level->group->header))
        ChangeRows::keepContents(answer.value->rows, *level->group, expanded);
    ChangeGroup group = *level->group;
    if (level->isHidden)
        group.hidden.insertLevel(std::move(*answer.value), level->folder);
    else
        group.insertLevel(std::move(*answer.value), *level->folder);
    // Only a selection that this group held before and no longer holds counts as lost; one in
    // another group is left alone.
    const bool losesSelection = heldSelection && !holdsSelection(group);
    if (group != *level->group) {
        ChangeListing next = **listing;
        // level->group points into the current listing's groups, so the pointer difference is its
        // index: the third group gives 2, which is the same group in the copy. Don't use level
        // after storeListing, which may free the listing it points into.
        next.groups[static_cast<std::size_t>(level->group - (*listing)->groups.data())] = std::move(group);
        const OptionalText belowLink = BrowserSelection::rowInPlaceOfLink(selection, **listing, next, expanded);
        storeListing(std::make_shared<const ChangeListing>(std::move(next)));
        if (belowLink && belowLink != *selection)
            scrollTarget = std::optional(ChangeRows::ScrollTarget{*belowLink, true});
        if (belowLink || losesSelection)
            setSelection(belowLink ? belowLink : BrowserSelection::keptAfterListing(**listing, selection, expanded));
    }
    if (*selection == key + "|note") // "Loading…" has made way for the level
        setSelection(key);
    // With 50 requested and the limit raised to 100 during the load, the level is read again, but
    // only if the answer left changes out.
    if (isCut && limit < levelLimit(key)) // the user asked for more while the level was loading
        loadLevel(key);
    loadExpandedLevels();
}

/// All changes of a hidden pinned folder are under Hidden, so each Hidden row is opened once.
void BrowserModel::applyPinStates()
{
    const OptionalText folder = selectedPinnedFolder();
    if (!folder || !pinStates->hidden.contains(*folder) || !*listing || *listingSection != *section)
        return;
    ChangeRows::OpenRows rows = expanded;
    for (const ChangeGroup& group : (*listing)->groups) {
        const std::string id = ChangeRows::hiddenRowID(group);
        // The order of the inserts matters. hiddenSeenByPin_ lets each row through once, so a row
        // the user closes again stays closed. The insert into rows fails for a row that was
        // already open, so that row is not recorded as opened by the pin.
        if (!group.hidden.isEmpty() && hiddenSeenByPin_.insert(id).second && rows.insert(id).second)
            hiddenOpenedByPin_.insert(id);
    }
    if (expanded.set(std::move(rows)))
        loadExpandedLevels();
}

} // namespace corvane

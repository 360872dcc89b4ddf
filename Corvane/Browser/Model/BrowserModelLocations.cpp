/*
 * Loads the sidebar's locations in the background and keeps the pinned folders and visibility
 * overrides beside them. An answer first updates the readiness, then the list, and then moves the
 * selected section to a location that is still valid. Pins are changed through changePins, which
 * edits the stored folders and takes the model's copy from there. Separate loads look at each
 * pinned or suggested folder and fill folderStates_, from which updatePinStates builds what is
 * shown. When the overrides change, they are saved before the pin states, the current section and
 * any search results are loaded again.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Model/BackgroundLoad.h"
#include "Corvane/Browser/Model/FolderProbe.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"

#include <algorithm>
#include <iterator>

namespace corvane {
namespace {

// Both parts come from one load. A failed risk query leaves the flag false and does not make the
// locations fail.
struct SidebarContents {
    std::vector<BrowseLocation> locations;
    bool hasRiskItems = false;
};

// Works on a copy, which the caller assigns back. An answer without a value must hold an exception
// derived from std::exception, which is rethrown here because only a catch gives access to its
// type.
BrowseReadiness readinessAfter(BrowseReadiness readiness, const LoadAnswer<SidebarContents>& answer)
{
    if (answer.value) {
        readiness.recordSuccess(answer.value->locations.size());
        return readiness;
    }
    try {
        std::rethrow_exception(answer.failure.error);
    } catch (const std::exception& error) {
        readiness.recordFailure(error);
    }
    return readiness;
}

} // namespace

void BrowserModel::loadLocations()
{
    // The work owns copies of what it needs, since it runs in the background while the model may
    // change. A limit of 1 is enough to learn whether the risk list has items.
    const auto work = [source = source, request = RiskQuery{now(), overrides, 1}] {
        SidebarContents contents{source->locations()};
        const auto atRisk = LoadAnswer<RiskListing>::of([&] { return source->lastCopyAtRisk(request); });
        contents.hasRiskItems = atRisk.value && !atRisk.value->items.empty();
        return contents;
    };
    startLoad(tasks_, "Browser: locations", work, [this](LoadAnswer<SidebarContents> answer) {
        using enum BrowseReadiness::State;
        readiness = readinessAfter(readiness, answer);
        const bool isBroken = readiness->state() == failing || readiness->state() == refused;
        // A failure in any state other than failing or refused clears the message, just as a
        // success does.
        sidebarError = !answer.value && isBroken ? OptionalText(answer.failure.message()) : std::nullopt;
        if (answer.value) {
            locations = std::move(answer.value->locations);
            hasRiskItems = answer.value->hasRiskItems;
            // This has to follow the assignment of the locations, because validLocation chooses
            // from the new list.
            if (section->isLocation())
                setSection(BrowserSection::location(validLocation(section->path)));
        } else if (readiness->state() == building) {
            // The list is emptied only in this state. After other failures the earlier locations
            // stay.
            locations.set({});
        }
        scheduleRefreshes();
    });
}

bool BrowserModel::isListedLocation(const std::string& path) const
{
    return std::ranges::count(*locations, path, &BrowseLocation::path) > 0;
}

std::string BrowserModel::validLocation(const std::string& path) const
{
    std::vector<std::string> listed;
    std::ranges::transform(*locations, std::back_inserter(listed), &BrowseLocation::path);
    return pinned->validLocation(path, listed, home);
}

std::string BrowserModel::locationTitle(const std::string& path) const
{
    const auto listed = std::ranges::find(*locations, path, &BrowseLocation::path);
    // A pinned folder need not be among the loaded locations, so its name is then made from the
    // path.
    return listed == locations->end() ? text().locationName(path) : listed->name;
}

// A folder that is both pinned and a listed location does not count as a pinned one here.
std::optional<std::string> BrowserModel::selectedPinnedFolder() const
{
    if (mode->isList() && section->isLocation() && pinned->contains(section->path) && !isListedLocation(section->path))
        return section->path;
    return std::nullopt;
}

// The stored folders are cut down to those inside home before the change sees them. The model's
// copy is filtered the same way, so folders outside home never reach the rest of the model.
void BrowserModel::changePins(const std::function<void(PinnedFolders&)>& change)
{
    pinMemory_->update([&](PinnedFolders& folders) {
        folders.keepInside(home);
        change(folders);
    });
    pinned = pinMemory_->folders().keepingInside(home);
}

PinnedFolders::Pinning BrowserModel::pinFolder(const std::string& path)
{
    using enum PinnedFolders::Pinning;
    constexpr double timeLimit = 0.3;
    // The probe resolves links, so a link is pinned as the folder it leads to. If the disk does
    // not answer within 0.3 seconds, an earlier late answer or the normalised path is used.
    const std::string folder = folderProbe_->probe(path, folderLookup, timeLimit).path;
    // A listed location is shown instead of being pinned a second time. Outcomes other than pin
    // and select change nothing and are only reported to the caller.
    const PinnedFolders::Pinning outcome = isListedLocation(folder) ? select : pinned->pinning(folder, home);
    if (outcome == pin) {
        changePins([&](PinnedFolders& folders) { folders.pin(folder, home); });
        // Reads the pinned paths, so it must come after changePins has renewed them.
        refreshPinStates();
    }
    if (outcome == pin || outcome == select)
        showSection(BrowserSection::location(folder == home ? validLocation(home) : folder));
    return outcome;
}

// The path is taken by value because unpinSelectedLocation passes the section's own path, and
// setSection replaces that section.
void BrowserModel::unpinFolder(std::string path)
{
    changePins([&](PinnedFolders& folders) { folders.unpin(path); });
    if (*section == BrowserSection::location(path))
        setSection(BrowserSection::location(validLocation(home)));
}

void BrowserModel::unpinSelectedLocation()
{
    if (section->isLocation() && pinned->contains(section->path))
        unpinFolder(section->path);
}

PinnedFolders::ShowChanges BrowserModel::showChangesOffer(const std::string& path, bool isPackage) const
{
    // These checks need no disk access and rule out most paths before a thread is started for the
    // probe.
    if (isPackage || path == home || !JournalPath::isDescendant(path, home))
        return PinnedFolders::ShowChanges::notOffered;
    constexpr double timeLimit = 0.015; // views ask while they are built
    const FolderProbe::Result folder = folderProbe_->probe(path, folderLookup, timeLimit);
    // The resolved path is compared with home again, since a link below home can lead back to home
    // itself.
    if (folder.path != home && isListedLocation(folder.path))
        return PinnedFolders::ShowChanges::select;
    return pinned->showChanges(folder.path, home, false, [&] { return folder.lookup; });
}

void BrowserModel::refreshPinStates()
{
    // Every candidate is accepted here, as the folders have not been looked at yet.
    // updatePinStates later drops those that are not directories.
    std::vector<std::string> folders = pinned->suggestions(home, [](const std::string&) { return true; });
    folders.insert(folders.end(), pinned->paths().begin(), pinned->paths().end());
    // States of folders that are neither pinned nor suggested any more are dropped, so the map
    // does not grow with old paths.
    std::erase_if(folderStates_, [&](const auto& entry) { return std::ranges::count(folders, entry.first) == 0; });
    for (const std::string& path : folders)
        checkFolder(path);
}

/// Each folder has a load of its own, and only one at a time: a dead mount blocks one thread and no other folder.
void BrowserModel::checkFolder(const std::string& path)
{
    if (!folderChecks_.insert(path).second)
        return;
    const auto work = [source = source, path, choices = *overrides, lookup = folderLookup] {
        return FolderState{lookup(path), source->classifier(choices).placement(path, true).hidden};
    };
    startLoad(
        tasks_, "Browser: pinned folders", work, [this, path, choices = *overrides](LoadAnswer<FolderState> answer) {
            // The mark must go first, or the checkFolder call below would return at once. An
            // answer worked out with overrides that have changed since is discarded, and the
            // folder is looked at again with the current ones.
            folderChecks_.erase(path);
            if (choices != *overrides)
                return checkFolder(path);
            if (answer.value) {
                folderStates_.insert_or_assign(path, std::move(*answer.value));
                updatePinStates();
            }
        });
}

void BrowserModel::updatePinStates()
{
    PinStates states;
    for (const auto& [path, folder] : folderStates_) {
        // The map also holds suggested folders, which have no gone or hidden mark.
        if (!pinned->contains(path))
            continue;
        if (PinnedFolders::isGone(folder.lookup))
            states.gone.insert(path);
        if (folder.hidden)
            states.hidden.emplace(path, *folder.hidden);
    }
    // A suggestion needs a finished look that found a directory. One still being checked is left
    // out until its answer calls this method again.
    states.suggestions = pinned->suggestions(home, [&](const std::string& path) {
        const auto found = folderStates_.find(path);
        return found != folderStates_.end() && found->second.lookup.stat() &&
               found->second.lookup.stat()->state == ItemState::directory;
    });
    pinStates = std::move(states);
    applyPinStates();
}

void BrowserModel::setTreatment(std::optional<ChangeVisibility> choice, const std::string& path, bool isFile)
{
    // The change is made on a copy, so set can compare it with the current overrides. A folder
    // that may not be overridden leaves the copy as it was, and then nothing is saved or reloaded.
    FolderOverrides next = overrides;
    if (isFile)
        next.setFileSetting(path, choice);
    else if (FolderOverrides::isOverridableFolder(path, source->homeDirectory()))
        next.setFolderSetting(path, choice);
    if (overrides.set(std::move(next)))
        overridesChanged();
}

void BrowserModel::removeAllOverrides()
{
    if (overrides.set({}))
        overridesChanged();
}

void BrowserModel::overridesChanged()
{
    overridesStore_.save(overrides);
    refreshPinStates();
    reload(true);
    // A search is repeated only if results are present, and without the typing delay.
    if (*searchResults)
        runSearch(false);
}

} // namespace corvane

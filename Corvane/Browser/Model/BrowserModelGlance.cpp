/*
 * Loads the glance section and what depends on it: its strip, the coverage of the All Changes
 * listing, and the offer of older changes. A changed glance rebuilds the strip and then asks for
 * the other two, which read the strip selection and the glance just stored. The work given to
 * startLoad captures copies of what it needs, and the callbacks write the model's state. Overtaken
 * answers are dropped by generation for the glance and the coverage, while the older-changes task
 * is cancelled.
 */
#include "Corvane/Browser/Model/BrowserModel.h"

#include "Corvane/Browser/Glance/GlanceStripData.h"
#include "Corvane/Browser/Model/BackgroundLoad.h"

#include <algorithm>

namespace corvane {

void BrowserModel::reloadGlance(bool quiet)
{
    const GlanceQuery request{.now = now(), .overrides = overrides};
    startLoad(
        tasks_, "Browser: At a Glance", [source = source, request] { return source->glance(request); },
        [this, load = beginSectionLoad(quiet)](LoadAnswer<Glance> answer) {
            if (endSectionLoad(load))
                applyGlance(std::move(answer));
        });
}

void BrowserModel::applyGlance(LoadAnswer<Glance> answer)
{
    if (!answer.value) {
        glance = nullptr;
        glanceStrip = nullptr;
        noteLoadFailed(answer.failure);
        return finishSectionApply();
    }

    noteLoadSucceeded();
    // An equal answer keeps the stored pointers, so neither the strip nor the two dependent loads
    // are redone.
    if (!*glance || *answer.value != **glance) {
        glance = std::make_shared<const Glance>(std::move(*answer.value));
        glanceStrip = std::make_shared<const GlanceStripData>(**glance, text());
        // The selected key goes through the new strip's slotKey before the coverage reload below,
        // which starts a load only if a key remains.
        if (*glanceStripSelection)
            glanceStripSelection = (*glanceStrip)->slotKey(**glanceStripSelection);
        reloadAllChangesCoverage();
        loadOlderChanges();
    }
    setSelection(BrowserSelection::keptAfterGlance(**glance, selection, expanded));
    finishSectionApply();
}

void BrowserModel::setGlanceStripSelection(std::optional<std::int64_t> key)
{
    // Clearing the selection keeps coverage that is already loaded, so selecting another slot
    // later needs no new load.
    if (glanceStripSelection.set(key) && key)
        loadAllChangesCoverage();
}

std::optional<std::int64_t> BrowserModel::selectedStripBackup() const
{
    const std::optional<std::int64_t>& key = glanceStripSelection;
    return key && *glanceStrip && (*glanceStrip)->showsSlot(*key) ? key : std::nullopt;
}

std::optional<bool> BrowserModel::allChangesCovers(std::int64_t backup) const
{
    // No value means the coverage is not known yet, which callers must tell apart from false.
    if (!*allChangesCoverage_)
        return std::nullopt;
    return std::ranges::any_of(**allChangesCoverage_, [&](const auto& range) { return range.contains(backup); });
}

/// The coverage costs a whole listing, so it is loaded only while a slot is selected.
void BrowserModel::reloadAllChangesCoverage()
{
    // Raised even when no new load follows, so that an answer still in flight cannot fill the
    // coverage just cleared.
    ++coverageGeneration_;
    allChangesCoverage_ = std::nullopt;
    if (*glanceStripSelection)
        loadAllChangesCoverage();
}

void BrowserModel::loadAllChangesCoverage()
{
    using Ranges = std::vector<BrowserSelection::BackupRange>;
    if (*allChangesCoverage_)
        return;
    const auto work = [source = source, request = listQuery(ChangeFilter::all, std::nullopt)] {
        return BrowserSelection::coverage(source->changes(request).groups);
    };
    startLoad(tasks_, "Browser: All Changes coverage", work,
        [this, generation = ++coverageGeneration_](LoadAnswer<Ranges> answer) {
            // A failed load is stored as an empty list. allChangesCovers then answers false
            // instead of unknown, and nothing is loaded again until the coverage is reset.
            if (generation == coverageGeneration_)
                allChangesCoverage_ = answer.value.value_or(Ranges());
        });
}

void BrowserModel::loadOlderChanges()
{
    const auto key = BrowserSelection::OlderChangesKey::of(**glance, overrides);
    if (key == olderChangesKey_)
        return applyOlderChanges();
    // Stored before the answer arrives, so another glance with the same key does not start a
    // second load.
    olderChangesKey_ = key;
    olderChangesTask_.cancel();
    if (!key) {
        olderChangesTarget_.reset();
        return applyOlderChanges();
    }
    const auto work = [source = source, key] { return source->olderChanges(key->since, key->overrides); };
    olderChangesTask_ =
        startLoad(tasks_, "Browser: older changes", work, [this](LoadAnswer<std::optional<OlderChangesTarget>> answer) {
            if (!answer.value)
                return olderChangesKey_.reset(); // the next glance asks again
            olderChangesTarget_ = std::move(*answer.value);
            applyOlderChanges();
        });
}

void BrowserModel::applyOlderChanges()
{
    // The target is kept apart from the limits, so a changed limit needs only this step and no
    // load.
    olderChanges = BrowserSelection::olderChanges(olderChangesTarget_, listLimit, backupLimit);
}

void BrowserModel::showOlderBackups()
{
    // A copy, because setBackupLimit runs applyOlderChanges, which replaces olderChanges while the
    // offer is still needed.
    if (const std::optional<OlderChanges> offer = olderChanges) {
        // The limit is never lowered here: with a limit of 60, an offer of 90 raises it to 90 and
        // an offer of 30 leaves it at 60.
        setBackupLimit(std::max(*backupLimit, offer->backupLimit));
        showBackup(offer->backup);
    }
}

} // namespace corvane

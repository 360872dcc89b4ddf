#pragma once

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Observed.h"
#include "Tests/Corvane/Shell/ShellFixture.h"

#include <gmock/gmock.h>

namespace corvane {

inline const BrowserSection allChanges = BrowserSection::filter(ChangeFilter::all);
inline const BrowserSection deletedItems = BrowserSection::filter(ChangeFilter::deleted);
inline const BrowserSection lastCopies = BrowserSection::filter(ChangeFilter::lastCopyAtRisk);

/// Drives a `BrowserModel` without a window. Its timers run on `executor`, whose clock the test moves.
class ModelFixture : public ShellFixture {
protected:
    ~ModelFixture() override { dropModel(); }

    /// Replaces `model` with a new, inactive one.
    void makeModel(const std::shared_ptr<ChangeBrowsing>& browsing, platform::Time now)
    {
        dropModel();
        // A pointer with a use count of its own: see `settle`.
        const std::shared_ptr<ChangeBrowsing> counted(browsing.get(), [browsing](ChangeBrowsing*) {});
        sourceUsers_ = counted;
        model = std::make_shared<BrowserModel>(counted, false, overridesStore, pinMemory);
        model->now = [now] { return now; };
    }

    /// Waits until every load has been answered, and its answer applied or dropped. A load holds the source until then.
    void settle()
    {
        ASSERT_TRUE(waitUntil([&] { return sourceUsers_.use_count() == (model ? 1 : 0); }));
    }

    /// What the window does when it opens or becomes key.
    void refresh()
    {
        model->refreshStatus(true, true);
        settle();
    }

    void show(const BrowserSection& section)
    {
        model->setSection(section);
        settle();
    }

    void expand(const std::string& row)
    {
        model->setExpanded(row, true);
        settle();
    }

    void search(const std::string& text)
    {
        model->setQuery(text);
        executor.advance(model->intervals.searchDelay);
        settle();
    }

    /// Whether a view that reads everything in the model is told of a change while `action` and its loads run.
    bool tellsObservers(const std::function<void()>& action)
    {
        bool wasTold = false;
        platform::Observer view([&] { wasTold = true; });
        view.track([&] {
            const auto read = [](const auto&... properties) { (properties.get(), ...); };
            const BrowserModel& m = *model;
            read(m.readiness, m.pipelineSnapshot, m.isActive, m.section, m.selection, m.resolvedSelection, m.isLoading,
                m.loadError, m.listing, m.listLimit, m.backupLimit, m.scrollTarget, m.expanded, m.levelErrors, m.glance,
                m.glanceStrip, m.glanceStripSelection, m.olderChanges, m.risk, m.hasRiskItems, m.query, m.searchResults,
                m.searchResultsQuery, m.searchError, m.searchHint, m.searchHiddenLimit, m.searchSelection, m.mode,
                m.selectionHistory, m.selectionHistoryError, m.fileHistory, m.fileHistoryError, m.selectedVersion,
                m.locations, m.sidebarError, m.pinned, m.pinStates, m.overrides);
            m.text();
            m.allChangesCovers(0);
        });
        action();
        settle();
        return wasTold;
    }

    /// The paths of the change rows that the list shows.
    std::vector<std::string> shownPaths() const
    {
        std::vector<std::string> paths;
        for (const ChangeGroup& group : *model->listing ? (*model->listing)->groups : noGroups_) {
            for (const ChangeRows::Row& row : ChangeRows::rows(group, model->expanded, model->levelErrors)) {
                if (row.change)
                    paths.push_back(row.change->path);
            }
        }
        return paths;
    }

    /// Empty where the inspector shows no change.
    std::string inspectedPath() const
    {
        return *model->resolvedSelection ? (*model->resolvedSelection)->change.path : "";
    }

    /// Also waits for the threads of the model's loads.
    void dropModel()
    {
        model = nullptr;
        settle();
    }

    const FolderOverridesStore overridesStore;
    const std::shared_ptr<PinnedFoldersMemory> pinMemory = std::make_shared<PinnedFoldersMemory>();
    std::shared_ptr<BrowserModel> model;

private:
    const std::vector<ChangeGroup> noGroups_;
    std::weak_ptr<ChangeBrowsing> sourceUsers_;
};

} // namespace corvane

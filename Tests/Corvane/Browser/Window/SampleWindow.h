/*
 * Provides the window that the browser tests work on: a real BrowserWindow over sample data, with
 * a model whose clock stands still and whose folder lookups never touch the disk. Creating a
 * SampleWindow loads the status and waits until the first section is ready. After that, show and
 * select change the model and settle before they return, so a test can check the result at once.
 * Failed waits and lookups are recorded as test failures but do not stop the test.
 */
#pragma once

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/BrowserWindow.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Sources/Samples/FixtureBrowser.h"
#include "Tests/Corvane/Popover/SamplePopovers.h"

#include <gmock/gmock.h>

namespace corvane::samples {

inline const std::string home = "/Users/jorin/";
inline const BrowserSection allChanges = BrowserSection::filter(ChangeFilter::all);

/// Every folder exists on the sample Mac, unless its name says otherwise.
inline FileLookup sampleFolderLookup(const std::string& path)
{
    return path.ends_with("Gone") ? FileLookup::missing() : FileLookup::found({.state = ItemState::directory});
}

inline std::shared_ptr<BrowserModel> sampleModel(const std::shared_ptr<FixtureBrowser>& source)
{
    const auto model = std::make_shared<BrowserModel>(source, true);
    // Takes the source's time once, so that ages and day names stay put during a test.
    model->now = [time = source->now()] { return time; };
    model->folderLookup = sampleFolderLookup;
    // Without a delay, a query typed by a test starts its search at once.
    model->intervals.searchDelay = 0;
    return model;
}

/// The real window over sample data, without a display.
struct SampleWindow {
    // The order of these members matters: the model is built from the source, and shown from the
    // model and from status(), which reads the source.
    std::shared_ptr<FixtureBrowser> source;
    std::shared_ptr<BrowserModel> model = sampleModel(source);
    platform::ui::Shown shown;

    explicit SampleWindow(std::shared_ptr<FixtureBrowser> browsing = std::make_shared<FixtureBrowser>(),
        platform::ui::Size size = {1120, 720}, platform::ui::Environment environment = {})
        : source(std::move(browsing)),
          shown(BrowserWindow{model, status()} | background(platform::ui::Color::windowBackground),
              {size.width, size.height}, std::move(environment))
    {
        model->refreshStatus(false, true);
        // Content depends on the readiness check, so settle comes after it.
        waitFor([&] { return model->readiness->state() != BrowseReadiness::State::checking; });
        settle();
    }

    // Builds a status that agrees with the sample data: it takes a ready-made reading, replaces
    // the dates of its first destination with the source's backups in reverse order, and judges
    // them at the source's time. It runs while the members are still being initialised, so it may
    // use nothing but source.
    WatchdogStatus status() const
    {
        const std::vector<SampleBackup>& backups = source->data().backups;
        TimeMachineReading reading = backedUp(0);
        std::vector<platform::Time>& dates = reading.destinations->front().backupDates;
        dates.clear();
        for (auto backup = backups.rbegin(); backup != backups.rend(); ++backup)
            dates.push_back(backup->date());
        const auto report = BackupHealth::evaluate(reading.destinations, reading.status,
            BackupHealth::attachedDestinations(reading.infos, reading.status), source->now(), {}, std::nullopt);
        return WatchdogStatus::make(
            reading, report, {source->now(), platform::Calendar::current(), UILanguage::currentLocale()});
    }

    void waitFor(const std::function<bool()>& condition) { EXPECT_TRUE(shown.wait(condition)) << shown.spoken(); }

    /// Waits for the section's content and the selection's history.
    void settle()
    {
        waitFor([&] {
            const auto& selected = *model->resolvedSelection;
            const auto& history = *model->selectionHistory;
            // Comparing paths rejects the history of the previous selection. Outside the list no
            // history is awaited, and neither is one when nothing is selected.
            return !model->isLoading &&
                   (!selected || !model->mode->isList() || (history && history->path == selected->change.path));
        });
    }

    void show(const BrowserSection& section)
    {
        model->setSection(section);
        settle();
    }

    /// Selects the newest listed change of a path below the home folder.
    void select(const std::string& path)
    {
        for (const ChangeGroup& group : (*model->listing)->groups) {
            for (const BrowseChange& change : group.allChanges()) {
                if (change.path == home + path) {
                    model->setSelection(change.id());
                    // Brings the row into sight as well, because the list shows just the rows
                    // around its scroll position.
                    model->scrollTarget = ChangeRows::ScrollTarget{change.id(), true};
                    return settle();
                }
            }
        }
        ADD_FAILURE() << "not listed: " << path;
    }

    // Searches for the text in the current interface language, so it also works when a test has
    // pinned another one.
    bool isLoadingLevel() { return shown.hasText(UILanguage::localized("Loading…")); }
};

} // namespace corvane::samples

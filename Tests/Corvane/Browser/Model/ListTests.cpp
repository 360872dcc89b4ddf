/*
 * Checks which rows, selection and errors the model shows while sections, folders and pins change,
 * and how many requests that costs. A section's listing arrives in one load, and the rows under an
 * expandable row arrive later as a level of their own. Answers held with `delayed` are let go out
 * of order to see which of them still count. Row ids start with the group, as in `b20|hidden` or
 * `pending|hidden`, while a change is selected as `20:` and its path. The suites share one fixture
 * under several names, except for the folder probe, which is tested without a model.
 */
#include "Corvane/Browser/Model/FolderProbe.h"
#include "Platform/Threads/Semaphore.h"
#include "Tests/Corvane/Browser/Model/ScriptedBrowser.h"

namespace corvane {
namespace {

using namespace madeUp;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

using Sections = ScriptedFixture;

TEST_F(Sections, EverySectionOfEveryScenarioLoadsAndARefreshWithoutNewsTellsNobody)
{
    for (const auto scenario : allCases<FixtureBrowser::Scenario>()) {
        SCOPED_TRACE(caseName(scenario));
        const auto samples = std::make_shared<FixtureBrowser>(scenario);
        makeModel(samples, samples->now());
        EXPECT_TRUE(tellsObservers([&] { refresh(); }));
        ASSERT_TRUE(*model->glance && *model->glanceStrip);

        // Built after the first refresh, because the locations come from its answer. The glance
        // comes again at the end, so it is also entered from another section.
        std::vector sections = {allChanges, deletedItems, lastCopies, BrowserSection::health()};
        for (const BrowseLocation& location : *model->locations)
            sections.push_back(BrowserSection::location(location.path));
        sections.push_back(BrowserSection::glance());
        for (const BrowserSection& section : sections) {
            show(section);
            SCOPED_TRACE(model->windowTitle());
            EXPECT_FALSE(model->isLoading);
            EXPECT_EQ(*model->loadError, std::nullopt);
            if (const auto query = model->changeQuery()) {
                // Keeps the groups alive while they are walked, even if expanding a row makes the
                // model replace its listing.
                const std::shared_ptr<const ChangeListing> listing = model->listing;
                EXPECT_EQ(listing->shownCount(), samples->changes(*query).shownCount());
                for (const ChangeGroup& group : listing->groups) {
                    // Passing no expanded rows gives the closed form of the group, so only its
                    // outermost rows are opened.
                    for (const ChangeRows::Row& row : ChangeRows::rows(group, {}))
                        model->setExpanded(row.id, row.isExpandable());
                }
                settle();
                refresh(); // selects a change, if the first ones have only now come into view
            }
            if (!inspectedPath().empty()) {
                EXPECT_EQ(model->selectionHistory->value().path, inspectedPath());
            }
            EXPECT_FALSE(tellsObservers([&] { refresh(); }));
            EXPECT_FALSE(tellsObservers([&] { model->refreshQuietly(); }));
        }
    }
}

TEST_F(Sections, OnlyTheAnswerOfTheLastLoadCounts)
{
    refresh();
    // The failure is scripted before the first request and lifted before the second. Three loads
    // then overlap with different outcomes: an error, all changes and deleted items.
    source->fail(Request::changes);
    auto failure = delayed(Request::changes, [&] { model->setSection(BrowserSection::location(home)); });
    source->recover();
    auto all = delayed(Request::changes, [&] { model->setSection(allChanges); });
    model->setSection(deletedItems);
    ASSERT_TRUE(waitUntil([&] { return !model->isLoading; }));
    const std::shared_ptr<const ChangeListing> deleted = model->listing;

    // Both outdated answers arrive after the one that counts. Neither the error nor the other list
    // may replace it.
    failure.release();
    deliver(all);
    // Compares the pointers, so even a new listing with equal contents would fail the test.
    EXPECT_EQ(*model->listing, deleted);
    EXPECT_EQ(*model->loadError, std::nullopt);
    EXPECT_EQ(model->resolvedSelection->value().change.kind, BrowseChange::Kind::deleted);
}

TEST_F(Sections, AnAnswerForASectionThatWasLeftOnlyEndsTheWait)
{
    auto list = delayed(Request::changes, [&] { model->setSection(allChanges); });
    model->setSection(BrowserSection::health());
    // The answer belongs to a section that is no longer shown. It has to end the loading state
    // without leaving a listing behind on the health page.
    deliver(list);
    EXPECT_FALSE(model->isLoading);
    EXPECT_FALSE(*model->listing);
}

TEST_F(Sections, TheInspectorKeepsItsItemUntilTheNextSectionHasArrived)
{
    refresh();
    const std::string before = inspectedPath();
    ASSERT_NE(before, "");
    auto list = delayed(Request::changes, [&] { model->setSection(allChanges); });
    // The list is still held here, so the inspector shows the item of the previous section instead
    // of going blank.
    EXPECT_EQ(inspectedPath(), before);
    deliver(list);
    EXPECT_EQ(inspectedPath(), shownPaths().at(0));
}

TEST_F(Sections, AFailureHalfWayClearsThePageAndTheNextRefreshRecovers)
{
    refresh();
    const std::pair<BrowserSection, Request> pages[] = {
        {BrowserSection::glance(), Request::glance}, {allChanges, Request::changes}, {lastCopies, Request::risk}};
    for (const auto& [section, request] : pages) {
        // Each page is loaded successfully first, so that the failing refresh has an item and a
        // history to clear.
        show(section);
        SCOPED_TRACE(model->windowTitle());
        source->fail(request);
        refresh();
        EXPECT_EQ(*model->loadError, "disk I/O error");
        EXPECT_EQ(inspectedPath(), "");
        EXPECT_FALSE(*model->selectionHistory);

        source->recover();
        refresh();
        EXPECT_EQ(*model->loadError, std::nullopt);
        EXPECT_NE(inspectedPath(), "");
    }
}

TEST_F(Sections, ABackupIsRevealedInTheShownListOrElseInAllChanges)
{
    source->setChanges({change(20, home + "/a"), change(10, home + "/b")});
    show(BrowserSection::location(home));
    // Backup 10 is already in the shown list, so only the selection moves and nothing is
    // requested.
    EXPECT_EQ(requestsDuring(Request::changes, [&] { model->revealBackup(10); }), 0);
    EXPECT_EQ(*model->selection, "10:" + home + "/b");

    // The model is not told of backup 5, so its shown list lacks it. Revealing it has to switch to
    // all changes and load them before it can select and scroll to `/c`.
    source->setChanges({change(20, home + "/a"), change(10, home + "/b"), change(5, home + "/c")});
    model->revealBackup(5);
    settle();
    EXPECT_EQ(*model->section, allChanges);
    EXPECT_EQ(*model->scrollTarget, (ChangeRows::ScrollTarget{"5:" + home + "/c", true}));
    EXPECT_EQ(inspectedPath(), home + "/c");
}

TEST_F(Sections, AtAGlanceAsksForCoverageAndOlderChangesOnlyWhenItMust)
{
    EXPECT_EQ(requestsDuring(Request::changes, [&] { refresh(); }), 0);
    refresh();
    // Two refreshes have run by now, but the older changes were asked for once.
    EXPECT_EQ(source->count(Request::olderChanges), 1);

    const std::int64_t newest = (*model->glance)->backups.front().id;
    // No value means that the model does not know yet. Selecting the backup in the strip costs one
    // request for changes, after which the answer is `true`.
    EXPECT_EQ(model->allChangesCovers(newest), std::nullopt);
    EXPECT_EQ(requestsDuring(Request::changes, [&] { model->setGlanceStripSelection(newest); }), 1);
    EXPECT_EQ(model->selectedStripBackup(), newest);
    EXPECT_EQ(model->allChangesCovers(newest), true);

    // Taken before the older backups are shown, as the final check needs the backup that was on
    // offer at that moment.
    const BrowserModel::OlderChanges offer = model->olderChanges->value();
    model->showOlderBackups();
    settle();
    EXPECT_EQ(*model->section, allChanges);
    EXPECT_EQ(*model->glanceStripSelection, std::nullopt);
    EXPECT_THAT(BrowserSelection::reveal(offer.backup, **model->listing, {}).value().selection, *model->selection);
}

using Levels = ScriptedFixture;

TEST_F(Levels, AFolderOf50000NamesLoadsStepByStepAndCatchesUpWithPressesDuringALoad)
{
    const std::string folder = "b20|bg:" + home + "/.cache";
    source->setChanges(changesIn(20, home + "/.cache", 50'000, true));
    show(allChanges);
    expand("b20|hidden");
    expand(folder);
    EXPECT_EQ(shownPaths().size(), 5000u);

    // Three presses take the folder from 5,000 to 20,000 names with two requests. The first load
    // is held while the other two presses come in, and one more load covers both of them.
    EXPECT_EQ(requestsDuring(Request::level,
                  [&] {
                      auto level = delayed(Request::level, [&] { model->showMoreInLevel(folder); });
                      model->showMoreInLevel(folder);
                      model->showMoreInLevel(folder);
                  }),
        2);
    EXPECT_EQ(shownPaths().size(), 20'000u);
    // The last row counts what is still to be loaded: 50,000 - 20,000 = 30,000.
    EXPECT_EQ(ChangeRows::rows((*model->listing)->groups[0], model->expanded).back().count, 30'000);

    model->setSelection("20:" + shownPaths().back());
    settle();
    EXPECT_FALSE(tellsObservers([&] { model->reload(true); }));
    // Closing the outer row hides the selected change two levels down, so the selection moves up
    // to the row that was closed.
    model->setExpanded("b20|hidden", false);
    EXPECT_EQ(*model->selection, "b20|hidden");
}

TEST_F(Levels, AFailedLevelShowsItsErrorUntilItIsOpenedAgain)
{
    source->setChanges({hiddenChange(20, home + "/.a")});
    show(allChanges);
    source->fail(Request::level);
    expand("b20|hidden");
    EXPECT_EQ(*model->levelErrors, (ChangeRows::LevelErrors{{"b20|hidden", "disk I/O error"}}));

    // Selects the row that carries the error. It disappears when the level loads, and the
    // selection must then fall back to the row above it.
    model->setSelection("b20|hidden|note");
    source->recover();
    model->setExpanded("b20|hidden", false);
    expand("b20|hidden");
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/.a"));
    EXPECT_EQ(*model->selection, "b20|hidden") << "the note has gone";
}

TEST_F(Levels, ALevelOfAnEarlierListingIsDropped)
{
    source->setChanges({hiddenChange(20, home + "/.old")});
    show(allChanges);
    // The order matters: the level is asked for under the old listing, the listing is replaced,
    // and only then does the old level arrive. Its `.old` row must not appear under the new
    // listing.
    auto level = delayed(Request::level, [&] { model->setExpanded("b20|hidden", true); });
    source->setChanges({hiddenChange(20, home + "/.new")});
    model->reload(false);
    ASSERT_TRUE(waitUntil([&] { return !model->isLoading; }));
    deliver(level);
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/.new")); // loaded again, not left to the next refresh
}

TEST_F(Levels, PendingRowsAreReadAgainEvenWhenTheirCountsAreTheSame)
{
    source->setChanges({hiddenChange(pending, home + "/.first")});
    show(allChanges);
    expand("pending|hidden");

    // The group holds one hidden change before and after, so comparing counts would not reveal
    // that the row is a different one.
    source->setChanges({hiddenChange(pending, home + "/.second")});
    auto level = delayed(Request::level, [&] { model->reload(true); });
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/.first")); // no "Loading…" in between
    deliver(level);
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/.second"));

    // The same for a level that was closed during the refresh.
    model->setExpanded("pending|hidden", false);
    source->setChanges({hiddenChange(pending, home + "/.third")});
    refresh();
    expand("pending|hidden");
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/.third"));
}

TEST_F(Levels, PendingRowsAndTheSelectionStayWhileARefreshBringsMore)
{
    const auto pendingChanges = [&](int inCache, const std::vector<std::string>& names) {
        std::vector<BrowseChange> changes = changesIn(pending, home + "/.cache", inCache, true);
        for (const std::string& name : names)
            changes.push_back(hiddenChange(pending, home + "/" + name));
        source->setChanges(std::move(changes));
    };
    pendingChanges(20, {".first", ".second"});
    show(allChanges);
    expand("pending|hidden");
    expand("pending|bg:" + home + "/.cache");
    const std::vector<std::string> before = shownPaths();
    // 20 names in the folder and two hidden files beside it. This only adds up when both levels
    // are open.
    ASSERT_EQ(before.size(), 22u);
    model->setSelection("pending:" + before.at(5));

    for (const int inCache : {30, 40, 50}) {
        pendingChanges(inCache, {".first", ".second", ".third"});
        auto level = delayed(Request::level, [&] { model->reload(true); }); // one of the two open levels
        // One level is still on its way, yet every earlier row must stay visible, or the selected
        // row would vanish for a moment.
        EXPECT_THAT(shownPaths(), testing::IsSupersetOf(before));
        deliver(level);
        // The names in the folder plus three hidden files, so the first pass expects 30 + 3 = 33
        // rows.
        EXPECT_EQ(shownPaths().size(), static_cast<std::size_t>(inCache) + 3);
        EXPECT_EQ(inspectedPath(), before.at(5));
    }

    model->setSelection("pending:" + home + "/.second");
    pendingChanges(30, {".first"});
    refresh();
    EXPECT_EQ(*model->selection, "pending|hidden") << "the row that held it, not the top of the list";
}

TEST_F(Levels, OneLocationNeverShowsTheRowsOfAnother)
{
    source->setChanges({hiddenChange(20, home + "/A/.a"), hiddenChange(20, home + "/B/.b")});
    show(BrowserSection::location(home + "/A"));
    expand("b20|hidden");
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/A/.a"));
    show(BrowserSection::location(home + "/B"));
    // The row id `b20|hidden` is the same in both locations and stays expanded. Its rows therefore
    // have to be loaded anew for `/B`, without another call to `expand`.
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/B/.b"));
}

using Locations = ScriptedFixture;

TEST_F(Locations, AHiddenPinnedFolderOpensItsHiddenRowsOnceAndOnlyForItself)
{
    source->setChanges({hiddenChange(20, home + "/.ssh/config"), hiddenChange(10, home + "/.ssh/key")});
    refresh();
    EXPECT_EQ(model->pinFolder("/etc"), PinnedFolders::Pinning::outsideHome);
    EXPECT_EQ(model->pinFolder(home + "/.ssh"), PinnedFolders::Pinning::pin);
    settle();
    EXPECT_THAT(pinMemory->folders().paths(), ElementsAre(home + "/.ssh"));
    // Nothing was expanded by the test: selecting the pinned hidden folder opened the hidden rows
    // of both backups.
    EXPECT_THAT(shownPaths(), ElementsAre(home + "/.ssh/config", home + "/.ssh/key"));
    // Rows that the model opened by itself are not part of what is kept for the next window.
    EXPECT_THAT(model->kept().expanded, IsEmpty());

    // A row closed by hand stays closed after a refresh, which leaves only the one for backup 10
    // open.
    model->setExpanded("b20|hidden", false);
    refresh();
    EXPECT_THAT(*model->expanded, ElementsAre("b10|hidden"));

    model->unpinSelectedLocation();
    settle();
    EXPECT_THAT(pinMemory->folders().paths(), IsEmpty());
    EXPECT_NE(*model->section, BrowserSection::location(home + "/.ssh"));
    EXPECT_THAT(*model->expanded, IsEmpty());
}

TEST_F(Locations, ALocationThatIsNeitherListedNorPinnedIsLeft)
{
    model->restoreKept({.section = BrowserSection::location("/Volumes/Gone")});
    refresh();
    EXPECT_THAT(*model->locations, Contains(testing::Field(&BrowseLocation::path, model->section->path)));
    EXPECT_THAT(shownPaths(), Not(IsEmpty()));
}

TEST_F(Locations, AFolderThatDoesNotAnswerHoldsUpNothing)
{
    const std::string mount = home + "/Server";
    std::promise<void> mountAnswers;
    const auto looks = std::make_shared<std::atomic<int>>(0);
    // The counter and the future are captured by value, so a lookup that is still waiting does not
    // depend on this scope. If an assertion ends the test early, destroying the promise also ends
    // the wait.
    model->folderLookup = [mount, looks, answers = mountAnswers.get_future().share()](const std::string& path) {
        if (path.starts_with(mount)) {
            ++*looks;
            answers.wait();
        }
        return FileLookup::missing();
    };

    EXPECT_EQ(model->showChangesOffer(mount, false), PinnedFolders::ShowChanges::pin);
    EXPECT_EQ(model->pinFolder(mount), PinnedFolders::Pinning::pin);
    model->refreshStatus(false, true);
    ASSERT_TRUE(waitUntil([&] { return *model->listing && !model->locations->empty(); }));
    // No answer is not the same as gone: while the lookup hangs, the pin is not marked.
    EXPECT_THAT(model->pinStates->gone, IsEmpty());

    const std::string other = home + "/Other";
    model->pinFolder(other);
    for (int refreshes = 0; refreshes < 5; ++refreshes)
        model->refreshStatus(true, false);
    // The second folder gets its answer while the first still hangs, so one slow lookup does not
    // block the others.
    EXPECT_TRUE(waitUntil([&] { return model->pinStates->gone.contains(other); }));

    mountAnswers.set_value();
    settle();
    EXPECT_THAT(model->pinStates->gone, ElementsAre(other, mount));
    EXPECT_LE(*looks, 2) << "one for the offer, one for the pin's state";
}

TEST(FolderProbeTest, ASlowFolderKeepsItsLastAnswerAndHasOneThreadAtATime)
{
    // Starts at zero, so each look hangs until the test signals once for it.
    const auto answers = std::make_shared<platform::Semaphore>(0);
    const auto looks = std::make_shared<std::atomic<int>>(0);
    FolderProbe probe;
    const auto exists = [&] {
        const auto lookup = [answers, looks](const std::string&) {
            ++*looks;
            answers->wait();
            return FileLookup::missing();
        };
        return probe.probe("/slow", lookup, 0.001).lookup.exists();
    };

    EXPECT_EQ(exists(), std::nullopt);
    answers->signal();
    const auto deadline = platform::Deadline::after(60);
    // The signal frees the first look, but its answer arrives on another thread, so the probe is
    // asked until it has one. The deadline keeps a lost answer from looping forever.
    while (!exists().has_value())
        ASSERT_FALSE(deadline.hasPassed());
    // A further look may be hanging by now. The calls must return the last answer without starting
    // more threads, hence at most two looks in all.
    for (int call = 0; call < 10; ++call)
        EXPECT_EQ(exists(), false); // while the next look hangs
    EXPECT_LE(*looks, 2);
    // Lets a second look finish, if one was started.
    answers->signal();
}

TEST_F(Locations, AVisibilityChoiceIsStoredAndAppliedToTheListAndTheSearch)
{
    const std::string notes = home + "/Documents/notes.md";
    show(allChanges);
    search("notes.md");
    EXPECT_THAT(shownPaths(), Contains(notes));

    const auto hide = [&] { model->setTreatment(ChangeVisibility::hidden, notes, true); };
    // The choice affects the search as well as the list, so the search runs again, once.
    EXPECT_EQ(requestsDuring(Request::search, hide), 1);
    EXPECT_THAT(shownPaths(), Not(Contains(notes)));
    EXPECT_EQ(overridesStore.load().fileSetting(notes), ChangeVisibility::hidden);
    // Making the same choice again changes nothing and must tell nobody.
    EXPECT_FALSE(tellsObservers(hide));
    EXPECT_FALSE(tellsObservers([&] { model->setTreatment(ChangeVisibility::hidden, home, false); }));

    model->removeAllOverrides();
    settle();
    EXPECT_THAT(shownPaths(), Contains(notes));
    EXPECT_TRUE(overridesStore.load().isEmpty());
}

} // namespace
} // namespace corvane

/*
 * Moves a browser model through start, failure, hiding, closing and reopening, and counts what it
 * asks of its source on the way. Time is the executor's clock, which a test advances by hand, so a
 * count belongs to an exact span of model time. A typical test scripts a failure on `source`,
 * refreshes, advances the clock, lets the source recover and then checks readiness, errors and
 * request counts. `status` is shared with the model through a callback, so a test changes it in
 * place and then advances the clock.
 */
#include "Corvane/Browser/Model/UnavailableBrowser.h"
#include "Sources/Index/Store/ChangeIndexErrors.h"
#include "Tests/Corvane/Browser/Model/ScriptedBrowser.h"

namespace corvane {
namespace {

using State = BrowseReadiness::State;

class LifeCycle : public ScriptedFixture {
protected:
    LifeCycle()
    {
        // Reads the member at each call, so a later change to `status` reaches the next poll.
        // `makeModel` builds a model without this callback.
        model->pipelineStatus = [this] { return status; };
    }

    // `auto` passes the error on with its own type, on which the outcome depends: a missing index
    // leads to `building`, a locked database to retries and a sidebar error.
    void failToOpen(const auto& error)
    {
        source->fail(Request::locations, error);
        source->fail(Request::glance, error);
    }
    void startWithoutIndex()
    {
        failToOpen(ChangeIndexReadOnlyError(ChangeIndexReadOnlyError::Reason::missing));
        refresh();
    }
    int requestsWithin(double seconds, Request request)
    {
        return requestsDuring(request, [&] { executor.advance(seconds); });
    }

    PipelineStatus status;
};

TEST_F(LifeCycle, WithoutAStoreEverySectionIsEmptyAndTheReasonIsShown)
{
    makeModel(std::make_shared<UnavailableBrowser>("--store-path needs a file path"), executor.now());
    refresh();
    for (const BrowserSection& section : {allChanges, lastCopies, BrowserSection::glance()}) {
        show(section);
        EXPECT_EQ(model->readiness->state(), State::refused);
        EXPECT_EQ(*model->sidebarError, "--store-path needs a file path");
        EXPECT_FALSE(model->isLoading || model->hasRiskItems || *model->selection);
    }
    search("notes");
    EXPECT_EQ(*model->searchError, "--store-path needs a file path");
}

TEST_F(LifeCycle, ASourceThatFailsFromTheStartIsRetriedEverLessOftenAndReportedLate)
{
    failToOpen(std::runtime_error("database is locked"));
    refresh();
    // The wait doubles after each failure. When the pass for 16 begins, 1 + 2 + 4 + 8 = 15 seconds
    // have gone and five requests have failed, and only then does the sidebar show the error.
    for (const double delay : {1, 2, 4, 8, 16}) {
        SCOPED_TRACE(delay);
        EXPECT_EQ(model->sidebarError->has_value(), delay == 16);
        EXPECT_EQ(requestsWithin(delay - 0.5, Request::locations), 0);
        EXPECT_EQ(requestsWithin(0.5, Request::locations), 1);
    }
    source->recover();
    // Another doubling would make this wait 32 seconds. A request within 30 shows that the wait
    // has an upper limit.
    EXPECT_EQ(requestsWithin(30, Request::locations), 1);
    EXPECT_EQ(model->readiness->state(), State::ready);
    EXPECT_TRUE(*model->glance && !*model->sidebarError);
    EXPECT_EQ(requestsWithin(120, Request::locations), 0);
}

TEST_F(LifeCycle, AFailureBeforeTheLocationsHaveAnsweredIsNotForgotten)
{
    source->fail(Request::glance);
    auto locations = delayed(Request::locations, [&] { model->refreshStatus(false, true); });
    // `settle` cannot be used here, because the held load still counts as a user of the source.
    ASSERT_TRUE(waitUntil([&] { return !model->isLoading; }));
    deliver(locations);
    EXPECT_EQ(model->readiness->state(), State::ready);
    EXPECT_EQ(*model->loadError, "disk I/O error");
}

TEST_F(LifeCycle, WhileTheIndexIsBuiltOnlyAFinishedRunReloads)
{
    startWithoutIndex();
    EXPECT_EQ(model->readiness->state(), State::building);
    EXPECT_FALSE(*model->sidebarError || *model->loadError);
    EXPECT_FALSE(tellsObservers([&] { executor.advance(1); }));

    status.recorderLockHeld = true;
    EXPECT_EQ(requestsWithin(1, Request::locations), 0);
    EXPECT_TRUE(*model->pipelineSnapshot == status);

    // The source must work before the run counter moves, since the poll that sees the new count
    // reloads at once and the source is asked only once.
    source->recover();
    ++status.index.runs;
    EXPECT_EQ(requestsWithin(1, Request::locations), 1);
    EXPECT_TRUE(*model->glance);

    ++status.index.runs; // the poll has ended
    EXPECT_EQ(requestsWithin(20, Request::locations), 0);
}

TEST_F(LifeCycle, TheMinuteRefreshLeavesASearchAloneButNotTheNewsOfAScan)
{
    refresh();
    refresh();
    EXPECT_EQ(requestsWithin(60, Request::glance), 1);
    search("notes");
    EXPECT_EQ(requestsWithin(60, Request::glance), 0);

    // A new save time is worth one load. The second minute finds the same time and asks for
    // nothing.
    status.backupScan.emplace().lastSavedAt = executor.now();
    EXPECT_EQ(requestsWithin(60, Request::locations), 1);
    EXPECT_EQ(requestsWithin(60, Request::locations), 0);

    // Only the clock moves here, so the observers must be told although no data has changed.
    model->now = [tomorrow = source->now() + platform::durations::day] { return tomorrow; };
    EXPECT_TRUE(tellsObservers([&] { executor.advance(60); })); // "today" in the texts has become "yesterday"
}

TEST_F(LifeCycle, AHiddenWindowLoadsNothingAndCatchesUpOnce)
{
    const auto hideForAWhile = [&] {
        model->setWindowVisible(false);
        EXPECT_EQ(requestsWithin(600, Request::glance), 0);
        source->recover();
        EXPECT_EQ(requestsDuring(Request::glance, [&] { model->setWindowVisible(true); }), 1);
    };
    startWithoutIndex();
    hideForAWhile();
    EXPECT_EQ(model->readiness->state(), State::ready);
    hideForAWhile();

    // No time passes between hiding and showing, so there is nothing to catch up on.
    model->setWindowVisible(false);
    EXPECT_EQ(requestsDuring(Request::glance, [&] { model->setWindowVisible(true); }), 0);
}

TEST_F(LifeCycle, AnAnswerAfterTheWindowHasClosedStartsNoTimer)
{
    failToOpen(std::runtime_error("database is locked"));
    auto locations = delayed(Request::locations, [&] { model->refreshStatus(false, true); });
    // Closing comes before the failed answer is delivered. That failure would otherwise start the
    // retry timer.
    model->close();
    deliver(locations);
    EXPECT_EQ(requestsWithin(600, Request::glance), 0);
}

TEST_F(LifeCycle, TheModelCanGoWhileLoadsOfEveryKindAreRunning)
{
    refresh();
    show(allChanges);
    const std::string hiddenRow = ChangeRows::hiddenRowID((*model->listing)->groups.at(0));
    std::vector<ScriptedBrowser::Delay> delays;
    delays.push_back(delayed(Request::level, [&] { model->setExpanded(hiddenRow, true); }));
    delays.push_back(delayed(Request::locations, [&] { model->refreshStatus(true, false); }));
    delays.push_back(delayed(Request::changes, [&] { model->reload(false); }));
    delays.push_back(delayed(Request::glance, [&] { model->setSection(BrowserSection::glance()); }));
    delays.push_back(delayed(Request::history, [&] { model->openHistory(home + "/Documents/notes.md"); }));
    // A search starts from a timer, so the clock has to move inside the action before there is a
    // request to hold.
    delays.push_back(delayed(Request::search, [&] {
        model->setQuery("notes");
        executor.advance(1);
    }));

    // Expires only if no running load or timer owns the model, as the answers are still held when
    // it is checked.
    const std::weak_ptr<BrowserModel> closed = model;
    model->close();
    model = nullptr;
    EXPECT_TRUE(closed.expired()); // without waiting for the source
    delays.clear();
    settle();
    EXPECT_EQ(requestsWithin(600, Request::glance), 0);
}

TEST_F(LifeCycle, TheNextWindowShowsWhatTheLastOneShowedWithOneLoad)
{
    show(deletedItems);
    model->showMoreBackups();
    settle();
    const ChangeGroup& last = *std::ranges::find_if((*model->listing)->groups.rbegin(),
        (*model->listing)->groups.rend(), [](const ChangeGroup& group) { return !group.changes().empty(); });
    // Copied, because `last` refers into a listing of the model that is replaced below, while
    // `selected` is needed to the end.
    const BrowseChange selected = last.changes().front();
    model->setExpanded(ChangeRows::hiddenRowID(last), true);
    model->setSelection(selected.id());
    const BrowserKept kept = model->kept();

    makeModel(source, source->now());
    // Restoring only sets the state. The refresh then loads once with the restored limit, not
    // first with the default and again with 100.
    EXPECT_EQ(requestsDuring(Request::changes, [&] { model->restoreKept(kept); }), 0);
    EXPECT_EQ(requestsDuring(Request::changes, [&] { refresh(); }), 1);
    EXPECT_TRUE(model->kept() == kept);
    EXPECT_EQ(*model->backupLimit, 100);
    EXPECT_EQ(inspectedPath(), selected.path);
}

TEST_F(LifeCycle, ADestinationEndsTheSearchAndTheHistoryAlsoInItsOwnSection)
{
    show(allChanges);
    const std::optional<std::string> first = model->selection;
    // Moves the selection off the first row, so that the last check can tell a fresh choice from
    // one that was left alone.
    model->setSelection("b1|hidden");
    search("notes");
    model->openHistory(home + "/Documents/notes.md");

    model->open(BrowserDestination::notBackedUpYet);
    EXPECT_TRUE(model->mode->isList() && model->query->empty() && model->isLoading);
    settle();
    EXPECT_EQ(*model->selection, first);
}

} // namespace
} // namespace corvane

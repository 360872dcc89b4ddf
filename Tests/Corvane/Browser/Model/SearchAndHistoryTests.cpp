/*
 * Checks the model's search and file history when answers come late, in the wrong order or not at
 * all. Typing is simulated with `setQuery` and a clock that the test advances, and
 * `ScriptedBrowser` holds answers back or fails them. The recurring pattern is to start a request,
 * let the user move on, deliver the old answer and check that the newer state stands. `Histories`
 * adds a list with two files in backup 20 and reads of single backups.
 */
#include "Sources/Index/Store/ChangeIndexErrors.h"
#include "Tests/Corvane/Browser/Model/ScriptedBrowser.h"

namespace corvane {
namespace {

using Reason = ChangeIndexReadOnlyError::Reason;
using testing::ElementsAre;

class Searching : public ScriptedFixture {
protected:
    // The clock has to advance inside the action, because `setQuery` alone sends no request and
    // `delayed` would wait in vain.
    ScriptedBrowser::Delay slowSearch(const std::string& text)
    {
        return delayed(Request::search, [&] {
            model->setQuery(text);
            executor.advance(model->intervals.searchDelay);
        });
    }

    const std::string notes = home + "/Documents/notes.md";
    const std::string receipts = home + "/Documents/Taxes 2026/receipts.pdf";
};

TEST_F(Searching, OnlyTextThatHasRestedIsSearchedAndItsFirstResultIsInspected)
{
    refresh();
    const std::string inGlance = inspectedPath();
    // Each text replaces the one before it while the search delay is still running. The steps of
    // 0.2 must stay shorter than that delay for the count below to be 1.
    for (const char* typed : {"r", "rec", "recei"}) {
        model->setQuery(typed);
        executor.advance(0.2);
    }
    search(" receipts.pdf ");
    EXPECT_EQ(source->count(Request::search), 1);
    EXPECT_EQ(*model->searchResultsQuery, "receipts.pdf");
    EXPECT_EQ(*model->searchSelection, receipts);
    EXPECT_EQ(model->selectionHistory->value().path, receipts);

    // Blanks alone count as no text: the results go, and the inspector returns to what it showed
    // before the search.
    search("  ");
    EXPECT_TRUE(model->mode->isList());
    EXPECT_FALSE(*model->searchResults || *model->searchSelection);
    EXPECT_EQ(model->selectionHistory->value().path, inGlance);
}

TEST_F(Searching, TheAnswerToAnEarlierOrClearedTextIsDropped)
{
    auto earlier = slowSearch("notes.md");
    auto later = slowSearch("receipts.pdf");
    later.release();
    // Waits for the results themselves, since the earlier search is still blocked at this point.
    ASSERT_TRUE(waitUntil([&] { return *model->searchResults != nullptr; }));
    // The older request now answers last, and the selection must stay with the newer text.
    deliver(earlier);
    EXPECT_EQ(*model->searchSelection, receipts);

    auto cleared = slowSearch("notes.md");
    EXPECT_EQ(*model->searchResultsQuery, "receipts.pdf"); // the old results stay meanwhile
    model->setQuery("");
    deliver(cleared);
    EXPECT_FALSE(*model->searchResults);
}

TEST_F(Searching, AMissingIndexIsNoErrorButEveryOtherFailureIs)
{
    source->fail(Request::search, ChangeIndexReadOnlyError(Reason::noIndex));
    search("a");
    EXPECT_TRUE((*model->searchResults)->results.empty());
    EXPECT_EQ(*model->searchError, std::nullopt);

    const ChangeIndexReadOnlyError tooNew(Reason::newerSchema, 99);
    // Takes the place of the first failure, as the script keeps one per kind of request.
    source->fail(Request::search, tooNew);
    search("ab");
    EXPECT_EQ(*model->searchError, tooNew.what());
}

TEST_F(Searching, HiddenMatchesComeAtOnceAndOnlyForThisText)
{
    search(".zsh");
    const std::int64_t listed = std::ssize((*model->searchResults)->results);
    ASSERT_GT(listed, 0);
    EXPECT_EQ(requestsDuring(Request::search, [&] { model->showHiddenMatches(); }), 1);
    // The limit grows from what is already listed: 3 results would give 203.
    EXPECT_EQ(*model->searchHiddenLimit, listed + 200);
    search(".zshrc");
    EXPECT_EQ(*model->searchHiddenLimit, std::nullopt);
}

class Histories : public Searching {
protected:
    // A row is identified by backup number and path, so this fits only the rows that `listBoth`
    // puts into backup 20.
    void select(const std::string& path) { model->setSelection("20:" + path); }
    void listBoth()
    {
        source->setChanges({madeUp::change(20, notes), madeUp::change(20, receipts)});
        show(allChanges);
    }

    // A read of `notes` in which only the backup number varies, so the number is enough to
    // recognise it later.
    BackupObservation read(std::int64_t backup) const
    {
        return {notes, backup, std::nullopt, BackupObservation::State::notComparable, std::nullopt, std::nullopt,
            BackupObservation::Source::backupDisk, source->now()};
    }
    /// The backups whose reads the history page shows.
    std::set<std::int64_t> shownReads() const
    {
        std::set<std::int64_t> backups;
        for (const FileHistory::Presence& presence : model->fileHistory->value().presence) {
            if (presence.observation)
                backups.insert(presence.backup.id);
        }
        return backups;
    }
};

TEST_F(Histories, GoingBackShowsTheEarlierHistoryAtOnceAndALateOneIsDropped)
{
    listBoth();
    select(receipts);
    settle();
    auto late = delayed(Request::history, [&] { select(notes); });
    // The selection has already moved to `notes` although the source still holds its answer back.
    EXPECT_EQ(model->selectionHistory->value().path, notes);

    select(receipts);
    deliver(late);
    EXPECT_EQ(model->selectionHistory->value().path, receipts);
}

TEST_F(Histories, APageThatFailsToLoadKeepsTheInspectorsHistoryBesideTheError)
{
    listBoth();
    // Comes after `listBoth`, so that the inspector can get its history before requests start to
    // fail.
    source->fail(Request::history);
    model->openHistory(notes);
    settle();
    EXPECT_EQ(model->windowTitle(), "notes.md");
    EXPECT_EQ(model->fileHistory->value().path, notes);
    EXPECT_EQ(*model->fileHistoryError, "disk I/O error");
}

TEST_F(Histories, ARestoredVersionStaysSelectedWhenANewerOneJoins)
{
    model->openHistory(notes);
    settle();
    FileHistory earlier = **model->fileHistory;
    // One version is removed next, and the code below needs another one left to restore and
    // select.
    ASSERT_GE(earlier.versions.size(), 2u);
    earlier.versions.pop_back();
    // Puts the model back to a time before the last version was known. The reload then brings that
    // version in again, which must not move the selection away from the restored one.
    model->fileHistory = earlier;
    model->restores.restoreKept({{VersionKey{notes, earlier.versions.back().firstBackup}, RestoreDone{}}});
    model->fullHistory.reloadHistory(notes);
    settle();
    EXPECT_EQ((*model->fileHistory)->versions.size(), earlier.versions.size() + 1);
    EXPECT_EQ(*model->selectedVersion, earlier.versions.back().id());
}

TEST_F(Histories, BackLeadsToTheSearchWhileThereIsOne)
{
    search("receipts.pdf");
    auto page = delayed(Request::history, [&] { model->openHistory(notes); });
    // Leaves while the page is still loading, so the late answer must not bring the page back.
    model->leaveFileHistory();
    deliver(page);
    EXPECT_TRUE(model->mode->isSearch());
    EXPECT_FALSE(*model->fileHistory);

    model->openHistory(receipts);
    // Clearing the text doesn't close an open page, but it changes where Back leads: to the list,
    // as no search is left.
    model->setQuery("");
    EXPECT_TRUE(model->mode->isFile());
    model->leaveFileHistory();
    EXPECT_TRUE(model->mode->isList());
}

TEST_F(Histories, AReopenedPageKeepsTheNewerReadWhenTheFirstLoadAnswersLast)
{
    // Shared because the callback stays in the model, which outlives the local variables of the
    // test. Atomic because the reads may be saved on another thread.
    const auto saved = std::make_shared<std::atomic<int>>();
    model->saveBackupReads = [saved](const auto& reads) { *saved += static_cast<int>(reads.size()); };

    auto first = delayed(Request::history, [&] { model->recordBackupRead(notes, read(10)); });
    model->leaveFileHistory();
    model->recordBackupRead(notes, read(20));
    // Two saved reads mean that read 10 was kept although its page was left before it loaded.
    ASSERT_TRUE(waitUntil([&] { return *model->fileHistory && *saved == 2; }));
    // This answer was requested with read 10 only, so taking it over as it is would lose read 20.
    deliver(first);
    EXPECT_THAT(shownReads(), ElementsAre(10, 20));
}

TEST_F(Histories, WithoutAnIndexOnlyAPageFromFindInBackupsIsBuiltFromTheReads)
{
    source->fail(Request::history, ChangeIndexReadOnlyError(Reason::missing));
    // Backup 10 is readable too, but it has no read and therefore must not appear in the result
    // below.
    model->readableBackupDates = [] { return std::vector<platform::Time>{{10}, {20}}; };
    model->openHistory(notes);
    settle();
    EXPECT_TRUE(*model->fileHistoryError);

    // The source still fails in the same way. The recorded read is what turns the error into a
    // page.
    model->recordBackupRead(notes, read(20));
    settle();
    EXPECT_EQ(*model->fileHistoryError, std::nullopt);
    EXPECT_THAT(shownReads(), ElementsAre(20));
}

} // namespace
} // namespace corvane

/*
 * Checks the sentences and rows that the history views show, from data built by hand and without
 * waiting for anything. Helpers flatten cards, facts and diff rows into plain strings, so that a
 * whole list is compared at once, order included. The fakes fix the clock: it is 14:22, and
 * backup(n) lies n hours before 14:10, so backup(5) reads as 09:10. Within a test the same history
 * is changed step by step, so each expectation builds on the changes before it.
 */
#include "Corvane/Browser/Compare/DiffView.h"
#include "Corvane/Browser/History/RestoreNotes.h"
#include "Corvane/Browser/History/VersionCards.h"
#include "Corvane/Browser/History/VersionFacts.h"
#include "Corvane/Browser/History/VersionStrip.h"
#include "Tests/Corvane/Browser/History/Fakes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using fakes::backup;
using fakes::plain;
using platform::concat;
using testing::ElementsAre;
using Certainty = BrowseChange::Certainty;

namespace {

/// From and to so many hours back.
FileVersion version(int first, int last, std::optional<FileVersion::End> end = std::nullopt)
{
    // Hours count backwards, so first must not be smaller than last: version(10, 9) runs from
    // 04:10 to 05:10.
    FileVersion made(backup(first), backup(last));
    made.origin = FileVersion::Origin::modified;
    made.end = std::move(end);
    return made;
}

// Gives one line per card, with an exclamation mark when it needs attention and then the signs of
// its marks.
std::vector<std::string> cards(const FileHistory& history, bool reading = false)
{
    std::vector<std::string> lines;
    for (const VersionCard& card :
        versionCards({std::make_shared<FileHistory>(history), std::nullopt, fakes::text(), true, {}, reading})) {
        lines.push_back(plain(concat(card.title, ": ", card.detail, card.needsAttention ? " !" : "")));
        for (const VersionCard::Mark& mark : card.marks)
            lines.back() += " " + mark.sign;
    }
    return lines;
}

// Gives one line per fact of the version at this index, which has to exist.
std::vector<std::string> facts(const FileHistory& history, std::size_t index)
{
    std::vector<std::string> lines;
    for (const Fact& fact : versionFacts(history, history.versions[index], fakes::text(), std::nullopt, true))
        lines.push_back(plain(concat(fact.label, ": ", fact.value, fact.attention ? " !" : "")));
    return lines;
}

// Unknown backups are grouped by where they fall between the versions. Before any version is
// added, two lie before the index begins and five after it; the one exactly at the start, 12 hours
// back, already counts as indexed.
TEST(HistoryWording, UnknownBackupsFallBeforeBetweenAndAfterTheVersions)
{
    FileHistory history;
    history.unknownBackups = {backup(30), backup(29), backup(12), backup(10), backup(8), backup(7), backup(0)};
    history.notIndexedBefore = backup(12);
    EXPECT_THAT(cards(history), ElementsAre("Not indexed: 2 backups", "Not known: 5 backups"));

    // Of the seven, 30 and 29 aren't indexed, 12 precedes the first version, 8 and 7 fall between
    // the two, and 0 follows the last. The one 10 hours back lies inside the first version and
    // gets no card. A group of one shows its day instead of a count.
    history.versions = {
        version(10, 9, FileVersion::Unknown{backup(8)}), version(3, 1, FileVersion::Unknown{backup(0)})};
    // These three settings bring the three signs after 11:10; the first version has none of them
    // and shows none.
    history.versions[1].trust = BackupTrust::estimated;
    history.versions[1].certainty = Certainty::inferred;
    history.versions[1].provenance = FileVersion::Provenance::both;
    EXPECT_THAT(cards(history), ElementsAre("Not indexed: 2 backups", "Not known: Today", "Today: 04:10",
                                    "Not known: 2 backups", "Today: 11:10 ≈ ? externaldrive", "Not known: Today"));
    // While the backups are being read, the unindexed ones are still to come, so the wording
    // changes.
    EXPECT_EQ(cards(history, true).front(), "Not read yet: 2 backups");
    EXPECT_EQ(facts(history, 0).back(), "After it: Not known in the backups from today, 06:10 to today, 07:10");
    EXPECT_THAT(
        facts(history, 1), ElementsAre("First in backup: Today, 11:10 · Changed", "Last in backup: Today, 13:10",
                               "After it: Not known from the backup from today, 14:10 on",
                               "Facts from: The index, checked in the backups", "Certainty: Inferred"));

    // Without a known start of the index, 30, 29 and 12 fall into one group of three.
    history.notIndexedBefore.reset();
    EXPECT_EQ(cards(history).front(), "Not known: 3 backups");
}

// A deletion holds the first backup without the file and the time it happened, and either may be
// missing. With no backup yet, it needs attention.
TEST(HistoryWording, ADeletionIsDatedAsWellAsItIsKnown)
{
    FileHistory history;
    history.pendingDeletionIsApproximate = true;
    // The approximate sign comes from the pending flag and appears only where a time is known but
    // no backup: the last case has both and goes without. Taking 60 from 14:10 gives 14:09, so the
    // unit is seconds.
    const std::tuple<FileVersion::Deleted, const char*, const char*> cases[] = {
        {{std::nullopt, std::nullopt}, "Not backed up yet !", "After the last backup, not backed up yet !"},
        {{std::nullopt, fakes::now}, "Today, 14:22 ≈ !", "Today, 14:22 ≈, not backed up yet !"},
        {{backup(20), std::nullopt}, "by Yesterday, 18:10", "Gone from the backup from yesterday, 18:10"},
        {{backup(0), backup(0).date - 60}, "Today, 14:09", "Today, 14:09, gone from the backup from today, 14:10"},
    };
    for (const auto& [deletion, card, fact] : cases) {
        history.versions = {version(40, 40, deletion)};
        EXPECT_EQ(cards(history).back(), concat("Deleted: ", card));
        EXPECT_EQ(facts(history, 0).back(), concat("Deleted: ", fact));
    }
}

// A file that was only in iCloud is missing from backups anyway, so neither that nor its absence
// on this Mac proves a deletion. The card says “Deleted” only once a backup is recorded as the
// evidence.
TEST(HistoryWording, AFileThatWasOnlyInTheCloudIsNotCalledDeletedWithoutEvidence)
{
    FileHistory history;
    history.versions = {version(5, 5, FileVersion::OnlyInCloud{backup(4)})};
    history.onThisMac = FileLookup::found({.isDataless = true});
    EXPECT_THAT(cards(history), ElementsAre("Today: 09:10", "Only in iCloud: since today, 10:10"));
    history.onThisMac = FileLookup::missing();
    EXPECT_EQ(cards(history).back(), "This Mac: Not on this Mac ≈");
    EXPECT_THAT(
        facts(history, 0), ElementsAre(testing::_, "After it: Only in iCloud · not in backups since today, 10:10",
                               "This Mac: Not on this Mac", "Backups: Newest copy in a backup"));
    history.versions[0].deletedAfterOnlyInCloud = backup(1);
    EXPECT_EQ(cards(history).back(), "Deleted: by Today, 13:10");
    // The deletion takes the place of the line about this Mac, third in the list.
    EXPECT_EQ(facts(history, 0)[2], "Deleted: Gone from the backup from today, 13:10");
}

// “First in backup” is used only while nothing limits how far back the index knows. Once it has a
// start, an earlier backup could have held the file, so the wording weakens to “since”.
TEST(HistoryWording, TheFirstFactClaimsNoMoreThanTheIndexKnows)
{
    FileHistory history;
    history.versions = {version(5, 0)};
    // Refers into the vector, so the changes below show up in the history, and no version may be
    // added while it is in use.
    FileVersion& only = history.versions[0];
    only.origin = FileVersion::Origin::added;
    history.onThisMac = FileLookup::found({});
    history.changedSinceLastBackup = true;
    EXPECT_THAT(facts(history, 0),
        ElementsAre("First in backup: Today, 09:10 · Added", "This Mac: Changed since, not backed up !"));
    history.notIndexedBefore = backup(6);
    EXPECT_EQ(facts(history, 0)[0], "In backups since: Today, 09:10 · Added");
    only.origin = FileVersion::Origin::existedBefore;
    only.firstBackup.isThinned = true;
    EXPECT_EQ(facts(history, 0)[0], "In backups since: Today, 09:10 or earlier · since thinned");
    // Nothing older is left, so “or earlier” gives way to naming the oldest backup. The copy is
    // made after the thinned flag was set and carries it too.
    history.oldestBackup = only.firstBackup;
    EXPECT_EQ(facts(history, 0)[0], "In backups since: Today, 09:10, the oldest backup · since thinned");
}

TEST(RestoreWording, TheFirstRuleThatAppliesPicksTheSentence)
{
    using Role = RestoreChoice::Role;
    // Marks the backup from 13:10 as one that spans others, which only matters for the last-copy
    // sentences below.
    const SpanningSet span{{backup(1).id, backup(1).date}};
    const auto note = [&](const RestoreChoice& choice, bool readsDisk = false) {
        return plain(RestoreNotes::noteText(choice, span, readsDisk, fakes::text()));
    };
    EXPECT_EQ(note({"/a", backup(0), true, Role::version, false, true}, true),
        "Restores this folder as backed up, from the backup from today, 14:10, with everything in it. It reads the "
        "backup disk, which must be connected.");
    EXPECT_EQ(note({"/a", backup(0), true, Role::before, true, true}),
        "Restores the folder as the backup from today, 14:10 holds it, with everything in it; the change was close to "
        "a backup’s time.");
    // The removed backup decides the sentence, although both flags are set as in the case before,
    // where they led to the remark about the time.
    EXPECT_EQ(note({"/a", backup(0), false, Role::version, true, true, backup(2)}),
        "Restores this version from the backup from today, 14:10, which holds it unchanged (the backup from today, "
        "12:10 has been removed).");
    // The two last-copy notes differ just in the backup: 13:10 is in the set, so a newer copy may
    // exist in between, while 14:10 isn't.
    EXPECT_EQ(note({"/a", backup(1), false, Role::lastCopy}),
        "Restores the copy from the backup from today, 13:10; a backup in between may hold a newer one.");
    EXPECT_EQ(note({"/a", backup(0), false, Role::lastCopy}),
        "Restores the last backed-up copy, from the backup from today, 14:10.");

    // Older backups may hold an item that is listed as new, such as a restored one.
    const RestoreOffer restored = RestorePlanning::offer(
        {.path = "/a", .kind = BrowseChange::Kind::added}, std::nullopt, std::nullopt, std::nullopt);
    EXPECT_EQ(plain(RestoreNotes::unavailableText(restored, fakes::text())),
        "Nothing to restore: this change isn’t backed up yet.");
}

// Lines count towards the limit, gaps don't. An unchanged line beyond the limit is dropped
// silently, while a changed one is counted in a closing “+” row.
TEST(DiffRows, OnlyChangedLinesBeyondTheLimitAreCounted)
{
    using Kind = LineDiff::Line::Kind;
    const auto diff = std::make_shared<LineDiff>();
    // The number before each group of lines is how many unchanged lines were skipped ahead of it.
    diff->hunks = {{4, {{Kind::added, "a"}, {Kind::context, "b"}}}, {7, {{Kind::removed, "c"}, {Kind::context, "d"}}}};
    diff->skippedAfter = 9;
    const auto rows = [&](std::size_t limit) {
        std::string all;
        for (const DiffView::Row& row : DiffView{diff, "", "", limit}.rows())
            all += row.line ? row.line->text : concat(row.kind == DiffView::Row::Kind::more ? "+" : "", row.count);
        return all;
    };
    EXPECT_EQ(rows(4), "4ab7cd9");
    // Only the unchanged “d” is cut off, so no “+” appears and the trailing gap stays.
    EXPECT_EQ(rows(3), "4ab7c9");
    // The changed “c” is cut off, which gives “+1”. The gaps of 7 and 9 go as well, since nothing
    // after them is shown.
    EXPECT_EQ(rows(2), "4ab+1");
}

// The tab counts as 4 columns and the other line has 8 spaces, so 4 are common and 4 remain before
// “b”. The blank line doesn't lower that to 2, and it keeps one space so that its text isn't
// empty. The carriage return is dropped.
TEST(DiffRows, LinesLoseTheirCommonIndentationAndWhatNoWindowCouldShow)
{
    const auto diff = std::make_shared<LineDiff>();
    diff->hunks = {{0, {{.text = "\ta\r"}, {.text = "        b"}, {.text = "  "}}}};
    DiffView view{diff, "", "", 400};
    const std::size_t indent = view.commonIndent(view.rows());
    std::vector<std::string> shown;
    for (const DiffView::Row& row : view.rows())
        shown.push_back(DiffView::shownText(row.line->text, indent));
    EXPECT_THAT(shown, ElementsAre("a", "    b", " "));
    // In the history layout the indentation is left as it is.
    view.layout = VersionPreview::Layout::history;
    EXPECT_EQ(view.commonIndent(view.rows()), 0u);

    // Each sign takes three bytes, so 1,000,002 bytes come together, and a cut at a fixed byte
    // could split one. The result has to stay valid UTF-8.
    std::string line;
    while (line.size() < 1'000'000)
        line += "€";
    EXPECT_LT(DiffView::shownText(line, 0).size(), 2000u);
    EXPECT_TRUE(platform::isValidUTF8(DiffView::shownText(line, 0)));
    // Continuation bytes alone contain no start of a character, so looking for a place to cut must
    // not end up keeping the whole line.
    EXPECT_LT(DiffView::shownText(std::string(1'000'000, '\x80'), 0).size(), 2000u);
}

} // namespace

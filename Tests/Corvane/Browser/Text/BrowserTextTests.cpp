/*
 * Pins the exact wording that `BrowserText` makes from dates, paths, counts and backup states, and
 * the reading back of backup links. The current time, the calendar, the locale and the home folder
 * are fixed, so the expected strings can be written out. `marked` makes no-break spaces visible,
 * and `UILanguage::Override` switches the language of the words for a scope, separately from the
 * locale of the dates. Many tests change one object step by step, so each expectation builds on
 * the fields set before it.
 */
#include "Corvane/Browser/Text/BrowserText.h"

#include "Corvane/Browser/Text/BackupLink.h"
#include "Corvane/Browser/Text/Fact.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Interface/Text.h"
#include "Sources/Backups/FileLookup.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/ChangeListing.h"
#include "Sources/Browse/FindInBackupsHint.h"
#include "Sources/Browse/Glance/Glance.h"
#include "Sources/Browse/Risk/CopyRisk.h"
#include "Sources/Browse/SearchListing.h"

#include <gmock/gmock.h>

#include <regex>

using namespace corvane;
using platform::Time;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// A named time zone keeps the expected times the same on every machine. Stands before `text`,
// which is built from it when the file's globals are initialised in order.
const platform::Calendar calendar("Europe/Berlin");

// The default of 14:10 lies twelve minutes before the current time in `textIn`, so `at(10, 3)` is
// earlier today. The result is dereferenced unchecked, so the date has to exist.
Time at(int month, int day, int hour = 14, int minute = 10, int year = 2026)
{
    return *calendar.date({year, month, day, hour, minute});
}

/// On Saturday, 3 October 2026.
BrowserText textIn(const char* locale) { return {at(10, 3, 14, 22), calendar, platform::Locale(locale), "/Users/a"}; }
const BrowserText text = textIn("en_GB");

/// With "~" for every no-break space, and without the comma after a weekday, which only older ICU data have.
std::string marked(std::string words)
{
    // A no-break space takes two bytes in UTF-8, hence the length of 2.
    for (std::size_t found; (found = words.find("\u00A0")) != std::string::npos;)
        words.replace(found, 2, "~");
    // Has to follow the loop, because the pattern looks for the "~" after the comma: "Sat,~3~Oct"
    // becomes "Sat~3~Oct". Spanish "jue,~1~oct" isn't matched and keeps its comma.
    return std::regex_replace(words, std::regex("(Mon|Thu|Sat|Sun),~"), "$1~");
}

// A backup is numbered by its date in whole seconds. `mention` does the same, so both give the
// same number for the same date.
BrowseBackup backupOf(Time date, BackupTrust trust = BackupTrust::exact)
{
    return BrowseBackup::forKey(date.floorSeconds(), trust);
}

BackupMention mention(Time date, std::optional<std::string> disk = {})
{
    return {date.floorSeconds(), date, std::move(disk)};
}

TEST(BrowserText, DatesNeverWrapInside)
{
    // Days are counted by the calendar, not by 24 hours: 23:59 on 2 October is less than 15 hours
    // ago and still "yesterday". A year appears only where it differs from the current one. The
    // second argument of `approximateTime` is a time on the same day, which makes the weekday
    // unnecessary. The plain spaces expected from `removedSince` are ones at which the line may
    // break.
    const std::pair<std::string, std::string> cases[] = {
        {text.dateAndTime(at(10, 3), BrowserText::DateForm::standalone), "Today,~14:10"},
        {text.dateInSentence(at(10, 2, 23, 59)), "yesterday,~23:59"},
        {text.dateInSentence(at(10, 1)), "Thu~1~Oct,~14:10"},
        {text.dateInSentence(at(10, 4)), "Sun~4~Oct,~14:10"}, // the clock was set back
        {text.dayName(at(10, 1, 9, 0, 2025)), "1~Oct~2025"},
        {text.fullDateAndTime(at(10, 3)), "Sat~3~Oct~2026,~14:10"},
        {text.removedSince(at(10, 3), true, true), "Today, 14:10 ≈ · since thinned"},
        {text.approximateTime(at(10, 2, 23, 50)), "Fri~23:50"},
        {text.approximateTime(at(10, 2, 23, 50), at(10, 2, 23, 55)), "23:50"},
        {text.aboutTime({.changedAtIsApproximate = true, .changedAt = at(10, 3)}), "about 14:10"},
        {text.aboutTime({}), ""},
    };
    for (const auto& [actual, expected] : cases)
        EXPECT_EQ(marked(actual), expected);

    // Five minutes into 2027, 31 December is in another year, but "Yesterday" takes precedence
    // over a date with its year.
    BrowserText newYear = text;
    newYear.now = at(1, 1, 0, 5, 2027);
    EXPECT_EQ(newYear.dayName(at(12, 31)), "Yesterday");
}

TEST(BrowserText, SpanishDatesAgreeWithTheirPrepositions)
{
    const UILanguage::Override spanish("es");
    const BrowserText words = textIn("es_ES");
    // The preposition depends on the form of the date: "de hoy", but "del jue", where "de" and
    // "el" merge.
    const auto inBetween = [&](Time date) { return marked(words.stretchInBetween({.inner = {mention(date)}})); };
    EXPECT_EQ(inBetween(at(10, 3)), "En medio está la copia de hoy,~14:10.");
    EXPECT_EQ(inBetween(at(10, 1)), "En medio está la copia del~jue,~1~oct,~14:10.");
    // One o'clock takes the singular article.
    EXPECT_EQ(marked(words.time(at(10, 3, 1, 5))), "la~1:05");
    // Inserted text that merely begins with "el", such as a name, must not be merged with the "de"
    // before it.
    EXPECT_EQ(platform::fillPlaceholders("copia de %@", {"el plan"}, words.locale), "copia de el plan");
}

TEST(BrowserText, ShowsPathsAsFinderNamesThem)
{
    // Paths are compared by whole components, so "/Users/ab" is not inside the home folder
    // "/Users/a". Doubled and trailing slashes add no empty parts. The suffix ".app" is dropped
    // from "Tool.app", but a name that consists of nothing else stays.
    const std::pair<std::string, std::string> cases[] = {
        {"/Users/a", "Home"},
        {"/Users/a/Desktop", "Desktop"},
        {"/Users/a/Projects//x/", "Projects › x"},
        {"/Users/a/Library/Mobile Documents/com~apple~CloudDocs/Notes/a.txt", "iCloud Drive › Notes › a.txt"},
        {"/Users/ab/x", "Users › ab › x"},
        {"/Applications/Tool.app/Contents", "Applications › Tool › Contents"},
        {"/Volumes/.app", "Volumes › .app"},
    };
    for (const auto& [path, shown] : cases)
        EXPECT_EQ(text.pathDisplay(path), shown);

    BrowserText rooted = text;
    rooted.listRoot = {"/Users/a/Work", "My Work"};
    EXPECT_EQ(rooted.pathDisplay("/Users/a/Work"), "My Work");
    EXPECT_EQ(rooted.pathDisplay("/Users/a/Work/x/y"), "My Work › x › y");
    // "Work2" only shares its first letters with the root, so it's shown relative to the home
    // folder as usual.
    EXPECT_EQ(rooted.pathDisplay("/Users/a/Work2"), "Work2");
    // A root of "/" already ends in the separator, and it holds the home folder, which is then
    // spelled out.
    rooted.listRoot = {"/", "Disk"};
    EXPECT_EQ(rooted.pathDisplay("/Users/a"), "Disk › Users › a");

    // Without a folder the parent is shown. With one, only the part below it remains, so a file
    // directly inside has just its name.
    EXPECT_EQ(text.packageRowTitle("/Users/a/Notes/a.txt"), "Notes › a");
    EXPECT_EQ(text.packageRowTitle("/Users/a/Notes/a.txt", "/Users/a/Notes"), "a");
    EXPECT_EQ(text.packageRowTitle("/Users/a/Notes/x/y/a.key", "/Users/a/Notes"), "x › y › a");

    const UILanguage::Override german("de");
    // Only the standard folder in the home folder is translated, not a folder of the same name
    // inside it. `text` was made before the override, so the language is looked up at the time of
    // the call.
    EXPECT_EQ(text.pathDisplay("/Users/a/Documents/Documents"), "Dokumente › Documents");
}

TEST(BrowserText, TellsWhatAGroupLacks)
{
    // The newer backup comes first in the group, while the title runs from old to new. Two backups
    // of the same day collapse into that day's name.
    EXPECT_EQ(text.groupTitle(UnindexedBackups{backupOf(at(10, 3)), backupOf(at(10, 3, 9)), 3}), "Today · 3 backups");
    EXPECT_EQ(
        text.groupTitle(UnindexedBackups{backupOf(at(10, 1)), backupOf(at(8, 3)), 4}), "3 Aug – 1 Oct · 4 backups");

    // Four reasons lead to only two phrases, and `other` alone leads to none.
    const std::vector reasons{
        UnknownReason::inLongerSet, UnknownReason::givenUp, UnknownReason::notRecorded, UnknownReason::hole};
    EXPECT_EQ(text.unknownCause(reasons), "Not seen by Quillmere, macOS lost file events");
    EXPECT_EQ(text.unknownCause({UnknownReason::other}), std::nullopt);
    // A repeated reason is explained once.
    EXPECT_EQ(
        text.notIndexedHelp({UnknownReason::hole, UnknownReason::hole}), text.unknownReasonHelp(UnknownReason::hole));

    // The note gets more specific with each field: too many to list, then kept paths with nothing
    // to show, then kept paths of which some are listed. A group with neither has no note.
    ChangeGroup pending(NotBackedUpYet(), BackupTrust::exact);
    EXPECT_EQ(text.groupNote(pending), std::nullopt);
    pending.tooManyToList = 60'000;
    EXPECT_THAT(*text.groupNote(pending), EndsWith("too many to list"));
    pending.listsKeptPaths = true;
    EXPECT_THAT(*text.groupNote(pending), EndsWith("none in places Finder shows"));
    EXPECT_THAT(text.pendingNoteHelp(pending), HasSubstr("hidden folders"));
    pending.setChanges({{.path = "/Users/a/x.txt"}});
    EXPECT_THAT(*text.groupNote(pending), EndsWith("only some listed"));
    EXPECT_EQ(text.pendingNoteHelp(pending), text.keptPathsHelp());

    // The flag marks incomplete counts, so each number gets its own "+".
    EXPECT_EQ(text.breakdown({.moved = 2, .deleted = 1}, true), "2+ moved · 1+ deleted");
    EXPECT_EQ(text.changeCount(1, false), "1 change");
}

TEST(BrowserText, LimitNotesNameTheFirstCutGroupAndCountVisibleMatches)
{
    // With no group cut, the note stays general. Once groups are cut, the first in list order is
    // named, so cutting group 0 takes the place of the backup in group 1.
    ChangeListing listing{{{NotBackedUpYet(), BackupTrust::exact}, {backupOf(at(10, 3)), BackupTrust::exact}}};
    EXPECT_THAT(text.listLimitNote(listing), EndsWith("counts as one)."));
    listing.groups[1].isCut = true;
    EXPECT_THAT(marked(text.listLimitNote(listing)), HasSubstr("the backup of today,~14:10"));
    listing.groups[0].isCut = true;
    EXPECT_THAT(text.listLimitNote(listing), HasSubstr("not backed up yet"));

    // One of the three results is hidden, so the note says 2. The last flag replaces that sentence
    // altogether, and without the first flag there is no note.
    const std::vector<SearchResult> results{{}, {}, {.hidden = HiddenReason()}};
    EXPECT_THAT(*text.searchLimitNote(results, true, false), StartsWith("Showing the first 2 visible"));
    EXPECT_THAT(*text.searchLimitNote(results, true, true), StartsWith("So many names"));
    EXPECT_EQ(text.searchLimitNote(results, false, false), std::nullopt);
}

TEST(BrowserText, TellsWhatIsOnThisMac)
{
    const auto value = [](const FileStat& stat, const std::string& path = "/Users/a/x") {
        return marked(text.onThisMac(FileLookup::found(stat), path).value);
    };
    // A file gives its size and date, a folder only its date, and an item that isn't downloaded
    // neither.
    EXPECT_EQ(value({.size = 999, .mtime = at(10, 3)}), "999 bytes, changed today,~14:10");
    EXPECT_EQ(value({.state = ItemState::directory, .mtime = at(10, 3)}), "changed today,~14:10");
    EXPECT_EQ(value({.isDataless = true}), "Only in iCloud, not downloaded");
    EXPECT_EQ(value({.isDataless = true}, "/Users/a/Library/CloudStorage/Box/x"), "Only in the cloud, not downloaded");
    // A missing item speaks for itself, but an unknown state needs an explanation.
    EXPECT_FALSE(text.onThisMac(FileLookup::missing(), "").help);
    EXPECT_TRUE(text.onThisMac(FileLookup::unknown(), "").help);
    // An inferred change isn't certain enough to promise that the file wasn't deleted.
    EXPECT_THAT(text.cloudOnlyHelp(BrowseChange::Certainty::inferred, true), Not(HasSubstr("It wasn’t deleted.")));
    EXPECT_EQ(text.versionCount(0, true), "None known");
}

TEST(BrowserText, TellsTheTrashFromOtherHiddenPlaces)
{
    const auto note = [](const std::string& movedTo) {
        return text.glanceNote({.change = {.kind = BrowseChange::Kind::deleted}, .movedTo = movedTo});
    };
    EXPECT_EQ(note("/Users/a/.Trash/x"), "Moved to the Trash");
    EXPECT_EQ(note(platform::folders::applicationSupport() + "/Trash/files/x"), "Moved to the Trash");
    // ".Trashcan" begins like ".Trash" but is a folder of its own.
    EXPECT_EQ(note("/Users/a/.Trashcan/x"), "Moved out of sight");
}

TEST(BrowserText, GlanceCountsHaveSingulars)
{
    Glance glance;
    glance.days = 7;
    glance.otherVisible = 2;
    glance.hidden = 1;
    EXPECT_EQ(text.glanceFooter(glance), "2 visible changes and 1 hidden change in these backups.");
    glance.setSections({.total = 1}, {});
    // Swapping 2 and 1 puts the singular on the visible changes this time. "Also" and "other"
    // appear because a section now has an entry.
    std::swap(glance.otherVisible, glance.hidden);
    EXPECT_EQ(text.glanceFooter(glance), "Also 1 other visible change and 2 hidden changes in these backups.");

    // Without backups there is no coverage to speak of. Partial and unknown backups are then
    // counted separately, so one of each gives "1 of 2" for the unknown one and "1 backup" for the
    // partial one.
    EXPECT_EQ(text.glanceCoverageLine(glance), std::nullopt);
    glance.backups = {backupOf(at(10, 3), BackupTrust::partial)};
    EXPECT_EQ(text.glanceCoverageLine(glance), "Some locations not indexed in 1 backup");
    glance.backups.push_back(backupOf(at(10, 2), BackupTrust::unknown));
    EXPECT_EQ(text.glanceCoverageLine(glance),
        "Changes not known for 1 of 2 backups in these 7 days · some locations not indexed in 1 backup");
    // "at least" stands once for both numbers, and with nothing to count the flag alone produces
    // no text.
    EXPECT_EQ(text.pendingCount(3, 1, true), "at least 3 documents and 1 project");
    EXPECT_EQ(text.pendingCount(0, 0, true), std::nullopt);
}

TEST(BrowserText, BarTooltipsListWhatIsKnown)
{
    GlanceBackupTally tally(backupOf(at(10, 3), BackupTrust::partial));
    // The changed files include the deleted ones, so the tooltip says 49 - 2 = 47 documents.
    tally.changed = 49;
    tally.deleted = 2;
    // The third value marks a folder whose files were deleted. Two of the four lack it, hence "2
    // folders changed". Three are named, and "…" stands for the fourth.
    tally.folders = {
        {"/Users/a/Code/web", 2140}, {"/Users/a/Old", 1, true}, {"/Photos", 6}, {"/Users/a/More", 7, true}};
    EXPECT_EQ(marked(text.stripBarTooltip(tally, at(10, 2), "a note")),
        "Today,~14:10 · Changes since yesterday,~14:10 · a note · at least 47 documents · 2 folders changed · 2 "
        "deleted · "
        "Code › web (2,140 files changed), Old (1 file deleted), Photos (6 files changed), … · some locations not "
        "known");

    GlanceBackupTally withFolder(backupOf(at(10, 3)));
    withFolder.hasFolderChange = true;
    EXPECT_THAT(text.stripBarTooltip(withFolder, std::nullopt), HasSubstr(" · Folders were added or deleted"));
    // There are fewer changes than deletions here, and the text must still give a sensible number:
    // 1, not 1 - 2 = -1. "at least" appears although the backup's trust is exact.
    withFolder.changed = 1;
    withFolder.deleted = 2;
    EXPECT_THAT(text.stripBarTooltip(withFolder, std::nullopt),
        HasSubstr(" · at least 1 document changed · at least 2 deleted"));

    // The counts, the folders and the note are still there, but none of them may show once the
    // changes are unknown. With three backups in one bar, the title gives their number and the day
    // instead of a time.
    tally.isKnown = false;
    tally.backups = 3;
    tally.backup.isThinned = true;
    EXPECT_EQ(text.stripBarTooltip(tally, at(10, 2), "a note"),
        "3 backups, Today · Changes not known · no longer in Time Machine");
}

TEST(BrowserText, StretchesNameADiskOnlyWhereItIsTheOnlyOne)
{
    SpanningSet stretch{mention(at(10, 1)), mention(at(10, 3), "Home Disk")};
    // The first backup has no disk name, and the sentence must not keep a gap where the name would
    // stand.
    EXPECT_THAT(text.wholeStretchHelp(stretch), Not(HasSubstr("  ")));
    stretch.inner = {mention(at(10, 2), "Travel")};
    EXPECT_EQ(text.stretchIncludesNote(stretch), "includes 1 backup on Travel");
    // A backup without a disk name doesn't contradict "Travel". Only a second name, as below,
    // makes the note drop the disk.
    stretch.inner.push_back(mention(at(10, 2, 18)));
    EXPECT_EQ(text.stretchIncludesNote(stretch), "includes 2 backups on Travel");
    stretch.inner.back().disk = "Office";
    EXPECT_EQ(text.stretchIncludesNote(stretch), "includes 2 other backups");

    BrowseBackup inner = backupOf(at(10, 2));
    inner.disk = "Travel";
    EXPECT_THAT(text.innerBackupsSentence({inner}), HasSubstr("part of a later backup"));
    // With the stretch known, the sentence can name the disk of its last backup instead of
    // speaking of some later one.
    inner.listedWith = stretch;
    EXPECT_THAT(text.innerBackupsSentence({inner, inner}), HasSubstr("next backup on Home Disk"));
}

TEST(BrowserText, LinksTheDateOfTheLaterBackupInEveryLanguage)
{
    const auto line = [](const char* language, const char* locale, Time date) {
        const UILanguage::Override inLanguage(language);
        const platform::ui::StyledText styled = textIn(locale).listedWithLine(mention(date), true);
        std::string words;
        // The brackets go only around a piece whose link leads back to this very date, so they
        // check the extent of the link and its target at once. In Spanish, "del" has to stay
        // outside.
        for (const auto& piece : styled.pieces())
            words += backupNumberFromLink(piece.link) == date.floorSeconds() ? "[" + piece.text + "]" : piece.text;
        return marked(words);
    };
    EXPECT_EQ(line("en", "en_GB", at(10, 3)), "Listed with the backup of [today,~14:10]");
    EXPECT_EQ(line("de", "de_DE", at(10, 2)), "Aufgeführt beim Backup von [gestern,~14:10]");
    EXPECT_EQ(line("es", "es_ES", at(10, 1)), "Aparece con la copia del [jue,~1~oct,~14:10]");
}

TEST(BackupLink, ReadsBackOnlyWholeNumbersOfItsOwnScheme)
{
    // The limits of the type and a negative number have to survive the way into the URL and back.
    for (const std::int64_t number : {INT64_MIN, std::int64_t(-7), std::int64_t(1'791'036'000), INT64_MAX})
        EXPECT_EQ(backupNumberFromLink(backupLinkURL(number)), number);
    // A plus sign, leading zeros, a path, a user and a port are tolerated, and the number is still
    // 7.
    for (const char* rest : {"+7", "007", "7/path?x#y", "user@7:80"})
        EXPECT_EQ(backupNumberFromLink(std::string("corvane-backup://") + rest), 7) << rest;
    // Refused are a missing number or "//", a sign alone or doubled, trailing letters and another
    // scheme. 9223372036854775808 is one more than `INT64_MAX`, so it has to fail instead of
    // wrapping round.
    for (const char* url : {"corvane-backup://", "corvane-backup:7", "corvane-backup://-", "corvane-backup://+-7",
             "corvane-backup://7a", "corvane-backup://9223372036854775808", "https://7"})
        EXPECT_EQ(backupNumberFromLink(url), std::nullopt) << url;
}

TEST(BrowserText, ALossIsDueEstimatedOrDated)
{
    // A loss at the current time is already due, so no date is given. The range in the note runs
    // from the backup in `heldBy` to the last copy.
    CopyRisk risk{.loss = {.at = text.now}, .lastCopy = backupOf(at(8, 9)), .heldBy = {backupOf(at(8, 3))}};
    EXPECT_EQ(text.riskWhen(risk), "at the next backup");
    EXPECT_THAT(text.riskNote(risk, "/x"), StartsWith("Its last copy is only in daily backups (3 Aug – 9 Aug)."));
    risk.loss.at = at(10, 12);
    EXPECT_EQ(marked(text.riskWhen(risk)), "around 12~Oct");
    EXPECT_EQ(marked(text.lastCopyUntil(risk)), "about Mon~12~Oct");
    // The loss still has the date of 12 October, but for this kind the text gives only a rough
    // period.
    risk.loss.kind = ThinningRules::Loss::Kind::oldestDeleted;
    risk.kind = CopyRisk::Kind::onlyInCloud;
    EXPECT_EQ(text.riskWhen(risk), "in the next few days");
    EXPECT_THAT(
        text.riskNote(risk, "/x"), HasSubstr("only in iCloud, so newer backups don’t hold it. Time Machine has been"));
}

TEST(BrowserText, TheBannerSaysWhatTheIndexLacks)
{
    FindInBackupsHint hint{.backupsStart = at(8, 3)};
    // Reads the hint by reference, so each call sees the fields set so far. The closing sentence
    // is the same in all states and is added here.
    const auto expect = [&](const std::string& title, const std::string& detail) {
        EXPECT_EQ(text.findBannerTitle(hint, false), title);
        EXPECT_EQ(marked(text.findBannerDetail(hint)),
            detail + "If you know which folder the file was in, look in the backups directly.");
    };
    expect("Not in the index?", "");
    hint.indexIsPartial = true;
    expect("The index is still being built.", "Your backups go back to 3~Aug. ");
    // Once the start of the index is known, the banner can name the covered range instead of only
    // saying that it is being built.
    hint.indexStart = at(8, 20);
    expect("Older backups aren’t scanned yet.", "The index covers 20~Aug – now; your backups go back to 3~Aug. ");
    hint.indexReachesOldest = true;
    // Both times fall on 2 October, so the detail names one day and no range.
    hint.missingSince = at(10, 2, 9);
    hint.missingUntil = at(10, 2, 18);
    expect("Some backups aren’t scanned yet.",
        "The index reaches back to your oldest backup (3~Aug); backups from 2~Oct aren’t in it yet. ");
    // Now the start of the gap is given with its time. It's 09:10 because `at` fills in 10 minutes
    // when only the hour is passed.
    hint.onlyRecentMissing = true;
    expect(
        "The last few backups aren’t scanned yet.", "Since yesterday,~09:10; the older backups are all in the index. ");
    // The flag puts a question before the title, which otherwise stays the same.
    EXPECT_THAT(text.findBannerTitle(hint, true), StartsWith("Not what you’re looking for? The last few"));
}

} // namespace

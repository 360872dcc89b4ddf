/*
 * Checks four decisions made from values alone: where a backup's file is read from, whether a
 * preview may read it unasked, what stands on the newer side of a comparison, and which copies a
 * restore offers. The `VersionSource` that the first decision yields is an input of the second and
 * third. The tests use tables or change one input after another, so later checks in a test build
 * on the state left by earlier ones.
 */
#include "Sources/Versions/AutomaticPreview.h"
#include "Sources/Versions/NewerSide.h"
#include "Sources/Versions/RestorePlanning.h"
#include "Sources/Versions/VersionSourcing.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;
using Certainty = BrowseChange::Certainty;
using Role = RestoreChoice::Role;

namespace {

using platform::durations::day;

BrowseBackup backupAt(std::int64_t key, bool isThinned = false)
{
    return BrowseBackup::forKey(key, BackupTrust::exact, isThinned);
}

TEST(VersionSourcing, PrefersTheSnapshotFromWhichTheBackupWasMade)
{
    // A million seconds are 11 days, 13:46:40, hence the backup name 1970-01-12-134640 in UTC.
    const double key = 1'000'000;
    const VersionSource thinned = VersionSource::unavailable(VersionSource::Unavailable::thinned);
    const VersionSource onDisk = VersionSource::backup("1970-01-12-134640");
    const VersionSource a = VersionSource::localSnapshot("a");
    const VersionSource b = VersionSource::localSnapshot("b");
    struct Case {
        const char* why;
        std::vector<Time> known;
        std::vector<double> snapshots; // before the backup; "a", "b", …
        std::optional<Time> exact;
        std::optional<std::vector<Time>> listed;
        bool isThinned;
        VersionSource expected;
    };
    // A listed time 1.9 s away still stands for this backup; the row "not listed" shows that 2 s
    // is too far.
    const std::vector<Time> itself = {{key + 1.9}};
    // With an exact date, only a snapshot less than 1.5 s from it counts: 98.6 against 100 is 1.4
    // off and fits, 98.5 does not, and the snapshot 50 s before the backup is no substitute.
    // Without an exact date the newest snapshot before the backup is taken, provided it is newer
    // than the previous backup and at most twelve hours older than this one, or less than twelve
    // where no previous backup is known.
    const Case cases[] = {
        {"within 1.5 s of the exact date", {}, {5000, 98.6}, Time{key - 100}, itself, false, b},
        {"not further", {}, {50, 98.5}, Time{key - 100}, itself, false, onDisk},
        {"the newest before the backup", {}, {500, 100, -1}, {}, itself, false, b},
        {"the first of equals", {}, {100, 100}, {}, itself, false, a},
        {"after the backup before", {{key - 400}}, {500}, {}, itself, false, onDisk},
        {"the same backup is not the one before", {{key - 1.9}}, {500}, {}, itself, false, a},
        {"twelve hours, inclusive", {{key - day}}, {day / 2}, {}, itself, false, a},
        {"exclusive without a backup before", {}, {day / 2}, {}, itself, false, onDisk},
        {"a snapshot outlives the backup", {}, {100}, {}, std::vector<Time>(), true, a},
        {"not listed", {}, {}, {}, std::vector<Time>{{key + 2}}, false, thinned},
        {"nobody knows the list", {}, {}, {}, std::nullopt, false, onDisk},
        {"removed", {}, {}, {}, std::nullopt, true, thinned},
    };
    for (const Case& example : cases) {
        std::vector<LocalSnapshot> snapshots;
        for (const double age : example.snapshots)
            snapshots.push_back({std::string(1, static_cast<char>('a' + snapshots.size())), {key - age}});
        const BrowseBackup backup = backupAt(1'000'000, example.isThinned);
        const auto source = [&](bool isFolder) {
            return VersionSourcing::source(
                backup, isFolder, example.listed, example.known, snapshots, example.exact, platform::Calendar("UTC"));
        };
        EXPECT_EQ(source(false), example.expected) << example.why;
        // The refusal of folders comes first, even in rows where a snapshot fits or the backup is
        // thinned.
        EXPECT_EQ(source(true), VersionSource::unavailable(VersionSource::Unavailable::folder));
    }
    // From a bare date the snapshot's name is built: 40 s before the key it is 13:46:00.
    EXPECT_EQ(VersionSourcing::source(
                  backupAt(1'000'000), false, {}, {}, std::vector<Time>{{key - 40}}, {}, platform::Calendar("UTC")),
        VersionSource::localSnapshot("com.apple.TimeMachine.1970-01-12-134600.local"));
}

TEST(AutomaticPreview, ReadsBackupDisksOnlyWhereTheUserWantsIt)
{
    using Kind = AutomaticPreview::Kind;
    const VersionSource disk = VersionSource::backup("x");
    const auto reason = VersionSource::Unavailable::thinned;
    // A local snapshot is read at once, although the size of 500 is over the limit of 100.
    EXPECT_EQ(AutomaticPreview::decide(VersionSource::localSnapshot("s"), false, 500, 100),
        (AutomaticPreview{.kind = Kind::read}));
    EXPECT_EQ(AutomaticPreview::decide(VersionSource::unavailable(reason), true, 1, 100),
        (AutomaticPreview{.kind = Kind::unavailable, .whyNot = reason}));
    EXPECT_EQ(AutomaticPreview::decide(disk, false, 1, 100), (AutomaticPreview{.kind = Kind::waitForClick}));
    EXPECT_EQ(
        AutomaticPreview::decide(disk, true, 101, 100), (AutomaticPreview{.kind = Kind::waitForClick, .size = 101}));
    // The limit itself is still allowed, and so is an unknown size. The limit goes along in the
    // result, so it can still be applied while reading.
    for (const std::optional<std::int64_t> size : {std::optional<std::int64_t>(100), {}})
        EXPECT_EQ(AutomaticPreview::decide(disk, true, size, 100),
            (AutomaticPreview{.kind = Kind::read, .userClicked = true, .sizeLimit = 100}));
}

TEST(NewerSide, TakesTheFileForTheBackupOnlyWhereItIsTheSame)
{
    using Kind = NewerSide::Kind;
    const BrowseBackup backup = backupAt(1000);
    const VersionSource disk = VersionSource::backup("x");
    FileStat file;
    file.mtime = {800};
    file.ctime = {900};
    FileHistory history;
    history.versions = {FileVersion(backupAt(500), backupAt(1500))};
    // Captures by reference, so each call judges the file and history as the lines before it left
    // them.
    const auto decide = [&] {
        return NewerSide::decide(backup, disk, Time{900}, false, FileLookup::found(file), history);
    };
    EXPECT_EQ(NewerSide::decide(backup, disk, {}, true, FileLookup::found(file), history), NewerSide{Kind::backup});
    EXPECT_EQ(NewerSide::decide(backup, VersionSource::localSnapshot("s"), {}, false, FileLookup::missing(), {}),
        NewerSide{Kind::backup});
    // The file last changed at 900 and the snapshot is from 900: equal times still count as the
    // same. Without a snapshot date, as in the next check, the match cannot be made.
    EXPECT_EQ(decide(), NewerSide{Kind::macSameAsBackup});
    EXPECT_EQ(NewerSide::decide(backup, disk, {}, false, FileLookup::found(file), history), NewerSide{Kind::macNow});
    file.ctime = {901};
    EXPECT_EQ(decide(), NewerSide{Kind::macNow}) << "something of it changed after the snapshot";
    file.ctime = {900};
    file.isDataless = true;
    EXPECT_EQ(decide(), NewerSide{Kind::macNow});
    file.isDataless = false;
    history.changedSinceLastBackup = true;
    EXPECT_EQ(decide(), (NewerSide{Kind::macNow, true}));
    history.changedSinceLastBackup.reset();
    // A version that begins at 2000, after the backup at 1000, shows the change even without the
    // flag cleared above.
    history.versions.push_back(FileVersion(backupAt(2000)));
    EXPECT_EQ(decide(), (NewerSide{Kind::macNow, true}));
    // With neither history nor snapshot date, a modification at 1001 against a backup at 1000 is
    // enough to set the second field.
    file.mtime = {1001};
    EXPECT_EQ(NewerSide::decide(backup, disk, {}, false, FileLookup::found(file), {}), (NewerSide{Kind::macNow, true}));
}

// Puts an offer into one line for the tables below: the reason, then each choice as role and
// backup key. "?" marks an inferred copy, "~" one near a boundary, and "version5=1" offers backup
// 5 as a later copy of 1. Both name tables are indexed by the enum's value and must keep its
// order.
std::string described(const RestoreOffer& offer)
{
    static constexpr const char* roles[] = {"lastCopy", "before", "after", "added", "version"};
    static constexpr const char* reasons[] = {"notBackedUpYet", "thinned", "noVersion"};
    std::string text = offer.reason ? reasons[static_cast<int>(*offer.reason)] : "";
    for (const RestoreChoice& choice : offer.choices()) {
        text += (text.empty() ? "" : " ") + std::string(roles[static_cast<int>(choice.role)]) +
                std::to_string(choice.backup.id) + (choice.inferred ? "?" : "") + (choice.nearBoundary ? "~" : "") +
                (choice.laterCopyOf ? "=" + std::to_string(choice.laterCopyOf->id) : "");
    }
    return text;
}

TEST(RestorePlanning, OffersTheCopiesAroundAChange)
{
    using Kind = BrowseChange::Kind;
    struct Case {
        Kind kind;
        Certainty certainty;
        std::int64_t older; // 0: none
        std::int64_t group;
        std::int64_t previous;
        const char* expected;
    };
    // The older backup gives "before" and the group "after", and any doubt marks "before" alone. A
    // deleted file offers its last copy. The previous backup joins it only near a boundary,
    // without a group, and where it is a different one: 2 and 1 give two copies, 2 and 2 just one.
    const Case cases[] = {
        {Kind::modified, Certainty::certain, 2, 3, 0, "before2 after3"},
        {Kind::metadata, Certainty::inferred, 2, 3, 0, "before2? after3"},
        {Kind::modified, Certainty::nearBoundary, 2, 0, 1, "before2~"},
        {Kind::modified, Certainty::certain, 0, 3, 0, "after3"},
        {Kind::modified, Certainty::certain, 0, 0, 0, "notBackedUpYet"},
        {Kind::added, Certainty::inferred, 2, 3, 0, "added3"},
        {Kind::added, Certainty::certain, 2, 0, 0, "notBackedUpYet"},
        {Kind::deleted, Certainty::certain, 0, 3, 0, "noVersion"},
        {Kind::deleted, Certainty::nearBoundary, 2, 0, 1, "lastCopy2~ lastCopy1~"},
        {Kind::deleted, Certainty::nearBoundary, 2, 0, 2, "lastCopy2~"},
        {Kind::deleted, Certainty::nearBoundary, 2, 3, 1, "lastCopy2~"},
        {Kind::deleted, Certainty::inferred, 2, 0, 1, "lastCopy2?"},
    };
    const auto optional = [](std::int64_t key) { return key ? std::optional(backupAt(key)) : std::nullopt; };
    for (const Case& example : cases) {
        BrowseChange change;
        change.path = "/a";
        change.kind = example.kind;
        change.certainty = example.certainty;
        change.olderBackup = optional(example.older);
        EXPECT_EQ(described(RestorePlanning::offer(
                      change, optional(example.group), std::nullopt, optional(example.previous))),
            example.expected);
    }

    BrowseChange change;
    change.path = "/a";
    change.olderBackup = backupAt(2);
    FileHistory history;
    history.path = "/a";
    history.versions = {FileVersion(backupAt(1), backupAt(2)), FileVersion(backupAt(2), backupAt(3))};
    // This version reaches up to backup 2, so its doubt passes to the copy "before". Under the
    // path "/b" the history belongs to another file and the mark disappears.
    history.versions[0].certainty = Certainty::inferred;
    EXPECT_EQ(described(RestorePlanning::offer(change, backupAt(3), history, {})), "before2? after3");
    history.path = "/b";
    EXPECT_EQ(described(RestorePlanning::offer(change, backupAt(3), history, {})), "before2 after3");
}

TEST(RestorePlanning, OffersTheQuickestCopyOfAVersion)
{
    using Source = BackupObservation::Source;
    const auto offer = [](const FileVersion& version) {
        return described(RestorePlanning::offerForHistory(version, "/a", false));
    };
    // Backup 1 is thinned, but 5 holds the same version and is offered in its place.
    FileVersion version(backupAt(1, true), backupAt(5));
    EXPECT_EQ(offer(version), "version5=1");
    // With its end near a boundary the version no longer vouches for backup 5, and only 1 is left.
    // An end that is merely inferred, below, lets 5 back in.
    version.endCertainty = Certainty::nearBoundary;
    version.end = FileVersion::Deleted{};
    EXPECT_EQ(offer(version), "version1");
    version.endCertainty = Certainty::inferred;
    EXPECT_EQ(offer(version), "version5=1");
    version.certainty = Certainty::inferred;
    EXPECT_EQ(offer(version), "version1?");

    // These backups count only once the provenance is more than the index. Then the snapshot in 2
    // wins over the disk in 3, and brings the path it was read under. The thinned 4 is passed over
    // even when it is the last one left, and the offer returns to 1.
    version.readBackups = {{backupAt(2), Source::localSnapshot, "/old"}, {backupAt(3), Source::backupDisk, {}},
        {backupAt(4, true), Source::localSnapshot, {}}};
    EXPECT_EQ(offer(version), "version1?") << "the index alone knows it";
    version.provenance = FileVersion::Provenance::both;
    EXPECT_EQ(offer(version), "version2");
    EXPECT_EQ(RestorePlanning::offerForHistory(version, "/a", false).primary->path, "/old");
    version.readBackups.erase(version.readBackups.begin());
    EXPECT_EQ(offer(version), "version3");
    version.readBackups.erase(version.readBackups.begin());
    EXPECT_EQ(offer(version), "version1?");
}

} // namespace

/*
 * Checks what a FileHistory tells about one path across the backups: where its index begins, how
 * its newest version ended, which backups hold it and what is still to read. The histories are
 * built from a string with a letter per backup and from versions given by key. Several mark
 * methods change a history in place, so tests copy it first when they need both states. The last
 * test builds a history from backup reads alone.
 */
#include "Sources/Browse/FileHistory.h"

#include <gtest/gtest.h>

using namespace corvane;
using Certainty = BrowseChange::Certainty;
using Origin = FileVersion::Origin;
using State = BackupObservation::State;
using Presence = FileHistory::Presence;

namespace {

BrowseBackup backup(std::int64_t key, bool isThinned = false)
{
    return BrowseBackup::forKey(key, BackupTrust::exact, isThinned);
}

// The signature is passed for each state, even absent; apart from mtimeNs it is the same each
// time, so only that argument sets two signatures apart.
BackupObservation read(std::int64_t key, State state, std::int64_t mtimeNs = 0, const std::string& path = "/a.txt")
{
    return {path, key, std::nullopt, state, VersionSignature{VersionSignature::Kind::file, 5, mtimeNs}, std::nullopt,
        BackupObservation::Source::backupDisk, platform::Time{1}};
}

/// A letter for each backup from key 1 on: p(resent), a(bsent), u(nknown), t(hinned and unknown), T(hinned, present).
FileHistory history(const std::string& presence, std::vector<FileVersion> versions = {})
{
    FileHistory history;
    history.path = "/now.txt";
    history.versions = std::move(versions);
    for (std::size_t index = 0; index < presence.size(); ++index) {
        const char letter = presence[index];
        Presence entry;
        // The key is the position plus one: in "uapp" the absent backup has key 2. The capital T
        // is present and thinned at once.
        entry.backup = backup(static_cast<std::int64_t>(index) + 1, letter == 't' || letter == 'T');
        entry.kind = letter == 'p' || letter == 'T' ? Presence::Kind::present
                     : letter == 'a'                ? Presence::Kind::absent
                                                    : Presence::Kind::unknown;
        history.presence.push_back(entry);
    }
    // Backup 1 is the oldest whatever its letter, even if it is thinned or unknown.
    history.oldestBackup = backup(1);
    return history;
}

FileVersion version(std::int64_t first, std::int64_t last, Origin origin = Origin::added)
{
    FileVersion version(backup(first), backup(last));
    version.origin = origin;
    return version;
}

} // namespace

TEST(BackupObservation, MatchesWhatIsKnownToBeTheSame)
{
    EXPECT_TRUE(read(1, State::present).matches(read(2, State::present)));
    EXPECT_FALSE(read(1, State::present).matches(read(2, State::present, 1)));
    EXPECT_TRUE(read(1, State::dataless).matches(read(2, State::dataless)));
    EXPECT_FALSE(read(1, State::dataless).matches(read(2, State::present)));
    // Absent reads match although the times differ, because an absent read keeps no signature, as
    // checked below.
    EXPECT_TRUE(read(1, State::absent).matches(read(2, State::absent, 1)));
    // What cannot be compared matches nothing, not even itself. The same goes for a present read
    // without a signature.
    EXPECT_FALSE(read(1, State::notComparable).matches(read(1, State::notComparable)));

    EXPECT_FALSE(read(1, State::absent).signature);
    EXPECT_FALSE(read(1, State::notComparable).signature);
    EXPECT_TRUE(read(1, State::absent).isReadAtPath());
    BackupObservation blind = read(1, State::present);
    blind.signature.reset();
    EXPECT_FALSE(blind.matches(blind));
}

TEST(FileHistory, TellsWhereItsIndexBegins)
{
    // The version begins in backup 3. An unknown backup before the start sets the mark, but a
    // thinned one does not. If backup 2 is unknown, the file may have been there already and
    // counts as existedBefore; if it is absent, the version stays added, unless it is only certain
    // near the boundary. With the start at 1 nothing lies before it, so the unknown backups change
    // nothing.
    const struct {
        std::string presence;
        Certainty certainty;
        std::int64_t start;
        bool isNotIndexedBefore;
        Origin origin;
    } cases[] = {
        {"uupp", Certainty::certain, 3, true, Origin::existedBefore},
        {"uapp", Certainty::certain, 3, true, Origin::added},
        {"uapp", Certainty::nearBoundary, 3, true, Origin::existedBefore},
        {"aapp", Certainty::certain, 3, false, Origin::added},
        {"tapp", Certainty::certain, 3, false, Origin::added},
        {"uupp", Certainty::certain, 1, false, Origin::added},
    };
    for (const auto& [presence, certainty, start, isNotIndexedBefore, origin] : cases) {
        FileHistory history = ::history(presence, {version(3, 4)});
        history.versions.front().certainty = certainty;
        history.markNotIndexedBefore(backup(start));
        EXPECT_EQ(history.notIndexedBefore.has_value(), isNotIndexedBefore) << presence;
        EXPECT_EQ(history.versions.front().origin, origin) << presence;
        // The start is kept even when no mark is set.
        EXPECT_EQ(history.indexStart, backup(start));
    }
}

TEST(FileHistory, ADeletionOnThisMacEndsTheNewestVersion)
{
    FileHistory history = ::history("pp", {version(1, 2)});
    history.markPendingDeletion(platform::Time{9}, true, Certainty::inferred);
    EXPECT_FALSE(history.versions.back().end) << "nobody knows whether it is still there";

    history.onThisMac = FileLookup::missing();
    // Copied before the deletion is marked, since a version that has ended takes no other end.
    FileHistory undated = history;
    history.markPendingDeletion(platform::Time{9}, true, Certainty::inferred);
    ASSERT_TRUE(history.deletion());
    // The deletion has a time but no backup yet, because it was only seen on this Mac.
    EXPECT_EQ(history.deletion()->at, platform::Time{9});
    EXPECT_EQ(history.deletion()->in, std::nullopt);
    EXPECT_TRUE(history.pendingDeletionIsApproximate);
    // Without a date there is nothing to be approximate about, so the flag stays off although true
    // is passed.
    undated.markPendingDeletion(std::nullopt, true, Certainty::certain);
    EXPECT_TRUE(undated.deletion());
    EXPECT_FALSE(undated.pendingDeletionIsApproximate);

    FileHistory ended = history;
    // The version has already ended, so the second call changes nothing, neither the time nor the
    // flag.
    ended.markPendingDeletion(platform::Time{10}, false, Certainty::certain);
    EXPECT_EQ(ended, history);
}

TEST(FileHistory, WhatIsOnlyInTheCloudIsNotDeleted)
{
    FileStat placeholder;
    placeholder.isDataless = true;
    FileHistory history = ::history("ppa", {version(1, 2)});
    history.versions.back().end = FileVersion::Deleted{backup(3), std::nullopt};
    // Copied while it is still marked as deleted, for the case at the end.
    FileHistory pending = history;
    history.markOnlyInCloud();
    EXPECT_TRUE(history.deletion()) << "nothing is known of this Mac";

    // A placeholder on this Mac shows that the file still exists, so the end in backup 3 is read
    // as "only in the cloud" since then. That is a conclusion, hence the inferred certainty.
    history.onThisMac = pending.onThisMac = FileLookup::found(placeholder);
    history.markOnlyInCloud();
    ASSERT_TRUE(history.versions.back().ended<FileVersion::OnlyInCloud>());
    EXPECT_EQ(history.versions.back().ended<FileVersion::OnlyInCloud>()->since, backup(3));
    EXPECT_EQ(history.versions.back().endCertainty, Certainty::inferred);
    EXPECT_FALSE(history.deletion());
    // A deletion after the time in the cloud counts as one again.
    history.versions.back().deletedAfterOnlyInCloud = backup(3);
    EXPECT_EQ(history.deletion()->in, backup(3));

    // Only a deletion seen in a backup is turned into a cloud state; one with just a time stays.
    pending.versions.back().end = FileVersion::Deleted{std::nullopt, platform::Time{4}};
    pending.markOnlyInCloud();
    EXPECT_TRUE(pending.versions.back().ended<FileVersion::Deleted>());
}

TEST(FileHistory, SumsUpTheBackupsThatHoldThePath)
{
    // Backup 1 is thinned and does not count, which leaves 2 and 3. The first of them is therefore
    // not the oldest backup.
    FileHistory history = ::history("Tppa", {version(1, 3)});
    history.versions.back().end = FileVersion::Deleted{backup(4), std::nullopt};
    history.versions.back().assumedBackups = 1;
    const auto span = history.heldSpan();
    ASSERT_TRUE(span);
    EXPECT_EQ(span->backups, 2);
    EXPECT_EQ(span->first.id, 2);
    EXPECT_EQ(span->last.id, 3);
    EXPECT_FALSE(span->firstIsOldest);
    EXPECT_EQ(span->goneSince, backup(4));
    EXPECT_EQ(span->assumed, 1);

    // Backup 3 still holds the path, so it cannot be the one since which it is gone.
    history.versions.back().end = FileVersion::Deleted{backup(3), std::nullopt};
    EXPECT_FALSE(history.heldSpan()->goneSince);
    // If only a thinned backup held the path, there is no span at all.
    EXPECT_FALSE(::history("Ta").heldSpan());
    EXPECT_TRUE(::history("pa").heldSpan()->firstIsOldest);
}

TEST(FileHistory, KnowsTheOlderPathOfWhatMoved)
{
    // The move happened between the versions, after backup 2 and before 4. Only backup 3 in that
    // gap gets the old path; 0 and 6, beyond the known backups, get the current one.
    FileHistory history = ::history("ppppp", {version(1, 2), version(4, 5)});
    history.versions.back().movedFrom = "/old.txt";
    const std::pair<std::int64_t, const char*> cases[] = {
        {0, "/now.txt"}, {2, "/now.txt"}, {3, "/old.txt"}, {4, "/now.txt"}, {6, "/now.txt"}};
    for (const auto& [key, path] : cases)
        EXPECT_EQ(history.pathInBackup(key), path) << key;
}

TEST(FileHistory, TellsWhatWasReadAndWhatIsStillToRead)
{
    FileHistory history = ::history("utup");
    // Backup 3 was read, though without a usable result, so it is not offered again. Backup 2 is
    // thinned and 4 is known, which leaves 1.
    history.presence[2].observation = read(3, State::notComparable);
    ASSERT_EQ(history.unreadBackups().size(), 1u);
    EXPECT_EQ(history.unreadBackups().front().id, 1);
    EXPECT_TRUE(history.hasUncomparableRead());
    EXPECT_FALSE(history.readBeforeIndexStart());
    // The read in backup 3 lies before a start at 4, but not before a start at 3.
    history.indexStart = backup(4);
    EXPECT_TRUE(history.readBeforeIndexStart());
    history.indexStart = backup(3);
    EXPECT_FALSE(history.readBeforeIndexStart());
}

TEST(FileHistory, IsToldByBackupReadsAlone)
{
    // Of the two reads of backup 20, the second counts, present with 7. The read of backup 10
    // belongs to another path, so that backup stays unknown.
    const std::vector<BackupObservation> reads = {read(20, State::absent), read(20, State::present, 7),
        read(30, State::present, 8), read(40, State::absent), read(10, State::present, 1, "/other.txt")};
    // The times 20.2 and 20.9 fall into the same second and make one backup, so five times give
    // four entries, in whatever order they come. The times 7 and 8 differ, which makes two
    // versions, and the absence in 40 ends the second.
    const FileHistory history = FileHistory::fromBackupReads("/a.txt", {{30}, {20.2}, {20.9}, {10}, {40}}, reads);
    EXPECT_EQ(history.presence.size(), 4u);
    EXPECT_EQ(history.oldestBackup->id, 10);
    ASSERT_EQ(history.unknownBackups.size(), 1u);
    EXPECT_EQ(history.unknownBackups.front().id, 10);
    ASSERT_EQ(history.versions.size(), 2u);
    EXPECT_EQ(history.versions.front().firstBackup.id, 20);
    EXPECT_EQ(history.versions.front().signature->mtimeNs, 7);
    EXPECT_EQ(history.deletion()->in->id, 40);
    EXPECT_FALSE(history.isFolder);

    // The backups come from the list of times, not from the reads: with no times, the reads count
    // for nothing.
    const FileHistory nothing = FileHistory::fromBackupReads("/a.txt", {}, reads);
    EXPECT_FALSE(nothing.oldestBackup);
    EXPECT_TRUE(nothing.versions.empty());
}

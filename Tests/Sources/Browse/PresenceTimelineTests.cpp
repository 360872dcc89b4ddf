/*
 * Checks how PresenceTimeline turns facts about a row of backups into versions of one file. A test
 * builds a Backups chain, adds index entries or direct reads for single keys and hands the facts
 * to resultWithObservations. The told overloads flatten the result into one line, so that a whole
 * timeline can be compared as text. The test for held versions reads the result's fields instead,
 * because the text leaves isHeld and presence out.
 */
#include "Sources/Browse/PresenceTimeline.h"

#include "Platform/Foundation/Text.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::concat;
using Change = ChangeEntry::Change;
using PresenceTimeline::Certainty;
using PresenceTimeline::Facts;
using Read = BackupObservation::State;
using Source = BackupObservation::Source;

namespace {

const std::string path = "/Users/a/b.txt";

/// Backups 10, 20, 30, …, each compared with the one before it.
class Backups {
public:
    // The first backup keeps an empty olderKey, as nothing comes before it. Facts about the file
    // itself stay unset until entry or read fills them in.
    explicit Backups(int count)
    {
        for (int backup = 1; backup <= count; ++backup) {
            Facts& fact = facts.emplace_back();
            fact.key = backup * 10;
            fact.trust = BackupTrust::exact;
            if (backup > 1)
                fact.olderKey = fact.key - 10;
        }
    }

    // The key must be a multiple of 10 from the range the constructor filled, as it is turned
    // straight into an index: 30 / 10 - 1 gives 2.
    Facts& at(int key) { return facts[static_cast<std::size_t>(key / 10 - 1)]; }
    Backups& entry(int key, Change change, Certainty certainty = Certainty::certain)
    {
        // The states follow from the change: an added file was absent before, a removed one is
        // absent after, and any other change has a file on both sides.
        const bool isNew = change == Change::added;
        const bool isGone = change == Change::removed;
        at(key).own = Facts::Own{change, isNew ? ItemState::absent : ItemState::file,
            isGone ? ItemState::absent : ItemState::file, certainty, std::nullopt};
        return *this;
    }
    Backups& read(int key, Read state, std::int64_t time = 1, Source source = Source::backupDisk)
    {
        // Only the time can differ between two reads, so reads with the same time look like one
        // version and another time looks like new content.
        const VersionSignature signature{VersionSignature::Kind::file, 5, time};
        at(key).observed =
            BackupObservation(path, key, std::nullopt, state, signature, std::nullopt, source, platform::Time{});
        return *this;
    }
    // Cuts the link to the backup before, so no change set leads into this one and the timeline
    // has a gap there.
    Backups& unindexed(int key)
    {
        at(key).olderKey.reset();
        return *this;
    }

    std::vector<Facts> facts;
};

std::string told(const std::optional<FileVersion::End>& end)
{
    // A version without an end lasts up to the newest backup that is known to follow it.
    if (!end)
        return "";
    if (const auto* replaced = std::get_if<FileVersion::Replaced>(&*end))
        return concat(", replaced in ", replaced->in.id);
    if (const auto* deleted = std::get_if<FileVersion::Deleted>(&*end))
        return concat(", deleted in ", deleted->in->id);
    if (const auto* unknown = std::get_if<FileVersion::Unknown>(&*end))
        return concat(", unknown from ", unknown->from.id);
    // The last alternative is taken without a test; std::get would throw if a further kind of end
    // were added and not handled above.
    return concat(", in the cloud since ", std::get<FileVersion::OnlyInCloud>(*end).since.id);
}

/// "10-20 added, deleted in 30?; …", with a mark for what is not certain, then the backups that nobody can tell.
std::string told(const PresenceTimeline::Result& result)
{
    std::string text;
    for (const FileVersion& version : result.versions) {
        text += text.empty() ? "" : "; ";
        text += concat(version.firstBackup.id, "-", version.lastBackup.id, " ", caseName(version.origin));
        // This mark is about the version itself, the one after the end is about how it ended. In
        // "20-20 added, deleted in 30?" the version is certain and its deletion is not.
        text += version.certainty == Certainty::certain ? "" : "?";
        text += told(version.end);
        text += version.endCertainty == Certainty::certain ? "" : "?";
        if (version.deletedAfterOnlyInCloud)
            text += concat(" and deleted in ", version.deletedAfterOnlyInCloud->id);
        text += version.disagreesWithIndex ? " !" : "";
    }
    for (const std::int64_t key : result.unknown)
        text += concat(" ?", key);
    return text;
}

std::string told(const Backups& backups, const std::optional<std::set<std::int64_t>>& existing = std::nullopt)
{
    return told(PresenceTimeline::resultWithObservations(backups.facts, existing, false));
}

} // namespace

TEST(PresenceTimeline, TellsVersionsFromTheIndex)
{
    Backups notTold(2);
    Backups moved(4);
    // The fact at 20 concerns a folder above the file. Being inferred, it puts the mark on the
    // version that starts there, and backup 10 stays unknown under this path.
    moved.entry(30, Change::modified).at(20).ancestorAdded = Facts::AncestorAdded{"/old/b.txt", Certainty::inferred};
    Backups removedFolder(3);
    removedFolder.entry(20, Change::added).at(30).ancestorRemoved = Certainty::nearBoundary;
    Backups unsure(3);
    // Without a newer state the removal is unproven: the version still ends in 30, but with a
    // mark.
    unsure.entry(30, Change::removed).at(30).own->newer.reset();
    const struct {
        const char* name;
        Backups backups;
        const char* told;
    } cases[] = {
        {"nothing at all", Backups(0), ""},
        {"nothing known", notTold, " ?10 ?20"},
        {"a life", Backups(5).entry(20, Change::added).entry(30, Change::modified).entry(50, Change::removed),
            "20-20 added, replaced in 30; 30-40 modified, deleted in 50"},
        {"a change proves an earlier version", Backups(4).entry(40, Change::modified),
            "10-30 existedBefore, replaced in 40; 40-40 modified"},
        {"metadata is no version", Backups(3).entry(20, Change::added).entry(30, Change::metadata), "20-30 added"},
        {"added where it was", Backups(3).entry(20, Change::added).entry(30, Change::added),
            "20-20 added, replaced in 30?; 30-30 modified?"},
        {"it came with a folder", moved, "20-20 added?, replaced in 30; 30-40 modified ?10"},
        {"it went with a folder", removedFolder, "20-20 added, deleted in 30?"},
        {"removed, but perhaps not", unsure, "10-20 existedBefore, deleted in 30?"},
        {"a gap", Backups(4).entry(20, Change::added).unindexed(30), "20-20 added, unknown from 30 ?30 ?40"},
    };
    for (const auto& [name, backups, expected] : cases)
        EXPECT_EQ(told(backups), expected) << name;
}

TEST(PresenceTimeline, LaysReadsOverTheIndex)
{
    // The index alone tells "20-30 added, deleted in 40". Cases copy this chain before adding a
    // read, so it stays the same for the next one. A snapshot without the file at 30 moves the
    // deletion from 40 to 30, and a file found at 40 turns the deletion into an unknown end.
    const Backups life = Backups(4).entry(20, Change::added).entry(40, Change::removed);
    const struct {
        const char* name;
        Backups backups;
        const char* told;
    } cases[] = {
        {"one read", Backups(1).read(10, Read::present), "10-10 existedBefore"},
        {"the same twice, then another",
            Backups(3).read(10, Read::present).read(20, Read::present).read(30, Read::present, 2),
            "10-20 existedBefore, replaced in 30; 30-30 modified"},
        {"nobody looked in between",
            Backups(3).unindexed(20).unindexed(30).read(10, Read::present).read(30, Read::present),
            "10-10 existedBefore, unknown from 20; 30-30 existedBefore ?20"},
        {"the index saw a deletion, the backup has it", Backups(life).read(40, Read::present),
            "20-30 added, unknown from 40 !; 40-40 existedBefore !"},
        {"the index has it, a snapshot does not", Backups(life).read(30, Read::absent, 1, Source::localSnapshot),
            "20-20 added, deleted in 30 !"},
        {"a change that the index missed", Backups(life).read(20, Read::present).read(30, Read::present, 2),
            "20-20 added, replaced in 30 !; 30-30 modified, deleted in 40 !"},
        {"only in the cloud, then deleted",
            Backups(4)
                .read(10, Read::present)
                .read(20, Read::dataless)
                .read(30, Read::dataless)
                .read(40, Read::absent, 1, Source::localSnapshot),
            "10-10 existedBefore, in the cloud since 20 and deleted in 40"},
    };
    for (const auto& [name, backups, expected] : cases)
        EXPECT_EQ(told(backups), expected) << name;
}

TEST(PresenceTimeline, TellsWhetherABackupStillHoldsAVersion)
{
    // Gives two versions, 20-20 and 30-30. With 10, 25 and 40 existing, the first is undecided, as
    // 25 lies between 20 and 30 and no fact describes it; nothing exists from 30 up to 40, so the
    // second is not held.
    const Backups life = Backups(4).entry(20, Change::added).entry(30, Change::modified).entry(40, Change::removed);
    const struct {
        std::optional<std::set<std::int64_t>> existing;
        std::vector<std::optional<bool>> held;
    } cases[] = {
        {std::nullopt, {std::nullopt, std::nullopt}},
        {std::set<std::int64_t>{20, 40}, {true, false}},
        {std::set<std::int64_t>{10, 25, 40}, {std::nullopt, false}},
    };
    for (const auto& [existing, held] : cases) {
        const auto result = PresenceTimeline::resultWithObservations(life.facts, existing, false);
        // Has to end the test on a mismatch, since the loop below indexes versions by the
        // positions in held.
        ASSERT_EQ(result.versions.size(), held.size());
        for (std::size_t index = 0; index < held.size(); ++index)
            EXPECT_EQ(result.versions[index].isHeld, held[index]) << index;
        // Backup 30, third in the row, belongs to the second version whatever backups still exist.
        EXPECT_EQ(result.presence[2].version, 1u);
    }
}

TEST(PresenceTimeline, EndsWhereAChangeSetStartsFromItself)
{
    Backups damaged = Backups(3).entry(30, Change::modified);
    // Backup 20 names itself as the older side, which loses the way back to 10. The version that
    // the change in 30 proves therefore starts at 20, where an intact link would give 10-20.
    damaged.at(20).olderKey = 20;
    EXPECT_EQ(told(damaged), "20-20 existedBefore, replaced in 30; 30-30 modified ?10");
}

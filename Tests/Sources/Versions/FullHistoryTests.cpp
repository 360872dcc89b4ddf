/*
 * Tests in which order a full history reads backups, which states it assumes without reading, and
 * how it reports what stopped it. ScriptedReader plays the backups and also serves as the clock,
 * and Reading builds a history from two short texts and collects what is recorded. The position of
 * a letter in either text is the backup's key, so the last letter is the newest. A run leaves the
 * history as it was, so a second run on the same Reading starts from the same knowledge.
 */
#include "Sources/Backups/ReadError.h"
#include "Sources/Versions/FullHistoryReader.h"

#include <gtest/gtest.h>
#include <map>

using namespace corvane;
using Kind = FullHistoryReader::Outcome::Kind;
using Mode = FullHistoryReader::Mode;
using Presence = FileHistory::Presence;
using Source = BackupObservation::Source;
using State = BackupObservation::State;

namespace {

/// Backups as a text: one letter each for what it holds, "-" for nothing. Reads are noted in their order.
struct ScriptedReader final : BackupStatReading {
    bool isFreeToRead(const BrowseBackup& backup) override { return free.contains(backup.id); }
    BackupStat statItem(
        const std::string& path, const BrowseBackup& backup, bool quick, const std::function<bool()>&) override
    {
        // Each read, even one that fails, takes ten seconds on the scripted clock, which is how
        // the time limit is reached.
        now += 10;
        // "3q " is a quick read of backup 3, and "1/old " a read of backup 1 under another path
        // than /a.
        reads += std::to_string(backup.id) + (quick ? "q" : "") + (path == "/a" ? "" : path) + " ";
        if (const auto error = errors.find(backup.id); error != errors.end()) {
            // A copy, since erasing the entry below destroys the error that is to be thrown.
            const ReadError thrown = error->second;
            if (thrown.kind() == ReadError::Kind::needsClick)
                errors.erase(error); // it can be read without haste
            throw thrown;
        }
        const char held = content.at(static_cast<std::size_t>(backup.id));
        if (held == '-')
            return {};
        if (held == '!')
            return {State::notComparable, {}, {}, Source::backupDisk};
        // The letter becomes the size in the signature: equal letters are the same version, and
        // the record callback can turn the size back into the letter.
        return {State::present, VersionSignature{VersionSignature::Kind::file, held, 0}, 1, Source::backupDisk};
    }

    std::string content;
    std::set<std::int64_t> free;
    std::map<std::int64_t, ReadError> errors;
    std::string reads;
    double now = 0;
};

struct Reading {
    explicit Reading(const std::string& content, const std::string& known)
    {
        reader->content = content;
        history.path = "/a";
        for (std::size_t index = 0; index < known.size(); ++index) {
            Presence presence{BrowseBackup::forKey(static_cast<std::int64_t>(index))};
            // A dot is unknown and a dash absent; any other letter means present, but without an
            // observation that says which version.
            presence.kind = known[index] == '.'   ? Presence::Kind::unknown
                            : known[index] == '-' ? Presence::Kind::absent
                                                  : Presence::Kind::present;
            history.presence.push_back(presence);
        }
    }

    FullHistoryReader::Outcome run(Mode mode = Mode::full)
    {
        FullHistoryReader::Services services;
        services.reader = reader;
        // Says yes as many times as `runningPolls` was set to, then no.
        services.isBackupRunning = [this] { return runningPolls-- > 0; };
        services.now = [this] { return platform::Time{reader->now}; };
        // Only adds up the seconds. The clock stands still, so waiting doesn't use up the time
        // limit here.
        services.sleep = [this](double seconds) { slept += seconds; };
        FullHistoryReader histories(services);
        histories.timeLimit = timeLimit;
        const auto progress = [this](const FullHistoryReader::Progress& step) { waits += step.isWaitingForBackup(); };
        const auto record = [this](const std::vector<BackupObservation>& more) {
            // "4a " was read in backup 4, "1=a " was assumed from its neighbours, and a dash
            // instead of the letter means not present.
            for (const BackupObservation& observation : more)
                found += std::to_string(observation.backupKey) + (observation.source == Source::assumed ? "=" : "") +
                         (observation.state == State::present ? static_cast<char>(observation.signature->size) : '-') +
                         " ";
        };
        return histories.read(history, mode, {[] { return false; }, progress, record});
    }

    std::shared_ptr<ScriptedReader> reader = std::make_shared<ScriptedReader>();
    FileHistory history;
    int runningPolls = 0;
    double timeLimit = 1000;
    double slept = 0;
    int waits = 0;
    std::string found;
};

TEST(FullHistory, ReadsTheEndsOfARunAndWhatDiffersBetweenThem)
{
    struct Case {
        const char* content;
        const char* known; // "." is to be read
        const char* found;
    };
    // In the first case both ends are present in an unknown version, so 4 and 0 are read, and as
    // they agree the three between are assumed. Absent ends need no read at all. In "aabbb" the
    // ends differ, so the middle, 2, is read: it equals 4, which settles 3, but differs from 0, so
    // 1 must be read too.
    const Case cases[] = {
        {"aaaaa", "x...x", "4a 0a 1=a 2=a 3=a "},
        {"-----", "-...-", "1=- 2=- 3=- "},
        {"aabbb", ".....", "4b 0a 2b 3=b 1a "},
        {"aaaaa", "xx.xx", "3a 1a 2=a "},
        {"ab", "x.", "1b 0a "},
        {"a", ".", "0a "},
        {"aaaa", ".xx.", "3a 2a 1a 0a "},
        {"aaa", "xxx", ""},
    };
    for (const Case& example : cases) {
        Reading reading(example.content, example.known);
        EXPECT_EQ(reading.run(), FullHistoryReader::Outcome()) << example.known;
        EXPECT_EQ(reading.found, example.found) << example.content << " " << example.known;
    }
}

TEST(FullHistory, ReadsWhatIsFreeFirst)
{
    Reading reading("aaaaaa", "......");
    reading.reader->free = {1, 3};
    EXPECT_EQ(reading.run(Mode::freeOnly), FullHistoryReader::Outcome());
    // Backups that aren't free are left alone in this mode, and the free ones are read quickly,
    // the newest first.
    EXPECT_EQ(reading.reader->reads, "3q 1q ");
    reading.reader->reads.clear();
    reading.reader->errors.emplace(3, ReadError::needsClick());
    EXPECT_EQ(reading.run(), FullHistoryReader::Outcome());
    // The quick read of 3 is refused and repeated at once without haste. Then come 1, still free,
    // and the ends 5 and 0. All agree, so 2 and 4 are never read.
    EXPECT_EQ(reading.reader->reads, "3q 3 1q 5 0 ") << "3 was free no longer";
}

TEST(FullHistory, StopsAndWaits)
{
    Reading slow("abcdef", "......");
    slow.timeLimit = 20;
    // The letters all differ, so nothing can be assumed. Reads start at 0, 10 and 20 seconds; then
    // the clock shows 30, past the limit of 20, with three of six backups done.
    EXPECT_EQ(slow.run(), (FullHistoryReader::Outcome{Kind::paused, 3}));
    Reading waiting("a", ".");
    waiting.runningPolls = 2;
    EXPECT_EQ(waiting.run(), FullHistoryReader::Outcome());
    // Two polls found a backup running, and each was followed by a sleep of five seconds.
    EXPECT_EQ(waiting.slept, 10);
    EXPECT_EQ(waiting.waits, 2);

    // Both ends hold the same version, so the item between them is assumed and its state never
    // comes up. With "!aa" it is at an end and has to be read.
    Reading package("a!a", "...");
    EXPECT_EQ(package.run(), FullHistoryReader::Outcome()) << "it wasn't looked at";
    package.reader->content = "!aa";
    EXPECT_EQ(package.run(), FullHistoryReader::Outcome{Kind::notComparable});
    package.reader->reads.clear();
    package.history.presence[0].observation = BackupObservation("/a", 0, {}, State::notComparable, {}, {}, {}, {});
    // The state is now known from the history, so the run ends with the same outcome and without a
    // single read.
    EXPECT_EQ(package.run(), FullHistoryReader::Outcome{Kind::notComparable});
    EXPECT_EQ(package.reader->reads, "");
}

TEST(FullHistory, SaysWhatCouldNotBeRead)
{
    using Error = ReadError::Kind;
    struct Case {
        std::map<std::int64_t, ReadError> errors;
        FullHistoryReader::Outcome expected;
    };
    // Single lost backups are counted, here two. Of two disks that aren't connected, the one with
    // a name is reported. An error in backup 1 goes unnoticed, because 0 and 2 agree and 1 is not
    // read; the same error in 2, an end, decides the outcome.
    const Case cases[] = {
        {{{0, Error::snapshotGone}, {2, Error::onlyInCloud}}, {Kind::unreadable, 2}},
        {{{2, ReadError::otherDiskNotConnected("", false)}, {0, ReadError::otherDiskNotConnected("Blue", true)}},
            {Kind::otherDiskNotConnected, 0, "Blue", true}},
        {{{1, ReadError::destinationNotConnected()}}, {}},
        {{{2, ReadError::destinationNotConnected()}}, {Kind::diskNotConnected}},
        {{{2, Error::notPermitted}}, {Kind::noFullDiskAccess}},
        {{{2, Error::cancelled}}, {Kind::cancelled}},
        {{{2, ReadError::failed("busy")}}, {Kind::failed, 0, "busy"}},
    };
    for (const Case& example : cases) {
        Reading reading("aaa", "...");
        reading.reader->errors = example.errors;
        EXPECT_EQ(reading.run(), example.expected);
    }
}

TEST(FullHistory, LooksAMovedItemUpUnderItsOldPath)
{
    Reading reading("aaaaa", "..xx.");
    // The item lay at /old up to backup 2 and at /a from backup 3 on, so one history has to be
    // read under two paths.
    FileVersion moved(BrowseBackup::forKey(2), BrowseBackup::forKey(3));
    moved.movedFrom = "/old";
    reading.history.versions = {moved};
    EXPECT_EQ(reading.run(), FullHistoryReader::Outcome());
    // 3 bounds the run of 4 and is read for that. Backups 1 and 0 are asked for /old, and 2 isn't
    // read although its version is unknown.
    EXPECT_EQ(reading.reader->reads, "4 3 1/old 0/old ") << "backup 2 holds another path and bounds nothing";
}

} // namespace

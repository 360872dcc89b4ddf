/*
 * Checks how the oldest backup of a destination is followed over time. A look at the backups is
 * compared with what was known from the look before and yields moves; from a list of moves come
 * the latest jump, a move made while nobody looked and the pace of deletions, and from a span come
 * the texts. WatchedDestination carries the known state from look to look, so their order matters.
 * The last test takes its backups from the preferences file of a practice machine and deletes them
 * with tmutil.
 */
#include "Sources/Health/BackupSpan.h"

#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Health/OldestDeletions.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Calendar;
using platform::Time;
using Jump = BackupSpan::Jump;
using Known = BackupSpan::Known;
using Move = BackupSpan::Move;

namespace {

using platform::durations::day;
using platform::durations::hour;
using platform::durations::week;
constexpr Time start{1'700'000'000};

TMDestination withBackups(std::vector<Time> dates, const std::string& id = "A")
{
    TMDestination destination{.id = id};
    destination.backupDates = std::move(dates);
    return destination;
}

/// Weekly backups, the first `count` weeks after `start`.
std::vector<Time> weekly(int first, int count)
{
    // Week `first` is the oldest one left, so a larger `first` stands for deletions: weekly(5, 60)
    // holds weeks 5 to 64.
    std::vector<Time> dates;
    for (int index = first; index < first + count; ++index)
        dates.push_back(start + index * week);
    return dates;
}

TEST(BackupSpan, NoticesWhenTheOldestBackupChanges)
{
    // Unsorted and with a duplicate: the span takes the earliest and the latest date and counts
    // the doubled one twice.
    const std::vector<Time> dates{start + day, start + 0.5, start + day};
    EXPECT_EQ(BackupSpan::of(withBackups(dates)), (BackupSpan{"A", start + 0.5, start + day, 3}));
    EXPECT_EQ(BackupSpan::of(withBackups({})), std::nullopt);

    // Remembered dates are sorted and cut to whole seconds, which turns start + 0.5 into start;
    // the doubled date stays.
    const std::vector<Time> sample{start, start + day, start + day};
    const Known known = *Known::of(withBackups(dates), start + week);
    EXPECT_EQ(known, Known(start + 0.5, start + week, sample));
    // Of twenty dates the ten oldest are remembered.
    EXPECT_EQ(Known::of(withBackups(weekly(0, 20)), start)->dates, weekly(0, 10));

    const Time now = start + week + hour;
    // A destination seen for the first time gives a move without an earlier date or check; B has
    // no backups and gives none.
    EXPECT_EQ(Move::detect({withBackups(dates), withBackups({}, "B")}, {}, now),
        (std::vector{Move(now, "A", start + 0.5, {}, {}, 3, sample, {})}));
    // 0.7 and 0.5 fall into the same second, so this is still the same oldest backup, although the
    // number of backups has changed.
    EXPECT_TRUE(Move::detect({withBackups({start + 0.7})}, {{"A", known}}, now).empty());
    EXPECT_EQ(Move::detect({withBackups({start + day})}, {{"A", known}}, now),
        (std::vector{Move(now, "A", start + day, start + 0.5, start + week, 1, {start + day}, sample)}));
}

/// What the engine records of one destination that is looked at from time to time.
class WatchedDestination {
public:
    explicit WatchedDestination(std::string id = "A") : id_(std::move(id)) {}

    void look(Time now, const std::vector<Time>& backups)
    {
        const TMDestination destination = withBackups(backups, id_);
        // Detection has to come before known_ is replaced, or the backups would be compared with
        // themselves and no move would be found.
        for (Move& move : Move::detect({destination}, known_, now))
            moves.push_back(std::move(move));
        // The optional is dereferenced here, so `backups` must hold at least one date.
        known_[id_] = *Known::of(destination, now);
    }

    std::vector<Move> moves;

private:
    std::string id_;
    std::map<std::string, Known> known_;
};

const Time monday = start + 100 * week;

TEST(BackupSpan, TellsAJumpFromThinning)
{
    struct Look {
        double at;
        int oldestWeek;
    };
    struct Case {
        const char* what;
        std::vector<Look> looks;
        std::int64_t weeksOfJump; // 0: none
        bool movedWhileAway;
    };
    // Single weeks are thinning unless they come less than a day apart: moves at hour and day +
    // hour - 1 make a jump of 2, and one second more leaves two single moves. After a gap of more
    // than a day between looks a move is no jump, as nobody can tell how quickly it happened.
    const Case cases[] = {
        {"thinning takes a week", {{0, 0}, {day, 1}, {2 * day, 2}}, 0, false},
        {"two weeks at once", {{0, 0}, {day, 2}}, 2, false},
        {"in two steps within a day", {{0, 0}, {hour, 1}, {day + hour - 1, 2}}, 2, false},
        {"in two steps a day apart", {{0, 0}, {hour, 1}, {day + hour, 2}}, 0, false},
        {"more than are remembered", {{0, 0}, {hour, 30}}, 30, false},
        {"nobody looked for more than a day", {{0, 0}, {day + 1, 3}}, 0, true},
        {"a single week while nobody looked", {{0, 0}, {3 * day, 1}}, 0, false},
        {"a jump after a time away", {{0, 0}, {3 * day, 3}, {3 * day + hour, 6}}, 3, false},
        {"the old ones are back", {{0, 5}, {hour, 10}, {2 * hour, 5}}, 0, false},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        WatchedDestination destination;
        for (const Look& look : one.looks)
            destination.look(monday + look.at, weekly(look.oldestWeek, 60));
        // In these cases the last look always finds a move, so this is when the latest one was
        // noticed. Exactly a week later it is still reported, a second after that it is not.
        const Time end = monday + one.looks.back().at;
        const std::optional<Jump> jump = BackupSpan::latestJump(destination.moves, "A", end + week);
        EXPECT_EQ(jump ? jump->weeks : 0, one.weeksOfJump);
        if (jump) {
            EXPECT_EQ(jump->to, start + one.looks.back().oldestWeek * week);
            EXPECT_EQ(jump->noticedAt, end);
        }
        EXPECT_EQ(BackupSpan::movedWhileAway(destination.moves, "A", end + week).has_value(), one.movedWhileAway);
        EXPECT_EQ(BackupSpan::latestJump(destination.moves, "A", end + week + 1), std::nullopt) << "old news";
        EXPECT_EQ(BackupSpan::movedWhileAway(destination.moves, "A", end + week + 1), std::nullopt);
    }
}

TEST(BackupSpan, JoinsDeletionsThatGoOn)
{
    WatchedDestination destination;
    for (int step = 0; step <= 30; ++step) // for longer than a day
        destination.look(monday + step * hour, weekly(step, 60));
    const std::optional<Jump> jump = BackupSpan::latestJump(destination.moves, {}, monday + 2 * day);
    ASSERT_TRUE(jump);
    // 31 looks give 30 moves of one week, an hour apart, joined into a jump from the first date to
    // the last. The 24 is smaller than these 30 weeks: it is what fits into less than a day, such
    // as the moves of hours 7 to 30.
    EXPECT_EQ(*jump, (Jump{"A", start, start + 30 * week, monday + 30 * hour, 24}));
}

TEST(BackupSpan, ReportsTheLatestOfSeveralDestinations)
{
    WatchedDestination a("A");
    WatchedDestination b("B");
    a.look(monday, weekly(0, 20));
    b.look(monday, weekly(0, 20));
    b.look(monday + hour, weekly(3, 20));
    a.look(monday + 2 * hour, weekly(2, 20));
    // B comes first and A's moves run backwards, so the list is not in order of time. The latest
    // jump must be found by its own time: A's after two hours, not B's after one.
    std::vector<Move> moves = b.moves;
    moves.insert(moves.end(), a.moves.rbegin(), a.moves.rend());
    const Time now = monday + day;
    EXPECT_EQ(BackupSpan::latestJump(moves, {}, now)->destinationID, "A");
    EXPECT_EQ(BackupSpan::latestJump(moves, "B", now)->weeks, 3);
    EXPECT_EQ(BackupSpan::latestJump(moves, "C", now), std::nullopt);
}

TEST(BackupSpan, IsWordedForBackupHealthAndAtAGlance)
{
    const Calendar calendar("Europe/Berlin");
    const Time now = *calendar.date({2024, 9, 30, 12, 0, 0});
    const auto before = [&](int days) { return *calendar.adding(-days, Calendar::Unit::day, now); };
    // The formatters return fixed texts whatever time they get, so "3 Sep" also stands for other
    // days below. What is checked is which of the three is used where.
    const BackupSpan::TimeTexts texts{[](Time) { return "3 Sep"; }, [](Time) { return "today, 21:40"; },
        [](Time) { return "Thu 3 Sep 2026, 17:10"; }};
    const BackupSpan span{"A", before(27), now, 43};
    // A minute in the future, which must read as today and not as a negative number of days.
    const BackupSpan fresh{"A", now + 60, now + 60, 1};

    EXPECT_EQ(span.goesBackText(now, calendar, texts.day), "Backups go back to 3 Sep (27 days)");
    // A second before midnight is little more than twelve hours ago but counts as a day, because
    // calendar days are counted.
    EXPECT_EQ((BackupSpan{"A", calendar.startOfDay(now) - 1}.goesBackText(now, calendar, texts.day)),
        "Backups go back to 3 Sep (1 day)");
    EXPECT_EQ(fresh.goesBackText(now, calendar, texts.day), "The oldest backup is from today");

    BackupSpan::GlanceLine line = span.glanceLine(now, calendar, {}, {}, {}, texts);
    // The only ordinary space is the one after the dot, so the line can break there and not inside
    // a part.
    EXPECT_EQ(line.text(), "43\u00A0backups\u00A0· back\u00A0to\u00A03\u00A0Sep\u00A0(27\u00A0days)");
    EXPECT_EQ(line.help, "The oldest backup is from Thu 3 Sep 2026, 17:10. Click for Backup Health.");
    EXPECT_EQ(line.withoutName(), std::nullopt);
    EXPECT_EQ(fresh.glanceLine(now, calendar, {}, {}, {}, texts).plainText(), "1 backup · since today, 21:40");

    const Jump jump{"A", before(100), before(27), now, 10};
    line = span.glanceLine(now, calendar, BackupSpan::Destination{"X-Disk"}, jump, {}, texts);
    // The hyphen in the name becomes U+2011, which does not break; plainText turns it back.
    EXPECT_EQ(line.parts.front(), "43\u00A0backups\u00A0on\u00A0X\u2011Disk");
    EXPECT_EQ(line.plainText(), "43 backups on X-Disk · back to 3 Sep (27 days) · old backups deleted");
    EXPECT_EQ(line.withoutName()->plainText(), "43 backups · back to 3 Sep (27 days) · old backups deleted");
    EXPECT_EQ(line.help, "About 10 weeks of the oldest backups were deleted. Noticed today, 21:40. "
                         "The oldest backup on X-Disk is from Thu 3 Sep 2026, 17:10. Click for Backup Health.");

    // A move without a jump is worded with the earlier date and no number of weeks. A destination
    // without a name is called the backup disk.
    const Move move(now, "A", before(27), before(40), {}, 43, {}, {});
    line = span.glanceLine(now, calendar, BackupSpan::Destination(), {}, move, texts);
    EXPECT_EQ(line.help,
        "Earlier they went back to 3 Sep · change noticed today, 21:40. "
        "The oldest backup on the backup disk is from Thu 3 Sep 2026, 17:10. Click for Backup Health.");

    // The texts are Spanish from here on, so the English ones have to be checked before. The time
    // stays English, as it comes from the fixed formatter.
    const UILanguage::Override spanish("es");
    EXPECT_EQ(fresh.glanceLine(now, calendar, {}, {}, {}, texts).plainText(), "1 copia · desde today, 21:40");
}

TEST(OldestDeletions, MeasuresThePaceOfALastWeek)
{
    WatchedDestination destination;
    WatchedDestination other("B");
    // The moves of both destinations are mixed, and the oldest date tells which of them is meant.
    // The half second shows that it is matched by whole seconds.
    const auto measure = [&](int oldestWeek, Time now) {
        std::vector<Move> moves = other.moves;
        moves.insert(moves.end(), destination.moves.begin(), destination.moves.end());
        return OldestDeletions::measure(moves, start + oldestWeek * week + 0.5, now);
    };
    other.look(monday, weekly(50, 5));
    destination.look(monday, weekly(0, 20));
    destination.look(monday + hour, weekly(2, 20));
    EXPECT_EQ(measure(2, monday + day), std::nullopt) << "a single move has no pace";
    // The oldest backup goes back from week 2 to week 1, then on to 3. The step back is neither
    // subtracted nor counted: 2 + 2 weeks in 2 moves make {4, 2}.
    destination.look(monday + 2 * hour, weekly(1, 20));
    destination.look(monday + 3 * hour, weekly(3, 20));
    EXPECT_EQ(measure(3, monday + hour + week), (OldestDeletions{4, 2}));
    EXPECT_EQ(measure(3, monday + hour + week + 1), std::nullopt) << "one of the moves is too old";
    EXPECT_EQ(measure(50, monday + day), std::nullopt);
    EXPECT_EQ(measure(1, monday + day), std::nullopt) << "no destination's oldest backup";
    EXPECT_EQ(OldestDeletions::measure(destination.moves, std::nullopt, monday + day), std::nullopt);
}

TEST(BackupSpan, SeesBackupsGoFromARealDisk)
{
    PracticeMachine machine;
    const std::string id = machine.addDisk("Backups");
    machine.write("a.txt", "a");
    std::vector<PracticeBackup> backups;
    for (int index = 0; index < 5; ++index)
        backups.push_back(machine.backUp({.at = start + index * week}));
    const auto read = [] { return TMPreferences::parse(platform::files::read(TMPreferences::filePath())); };

    const Time now = start + 5 * week;
    const std::vector<TMDestination> before = read();
    EXPECT_EQ(BackupSpan::of(before.front()), (BackupSpan{id, backups[0].date, backups[4].date, 5}));
    // This check is an hour older than the read after the deletions, which is close enough for a
    // jump; after more than a day the move would count as made while away.
    const Known known = *Known::of(before.front(), now);
    for (int index = 0; index < 3; ++index)
        EXPECT_EQ(PracticeMachine::tmutil({"delete", "-d", machine.diskFolder("Backups"), "-t", backups[index].name})
                      .exitCode,
            0);
    const std::vector<Move> moves = Move::detect(read(), {{id, known}}, now + hour);
    const std::optional<Jump> jump = BackupSpan::latestJump(moves, id, now + hour);
    ASSERT_TRUE(jump);
    EXPECT_EQ(*jump, (Jump{id, backups[0].date, backups[3].date, now + hour, 3}));
}

} // namespace

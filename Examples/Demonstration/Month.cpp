/*
 * Plays 44 days and then seven hours of file changes on a practice machine, with a backup after
 * each, then has the older backups scanned. `Life` keeps its own clock, which dates the saved
 * files and the event samples, and sets it anew for each day and hour. Backups from the last three
 * days are indexed as they are made; older ones wait for the scanner. The last edits come after
 * the final backup, so they stay pending.
 */
#include "Examples/Demonstration/Month.h"

#include "Examples/Demonstration/Landscape.h"
#include "Platform/Events/EventHistory.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Scanner/LiveBackupScanner.h"
#include "Sources/Scanner/ScannerLoop.h"

#include <algorithm>
#include <array>

namespace demonstration {
namespace {

using namespace corvane;
using namespace platform::durations;
using platform::concat;
using platform::Time;

constexpr const char* disk = "Blue Disk";
constexpr int daysLived = 44;
constexpr int indexedDays = 3; // the indexer's horizon
constexpr int scannedDays = 30;

constexpr std::array observations{"The first frost; the dahlias are lifted.", "Planted garlic along the south wall.",
    "A robin follows the spade all morning.", "Pruned the two old apple trees.", "The water butt has frozen over.",
    "Sowed broad beans under glass.", "Turned the compost; it is still warm inside.", "Mended the gate at last."};

// Drafts 0 to 4, each one edit further than the last: 1 adds the list of what grows where, 2 the
// evenings, 3 the May invitation, 4 the train.
std::string letter(int draft)
{
    return concat("Dear Ada,\n\n",
        draft < 2 ? "Thank you for the book." : "Thank you for the book, which I read in two evenings.",
        "\nThe garden is asleep, and so is the cat.\n",
        draft >= 1 ? "I have begun to write down what grows where.\n" : "",
        draft < 3 ? "Perhaps you could visit in spring?\n"
                  : "Do come on the first of May: the apples will be in bloom.\n",
        draft >= 4 ? "There is a train at ten past nine, and I will meet it.\n" : "", "\nYours ever,\nJune\n");
}

// Revision 4, for example, gives food 330, seeds 16 and train 64, as 4 % 3 * 16 is 16.
std::string budget(int revision)
{
    return concat("item,amount\nrent,900\nfood,", 310 + 5 * revision, "\nseeds,", 12 + revision, "\ntrain,",
        48 + revision % 3 * 16, "\n");
}

/// Somebody's work. Files are dated by a clock that runs through the past weeks.
class Life {
public:
    explicit Life(IndexedMachine& machine) : machine_(machine) {}

    void settleIn();
    void liveDay(int daysAgo);
    void liveHour(int hoursAgo);
    void workOn();

private:
    /// As a program saves: a new file takes the document's name.
    void save(const std::string& document, const std::string& contents);
    void writeJournal();
    void workOnProject();
    void passTime();
    void backUp(Time date);

    IndexedMachine& machine_;
    // Read once, so that all dates count back from the same moment; `clock_` is computed from it
    // and must stay below it.
    const Time end_ = Time::now();
    Time clock_ = end_ - (daysLived + 2) * day;
    std::string journal_ = "# Garden journal\n\n";
    int entries_ = 0;
    int builds_ = 0;
    int indexedBackups_ = 0;
};

// Takes two minutes of the clock, one on each side of the change, so recent changes have an event
// position sampled before and after them. The date is set on the temporary file, before the move
// puts it in place.
void Life::save(const std::string& document, const std::string& contents)
{
    passTime();
    machine_.write(document + ".tmp", contents);
    machine_.setModified(document + ".tmp", clock_);
    machine_.move(document + ".tmp", document);
    passTime();
}

/// The application samples the event position as time goes by, and dates changes by these samples.
void Life::passTime()
{
    // Never later than the real time, which matters in `workOn`, where the clock starts at `end_`.
    clock_ = std::min(clock_ + minute, Time::now());
    // Samples older than four days are left out: the indexer only reaches back three.
    if (end_ - clock_ > (indexedDays + 1) * day)
        return;
    const platform::events::Position position = platform::events::currentPosition();
    machine_.store().write({clock_, position.eventID, position.storeUUID});
}

void Life::backUp(Time date)
{
    machine_.backUp({.at = date});
    clock_ = date;
    // Holds for days 2 and 1 and the seven hourly backups; day 3 is 20 minutes too old. The count
    // thus goes from 1 to 9.
    if (end_ - date < indexedDays * day)
        machine_.index({.horizonPairs = ++indexedBackups_});
}

void Life::writeJournal()
{
    journal_ += concat("- ", observations[entries_++ % observations.size()], "\n");
    save("Documents/Garden journal.md", journal_);
}

void Life::workOnProject()
{
    const std::string project = "Projects/seed-planner/";
    ++builds_;
    for (const char* name : {"beds", "sowing", "harvest"}) {
        // The first build writes all three; later ones can leave some out. In build 4, 'b' (98)
        // and 'h' (104) give multiples of 3, so only sowing.c changes.
        if (builds_ == 1 || (builds_ + name[0]) % 3 != 0)
            save(concat(project, "src/", name, ".c"), concat("int ", name, "_count(void) { return ", builds_, "; }\n"));
    }
    machine_.write(project + ".git/HEAD", "ref: refs/heads/main\n");
    machine_.write(concat(project, ".git/objects/", builds_), concat("commit ", builds_));
    machine_.write(concat(".cache/thumbnails/", builds_ % 5), concat(builds_));
}

// Files that later days move or remove must exist first, and the first backup, 45 days back, holds
// all of these.
void Life::settleIn()
{
    save("Documents/Letter to Ada.txt", letter(0));
    save("Documents/Budget.csv", budget(0));
    save("Documents/Recipes/Plum cake.txt", "Plums, flour, butter, three eggs.\nAn hour at 180 degrees.\n");
    save("Documents/Recipes/Leek soup.txt", "Leeks, potatoes, stock.\n");
    save("Documents/Old lease.txt", "The tenant keeps the garden in good order.\n");
    save("Documents/Bicycle receipt.txt", "One bicycle, green, with basket. Paid.\n");
    save("Desktop/To do.txt", "Order seeds\nOil the shears\n");
    save("Projects/seed-planner/Makefile", "planner: src/*.c\n");
    save("Pictures/Valley.png", landscape(1));
    save("Pictures/Blurred.png", landscape(2));
    writeJournal();
    workOnProject();
    backUp(end_ - (daysLived + 1) * day);
}

void Life::liveDay(int daysAgo)
{
    // Thirty minutes before the day's backup; each save uses two, so the work of a day has to stay
    // within 15 saves.
    clock_ = end_ - daysAgo * day - 50 * minute;
    if (daysAgo % 2 == 0)
        writeJournal();
    if (daysAgo % 7 < 4)
        workOnProject();
    // Days 41, 32, 23, 14 and 5, with revisions 3 to 39; the hours go on with 46 and 50.
    if (daysAgo % 9 == 5)
        save("Documents/Budget.csv", budget(daysLived - daysAgo));
    switch (daysAgo) {
    // Only backups that aren't scanned yet hold this one, so it takes Find in Backups.
    case 36: machine_.remove("Documents/Bicycle receipt.txt"); break;
    // Each of these is in a single daily backup, and those are thinned to one a week when they are a month old.
    case 29: save("Documents/Grandmother’s quince jelly.txt", "Quinces, sugar, one lemon.\nStrain overnight.\n"); break;
    case 28:
        machine_.remove("Documents/Grandmother’s quince jelly.txt");
        save("Pictures/Evening walk.png", landscape(3, 0.9));
        break;
    case 27:
        machine_.remove("Pictures/Evening walk.png");
        save("Documents/Insurance claim.txt", "The greenhouse lost four panes in the storm.\n");
        break;
    case 26: machine_.remove("Documents/Insurance claim.txt"); break;
    case 19: save("Documents/Letter to Ada.txt", letter(1)); break;
    case 15: save("Documents/Old lease.txt", "The tenant keeps the garden in good order.\nHens are allowed.\n"); break;
    // From here on the recipes are in Kitchen, and the paths in `liveHour` count on it.
    case 12: machine_.move("Documents/Recipes", "Documents/Kitchen"); break;
    case 9: save("Documents/Letter to Ada.txt", letter(2)); break;
    case 6:
        for (int number = 1; number <= 5; ++number)
            save(concat("Pictures/Coast path/Day ", number, ".png"), landscape(3 + number, number / 6.0));
        break;
    case 4: machine_.remove("Documents/Old lease.txt"); break;
    case 2:
        save("Pictures/Valley.png", landscape(1, 0.8));
        machine_.remove("Pictures/Blurred.png");
        break;
    default: break;
    }
    backUp(end_ - daysAgo * day - 20 * minute);
}

void Life::liveHour(int hoursAgo)
{
    clock_ = end_ - hoursAgo * hour - 40 * minute;
    switch (hoursAgo) {
    case 6: writeJournal(); break;
    case 5: machine_.move("Desktop/To do.txt", "Documents/To do.txt"); break;
    case 3: save("Documents/Kitchen/Apple chutney.txt", "Apples, onions, vinegar, patience.\n"); break;
    case 2: machine_.remove("Documents/Kitchen/Leek soup.txt"); break;
    case 1: save("Documents/Letter to Ada.txt", letter(3)); break;
    default: save("Documents/Budget.csv", budget(daysLived + 6 - hoursAgo)); break;
    }
    // A move or removal doesn't sample the event position by itself, as `save` does.
    passTime();
    if (hoursAgo % 2 == 0)
        workOnProject();
    backUp(end_ - hoursAgo * hour - 10 * minute);
}

void Life::workOn()
{
    clock_ = end_;
    // The recorder was off until now; it runs just for these two saves, and the checkpoint comes
    // before it stops.
    machine_.startRecorder();
    save("Documents/Letter to Ada.txt", letter(4));
    save("Desktop/Seed order.txt", "Sweet peas, climbing beans, dill.\n");
    machine_.checkpoint();
    machine_.stopRecorder();
}

// Reports mains power and no running backup, whatever the real machine is doing, so neither can
// hold the scan up.
struct AlwaysReady : ScanConditions {
    bool isOnACPower() override { return true; }
    std::optional<bool> backupActivity() override { return false; }
};

/// The scanner goes from the newest backups to the oldest, and is stopped before the last few.
void scanOlderBackups(const IndexedMachine& machine)
{
    const auto configuration = BackupScannerConfiguration::standard({machine.home()});
    ScannerServices services = liveScannerServices(
        StoreLocation::defaultStore(), configuration, nullptr, [](PipelineLogLevel, const LogText&) {},
        [] { return std::vector<std::string>(); });
    services.conditions = std::make_shared<AlwaysReady>();
    // Copied out first, because the loop takes `services` over in the next line.
    const platform::Action finish = services.onStop;
    ScannerLoop scanner(configuration, std::move(services));
    const std::vector<PracticeBackup> backups = machine.backups(disk);
    // The search needs the backups in order of date, oldest first. It finds the first one less
    // than 30 days old; the backup of day 30 is 20 minutes too old. There is a match because the
    // last hourly backup is recent.
    const PracticeBackup oldestToScan =
        *std::ranges::upper_bound(backups, Time::now() - scannedDays * day, {}, &PracticeBackup::date);
    // A step that returns `seconds` ends the loop as well, so the change set is looked for again
    // below.
    while (!machine.changeSet(oldestToScan) && !scanner.step().seconds) {
    }
    finish();
    if (!machine.changeSet(oldestToScan)) {
        const BackupScannerStatus status = scanner.context().state.status();
        throw std::runtime_error(concat(
            "the older backups can't be scanned: ", status.lastError.value_or(std::string(caseName(status.phase())))));
    }
}

} // namespace

void liveAMonth(IndexedMachine& machine)
{
    machine.stopRecorder(); // it would date every event today; the indexer reads the event history instead
    machine.addDisk(disk);
    Life life(machine);
    life.settleIn();
    for (int daysAgo = daysLived; daysAgo >= 1; --daysAgo)
        life.liveDay(daysAgo);
    for (int hoursAgo = 6; hoursAgo >= 0; --hoursAgo)
        life.liveHour(hoursAgo);
    scanOlderBackups(machine);
    life.workOn();
}

} // namespace demonstration

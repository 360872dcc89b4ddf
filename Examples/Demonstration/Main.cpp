#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Text.h"

#include <iostream>

using namespace corvane;
using platform::concat;
using platform::Time;

// Shows what there is so far: a machine of its own whose files change, whose changes are recorded and whose backups are
// made, and what Quillmere finds out about each backup, told in plain words. Nothing of the user's is touched.

namespace {

using platform::durations::day;
using platform::durations::hour;

/// "Documents/letter.txt" of a path in the home folder.
std::string plainName(const std::string& path, const PracticeMachine& machine)
{
    return path.starts_with(machine.home()) ? path.substr(machine.home().size() + 1) : path;
}

std::string happening(const ChangeEntry& entry, const PracticeMachine& machine)
{
    if (entry.movedFrom)
        return concat("moved from ", plainName(*entry.movedFrom, machine));
    switch (entry.change) {
    case ChangeEntry::Change::added: return "new";
    case ChangeEntry::Change::removed: return "gone";
    case ChangeEntry::Change::modified: return "changed";
    case ChangeEntry::Change::metadata: return "changed, but not its contents";
    }
    return "";
}

void tellChanges(const IndexedMachine& machine, const PracticeBackup& backup)
{
    std::cout << "\nBackup of " << backup.name << ": " << backup.progress.copiedFiles
              << (backup.progress.copiedFiles == 1 ? " file copied, " : " files copied, ")
              << backup.progress.linkedFiles << " shared with the backup before.\n";
    const std::optional<ChangeSetRecord> set = machine.changeSet(backup);
    if (!set || set->status != ChangeSetRecord::Status::complete) {
        std::cout << "  What changed is not known: " << (set && set->note ? *set->note : "not indexed") << '\n';
        return;
    }
    for (const ChangeEntry& entry : machine.changes(backup))
        std::cout << "  " << plainName(entry.path, machine) << (entry.isDirectory ? "/" : "") << ": "
                  << happening(entry, machine) << (entry.certain ? "" : " (probably)") << '\n';
}

std::string countOfChanges(const std::optional<ChangeSetRecord>& set)
{
    if (!set)
        return "the oldest";
    if (set->status != ChangeSetRecord::Status::complete)
        return "not known";
    return concat(set->entryCount, set->entryCount == 1 ? " change" : " changes");
}

/// A program saves: a new file takes the document's name.
void save(const PracticeMachine& machine, const std::string& document, const std::string& contents)
{
    machine.write(document + ".sb-1", contents);
    machine.move(document + ".sb-1", document);
}

void show()
{
    IndexedMachine machine;
    std::cout << "A practice machine in " << machine.home() << "\n(your own files are not touched)\n";
    machine.addDisk("Backup disk");
    const Time now = Time::now();
    const Time start = now - 20 * day;

    machine.write("Documents/letter.txt", "Dear Ada,");
    machine.write("Documents/report.txt", "First draft");
    machine.write("Documents/budget.csv", "rent;900");
    machine.write("Pictures/holiday.jpg", std::string(300'000, 'x'));
    machine.write("Projects/boat/plan.txt", "planks");
    const PracticeBackup first = machine.backUp({.at = start});

    machine.write("Documents/letter.txt", "Dear Ada, all is well.");
    machine.move("Pictures/holiday.jpg", "Pictures/beach.jpg");
    machine.stopRecorder(); // what happens now comes from the history
    save(machine, "Documents/report.txt", "Second draft");
    machine.remove("Documents/budget.csv");
    machine.startRecorder();
    machine.write("Documents/Taxes/2024.txt", "later");
    machine.move("Projects/boat", "Projects/ship");
    const PracticeBackup second = machine.backUp({.at = start + hour});
    machine.index();
    std::cout << "\nWhat each backup holds that the one before it did not:\n";
    tellChanges(machine, second);

    std::cout << "\nNow events are lost for good, on purpose. That is said, not hidden:\n";
    platform::events::service::dropForGood();
    machine.write("Documents/lost.txt", "nobody saw this");
    const PracticeBackup third = machine.backUp({.at = start + 2 * hour});
    machine.checkpoint();
    machine.index();
    tellChanges(machine, third);

    std::cout << "\nFour days of hourly backups follow. These are left, with what changed since the one before:\n";
    machine.backUpHourly(96, now, [&](int index) {
        machine.write(concat("Documents/Diary/entry ", index, ".txt"), "Dear diary");
        machine.index();
    });
    machine.index();
    for (const PracticeBackup& backup : machine.backups("Backup disk"))
        std::cout << "  " << backup.name << ": " << countOfChanges(machine.changeSet(backup)) << '\n';
    std::cout << "\nThe deleted budget is still in the backup of " << first.name << ": \""
              << first.read("Documents/budget.csv") << "\"\n";
}

} // namespace

int main()
{
    try {
        show();
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return EXIT_FAILURE;
    }
}

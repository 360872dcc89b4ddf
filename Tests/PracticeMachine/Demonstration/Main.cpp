/*
 * Runs a scripted story on a practice machine and prints it: files are written, backed up, changed
 * and backed up again, then four days of hourly backups are thinned out. show() drives the steps
 * in order, and the tell functions turn events, backup counts and tree differences into lines of
 * text. Events are read from an ID noted before the first write, and the first backup is kept to
 * read a deleted file at the end. Exceptions end up in main() as a message and a failure code.
 */
#include "Platform/Disks/Volumes.h"
#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/TreeComparison.h"
#include "Tests/PracticeMachine/PracticeMachine.h"

#include <algorithm>
#include <iostream>

using namespace platform;

// Shows what there is so far: a machine of its own whose files change, whose changes are recorded and whose backups are
// made, told in plain words. Nothing of the user's is touched.

namespace {

constexpr double hour = 3600;
constexpr double patience = 10;

/// "Documents/letter.txt" of a path in the home folder, live or in a backup.
std::string plainName(const std::string& path, const PracticeMachine& machine)
{
    const std::size_t home = path.find(machine.home());
    // The home path is searched for anywhere, because a backup has its own folders in front of it.
    // One more character skips the slash. For the home folder itself that would be one past the
    // end, where substr() throws, so the start is capped and the result is empty.
    return home == std::string::npos ? path : path.substr(std::min(path.size(), home + machine.home().size() + 1));
}

std::string happening(std::uint32_t flags)
{
    std::vector<std::string> words;
    for (const auto& [flag, word] : {std::pair{events::itemCreated, "made"}, {events::itemModified, "written"},
             {events::itemRenamed, "moved"}, {events::itemRemoved, "deleted"}}) {
        // One entry can carry several flags, which gives for example "made, written".
        if (flags & flag)
            words.push_back(word);
    }
    return join(words, ", ");
}

void tellEvents(const PracticeMachine& machine, std::uint64_t since)
{
    SerialQueue queue("practice");
    std::vector<events::Entry> entries;
    const auto stream = events::EventStream::create({.paths = {machine.home()}, .since = since},
        [&](const auto& delivered) { entries.insert(entries.end(), delivered.begin(), delivered.end()); });
    // The stream has to be started before it is flushed. The flush waits for outstanding events,
    // but no longer than the deadline.
    if (!stream || !stream->start(queue) || !stream->flush(events::deadlineAfter(patience))) {
        std::cout << "  (the recording service did not answer)\n";
        return;
    }
    stream->stop();
    // Deliveries arrive on the queue's thread. The empty run returns only after those already
    // queued, so nothing writes to the entries while they are read below.
    queue.run([] {});
    for (const events::Entry& entry : entries) {
        if (const std::string words = happening(entry.flags); !words.empty())
            std::cout << "  " << plainName(entry.path, machine) << ": " << words << '\n';
    }
}

void tellBackup(const PracticeBackup& backup)
{
    std::cout << "Backup of " << backup.name << ": " << backup.progress.copiedFiles << " files copied, "
              << backup.progress.linkedFiles << " shared with the backup before.\n";
}

void tellDifferences(const PracticeMachine& machine, const PracticeBackup& older, const PracticeBackup& newer)
{
    static constexpr const char* words[] = {"new", "gone", "changed"};
    std::cout << "What it holds that the one before did not:\n";
    timemachine::compareTrees(older.home, newer.home, [&](const timemachine::TreeDifference& difference) {
        // The kind is used as an index, so the words must stay in the order of its values: 0 is
        // "new", 1 "gone", 2 "changed".
        std::cout << "  " << plainName(difference.path, machine) << ": " << words[static_cast<int>(difference.kind)]
                  << '\n';
    });
}

void show()
{
    PracticeMachine machine({.recordsEvents = true});
    std::cout << "A practice machine in " << machine.home() << "\n(your own files are not touched)\n\n";
    machine.addDisk("Backup disk");
    // Taken before the first write, so that the events told later include the making of the files.
    const std::uint64_t begin = events::currentEventID();
    const Time now = Time::now();

    machine.write("Documents/letter.txt", "Dear Ada,");
    machine.write("Documents/budget.csv", "rent;900");
    machine.write("Pictures/holiday.jpg", std::string(300'000, 'x'));
    // Twenty days back, well before the four days of hourly backups that end at the present.
    const PracticeBackup first = machine.backUp({.at = now - 20 * 24 * hour});
    tellBackup(first);

    machine.write("Documents/letter.txt", "Dear Ada, all is well.");
    machine.move("Pictures/holiday.jpg", "Pictures/2024/beach.jpg");
    machine.remove("Documents/budget.csv");
    std::cout << "\nWhat happened to the files since the start:\n";
    tellEvents(machine, begin);

    const PracticeBackup second = machine.backUp({.at = now - 20 * 24 * hour + hour});
    std::cout << '\n';
    tellBackup(second);
    tellDifferences(machine, first, second);

    std::cout
        << "\nFour days of hourly backups follow. These are left: the last day's hours, and one of each day before.\n";
    // 96 hours are four days. The diary is rewritten for each backup, so each has a change to pick
    // up.
    machine.backUpHourly(96, now, [&](int index) { machine.write("Documents/diary.txt", concat("entry ", index)); });
    for (const PracticeBackup& backup : machine.backups("Backup disk"))
        std::cout << "  " << backup.name << '\n';
    // The budget was removed before the second backup was made, so its text has to come from the
    // first.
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

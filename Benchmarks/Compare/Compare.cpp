/*
 * Sets the price of asking an index against that of walking two backup trees. main writes the
 * files on a practice machine, backs up, changes some, backs up again and only then indexes, so
 * that the index has both backups to work from. The indexing is timed once and apart; compare
 * times just the question, and the last lines add the two together.
 */
#include "Benchmarks/Measure.h"
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cstdlib>

// What changed between two real backups of 300,000 files, a few hundred of them changed: answered by the index, against
// going through both trees. The closing ratio counts the indexing too, as for a pair that is asked about only once.

using namespace corvane;
using platform::concat;

namespace {

constexpr int fileCount = 300'000;
constexpr int changedCount = 300;

// A hundred files to a folder: file 12,345 is in folder 123.
std::string file(int number) { return concat("Documents/folder ", number / 100, "/file ", number, ".txt"); }

void check(bool isRight, const char* problem)
{
    if (!isRight) {
        std::fprintf(stderr, "%s\n", problem);
        std::exit(EXIT_FAILURE);
    }
}

} // namespace

int main()
{
    IndexedMachine machine;
    machine.addDisk("Backups");
    for (int number = 0; number < fileCount; ++number)
        machine.write(file(number), "first version");
    const PracticeBackup older = machine.backUp();
    // Takes every thousandth file, 0 to 299,000, so no two changes share a folder. The second text
    // is a byte longer, which lets rsync notice the change by size alone.
    for (int number = 0; number < changedCount; ++number)
        machine.write(file(number * (fileCount / changedCount)), "second version");
    const PracticeBackup newer = machine.backUp();
    const double indexing = measure::secondsFor([&] { machine.index(); });

    const measure::Fastest asking = measure::compare("compare-without-indexing",
        {"asking the index",
            [&] {
                return measure::secondsFor(
                    [&] { check(machine.changes(newer).size() == changedCount, "the index misses changes"); });
            }},
        {"rsync -a -n --delete -i over both trees",
            [&] {
                return measure::secondsFor([&] {
                    // The dry run leaves both backups as they were for further rounds.
                    const auto result = platform::runProcess("/usr/bin/rsync",
                        {"-a", "-n", "--delete", "-i", newer.home + "/Documents/", older.home + "/Documents/"}, 600);
                    check(result && result->exitCode == 0, "rsync failed");
                    // At least, not exactly, since rsync may also print lines for folders.
                    check(std::ranges::count(result->output, '\n') >= changedCount, "rsync misses changes");
                });
            }},
        fileCount, "files");
    measure::print("indexing, then asking the index", indexing + asking.ours, fileCount, "files");
    measure::printRatio("compare", indexing + asking.ours, asking.other);
}

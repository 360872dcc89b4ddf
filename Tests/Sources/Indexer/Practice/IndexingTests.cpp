#include "Platform/Foundation/Text.h"
#include "Tests/PracticeMachine/Indexed/IndexedMachine.h"
#include "Tests/Sources/Indexer/Practice/RandomUser.h"
#include "Tests/Sources/Indexer/Practice/TreeChanges.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <iostream>

namespace corvane {
namespace {

double setting(const char* name, double standard)
{
    double value = standard;
    if (const char* text = std::getenv(name))
        platform::parseNumber(text, value);
    return value;
}

TEST(Indexing, AgreesWithTheBackups)
{
    IndexedMachine machine;
    machine.addDisk("Backups");
    machine.makeFolder("Documents");
    RandomUser user(machine, static_cast<std::uint32_t>(setting("CORVANE_TEST_SEED", 1)));
    user.work(60);
    std::vector<PracticeBackup> backups{machine.backUp()};
    for (int hour = 0; hour < setting("CORVANE_TEST_BACKUPS", 8); ++hour) {
        user.work(30);
        backups.push_back(machine.backUp());
        machine.index();
        const PracticeBackup& newer = backups.back();
        EXPECT_EQ(machine.changeSet(newer)->status, ChangeSetRecord::Status::complete);
        const std::vector<ChangeEntry> entries = machine.changes(newer);
        EXPECT_EQ(foldEntries(entries), compareBackups(backups[backups.size() - 2], newer, entries));
    }
}

} // namespace
} // namespace corvane

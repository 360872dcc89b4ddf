/*
 * Follows a check's result through WidgetPublisher into two files: the snapshot for the widget, in
 * a folder named by an environment variable, and the backup log beside the store. The log is
 * written by the time `publish` returns, the snapshot later, so tests wait for `reloads` or a log
 * line before they look at it. Other tests put obstacles in place of either file and check what is
 * kept.
 */
#include "Corvane/Shell/WidgetPublisher.h"
#include "Tests/Corvane/Shell/ShellFixture.h"
#include "Tests/Support/TestFolder.h"
#include "WidgetModel/WidgetShared.h"

using namespace corvane;
using platform::Time;
namespace files = platform::files;

namespace {

class WidgetPublisherTest : public ShellFixture {
protected:
    // Called again it replaces the publisher, as a restart of the app would: the new one has to
    // read the log from disk.
    WidgetPublisher& start()
    {
        publisher.emplace(folder / "store.sqlite");
        publisher->reloadTimelines = [this] { ++reloads; };
        return *publisher;
    }

    static WidgetInputs checkThatFinds(Time backup)
    {
        return {.timeMachine = {.destinations = {{{.id = "A", .backupDates = {backup}}}}, .status = TMStatus()},
            .checkedAt = Time::now()};
    }

    std::optional<WidgetSnapshot> snapshot() const { return WidgetSnapshot::load(folder / "widget"); }

    TestFolder folder;
    const std::string logFile = BackupLog::fileURL(folder / "store.sqlite");
    TestVariable directory{WidgetShared::directoryVariable, folder / "widget"};
    // A whole second, as tests compare it for equality with dates read back from the log.
    const Time recently{std::floor(Time::now().seconds) - 600};
    int reloads = 0;
    std::optional<WidgetPublisher> publisher;
};

TEST_F(WidgetPublisherTest, OnlyTheNewestCheckReachesTheWidgetAndTheQuitSnapshotIsWrittenOnce)
{
    start().publish(checkThatFinds(recently - 5 * platform::durations::day));
    // Follows at once on a check whose backup is five days old; the snapshot must show this one,
    // which needs no attention.
    publisher->publish(checkThatFinds(recently));
    ASSERT_TRUE(waitUntil([&] { return reloads > 0; }));
    EXPECT_FALSE(snapshot().value().entries.at(0).content.attention);

    EXPECT_TRUE(publisher->writeQuitSnapshot());
    EXPECT_FALSE(publisher->writeQuitSnapshot());
    EXPECT_TRUE(snapshot().value().quit);
    // One reload for the two checks together and one for the quit snapshot; the refused second
    // quit adds none.
    EXPECT_EQ(reloads, 2);
}

TEST_F(WidgetPublisherTest, PoweringOffLeavesTheWidgetAsItIs)
{
    start().notePoweringOff();
    EXPECT_FALSE(publisher->writeQuitSnapshot());
    EXPECT_FALSE(snapshot());
}

TEST_F(WidgetPublisherTest, AFailedWriteIsMadeUpFor)
{
    files::writeAtomically(folder / "widget", "a file in place of the folder");
    start().publish(checkThatFinds(recently));
    ASSERT_TRUE(waitUntil([&] { return logged("widget: snapshot not written: ") == 1; }));
    // This write fails too, so it does not use up the single quit snapshot: the one after the next
    // check still succeeds.
    publisher->writeQuitSnapshot();
    EXPECT_EQ(reloads, 0);

    files::remove(folder / "widget");
    publisher->publish(checkThatFinds(recently));
    ASSERT_TRUE(waitUntil([&] { return reloads == 1; }));
    EXPECT_TRUE(publisher->writeQuitSnapshot());
    EXPECT_TRUE(snapshot().value().quit);
}

TEST_F(WidgetPublisherTest, AScratchStoreKeepsItsLogButHasNoWidget)
{
    // Overrides the fixture's folder until the end of the test. Without a folder there is no
    // snapshot, but the log is saved.
    const TestVariable noDirectory(WidgetShared::directoryVariable, "");
    start().publish(checkThatFinds(recently));
    EXPECT_FALSE(publisher->writeQuitSnapshot());
    EXPECT_EQ(BackupLog::read(logFile).log.destinations.at("A").backups, std::vector{recently});
}

TEST_F(WidgetPublisherTest, ALogThatCannotBeReadForAWhileIsNotLost)
{
    start().publish(checkThatFinds(recently - 3600));
    files::move(logFile, folder / "aside");
    // The publisher started next cannot read the log, so it must not take it for empty and write
    // over it.
    files::createFolders(logFile); // reading fails, and not for want of a file
    start().publish(checkThatFinds(recently));
    EXPECT_EQ(logged("widget: backup log not saved"), 0);

    files::remove(logFile);
    files::move(folder / "aside", logFile);
    // With the old log back in place, the next check merges: the backup of an hour earlier and the
    // recent one are both there.
    publisher->publish(checkThatFinds(recently));
    EXPECT_EQ(BackupLog::read(logFile).log.destinations.at("A").backups, (std::vector{recently - 3600, recently}));
}

TEST_F(WidgetPublisherTest, TheLogOfANewerBuildIsNeverOverwritten)
{
    // A log with a higher version has to stay the same byte for byte, although a check has a
    // backup to add.
    const std::string newer = R"({"version":2,"destinations":{},"stalls":[],"covered":[]})";
    files::writeAtomically(logFile, newer);
    start().publish(checkThatFinds(recently));
    EXPECT_EQ(files::read(logFile), newer);
}

} // namespace

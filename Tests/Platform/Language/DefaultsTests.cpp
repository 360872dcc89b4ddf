/*
 * Checks a store of named values that is kept in a property list file. Most tests write through
 * one Defaults object and read through another on the same path, so what is compared has gone
 * through the file and not just through memory. The files lie in a TestFolder of the test's own.
 * The remaining tests cover several writers at once, files that can't be read or written, and the
 * calls that observers get.
 */
#include "Platform/Language/Defaults.h"

#include "Platform/Foundation/Text.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

using namespace platform;

TEST(DefaultsTest, KeepValuesOfEveryKindBetweenRuns)
{
    const TestFolder folder;
    // The folder "new" is part of the path only, so the first set has to create it.
    const std::string path = folder / "new/choices.plist";
    Defaults first(path);
    first.set("flag", true);
    first.set("count", 42);
    first.set("text", "Größe & <mehr>");
    // The length is given because the first byte is NUL. Without it the string would end there and
    // be empty.
    first.set("data", PropertyData{std::string("\0\xff", 2)});
    first.set("texts", PropertyArray{"a", "b"});
    first.set("gone", 1);
    first.remove("gone");

    const Defaults second(path);
    EXPECT_TRUE(second.boolean("flag"));
    EXPECT_EQ(second.integer("count"), 42);
    EXPECT_EQ(second.text("text"), "Größe & <mehr>");
    EXPECT_EQ(second.data("data"), std::string("\0\xff", 2));
    EXPECT_EQ(second.texts("texts"), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ(second.value("gone"), std::nullopt);

    EXPECT_FALSE(second.boolean("text")) << "a value of another kind counts as absent";
    EXPECT_EQ(second.text("count"), std::nullopt);
    EXPECT_EQ(second.texts("text"), std::nullopt);
}

TEST(DefaultsTest, ChangesOfSeveralProcessesAndThreadsAllStay)
{
    const TestFolder folder;
    const std::string path = folder / "choices.plist";
    Defaults defaults(path);
    // A writer that put back everything it had once read, and not just its own change, would bring
    // "old" back after the child wrote "new".
    defaults.set("shared", "old");
    const auto write = [&](const std::string& name) {
        Defaults own(path);
        for (int i = 0; i < 20; ++i)
            own.set(concat(name, i), i);
    };
    // The fork comes before the second thread starts, so the child doesn't inherit a lock that
    // such a thread happens to hold.
    const pid_t child = fork();
    if (child == 0) {
        write("child");
        Defaults(path).set("shared", "new");
        // Leaves at once: the child must not return into the test runner and go on with the
        // remaining tests.
        _exit(0);
    }
    {
        // The thread is joined at the end of this block, so its 20 values are written before the
        // checks below.
        const std::jthread other([&] { write("other"); });
        write("own");
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_EQ(status, 0);
    // 3 names with 20 values each make 60 keys. They are read through the object from before the
    // fork, which has to notice what others wrote.
    for (const char* name : {"child", "other", "own"})
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(defaults.integer(concat(name, i)), i) << name;
    EXPECT_EQ(defaults.text("shared"), "new");
}

TEST(DefaultsTest, AForeignFileIsSetAsideNotLost)
{
    const TestFolder folder;
    const std::string path = folder / "choices.plist";
    // The last one is a well-formed property list, but its root is an array where named values
    // need a dictionary. Each round overwrites the file and the ".damaged" copy of the round
    // before.
    for (const char* content : {"not a property list", "", "<plist version=\"1.0\"><array/></plist>"}) {
        files::writeAtomically(path, content);
        Defaults defaults(path);
        EXPECT_EQ(defaults.text("key"), std::nullopt);
        EXPECT_EQ(files::read(path), content) << "reading changes nothing";
        defaults.set("key", "value");
        EXPECT_EQ(Defaults(path).text("key"), "value");
        EXPECT_EQ(files::read(path + ".damaged"), content);
    }
}

TEST(DefaultsTest, WhatCannotBeSavedHoldsForThisRun)
{
    const TestFolder folder;
    files::writeAtomically(folder / "file", "");
    // "file" is a regular file, so no folder can be made in its place and the save must fail.
    Defaults defaults(folder / "file/choices.plist");
    defaults.set("key", "value");
    EXPECT_EQ(defaults.text("key"), "value");
}

TEST(DefaultsTest, ObserversHearOfOtherValuesOnly)
{
    Defaults defaults = Defaults::inMemory();
    int told = 0;
    auto observation = defaults.observe("key", [&] {
        ++told;
        EXPECT_NE(defaults.value("key"), std::nullopt); // may read again
    });
    defaults.set("other", 1);
    defaults.set("key", 1);
    defaults.set("key", 1);
    EXPECT_EQ(told, 1);
    // The stored 1 still hides the registered 7, so this tells nobody. Removing the 1 lets the 7
    // appear, which is a change of value and the second call.
    defaults.registerDefaults({{"key", 7}});
    defaults.remove("key");
    EXPECT_EQ(defaults.integer("key"), 7);
    EXPECT_EQ(told, 2);
    // Ends the observation, so the change to 2 below leaves the count as it is.
    observation.reset();
    defaults.set("key", 2);
    EXPECT_EQ(told, 2);
}

} // namespace

/*
 * Takes real locks in temporary folders, with two FileLock objects on one path as rivals. A plain
 * lock() answers false when the other holds it, and lock(true) waits. A file that can't be opened
 * throws instead, which keeps a busy lock apart from an unusable one.
 */
#include "Sources/Base/FileLock.h"

#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>
#include <memory>
#include <thread>

using corvane::FileLock;

TEST(FileLockTest, OneHolderAtATime)
{
    const TestFolder folder;
    // The test makes neither new nor folder, so FileLock has to create them.
    FileLock first(folder / "new/folder/lock");
    FileLock second(first.url());
    EXPECT_TRUE(first.lock());
    EXPECT_TRUE(first.lock());
    EXPECT_FALSE(second.lock());
    EXPECT_FALSE(second.isHeld());
    first.unlock();
    first.unlock();
    EXPECT_FALSE(first.isHeld());
    EXPECT_TRUE(second.lock());
    EXPECT_TRUE(platform::files::exists(first.url()));
}

TEST(FileLockTest, AWaitingTakeGetsTheLockWhenItsHolderGoes)
{
    const TestFolder folder;
    auto holder = std::make_unique<FileLock>(folder / "lock");
    ASSERT_TRUE(holder->lock());
    FileLock waiting(folder / "lock");
    std::thread thread([&] { EXPECT_TRUE(waiting.lock(true)); });
    // Destroying the holder releases the lock. The thread may call lock(true) before or after this
    // and must get it either way.
    holder.reset();
    thread.join();
    EXPECT_TRUE(waiting.isHeld());
}

TEST(FileLockTest, WhatCannotBeOpenedIsSaid)
{
    const TestFolder folder;
    platform::files::createFolders(folder / "lock");
    FileLock taken(folder / "lock"); // a folder stands in its place
    try {
        taken.lock();
        FAIL() << "locked";
    } catch (const FileLock::Failed& error) {
        EXPECT_EQ(error.what(), "cannot open lock file " + taken.url() + ": Is a directory");
    }
    EXPECT_FALSE(taken.isHeld());

    platform::files::writeAtomically(folder / "file", "");
    EXPECT_THROW(FileLock(folder / "file/lock").lock(), platform::SystemError);
}

TEST(FileLockTest, AFolderThatTakesNoFilesIsAnError)
{
    FileLock lock("/proc/lock"); // not even root's
    EXPECT_THROW(lock.lock(), FileLock::Failed);
    EXPECT_FALSE(lock.isHeld());
    EXPECT_THROW(FileLock("/proc/new/lock").lock(), platform::SystemError);
}

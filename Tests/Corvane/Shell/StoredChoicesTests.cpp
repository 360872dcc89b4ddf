/*
 * Checks what two small stores leave in the preferences, using Defaults held in memory. Folder
 * overrides notify observers on saving and set damaged data aside; the scan memory keeps sets of
 * destination IDs, of which the empty one lives in the object but is not written.
 */
#include "CorvaneAppModel/FolderOverridesStore.h"
#include "CorvaneAppModel/GlanceScanMemory.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Defaults;
using platform::PropertyArray;
using platform::PropertyData;

TEST(FolderOverridesStore, SavesAreSeenByObserversAndEmptyOverridesRemoveTheKey)
{
    Defaults preferences = Defaults::inMemory();
    const FolderOverridesStore store(preferences);
    int changes = 0;
    const auto observation = store.observe([&] { ++changes; });
    const FolderOverrides overrides{.folders = {{"/Users/a/Private", ChangeVisibility::hidden}}};

    store.save(overrides);
    EXPECT_EQ(FolderOverridesStore(preferences).load(), overrides);
    store.save({});
    EXPECT_FALSE(preferences.value(FolderOverridesStore::key));
    // Removing the key by saving empty overrides notifies as well, so two saves make 2.
    EXPECT_EQ(changes, 2);
}

TEST(FolderOverridesStore, TheFirstUndecodableValueIsKeptAside)
{
    Defaults preferences = Defaults::inMemory();
    for (const char* damaged : {"first", "second"}) {
        // The second damaged value does not replace "first" under the key for unreadable data.
        preferences.set(FolderOverridesStore::key, PropertyData{damaged});
        EXPECT_TRUE(FolderOverridesStore(preferences).load().isEmpty());
        EXPECT_EQ(preferences.data(FolderOverridesStore::unreadableKey), "first");
    }
}

TEST(GlanceScanMemory, TheDestinationWithoutAnIDIsNeverStored)
{
    using IDs = std::vector<std::string>;
    Defaults preferences = Defaults::inMemory();
    preferences.set(GlanceScanMemory::startedKey, PropertyArray{"", "A"});
    GlanceScanMemory memory(preferences);
    EXPECT_EQ(memory.flags().started, std::set<std::string>{"A"});

    for (const char* id : {"B", "", "A"})
        memory.hide(id);
    EXPECT_EQ(preferences.texts(GlanceScanMemory::hiddenKey), (IDs{"A", "B"}));

    // The predicate matches every ID, yet the empty one stays hidden in memory; A and B go from
    // both places.
    memory.pruneHidden([](const std::string&) { return true; });
    EXPECT_EQ(memory.flags().hidden, std::set<std::string>{""});
    EXPECT_EQ(preferences.texts(GlanceScanMemory::hiddenKey), IDs());
}

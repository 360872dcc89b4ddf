/*
 * Opens folders as bundles and reads their values, languages and texts, both from the
 * application's resources and from files that hold nothing usable.
 */
#include "Platform/Language/Bundle.h"

#include "Platform/Language/Settings.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace platform;
using testing::UnorderedElementsAre;

TEST(BundleTest, HoldsTextsByLanguageAndValues)
{
    const auto bundle = Bundle::open(resourcesFolder() + "/Quillmere.app");
    ASSERT_TRUE(bundle);
    EXPECT_EQ(bundle->info("bundleIdentifier"), Settings::shared().bundleIdentifier);
    EXPECT_EQ(bundle->info("nothing"), std::nullopt);
    EXPECT_THAT(bundle->localizations(), UnorderedElementsAre("de", "en", "es"));
    EXPECT_EQ(bundle->texts(), nullptr);
    EXPECT_EQ(bundle->resource("fr", "lproj"), std::nullopt);
    // The folder of a language is opened as a bundle too, and it is this one that has the texts,
    // not the application around it.
    const auto german = Bundle::open(bundle->resource("de", "lproj").value());
    ASSERT_TRUE(german && german->texts());
    EXPECT_GT(german->texts()->size(), 0u);
}

TEST(BundleTest, WhatCannotBeReadCountsAsMissing)
{
    const TestFolder folder;
    EXPECT_EQ(Bundle::open(folder / "missing"), nullptr);
    // Nothing, a list, an object that breaks off, and a version that is a number instead of a
    // text. The bundle itself still opens each time.
    for (const char* content : {"", "[1]", "{\"version\": 3", "{\"version\": 3}"}) {
        files::writeAtomically(folder / "Info.json", content);
        files::writeAtomically(folder / "texts.mo", content);
        const auto bundle = Bundle::open(folder.path());
        ASSERT_TRUE(bundle);
        EXPECT_EQ(bundle->info("version"), std::nullopt) << content;
        EXPECT_EQ(bundle->texts(), nullptr);
    }
}

TEST(BundleTest, AProgramThatIsNoApplicationHasItsOwnFolder)
{
    // On Linux this link leads to the program that is running.
    EXPECT_EQ(Bundle::main()->folder(), paths::parent(files::linkTarget("/proc/self/exe")));
}

} // namespace

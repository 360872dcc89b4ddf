/*
 * Checks where the extension of a name begins and which names count as packages.
 */
#include "Sources/Base/FileExtension.h"

#include <gtest/gtest.h>

using namespace corvane;

TEST(FileExtension, IsWhatFollowsTheLastDotInsideTheName)
{
    // The dot that starts .bashrc begins no extension, but in ..a the last dot is the second
    // character. Case is kept.
    const std::pair<const char*, std::optional<std::string_view>> cases[] = {
        {"Letter.PAGES", "PAGES"},
        {"a.tar.gz", "gz"},
        {".bashrc", std::nullopt},
        {"..a", "a"},
        {"ends.", std::nullopt},
        {"plain", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& [name, extension] : cases)
        EXPECT_EQ(fileExtension(name), extension) << name;
}

TEST(FileExtension, TellsPackagesFromFolders)
{
    for (const char* name : {"Mail.app", "Song.band", "Letter.Pages", "old.tar.photoslibrary"})
        EXPECT_TRUE(isPackageExtension(name)) << name;
    // A dot must come inside the name, and bytes that are no UTF-8 simply answer false.
    for (const char* name : {"Tools.framework", "app", ".app", "Photos", "notes.txt", "\xff.\xff"})
        EXPECT_FALSE(isPackageExtension(name)) << name;
}

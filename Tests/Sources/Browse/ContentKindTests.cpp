/*
 * Checks, with a table of paths, that contentKind() sorts an item by its name and by whether it is
 * a folder.
 */
#include "Sources/Browse/Visibility/ContentKind.h"

#include <gtest/gtest.h>

using namespace corvane;

TEST(ContentKind, IsToldByTheName)
{
    // Only the last name counts, so Makefile in a.txt is data and Contents in a.app a plain
    // folder. Capitals make no difference. An ending means something else for a folder: folder.txt
    // is no document. Unknown endings give data for files.
    const struct {
        const char* path;
        bool isFolder;
        ContentKind kind;
    } cases[] = {
        {"/a/Song.logicx", true, ContentKind::document},
        {"/a/Letter.pages", true, ContentKind::document},
        {"/a/Photos Library.photoslibrary", true, ContentKind::library},
        {"/a/Tool.app", true, ContentKind::application},
        {"/a/Saver.saver", true, ContentKind::data},
        {"/a/Tools.framework", true, ContentKind::folder},
        {"/a/folder.txt", true, ContentKind::folder},
        {"/a.app/Contents", true, ContentKind::folder},
        {"/a/notes.txt", false, ContentKind::document},
        {"/a/REPORT.PDF", false, ContentKind::document},
        {"Letter.pages", false, ContentKind::document},
        {"/a/settings.plist", false, ContentKind::data},
        {"/a/system.log", false, ContentKind::data},
        {"/a/x.unheard-of", false, ContentKind::data},
        {"/a.txt/Makefile", false, ContentKind::data},
    };
    for (const auto& [path, isFolder, kind] : cases)
        EXPECT_EQ(contentKind(path, isFolder), kind) << path;
}

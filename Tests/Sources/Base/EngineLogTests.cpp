/*
 * Joins the pieces of a LogText with a star for each private one, so the expected strings show
 * which part of a text is hidden.
 */
#include "Sources/Base/EngineLog.h"

#include <gtest/gtest.h>

namespace corvane {
namespace {

TEST(LogText, KeepsPathsInErrorTextsPrivate)
{
    // A space doesn't end a path. The third one holds a colon and a space itself, and there all
    // the rest is hidden.
    const std::pair<const char*, const char*> cases[] = {
        {"cannot open lock file /home/a b/x: Permission denied", "cannot open lock file *: Permission denied"},
        {"/home/a: pruned up to 7", "*: pruned up to 7"},
        {"kept: the image (/media/a: b/c.sparsebundle) is busy", "kept: the image (*"},
        {"3 / 4 done, 120 items/s", "3 / 4 done, 120 items/s"},
    };
    for (const auto& [text, expected] : cases) {
        const LogText line{text};
        std::string shown;
        for (const auto& piece : line.pieces())
            shown += piece.isPrivate ? "*" : piece.text;
        EXPECT_EQ(shown, expected);
        EXPECT_EQ(line.text(), text);
    }
}

} // namespace
} // namespace corvane

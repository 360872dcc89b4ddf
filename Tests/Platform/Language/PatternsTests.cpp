/*
 * Checks that expressions understand letters beyond ASCII and that the replacement is inserted
 * literally, with "$1" and the backslash unchanged.
 */
#include "Platform/Language/Patterns.h"

#include <gtest/gtest.h>

using namespace platform;

namespace {

TEST(Patterns, AreReplaced)
{
    EXPECT_EQ(replacingMatches("Grüße an GRÜSSE, größer", "(?i)gr[üö]", "$1\\"), "$1\\ße an $1\\SSE, $1\\ßer");
    EXPECT_EQ(replacingMatches("a.b axb", patternForText("a.b"), "-"), "- axb");
    // The text holds \E, which would end a quotation begun with \Q too early.
    EXPECT_EQ(replacingMatches("\\E (ü) $", patternForText("\\E (ü) $"), "-"), "-");
    EXPECT_EQ(replacingMatches("secret", "(", "-"), "") << "a wrong expression hides everything";
}

} // namespace

/*
 * Runs TMUtil::run against a shell script that a test writes as tmutil into its own folder, to
 * which CORVANE_PROGRAMS points while the fixture lives. Output, exit code and running time are
 * thus in the test's hands. What comes back is checked as bytes or as a typed error with its exact
 * text, and a refused call is told from one that ran by the script's own output.
 */
#include "Sources/Backups/TimeMachine/TMUtil.h"

#include "Platform/Foundation/SystemError.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

using namespace corvane;
using TMUtil::ReadOnlyVerb;

namespace {

/// A tool of the test's own in tmutil's place.
struct TMUtilTest : testing::Test {
    TestFolder folder;
    // Declared after the folder, because its initialiser reads folder.path().
    TestVariable programs{"CORVANE_PROGRAMS", folder.path()};

    void toolIs(const std::string& script) const
    {
        platform::files::writeAtomically(folder / "tmutil", "#!/bin/sh\n" + script + "\n", 0700);
    }
};

template <class Error, class Action>
void expectError(const Error& expected, const std::string& text, const Action& action)
{
    try {
        action();
        ADD_FAILURE() << "no error, in place of: " << text;
    } catch (const Error& error) {
        EXPECT_TRUE(error == expected);
        EXPECT_EQ(error.what(), text);
    }
}

} // namespace

TEST_F(TMUtilTest, AnswersTheBytesOfStandardOutputAlone)
{
    // printf reuses its format for each argument, so a bar follows every one, the verb first. That
    // $(id) comes back as written shows that no shell expands the arguments on their way.
    toolIs("printf '%s|' \"$@\"; printf '\\377'; echo note >&2");
    EXPECT_EQ(TMUtil::run(ReadOnlyVerb::isexcluded, {"-X", "/a b", "$(id)"}), "isexcluded|-X|/a b|$(id)|\377");
}

TEST_F(TMUtilTest, EveryWayOfFailingNamesItsVerb)
{
    // In the expected text the white space around the message is gone, and the byte that isn't
    // UTF-8 has become U+FFFD.
    toolIs("printf '  oops\\377\\n' >&2; exit 3");
    expectError(TMUtil::Failure(ReadOnlyVerb::status, 3, "oops\uFFFD"), "tmutil status exited 3: oops\uFFFD",
        [] { TMUtil::run(ReadOnlyVerb::status, {}); });
    toolIs("exec sleep 60");
    expectError(TMUtil::TimedOut(ReadOnlyVerb::status, 0.5), "tmutil status timed out after 0.5 s",
        [] { TMUtil::run(ReadOnlyVerb::status, {}, 0.5); });
    // The shell exits with 0 at once, while the sleep left in the background inherits its output
    // and holds it open, so the end of the output doesn't come.
    toolIs("sleep 8 &");
    expectError(TMUtil::OutputUnread(ReadOnlyVerb::listbackups, 0),
        "tmutil listbackups exited 0, but its output wasn't read to the end",
        [] { TMUtil::run(ReadOnlyVerb::listbackups, {}); });
    platform::files::remove(folder / "tmutil");
    EXPECT_THROW(TMUtil::run(ReadOnlyVerb::status, {}), platform::SystemError);
}

TEST_F(TMUtilTest, CallsWithoutExplicitPathsStartNothing)
{
    toolIs("echo started");
    const std::string backup = "/Volumes/x/2024-01-01-120000.backup";
    struct Case {
        ReadOnlyVerb verb;
        std::vector<std::string> arguments;
        bool runs;
    };
    // Options don't count as paths: compare with -X and /a has one path and is refused. For
    // uniquesize a backup's own root is refused, with or without a slash at its end, but a folder
    // inside it runs.
    const Case cases[] = {
        {ReadOnlyVerb::compare, {"-X", "/a", "/b"}, true},
        {ReadOnlyVerb::compare, {"-X", "/a"}, false},
        {ReadOnlyVerb::compare, {"/a", "/b", "/c"}, false},
        {ReadOnlyVerb::uniquesize, {"-X"}, false},
        {ReadOnlyVerb::uniquesize, {"/a", backup}, false},
        {ReadOnlyVerb::uniquesize, {backup + "/"}, false},
        {ReadOnlyVerb::uniquesize, {backup + "/Users"}, true},
        {ReadOnlyVerb::latestbackup, {}, true},
    };
    for (const Case& call : cases) {
        SCOPED_TRACE(testing::PrintToString(call.arguments));
        if (call.runs)
            EXPECT_EQ(TMUtil::run(call.verb, call.arguments), "started\n");
        else
            EXPECT_THROW(TMUtil::run(call.verb, call.arguments), TMUtil::UnscopedCall);
    }
    EXPECT_STREQ(TMUtil::UnscopedCall(ReadOnlyVerb::compare).what(), "tmutil compare refused: needs explicit paths");
}

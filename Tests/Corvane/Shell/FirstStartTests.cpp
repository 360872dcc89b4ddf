/*
 * Tests the decision whether the application registers itself to open at login, and the rule for
 * what counts as installed. Both are plain functions of their arguments, so tables of cases
 * suffice.
 */
#include "Corvane/Shell/FirstStart.h"

#include <gtest/gtest.h>

using namespace corvane;

TEST(OpenAtLoginDefault, RegistersOnlyForANewUserAndOnlyOnceInstalled)
{
    using enum OpenAtLoginDefault::Decision;
    // Signs of earlier use settle the matter, unless the decision was deferred before: then they
    // are expected, since the deferring run left them itself.
    const LaunchFacts usedBefore{.windowOpenedBefore = true, .storeExisted = true};
    const struct {
        OpenAtLoginDefault::Situation situation;
        LaunchFacts launch;
        OpenAtLoginDefault::Decision decision;
    } cases[] = {
        {{.installed = true}, {}, register_},
        {{}, {}, deferUntilInstalled},
        {{.deferred = true}, usedBefore, deferUntilInstalled},
        {{.deferred = true, .installed = true}, usedBefore, register_},
        {{.installed = true}, {.storeExisted = true}, settle},
        {{.installed = true}, {.windowOpenedBefore = true}, settle},
        {{.deferred = true, .installed = true}, {.launchedAsLoginItem = true}, settle},
        {{.decided = true, .installed = true}, {}, ignore},
        {{.isScratchStore = true, .installed = true}, {}, ignore},
    };
    // The loop must go by reference, because the address of each less the start of the array gives
    // the index shown on failure.
    for (const auto& each : cases)
        EXPECT_EQ(OpenAtLoginDefault::decide(each.situation, each.launch), each.decision) << &each - cases;
}

TEST(OpenAtLoginDefault, InstalledMeansBelowAnApplicationsFolder)
{
    // The root in the list must not count, or every path would be below an applications folder.
    const std::vector<std::string> folders{"/", "/Applications/"};
    for (const char* bundle : {"/Applications/Q.app", "/Applications/Utilities/Q.app/"})
        EXPECT_TRUE(OpenAtLoginDefault::isInstalled(bundle, folders)) << bundle;
    // The folder itself, a name that merely begins alike and a translocated copy are all refused.
    for (const char* bundle : {"/Applications/", "/ApplicationsX/Q.app", "/Applications/AppTranslocation/Q.app"})
        EXPECT_FALSE(OpenAtLoginDefault::isInstalled(bundle, folders)) << bundle;
}

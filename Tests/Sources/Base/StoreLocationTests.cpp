/*
 * Checks how the store's path is chosen from the arguments, the environment or a default, how its
 * spellings become one canonical path, and which horizon, in seconds, goes with it. The fixture
 * points HOME and XDG_DATA_HOME into a temporary folder, because ~ and the default path depend on
 * them. A choice that can't be used throws StoreLocation::Refused, whose text the tests compare.
 */
#include "Sources/Base/StoreLocation.h"

#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <unistd.h>

using namespace corvane;
using testing::HasSubstr;

namespace {

struct StoreLocationTest : testing::Test {
    // Must stay the first member, as the two variables below are built from it.
    TestFolder folder;
    TestVariable home{"HOME", folder / "home"};
    TestVariable support{"XDG_DATA_HOME", folder / "support"};

    // Gives the text of the refusal, or an empty one if the action went through. Other exceptions
    // pass on and fail the test.
    static std::string refusal(const std::function<void()>& action)
    {
        try {
            action();
        } catch (const StoreLocation::Refused& refused) {
            return refused.what();
        }
        return "";
    }
};

} // namespace

TEST_F(StoreLocationTest, TheFlagComesBeforeTheEnvironmentAndThatBeforeTheDefault)
{
    const std::map<std::string, std::string> named{{"CORVANE_STORE_PATH", folder / "named.sqlite"}};
    // The first flag wins, and the second, which has no value, causes no refusal.
    EXPECT_EQ(
        StoreLocation::resolve({"app", "--store-path", "~/s.sqlite", "--store-path"}, named), folder / "home/s.sqlite");
    EXPECT_EQ(StoreLocation::resolve({"app", "x"}, named), folder / "named.sqlite");
    // An empty variable counts as none.
    EXPECT_EQ(
        StoreLocation::resolve({}, {{"CORVANE_STORE_PATH", ""}}), folder / "support/Quillmere/change-index.sqlite");
    EXPECT_FALSE(platform::files::exists(folder / "support"));
}

TEST_F(StoreLocationTest, AnUnusableChoiceIsRefused)
{
    const std::map<std::string, std::string> named{{"CORVANE_STORE_PATH", folder / "named.sqlite"}};
    // Once the flag is given, a missing or empty value is refused and the environment isn't used
    // instead.
    for (const std::vector<std::string>& arguments :
        {std::vector<std::string>{"app", "--store-path"}, {"app", "--store-path", "", "x"}}) {
        EXPECT_EQ(refusal([&] { StoreLocation::resolve(arguments, named); }), "--store-path needs a file path");
    }
    EXPECT_EQ(refusal([&] {
        StoreLocation::resolve({"app", "--store-path", "/x/Live-RECORD 2.db"}, {});
    }),
        "refusing the spike's live recording (Live-RECORD 2.db) as the app's store");
    // The words are refused in any mix of case where they begin the file name, but not further
    // inside it.
    EXPECT_EQ(StoreLocation::resolve({"app", "--store-path", "/x/my-live-record.db"}, {}), "/x/my-live-record.db");
}

TEST_F(StoreLocationTest, AStoreHasOneCanonicalPathBeforeAndAfterItExists)
{
    platform::files::createFolders(folder / "real");
    ASSERT_EQ(::symlink("real", (folder / "link").c_str()), 0);
    // The link leads to real, the two dots back to folder, and the link to real again.
    const std::string store = folder / "link/../link/./s.sqlite";
    const std::string canonical = folder / "real/s.sqlite";
    EXPECT_EQ(StoreLocation::canonicalPath(store), canonical);
    EXPECT_EQ(StoreLocation::canonicalPath("/System/Volumes/Data" + store), canonical);
    EXPECT_EQ(StoreLocation::recorderLockURL(store), canonical + ".recorder-lock");
    // The canonical path must not change when the file appears. The lock's path is built on it, so
    // two users of one store would otherwise take different locks.
    platform::files::writeAtomically(store, "");
    EXPECT_EQ(StoreLocation::canonicalPath(store), canonical);
    EXPECT_EQ(StoreLocation::canonicalPath("/System/Volumes/Data" + store), canonical);
    EXPECT_EQ(StoreLocation::canonicalPath("/no-such-store"), "/no-such-store");
    // Only the part that exists is resolved, and the missing folders are added as they were
    // written.
    EXPECT_EQ(StoreLocation::canonicalPath(folder / "link/new/deeper/s.sqlite"), folder / "real/new/deeper/s.sqlite");
}

TEST_F(StoreLocationTest, OnlyTheDefaultStoreHasAHorizonByItself)
{
    const std::string other = folder / "other.sqlite";
    EXPECT_EQ(StoreLocation::appHorizon(other, "86400"), 86'400);
    // None of these is a positive whole number in plain digits, so each counts as not recorded.
    // The default store then falls back to 3 days of 86'400 seconds.
    for (const char* recorded : {"0", "-1", "three", " 86400", ""}) {
        EXPECT_EQ(StoreLocation::appHorizon(other, recorded), std::nullopt) << recorded;
        EXPECT_EQ(StoreLocation::appHorizon(StoreLocation::defaultStore(), recorded), 259'200) << recorded;
    }
}

TEST_F(StoreLocationTest, AHorizonBeyondTheApplicationsIsRefused)
{
    const TestVariable locale("LC_ALL", "en_US.UTF-8");
    EXPECT_EQ(StoreLocation::checkHorizon(5, std::nullopt), 5);
    EXPECT_EQ(StoreLocation::checkHorizon(std::nullopt, 5), 5);
    EXPECT_EQ(StoreLocation::checkHorizon(259'200, 259'200), 259'200);
    // An equal horizon passes, but a single second more is refused.
    EXPECT_EQ(refusal([] { StoreLocation::checkHorizon(259'201, 259'200); }),
        "Quillmere.app indexes this store with a horizon of 3 day(s): sets older than that would never be rebuilt or "
        "pruned; pass --horizon 3 or less, or another --db");
    // 8'640'000 * 12.5 is 108'000'000 seconds, and divided by 86'400 that makes 1,250 days.
    EXPECT_THAT(refusal([] { StoreLocation::checkHorizon(1e9, 8'640'000 * 12.5); }), HasSubstr(" 1,250 day(s)"));
    EXPECT_THAT(refusal([] { StoreLocation::checkHorizon(1e9, 86'400 * 0.25); }), HasSubstr(" 0.25 day(s)"));
}

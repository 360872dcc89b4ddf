/*
 * Checks update feeds from signature to offer, without a network or real time. Feeds are signed in
 * memory and given to readFeed directly, or served by a coroutine to an Updater whose clock
 * belongs to a manual executor. Launches in one test share the preferences, so what an earlier
 * launch stored governs the later ones. A table then checks when updates are turned off.
 */
#include "Corvane/Shell/Updates/UpdateConfiguration.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Platform/Updates/Updater.h"
#include "Tests/Corvane/Updates/SignedFeeds.h"

#include <gtest/gtest.h>

using namespace platform;
using namespace platform::durations;
using namespace platform::updates;
using corvane::UpdateConfiguration;

namespace {

std::optional<UpdateError::Kind> failureOf(const std::string& feed, const Publisher& publisher)
{
    try {
        readFeed(feed, publisher.publicKey());
        return std::nullopt;
    } catch (const UpdateError& error) {
        return error.kind;
    }
}

TEST(UpdateFeed, OnlyWhatThePublisherSignedIsRead)
{
    const Publisher publisher;
    const std::string feed = publisher.sign(twoReleases);
    const std::vector<Release> releases{{"9.1.0", 900, "Faster & smaller."}, {"0.9.0", 0, ""}};
    EXPECT_EQ(readFeed(feed, publisher.publicKey()), releases);
    // What follows the signature comment is ignored, so the unsigned release with build 999 does
    // not appear.
    EXPECT_EQ(readFeed(feed + R"(<release version="evil" build="999"/>)", publisher.publicKey()), releases);

    // Text that is not XML still fails as a signature error, because the signature is checked
    // before anything is parsed. A leading space fails too, as it changes the signed bytes.
    for (const std::string& forged : {std::string(), twoReleases, Publisher().sign(twoReleases), " " + feed,
             feed.substr(0, feed.size() - 10), twoReleases + "<!-- signature: AAAA -->",
             twoReleases + "<!-- signature:-->", std::string("<<< not even XML")})
        EXPECT_EQ(failureOf(forged, publisher), UpdateError::Kind::signature) << forged;

    for (const char* document : {"", "<other/>", "<updates>", R"(<updates><release version="2"/></updates>)"})
        EXPECT_EQ(failureOf(publisher.sign(document), publisher), UpdateError::Kind::format) << document;
}

class DailyChecks : public testing::Test {
protected:
    void launch(std::int64_t build)
    {
        const auto fetch = [this](const std::string&) { return serve(); };
        // emplace destroys the previous updater first, as quitting would, while the preferences
        // outlive it.
        updater.emplace(Updater::Options{"", publisher.publicKey(), build, &preferences, executor.clock(), fetch},
            [this](const Release& release) { offered.push_back(release.version); });
        executor.runPending();
    }

    Task<std::string> serve()
    {
        ++fetches;
        if (!feed)
            throw UpdateError(UpdateError::Kind::download, "offline");
        co_return *feed;
    }

    // The updater is declared last so that it is destroyed first: it holds a pointer to the
    // preferences and callbacks that use the other members.
    ManualExecutor executor;
    Executor::Running running{executor};
    Defaults preferences = Defaults::inMemory();
    Publisher publisher;
    std::optional<std::string> feed = publisher.sign(twoReleases);
    int fetches = 0;
    std::vector<std::string> offered;
    std::optional<Updater> updater;
};

TEST_F(DailyChecks, ComeOnceADayAcrossLaunchesUntilTheUserTurnsThemOff)
{
    launch(1);
    EXPECT_EQ(offered, std::vector<std::string>{"9.1.0"});
    launch(900);
    // 23 hours after the first check nothing is due. By 25 hours the second fetch has come, but
    // build 900 gets no offer because the feed has nothing newer.
    executor.advance(23 * hour);
    EXPECT_EQ(fetches, 1);
    executor.advance(2 * hour);
    EXPECT_EQ(fetches, 2);
    EXPECT_EQ(offered.size(), 1u);

    updater->setAutomaticallyChecks(false);
    launch(1);
    executor.advance(week);
    EXPECT_EQ(fetches, 2);
}

TEST_F(DailyChecks, AreRepeatedSoonWhenOfflineAndNeverOfferAForgedFeed)
{
    feed.reset();
    launch(1);
    feed = Publisher().sign(twoReleases);
    // The failed fetch counts as one and its repeat as two, well before a day has passed.
    executor.advance(5 * hour);
    EXPECT_EQ(fetches, 2);
    EXPECT_TRUE(offered.empty());
}

TEST(UpdateConfiguration, TheFirstReasonThatAppliesTurnsUpdatesOff)
{
    using enum UpdateConfiguration::Reason;
    const std::string feed = " HTTPS://x.example/feed.xml\t";
    // Base64 of 44 characters with one = holds 32 bytes, the size of an Ed25519 public key; the
    // cases with two = or none hold 31 and 33.
    const std::string key = std::string(43, 'A') + "=";
    // A case may give several reasons: a debug build with --store-path reports debugBuild, and an
    // http feed without a key reports noFeed.
    const struct {
        UpdateConfiguration::Run run;
        std::optional<UpdateConfiguration::Reason> reason;
    } cases[] = {
        {{.environment = {{"CORVANE_STORE_PATH", ""}}, .feed = feed, .publicKey = " " + key}, std::nullopt},
        {{.isDebugBuild = true, .arguments = {"--store-path"}}, debugBuild},
        {{.arguments = {"Quillmere", "--store-path"}}, scratchRun},
        {{.environment = {{"CORVANE_WIDGET_DIR", "/w"}}}, scratchRun},
        {{.publicKey = key}, noFeed},
        {{.feed = "http://x.example/feed.xml"}, noFeed},
        {{.feed = "https:///feed.xml"}, noFeed},
        {{.feed = feed, .publicKey = " "}, noPublicKey},
        {{.feed = feed, .publicKey = std::string(42, 'A') + "=="}, invalidPublicKey},
        {{.feed = feed, .publicKey = std::string(44, 'A')}, invalidPublicKey},
        {{.feed = feed, .publicKey = key + "!"}, invalidPublicKey},
    };
    for (const auto& each : cases)
        EXPECT_EQ(UpdateConfiguration::read(each.run).disabled, each.reason) << &each - cases;
}

} // namespace

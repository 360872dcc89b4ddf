/*
 * Checks the built-in sample data through the same queries that a browser of backups answers:
 * listings, file histories, search, risk and the glance. Expected numbers are tied to the sample
 * records, so a change to those needs new counts here. The tests build their browser through
 * sample(), with a scenario and a fixed time zone, so that dates don't depend on the machine. Name
 * translation for marketing is tested apart from this, on plain paths.
 */
#include "Sources/Samples/FixtureBrowser.h"

#include "Sources/Base/CaseNames.h"
#include "Sources/Browse/Risk/RiskListing.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using testing::ElementsAre;
using Scenario = FixtureBrowser::Scenario;

const std::string home = "/Users/jorin/";

FixtureBrowser sample(Scenario scenario = Scenario::normal)
{
    return FixtureBrowser(scenario, std::nullopt, platform::Calendar("Europe/Berlin"));
}

TEST(FixtureNames, MarketingNamesAreTranslatedAndTheProjectBecomesAWebApp)
{
    // Each row has the language, the path as written and the path as shown. Near misses are among
    // them: the bare project folder keeps its name, lower-case "photos" isn't translated, and a
    // screenshot without " at " stays as it is.
    const char* const cases[][3] = {
        {"de", "Projects/corvane/Sources/TMUtil.cpp", "Projekte/web-app/src/checkout.ts"},
        {"de", "Projects/corvane/build/Corvane.app/Contents/MacOS/Corvane",
            "Projekte/web-app/out/Web App.app/Contents/MacOS/Web App"},
        {"de", "Projects/corvane/.build/arm64-apple-macosx/debug/CorvaneCore.build/TMUtil.cpp.o",
            "Projekte/web-app/node_modules/.vite/deps/tmutil.ts"},
        {"de", "Projects/corvane", "Projekte/corvane"},
        {"de", "/Photos//photos/", "/Fotos//photos/"},
        {"es", "Desktop/Screenshot 1 at 2.png", "Desktop/Captura de pantalla 1 a las 2.png"},
        {"es", "Screenshot 1.png", "Screenshot 1.png"},
        {"DE", "Talks/Corvane pitch.key", "Talks/Quarterly review.key"},
    };
    for (const auto& [language, written, shown] : cases) {
        EXPECT_EQ(FixtureNames::marketing(language).relative(written), shown);
        EXPECT_EQ(FixtureNames::sample().relative(written), written);
    }
    EXPECT_EQ(FixtureNames::marketing("de").name("Documents/Letters/"), "Briefe");
    // A path outside the given home folder is left alone, even where a part of it has a
    // translation.
    EXPECT_EQ(FixtureNames::marketing("de").path("/Users/b/Photos", "/Users/a"), "/Users/b/Photos");
}

TEST(FixtureBrowser, EveryScenarioListsEachChangeOnce)
{
    // Looked up by the scenario's numeric value, so a scenario that is added or moved needs its
    // count at the same place here.
    const std::size_t backups[] = {46, 32, 0, 13, 5, 7, 1, 13};
    for (const Scenario scenario : allCases<Scenario>()) {
        SCOPED_TRACE(caseName(scenario));
        FixtureBrowser source = sample(scenario);
        EXPECT_EQ(source.backups(std::nullopt).size(), backups[static_cast<int>(scenario)]);
        EXPECT_EQ(source.data().records.size(), scenario == Scenario::empty ? 0u : 184u);

        // Records can share a backup and a path, and the listing has to show such a pair once.
        // Hidden entries count as listed, hence the sum of both below.
        std::set<std::pair<std::optional<std::int64_t>, std::string>> changes;
        for (const SampleRecord& record : source.data().records)
            changes.emplace(record.backupKey, record.path);
        std::int64_t listed = 0;
        for (const ChangeGroup& group : source.changes({}).groups)
            listed += group.shownCount() + group.hidden.counts.total();
        EXPECT_EQ(listed, std::ssize(changes));

        GlanceQuery query;
        query.now = source.now();
        EXPECT_EQ(source.glance(query).pending.has_value(), scenario != Scenario::empty);
    }
}

TEST(FixtureBrowser, TheLimitIsSharedAndCutsTheListing)
{
    ChangeQuery query;
    query.limit = 5;
    const ChangeListing listing = sample().changes(query);
    // The limit of 5 is used up by 2 entries in the first group and 3 in the second, so the third
    // is cut. Hidden entries are counted past the limit: 54 in the second group alone.
    ASSERT_EQ(listing.groups.size(), 3u);
    EXPECT_EQ(listing.groups[0].entryCount(), 2);
    EXPECT_EQ(listing.groups[1].entryCount(), 3);
    EXPECT_EQ(listing.groups[1].hidden.counts.total(), 54);
    EXPECT_TRUE(listing.groups[2].isCut);
    EXPECT_TRUE(listing.isTruncated);

    query = {};
    query.maxBackups = 0;
    EXPECT_EQ(sample().changes(query).olderBackups, 46);
}

TEST(FixtureBrowser, TheOldestBackupsFoldIntoOneUnindexedGroup)
{
    const ChangeGroup last = sample().changes({}).groups.back();
    EXPECT_EQ(std::get<UnindexedBackups>(last.header).count, 7);
    EXPECT_THAT(last.unknownReasons, ElementsAre(UnknownReason::givenUp, UnknownReason::notRecorded));
}

TEST(FixtureBrowser, HistoriesFollowTheRecords)
{
    FixtureBrowser source = sample();
    EXPECT_GE(source.history(home + "Documents/Taxes 2026/receipts.pdf").versions.size(), 6u);
    const FileHistory draft = source.history(home + "Documents/draft-reply.txt");
    // The file is deleted but no backup has seen it yet, so its last version has to end at the
    // same moment, eight minutes ago.
    EXPECT_EQ(draft.pendingDeletionAt, source.now() - 8 * 60);
    EXPECT_EQ(draft.versions.back().ended<FileVersion::Deleted>()->at, draft.pendingDeletionAt);
    EXPECT_TRUE(source.history(*source.data().placeholders.begin()).isOnlyInCloudOnThisMac());
    // A path that no record mentions is unknown in all 46 backups, rather than absent from them.
    EXPECT_EQ(source.history("/elsewhere").unknownBackups.size(), 46u);
    EXPECT_TRUE(sample(Scenario::needsAttention)
                    .history(home + "Desktop/Screenshot 2026-10-03 at 11.02.png")
                    .createdAndDeletedBetweenBackups);
}

TEST(FixtureBrowser, SearchPutsPackageContentsAndHiddenItemsLast)
{
    FixtureBrowser source = sample();
    EXPECT_TRUE(source.search(" \n", 10).results.empty());
    // Visible and hidden results have limits of their own: 1 + 3 make the four results, and 35
    // hidden ones are only counted.
    const SearchListing cut = source.search("json", 1, {}, 3);
    ASSERT_EQ(cut.results.size(), 4u);
    EXPECT_EQ(cut.results[0].path, home + "Projects/web-app/package.json");
    EXPECT_TRUE(cut.results[1].hidden);
    EXPECT_EQ(cut.moreHidden, 35);
    EXPECT_EQ(source.search("corvane", 10).results.front().name(), "Corvane pitch.key");
}

TEST(FixtureBrowser, RiskLeavesOutWhatTheUserHid)
{
    FixtureBrowser source = sample();
    RiskQuery query{source.now(), {}, 100};
    const RiskListing listing = source.lastCopyAtRisk(query);
    ASSERT_FALSE(listing.items.empty());
    // Hides one item through the same query, so the second listing must be shorter by exactly that
    // one.
    query.overrides.setFileSetting(listing.items[0].change.path, ChangeVisibility::hidden);
    EXPECT_EQ(source.lastCopyAtRisk(query).items.size(), listing.items.size() - 1);
}

} // namespace
} // namespace corvane

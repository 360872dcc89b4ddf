/*
 * Checks how a journal's events and the comparison of two backups are matched against each other,
 * and how what only one side has is sorted by reason. A test records events, passes the
 * comparison's entries to validate() and checks counts, lists and rates. The fixture answers
 * questions about the backups from words in the path, so a path's name decides which reason it
 * gets.
 */
#include "Sources/Journal/ValidationCoding.h"
#include "Tests/Sources/Journal/TestEvents.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

using namespace corvane;
using nlohmann::ordered_json;
using testing::ElementsAre;
using testing::Pair;
using Kind = ChangeEvent::Kind;
using Change = CompareEntry::Change;
using Validation::CompareOnly;
using Validation::JournalOnly;

namespace {

/// Two backups: a path is in both unless its name says otherwise.
class ValidationTest : public testing::Test {
protected:
    // absentFrom is a part of a name: "fresh" is missing in the older backup and "gone" in the
    // newer one, also for paths below such a folder. "transient" is missing in both.
    static ItemState state(const std::string& path, const char* absentFrom)
    {
        if (path.find(absentFrom) != path.npos || path.find("transient") != path.npos)
            return ItemState::absent;
        return path.ends_with("folder") ? ItemState::directory : ItemState::file;
    }

    Validation::Report validate(const std::vector<CompareEntry>& entries)
    {
        return Validation::validate(events, entries,
            {
                .olderState = [](const std::string& path) { return state(path, "fresh"); },
                .newerState = [](const std::string& path) { return state(path, "gone"); },
                .excluded =
                    [](std::set<std::string> paths) {
                        // Returns the asked paths that end in "excluded", plus a folder nobody
                        // asked about. The journal's side applies that folder to what lies below
                        // it, so /skipped/a counts as excluded there; on the comparison's side the
                        // same path is missed.
                        std::erase_if(paths, [](const std::string& path) { return !path.ends_with("excluded"); });
                        paths.insert("/skipped");
                        return paths;
                    },
                .touchedInAdjacentInterval = [](const std::string& path) { return path.ends_with("boundary"); },
            });
    }

    // IDs start at 1 and follow the order of the calls.
    void record(const std::string& path, Kind kind) { events.push_back(testEvent(events.size() + 1, path, kind)); }

    std::vector<ChangeEvent> events;
};

TEST_F(ValidationTest, ExplainsWhatTheComparisonLacks)
{
    record("/both", Kind::modified);
    record("/fresh folder/deep/a", Kind::created);
    // A folder's plain modification is only counted as ignored and isn't one of the journal's
    // paths.
    record("/touched", Kind::directory | Kind::modified);
    record("/skipped/a", Kind::modified);
    record("/transient", Kind::metadata);
    record("/tags", Kind::metadata);
    record("/rewritten b", Kind::modified);
    record("/rewritten a", Kind::modified);
    // Two events of one path count once. As one of them is more than metadata, the path isn't
    // metadataOnly, and as the older backup lacks it, it isn't unchanged either.
    record("/fresh", Kind::modified);
    record("/fresh", Kind::metadata);

    const Validation::Report report = validate({{Change::changed, "/both"}, {Change::added, "/fresh folder"}});
    // Ten events, less the ignored folder and the second one for /fresh, make eight paths.
    EXPECT_EQ(report.journalPaths, 8);
    EXPECT_EQ(report.journalIgnoredDirEvents, 1);
    // /both matches itself, and /fresh folder/deep/a matches through the added folder above it.
    EXPECT_EQ(report.journalMatched, 2);
    EXPECT_THAT(
        report.journalOnly, ElementsAre(Pair(JournalOnly::excluded, ElementsAre("/skipped/a")),
                                Pair(JournalOnly::transient, ElementsAre("/transient")),
                                Pair(JournalOnly::metadataOnly, ElementsAre("/tags")),
                                Pair(JournalOnly::unchangedInBackup, ElementsAre("/rewritten a", "/rewritten b")),
                                Pair(JournalOnly::other, ElementsAre("/fresh"))));
    EXPECT_DOUBLE_EQ(report.journalMatchRate().value(), 2.0 / 8);
    // Two of the eight paths are explained well enough to leave the divisor, while the matches
    // stay at two.
    EXPECT_DOUBLE_EQ(report.journalMatchRateExplained().value(), 2.0 / 6);
}

TEST_F(ValidationTest, ExplainsWhatTheJournalLacks)
{
    record("/a/seen", Kind::modified);
    // A renamed folder, like the mustScan below, covers everything beneath it; the modified folder
    // /touched only makes its children parentTouched.
    record("/moved", Kind::directory | Kind::renamed);
    record("/unknown", Kind::mustScan);
    record("/touched", Kind::directory | Kind::modified);
    const std::vector<CompareEntry> entries{
        {Change::changed, "/a/seen"},
        {Change::changed, "/touched"},
        {Change::changed, "/changed folder"},
        {Change::removed, "/moved/gone/deep"},
        {Change::changed, "/unknown/x"},
        {Change::changed, "/touched/b"},
        {Change::changed, "/a/beside"},
        {Change::changed, "/z"},
        {Change::changed, "/at the boundary"},
        {Change::changed, "/excluded"},
        {Change::changed, "/skipped/a"},
        {Change::changed, "/z tags", {"mode"}},
        {Change::changed, "/a tags", {"mode"}},
        {Change::changed, "/moved/tags", {"mode"}},
    };
    const Validation::Report report = validate(entries);
    EXPECT_EQ(report.compareIgnoredDirChanges, 1);
    // Fourteen entries less three with only metadata and the ignored folder. /touched counts
    // because the backups hold a file there.
    EXPECT_EQ(report.compareContent, 10);
    // /a/seen and /touched are covered by their own events, /moved/gone/deep and /unknown/x by an
    // ancestor's.
    EXPECT_EQ(report.compareCovered, 4);
    EXPECT_EQ(report.compareCoveredByAncestor, 2);
    EXPECT_THAT(report.compareOnly, ElementsAre(Pair(CompareOnly::excluded, ElementsAre("/excluded")),
                                        Pair(CompareOnly::boundary, ElementsAre("/at the boundary")),
                                        Pair(CompareOnly::parentTouched, ElementsAre("/a/beside", "/touched/b")),
                                        Pair(CompareOnly::missed, ElementsAre("/skipped/a", "/z"))));
    EXPECT_EQ(report.compareMetadataOnly, 3);
    EXPECT_EQ(report.compareMetadataCovered, 1);
    // Keeps the order of the entries, whereas the lists in compareOnly are sorted.
    EXPECT_THAT(report.compareOnlyMetadata, ElementsAre("/z tags", "/a tags"));
    EXPECT_DOUBLE_EQ(report.compareCoverage().value(), 0.4);
    // The two paths with a touched parent count here as well: (4 + 2) / 10.
    EXPECT_DOUBLE_EQ(report.compareCoverageWithParents().value(), 0.6);
    // Content and metadata together: (4 + 1) / (10 + 3).
    EXPECT_DOUBLE_EQ(report.overallCoverage().value(), 5.0 / 13);
}

TEST_F(ValidationTest, ReportsAreJSONWithEveryMember)
{
    const Validation::Report empty = validate({});
    EXPECT_EQ(empty, Validation::Report());
    // With nothing to divide by, a rate is absent rather than zero.
    EXPECT_EQ(empty.journalMatchRate(), std::nullopt);
    EXPECT_EQ(empty.overallCoverage(), std::nullopt);

    record("/rewritten", Kind::modified);
    const Validation::Report report = validate({{Change::added, "/z"}});
    const ordered_json json = report;
    // ordered_json keeps members in the order they were inserted, so the text can be compared as a
    // whole.
    EXPECT_EQ(json.dump(),
        R"({"journalPaths":1,"journalIgnoredDirEvents":0,"journalMatched":0,)"
        R"("journalOnly":{"unchangedInBackup":["/rewritten"]},"compareContent":1,"compareCovered":0,)"
        R"("compareCoveredByAncestor":0,"compareMetadataOnly":0,"compareMetadataCovered":0,)"
        R"("compareIgnoredDirChanges":0,"compareOnly":{"missed":["/z"]},"compareOnlyMetadata":[]})");
    EXPECT_EQ(json.get<Validation::Report>(), report);

    // An array, a number and an object: each has to be there and of the right type, instead of
    // falling back to a default.
    for (const char* member : {"compareOnlyMetadata", "journalPaths", "journalOnly"}) {
        ordered_json incomplete = json;
        incomplete.erase(member);
        EXPECT_THROW(incomplete.get<Validation::Report>(), ordered_json::exception);
        incomplete[member] = "text";
        EXPECT_THROW(incomplete.get<Validation::Report>(), ordered_json::exception);
    }
    ordered_json odd = json;
    // A reason that isn't known is refused, not dropped.
    odd["compareOnly"]["bad luck"] = {"/z"};
    EXPECT_THROW(odd.get<Validation::Report>(), ordered_json::exception);
}

} // namespace

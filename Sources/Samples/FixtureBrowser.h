/*
 * Answers browse queries from one SampleData object, which the constructor's scenario, time,
 * calendar and names describe. The queries override the ChangeBrowsing interface, so code written
 * against that interface can run on invented data. The only state the class adds is `data_`.
 */
#pragma once

#include "Sources/Browse/ChangeBrowsing.h"
#include "Sources/Samples/SampleData.h"

namespace corvane {

/// A browse source over invented data, for tests and pictures. It is immutable, reads no file, and never throws.
class FixtureBrowser : public ChangeBrowsing {
public:
    using Scenario = SampleScenario;

    /// Without `now` it is 3 October 2026, 14:22, in the calendar's time zone.
    explicit FixtureBrowser(Scenario scenario = Scenario::normal, std::optional<platform::Time> now = std::nullopt,
        const platform::Calendar& calendar = platform::Calendar::current(),
        FixtureNames names = FixtureNames::sample());

    platform::Time now() const { return data_.now; }
    const FixtureNames& names() const { return data_.names; }
    const SampleData& data() const { return data_; }

    // The home folder is a constant that no naming form maps, so it is the same in each scenario,
    // even in the one without locations.
    std::string homeDirectory() const override { return SampleData::home; }
    std::vector<BrowseLocation> locations() override;
    std::vector<BrowseBackup> backups(const std::optional<std::string>& location) override;
    ChangeListing changes(const ChangeQuery& query) override;
    ChangeLevel hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery& query,
        const std::optional<std::string>& folder, std::int64_t limit) override;
    ChangeLevel level(const ChangeGroup::Header& header, const ChangeQuery& query, const std::string& folder,
        std::int64_t limit) override;
    SearchListing search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides = {},
        std::optional<std::int64_t> hiddenLimit = std::nullopt) override;
    FileHistory history(const std::string& path, const std::vector<BackupObservation>& observations = {}) override;
    Glance glance(const GlanceQuery& query) override;
    RiskListing lastCopyAtRisk(const RiskQuery& query) override;
    ChangeClassifier classifier(const FolderOverrides& overrides) override;

private:
    // Because it is const, one browser can't be assigned to another, and the references from
    // `names()` and `data()` stay valid while the browser lives.
    const SampleData data_;
};

} // namespace corvane

#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/Risk/CopyRisk.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A request for the documents whose last backed-up copy is about to go.
struct RiskQuery {
    platform::Time now;
    FolderOverrides overrides;
    std::int64_t limit = 0;

    friend bool operator==(const RiskQuery&, const RiskQuery&) = default;
};

struct RiskItem {
    BrowseChange change; // the row that shows the document
    CopyRisk risk;
    std::string place; // where the document would be now, had it stayed in its folder

    std::string id() const { return "risk|" + change.path; }
    std::string fileName() const { return change.name(); }

    /// `change`: one that is known for the document already.
    static RiskItem build(const FileHistory& history, CopyRisk risk, std::optional<BrowseChange> change = std::nullopt);

    friend bool operator==(const RiskItem&, const RiskItem&) = default;
};

struct RiskListing {
    std::vector<RiskItem> items;      // the most urgent ones first
    std::int64_t more = 0;            // that the limit left out
    bool noBackupList = false;        // no backups are known, so nothing could be judged
    bool severalDestinations = false; // for which no listing is made
    bool isPartial = false;           // some documents were not looked at

    /// Copies that are overdue come first, then what the deletion of the oldest backups will take, then what thinning
    /// takes later.
    static RiskListing ranked(
        std::vector<RiskItem> items, std::int64_t limit, platform::Time now, bool noBackupList, bool isPartial);

    /// Null where there is none.
    const RiskItem* item(const std::string& id) const;
    /// Of all documents at risk.
    std::int64_t countSum() const { return static_cast<std::int64_t>(items.size()) + more; }

    friend bool operator==(const RiskListing&, const RiskListing&) = default;
};

} // namespace corvane

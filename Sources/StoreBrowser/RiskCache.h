#pragma once

#include "Sources/Base/Locked.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <vector>

namespace corvane {

/// The last answer of Last Copy at Risk, reused for a while as long as its inputs stay the same. Safe to use from
/// several threads.
class RiskCache {
public:
    static constexpr double maxAge = 600; // seconds

    struct Key {
        std::vector<ChangeSetRecord> sets;
        std::set<std::int64_t> keys; // of the listed backups
        FolderOverrides overrides;
        std::int64_t hour = 0;                   // since 1970
        std::optional<platform::Time> scannedAt; // of the placeholder scan

        friend bool operator==(const Key&, const Key&) = default;
    };
    struct Answer {
        Key key;
        std::vector<RiskItem> items; // all of them, unsorted
        bool isPartial = false;
        platform::Time at; // the query's time
    };
    using SharedAnswer = std::shared_ptr<const Answer>;

    /// Null on a miss. An answer from the future, after the clock was set back, is a miss.
    SharedAnswer answer(const Key& key, platform::Time now) const
    {
        const SharedAnswer kept = kept_.value();
        return kept && kept->at <= now && now - kept->at < maxAge && kept->key == key ? kept : nullptr;
    }
    void keep(SharedAnswer answer) { kept_.setValue(std::move(answer)); }

private:
    Locked<SharedAnswer> kept_;
};

} // namespace corvane

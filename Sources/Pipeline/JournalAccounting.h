#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Index/Store/IndexSnapshot.h"
#include "Sources/Pipeline/IndexInvariants.h"
#include "Sources/Retention/JournalRetention.h"

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Finds a reason for every range of the journal that holds events. Events without a reason are orphans.
class JournalAccounting {
public:
    using Reason = IndexInvariants::Reason;

    JournalAccounting(
        const IndexInvariants::Inputs& inputs, const IndexSnapshot& snapshot, IndexInvariants::Report& report);

    /// Fills in what the report says of the journal.
    void run();

private:
    using Verdict = JournalRetention::Verdict;
    using Verdicts = std::vector<const Verdict*>;
    using Key = std::optional<std::int64_t>; // of a backup

    /// A set's events, with the place where its older backup may begin.
    struct Window {
        EventRange range;
        const Verdict* verdict;
    };

    void explain();
    void accountScope(const std::string& scope, const std::vector<Verdict>& verdicts);
    void accountWindow(const Window& window, const std::vector<EventRange>& givenUpRuns);
    void accountBelow(const Window& first, const Verdicts& windowless);
    void accountTail(const std::vector<Window>& windows, const Verdicts& windowless, std::uint64_t highest);
    void accountGap(const EventRange& gap, Key low, Key high, const Verdicts& windowless);
    void account(const EventRange& range, Reason reason);

    std::optional<EventRange> window(const Verdict& verdict) const;
    const BackupPoint* backup(std::int64_t key) const; // of the journal's event store
    Key lastListedKey() const;
    std::optional<std::uint64_t> newestBound() const;
    bool belowIs(std::initializer_list<JournalRetention::BelowOldest::Reason> reasons) const;

    void countRetired(std::vector<EventRange>& orphans);
    void countOrphans(const std::vector<EventRange>& orphans);

    const IndexInvariants::Inputs& inputs_;
    const IndexSnapshot& snapshot_;
    IndexInvariants::Report& report_;
    std::map<std::int64_t, const BackupPoint*> backups_; // by key
    std::optional<std::string> storeUUID_;
    JournalRetention::Explanation explanation_;
    std::vector<EventRange> accounted_;
};

} // namespace corvane

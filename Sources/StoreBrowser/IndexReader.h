#pragma once

#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/StoreBrowser/IndexCoverage.h"
#include "Sources/StoreBrowser/IndexedChange.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <vector>

namespace corvane {

/// The kinds of entry that a request reads; absent: every kind.
using EntryKinds = std::optional<std::set<ChangeEntry::Change>>;

/// Reads the change index for requests, with optimistic concurrency control.
///
/// A request reads its coverage first, then only the entries that it turns out to need, in short transactions between
/// which other requests get the store. The indexer may replace change sets meanwhile. Each later transaction therefore
/// checks its sets against the coverage, and `consistently` starts the request again on a conflict: an answer always
/// describes the index as it was when its coverage was read.
class IndexReader {
public:
    explicit IndexReader(std::shared_ptr<ChangeIndexStore> store) : store_(std::move(store)) {}

    ChangeIndexStore& store() const { return *store_; }

    /// Runs `attempt` until it ends without a conflict. The last attempt runs inside one read transaction, where none
    /// can occur, so `attempt` must neither use the `TimeCache` nor wait for a thread that uses the store.
    template <class Attempt>
    auto consistently(const Attempt& attempt) const
    {
        for (int count = 0; count < optimisticAttempts; ++count) {
            try {
                return attempt();
            } catch (const Conflict&) {
                continue;
            }
        }
        const auto reading = store_->read();
        return attempt();
    }

    IndexCoverage coverage(std::set<std::int64_t> listedKeys, BrowseDestinations destinations) const;

    // MARK: Inside `consistently`

    /// Runs `read` in a transaction in which the complete sets are those of the coverage.
    template <class Read>
    auto atStateOf(const IndexCoverage& coverage, const Read& read) const
    {
        const auto reading = store_->read();
        checkUnchanged(coverage);
        return read();
    }

    /// A source's entries in no particular order, without those that are listed as part of a package. Cancellable.
    /// `visit` runs under the store's lock.
    void forEachEntry(const IndexCoverage::Source& source, const EntryKinds& kinds,
        const std::function<void(ChangeEntry&&)>& visit) const;
    /// The same for several sources, one after the other.
    std::vector<IndexedChange> changes(
        const std::vector<IndexCoverage::Source>& sources, const EntryKinds& kinds) const;

private:
    static constexpr int optimisticAttempts = 2;

    struct Conflict : std::runtime_error {
        Conflict() : std::runtime_error("the change index was changed while it was read") {}
    };

    void checkUnchanged(const IndexCoverage& coverage) const;

    const std::shared_ptr<ChangeIndexStore> store_;
};

} // namespace corvane

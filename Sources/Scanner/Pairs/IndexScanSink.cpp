/*
 * Stores the results of scans in the change index. A save takes the index's file lock, opens the
 * store on first use and hands over to writeScannedSets, which creates each set, streams its
 * entries in batches and then marks it finished. The event IDs of both backups are filled in from
 * the index itself.
 */
#include "Sources/Scanner/Pairs/IndexScanSink.h"

#include "Sources/Base/StoreLocation.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <iterator>
#include <unordered_map>
#include <utility>

namespace corvane {
namespace {

constexpr std::size_t batchSize = 10'000; // entries in one transaction

/// Collects a set's entries and writes them in batches.
class EntryWriter {
public:
    EntryWriter(ChangeIndexStore& store, std::int64_t setID) : store_(store), setID_(setID) {}

    void add(std::vector<ChangeEntry> entries)
    {
        std::ranges::move(entries, std::back_inserter(buffer_));
        // With 25,000 entries two batches go out here, and the remaining 5,000 wait for more
        // entries or for finish.
        while (buffer_.size() >= batchSize)
            write(batchSize);
    }

    /// Writes the rest; the number of all entries.
    std::int64_t finish()
    {
        if (!buffer_.empty())
            write(buffer_.size());
        return count_;
    }

private:
    void write(std::size_t size)
    {
        const auto end = buffer_.begin() + static_cast<std::ptrdiff_t>(size);
        // The entries are moved out, so the emptied ones must be erased before the buffer is used
        // again.
        store_.appendEntries({std::make_move_iterator(buffer_.begin()), std::make_move_iterator(end)}, setID_);
        buffer_.erase(buffer_.begin(), end);
        count_ += static_cast<std::int64_t>(size);
    }

    ChangeIndexStore& store_;
    const std::int64_t setID_;
    std::vector<ChangeEntry> buffer_;
    std::int64_t count_ = 0;
};

using EventIDs = std::unordered_map<std::int64_t, std::optional<std::uint64_t>>; // by backup

EventIDs lastEventIDs(ChangeIndexStore& store)
{
    EventIDs ids;
    for (const BackupPoint& backup : store.checkedBackups()) {
        if (const std::optional<std::int64_t> key = backup.indexKey())
            ids.emplace(*key, backup.lastEventID);
    }
    return ids;
}

std::optional<std::uint64_t> eventID(const EventIDs& ids, std::int64_t key)
{
    // A backup that isn't in the index and one without an event ID give the same result: none.
    const auto found = ids.find(key);
    return found == ids.end() ? std::nullopt : found->second;
}

// Unlocks at the end of the scope, also when opening the store or writing throws.
struct Release {
    FileLock& lock;
    ~Release() { lock.unlock(); }
};

} // namespace

IndexScanSink::IndexScanSink(std::string path) : path_(std::move(path)), indexLock_(StoreLocation::indexLockURL(path_))
{}

std::shared_ptr<ChangeIndexStore> IndexScanSink::openStore()
{
    // Guards the creation of the store, so that concurrent callers share a single one.
    const std::lock_guard guard(lock_);
    if (!store_)
        store_ = std::make_shared<ChangeIndexStore>(path_);
    return store_;
}

std::optional<std::map<std::string, std::int64_t>> IndexScanSink::save(const std::vector<ScanSetSave>& sets)
{
    // No result means that the index was in use and nothing was written. An empty map means that
    // no set was finished here.
    if (!indexLock_.lock())
        return std::nullopt;
    const Release release{indexLock_};
    return writeScannedSets(*openStore(), sets);
}

std::map<std::string, std::int64_t> writeScannedSets(ChangeIndexStore& store, const std::vector<ScanSetSave>& sets)
{
    const EventIDs ids = lastEventIDs(store);
    std::map<std::string, std::int64_t> saved;
    for (const ScanSetSave& set : sets) {
        ChangeSetRecord record = set.record;
        // Replaces whatever IDs the caller's record carries, in a copy.
        record.lowerID = eventID(ids, record.olderKey);
        record.upperID = eventID(ids, record.newerKey);
        const std::optional<std::int64_t> setID = store.saveScanSet(record);
        // The entries aren't even requested for such a set, and its scope gets no count in the
        // result.
        if (!setID)
            continue; // there is a complete one
        EntryWriter writer(store, *setID);
        set.entries([&](std::vector<ChangeEntry> entries) { writer.add(std::move(entries)); });
        const std::int64_t count = writer.finish();
        // Finished only after all entries are written, so an exception on the way leaves the set
        // unfinished.
        if (store.finishScanSet(*setID, record))
            saved[record.scope] = count;
    }
    store.truncateWAL();
    return saved;
}

} // namespace corvane

#pragma once

#include "Sources/Base/FileLock.h"
#include "Sources/Scanner/Pairs/ScanSetSink.h"

#include <memory>
#include <mutex>
#include <string>

namespace corvane {

class ChangeIndexStore;

/// Writes scanned sets into the change index of a store file, while no indexing run and no retention pass works on it.
class IndexScanSink final : public ScanSetSink {
public:
    explicit IndexScanSink(std::string path);

    std::optional<std::map<std::string, std::int64_t>> save(const std::vector<ScanSetSave>& sets) override;

private:
    std::shared_ptr<ChangeIndexStore> openStore();

    const std::string path_;
    FileLock indexLock_;
    std::mutex lock_;
    std::shared_ptr<ChangeIndexStore> store_; // kept from the first save on
};

/// Writes the sets into an open index, in batches. See `ScanSetSink::save`.
std::map<std::string, std::int64_t> writeScannedSets(ChangeIndexStore& store, const std::vector<ScanSetSave>& sets);

} // namespace corvane

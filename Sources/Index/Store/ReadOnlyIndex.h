#pragma once

#include <memory>
#include <mutex>
#include <string>

namespace corvane {

class ChangeIndexStore;

/// A read-only connection to a store's change index, opened lazily and then kept. Thread-safe.
class ReadOnlyIndex {
public:
    explicit ReadOnlyIndex(std::string path) : path_(std::move(path)) {}

    /// Null where the file can't be opened now; the next call tries again.
    std::shared_ptr<ChangeIndexStore> store();

private:
    const std::string path_;
    std::mutex lock_;
    std::shared_ptr<ChangeIndexStore> opened_;
};

} // namespace corvane

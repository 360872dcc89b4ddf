#pragma once

#include <memory>
#include <mutex>
#include <string>

namespace corvane {

class ChangeIndexStore;

/// The change index of a store file for somebody who only reads it, opened when it is first needed and kept from then
/// on. Any thread may ask.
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

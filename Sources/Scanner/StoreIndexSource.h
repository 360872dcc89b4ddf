#pragma once

#include "Sources/Scanner/ScanIndexSource.h"

#include <string>
#include <utility>

namespace corvane {

/// The change index of a store file, opened anew for each call.
class StoreIndexSource final : public ScanIndexSource {
public:
    explicit StoreIndexSource(std::string path) : path_(std::move(path)) {}

    std::vector<ChangeSetRecord> changeSets(const std::string& scope) override;
    std::vector<ChangeEntry> entries(std::int64_t setID) override;

private:
    const std::string path_;
};

} // namespace corvane

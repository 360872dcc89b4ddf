#pragma once

#include <cstdint>
#include <string>

namespace corvane {

/// A backup that a merged list had, as the change index remembers it.
struct ListedBackup {
    std::int64_t key = 0;
    std::string destination;
    bool accepted = false; // by the last accepted indexing run

    friend bool operator==(const ListedBackup&, const ListedBackup&) = default;
};

} // namespace corvane

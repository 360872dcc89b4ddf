#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

/// Finds the documents that this computer has only as cloud placeholders. Nothing is fetched from the cloud for it.
namespace PlaceholderScan {

inline constexpr std::int64_t defaultLimit = 300'000; // items in one scan
inline constexpr double maxAge = 21'600;              // seconds for which a result is good enough

struct Found {
    std::string path;
    bool isFolder = false; // a package; other folders are not listed
    std::int64_t size = 0;
    platform::Time mtime;

    friend bool operator==(const Found&, const Found&) = default;
};

struct Result {
    std::vector<Found> placeholders;
    std::int64_t visited = 0; // items that were looked at
    bool isPartial = false;   // some folders were not visited
    platform::Time scannedAt;
    double seconds = 0; // that it took

    friend bool operator==(const Result&, const Result&) = default;
};

/// The folders that cloud services keep in a home folder.
std::vector<std::string> roots(const std::string& home);

/// Folders without read permission are skipped, unless they are roots.
Result scan(const std::vector<std::string>& roots, std::int64_t limit, platform::Time now);

/// Caches the last result. A call during a scan waits for that scan.
class Cache {
public:
    static Cache& shared();

    using Scan = std::function<Result(const std::vector<std::string>& roots)>;
    Result result(const std::vector<std::string>& roots, platform::Time now, double maxAge, const Scan& scan);

private:
    std::mutex lock_;
    std::optional<std::pair<std::vector<std::string>, Result>> last_; // with its roots
};

} // namespace PlaceholderScan
} // namespace corvane

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The journal holds every event under `scope` above `fromID` up to `toID`.
struct JournalCoverage {
    std::string scope; // "/" or a normalised path
    std::uint64_t fromID = 0;
    std::uint64_t toID = 0;
    std::optional<std::string> storeUUID; // the event store that the IDs belong to

    friend bool operator==(const JournalCoverage&, const JournalCoverage&) = default;
};

/// How far the coverage of `path` reaches without a break from the ID `from`; nothing where `from` itself is not
/// covered. The rows of every event store count: callers that want one store's select them first.
std::optional<std::uint64_t> coverageForPath(
    const std::vector<JournalCoverage>& rows, std::string_view path, std::uint64_t from);

/// Whether `path` is covered without a break above `lowerExclusive` up to `upperInclusive`.
bool isWindowCovered(const std::vector<JournalCoverage>& rows, std::string_view path, std::uint64_t lowerExclusive,
    std::uint64_t upperInclusive);

} // namespace corvane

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

/// The end of the contiguous coverage of `path` that starts at the ID `from`; nothing if `from` is not covered. Rows of
/// all event stores count, so filter them first if only one store's are wanted.
std::optional<std::uint64_t> coverageForPath(
    const std::vector<JournalCoverage>& rows, std::string_view path, std::uint64_t from);

/// Whether the coverage of `path` is contiguous over (`lowerExclusive`, `upperInclusive`].
bool isWindowCovered(const std::vector<JournalCoverage>& rows, std::string_view path, std::uint64_t lowerExclusive,
    std::uint64_t upperInclusive);

} // namespace corvane

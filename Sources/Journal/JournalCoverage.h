#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The journal holds every event below `scope` with an ID above `fromID`, up to `toID`.
struct JournalCoverage {
    std::string scope; // normalised; "/" is the whole volume
    std::uint64_t fromID = 0;
    std::uint64_t toID = 0;
    std::optional<std::string> storeUUID; // the event store that the IDs belong to

    friend bool operator==(const JournalCoverage&, const JournalCoverage&) = default;

    /// The highest ID up to which rows that hold for `path` reach from `from` without a gap; nothing where `from` is
    /// not covered at all. Rows of other event stores are the caller's to leave out.
    static std::optional<std::uint64_t> head(
        const std::vector<JournalCoverage>& rows, const std::string& path, std::uint64_t from);
};

} // namespace corvane

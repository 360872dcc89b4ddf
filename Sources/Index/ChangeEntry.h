#pragma once

#include "Sources/Base/CaseNames.h"
#include "Sources/Base/ItemState.h"
#include "Sources/Base/OptionSet.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// What an item's state in a backup rests on.
enum class StateBasis { live, memory, backup, compare, flags, assumed, placeholder };

constexpr auto caseNames(StateBasis)
{
    return std::to_array<std::string_view>({"live", "memory", "backup", "compare", "flags", "assumed", "placeholder"});
}

/// Whether the state was observed rather than inferred.
constexpr bool isObserved(StateBasis basis)
{
    return basis == StateBasis::live || basis == StateBasis::memory || basis == StateBasis::backup ||
           basis == StateBasis::compare;
}

/// One changed path of a change set.
struct ChangeEntry {
    enum class Change { added, removed, modified, metadata };
    friend constexpr auto caseNames(Change)
    {
        return std::to_array<std::string_view>({"added", "removed", "modified", "metadata"});
    }

    /// Where the entry comes from. The numbers are stored and tested in SQL.
    enum class Evidence : std::int64_t {
        none = 0,
        journal = 1,       // built from the path's events
        rescan = 2,        // found while listing a folder that the journal marked for it
        compare = 4,       // from the system's comparison of the two backups
        rename = 8,        // the path's events include a rename
        nearBoundary = 16, // an event of the path lies where a backup's boundary is only estimated
        merged = 32,       // combined from entries of consecutive sets
        scan = 64,         // found by listing both backups
        wholeItem = 128,   // a unit whose contents may be listed beside it
        unitContents = 256 // inside a unit; readers leave it out unless they ask for it
    };
    friend constexpr bool isOptionSet(Evidence) { return true; }

    std::string path;
    Change change = Change::modified;
    bool isDirectory = false;
    bool isUnit = false; // counted as one item: a package, or a folder that came, went or was replaced
    std::optional<ItemState> olderState;
    std::optional<ItemState> newerState;
    std::optional<StateBasis> olderBasis;
    std::optional<StateBasis> newerBasis;
    bool certain = false;
    Evidence evidence = Evidence::none;
    std::optional<std::string> movedFrom;

    ChangeEntry() = default;
    /// A basis without its state is dropped. An entry is certain, unless told otherwise, when both states were
    /// observed.
    ChangeEntry(std::string path, Change change, bool isDirectory, bool isUnit, std::optional<ItemState> olderState,
        std::optional<ItemState> newerState, std::optional<StateBasis> olderBasis, std::optional<StateBasis> newerBasis,
        std::optional<bool> certain = std::nullopt, Evidence evidence = Evidence::none,
        std::optional<std::string> movedFrom = std::nullopt);

    /// Whether the path is only guessed to have been free before a document was moved to it.
    bool mayHaveReplaced() const
    {
        return !isDirectory && olderState == ItemState::absent && olderBasis == StateBasis::assumed;
    }
    /// The newer state if it was observed.
    std::optional<ItemState> knownNewerState() const;

    friend bool operator==(const ChangeEntry&, const ChangeEntry&) = default;
};

} // namespace corvane

template <>
struct std::hash<corvane::ChangeEntry> {
    std::size_t operator()(const corvane::ChangeEntry& entry) const noexcept;
};

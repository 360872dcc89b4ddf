#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/SharedOptional.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/Visibility/ContentKind.h"
#include "Sources/Browse/Visibility/HiddenReason.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One change as a list shows it. There may be a million of them: common fields are `SharedOptional`s, so assign copies
/// of one value where possible.
struct BrowseChange {
    enum class Kind : unsigned char { added, deleted, modified, metadata };
    friend constexpr auto caseNames(Kind)
    {
        return std::to_array<std::string_view>({"added", "deleted", "modified", "metadata"});
    }

    /// How sure it is that the change belongs to its backup.
    enum class Certainty : unsigned char {
        certain,
        nearBoundary, // it happened close to a backup, and may belong to the one before or after
        inferred,     // concluded from events or from what the next backup holds
    };
    friend constexpr auto caseNames(Certainty)
    {
        return std::to_array<std::string_view>({"certain", "nearBoundary", "inferred"});
    }

    std::string path;
    Kind kind = Kind::modified;
    Certainty certainty = Certainty::certain;
    bool isFolder = false;
    bool isUnit = false;                 // a package, counted as one item
    bool changedAtIsApproximate = false; // interpolated between boundary samples
    bool foundByScan = false;            // by comparing two backups, not from recorded events
    std::optional<platform::Time> changedAt;
    std::optional<std::int64_t> backupID;      // whose changes include it; absent while it is not backed up yet
    SharedOptional<std::string> movedFrom;     // also a change of name
    SharedOptional<BrowseBackup> olderBackup;  // from which the change is counted
    SharedOptional<HiddenReason> hidden;       // absent when shown
    SharedOptional<std::string> package;       // around the item, or the item itself
    SharedOptional<std::string> shownByChoice; // the path of the user's choice that shows it
    SharedOptional<SpanningSet> span;          // set if it is known only through a spanning set

    /// "1700000000:/Users/a/Notes.txt", "pending:/Users/a/Notes.txt"
    std::string id() const;
    bool isHidden() const { return hidden.has_value(); }
    bool isInsidePackage() const { return package && *package != path; }
    bool isMove() const { return kind == Kind::added && movedFrom; }
    std::string name() const;
    ContentKind contentKind() const { return corvane::contentKind(path, isFolder); }

    friend bool operator==(const BrowseChange&, const BrowseChange&) = default;
};

} // namespace corvane

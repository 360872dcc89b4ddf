#pragma once

#include "Platform/Language/Calendar.h"
#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/Glance/GlanceBuilder.h"
#include "Sources/Browse/Glance/GlanceFolders.h"

#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace corvane {

/// What happened to the documents of one backup, or of several that make one bar: the first and the last change of
/// each.
class DocumentChanges {
public:
    struct Run {
        BrowseChange::Kind first;
        BrowseChange::Kind last;
    };
    using Runs = std::unordered_map<std::string_view, Run>;

    const Runs& runs() const { return runs_; }

    void note(std::string_view path, BrowseChange::Kind kind) { add(path, {kind, kind}); }
    /// Appends a later run of changes.
    void add(std::string_view path, const Run& later)
    {
        runs_.try_emplace(path, later).first->second.last = later.last;
    }
    void forget(std::string_view path) { runs_.erase(path); }

private:
    Runs runs_;
};

struct GlanceTallyInput {
    const GlanceBackupInput* backup = nullptr;
    DocumentChanges changes;
    bool hasFolderChange = false;
};

/// Paths whose document was moved to a visible place, with the date of the newest backup that holds such a move.
using MovedDocuments = std::unordered_map<std::string_view, platform::Time>;

/// The bars, oldest first. The backups that Time Machine has removed count with the next one that it keeps; with a
/// `startDay` those of each day before it make one bar. `inputs`: newest first.
std::vector<GlanceBackupTally> glanceTallies(const std::vector<GlanceTallyInput>& inputs, const MovedDocuments& moved,
    GlanceFolders& folders, std::optional<platform::Time> startDay, const platform::Calendar& calendar);

} // namespace corvane

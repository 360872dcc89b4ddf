#pragma once

#include "Sources/Backups/FileLookup.h"
#include "Sources/Browse/ChangeListRow.h"
#include "Sources/Browse/Glance/Glance.h"
#include "Sources/Browse/Glance/GlanceQuery.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class FileSystemProbe;

/// One backup, as At a Glance is built from it.
struct GlanceBackupInput {
    BrowseBackup backup;
    std::vector<BrowseChange> shown;
    std::vector<FolderRow> packages;            // whose changes come as counts only
    std::int64_t hidden = 0;                    // changes that are not shown
    bool beforeWindow = false;                  // it only completes the oldest bar of the strip
    bool incomplete = false;                    // more removed backups came before it than were looked at
    std::optional<platform::Time> previousKept; // the date of the kept backup before a run of removed ones
};

/// Builds At a Glance from what a browser knows. Lists of backups are newest first.
namespace GlanceBuilder {

using FolderTest = std::function<bool(const std::string& folder)>;
/// Whether the file manager or the user hides an item, wherever it was before.
using HiddenTest = std::function<bool(const std::string& path, bool isFolder)>;
using PathLookup = std::function<FileLookup(const std::string& path)>;

/// The usual days, or more of them where these hold few backups and there are older ones.
GlanceWindow window(const std::vector<BrowseBackup>& backups, const GlanceQuery& query);

/// The backups to build from, their changes still to be filled in: those since `since`, and the ones right before them
/// that Time Machine has removed, whose changes the oldest bar takes over.
std::vector<GlanceBackupInput> windowBackups(const std::vector<BrowseBackup>& backups, platform::Time since);

/// `inputs`: as `windowBackups` gives them. `newest`: of all backups. `lookup`: a path on this computer now; asked only
/// for documents that seem to be deleted. `isProjectFolder`: asked at most once a folder.
Glance build(const GlanceQuery& query, const std::optional<GlanceWindow>& window,
    const std::vector<GlanceBackupInput>& inputs, const std::optional<BrowseBackup>& newest, const std::string& home,
    const HiddenTest& isHidden, const PathLookup& lookup, const FolderTest& isProjectFolder);

/// The newest backup before `date` whose changes are known and that Time Machine still holds.
std::optional<BrowseBackup> lastKnownBackupBefore(const std::vector<BrowseBackup>& backups, platform::Time date);

/// Whether a shown folder came, went, was replaced or was moved out of sight. It is one change, whatever it holds, so
/// the documents in it are neither listed nor counted.
bool hasFolderChange(const std::vector<BrowseChange>& changes, const HiddenTest& isHidden);

/// How much of `changes` is documents and software projects. A moved document and a project count once. `hasGap`: some
/// changes may be missing.
GlancePending pending(const std::vector<BrowseChange>& changes, const HiddenTest& isHidden, const std::string& home,
    const FolderTest& isProjectFolder, bool hasGap);

/// Whether the folder holds what marks a software project.
bool markerEntriesMatch(const std::string& folder, FileSystemProbe& probe);

} // namespace GlanceBuilder
} // namespace corvane

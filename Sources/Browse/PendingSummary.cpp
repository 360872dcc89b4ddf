/*
 * Sums up the changes since the newest backup as loose documents and software projects. pending
 * filters the changes through counts, merges those inside one package, sets deletions off against
 * moves and asks GlanceFolders which project a document belongs to. hasFolderChange adds the doubt
 * that a changed folder brings. The sets hold views into the changes, which must outlive them.
 */
#include "Sources/Browse/PendingSummary.h"

#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Browse/Glance/GlanceBuilder.h"
#include "Sources/Browse/Glance/GlanceFolders.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <set>
#include <string_view>

namespace corvane::GlanceBuilder {
namespace {

/// What a folder of a software project holds, in the order of how common it is.
constexpr std::array<const char*, 12> projectMarkers = {".git", ".hg", ".svn", "Package.swift", "package.json",
    "Cargo.toml", "go.mod", "pyproject.toml", "Gemfile", "pom.xml", "build.gradle", "composer.json"};

// A change counts unless it is hidden, touches metadata alone or is a deletion that was only
// inferred. A move counts only if its new path is not hidden.
bool counts(const BrowseChange& change, const HiddenTest& isHidden)
{
    const bool isGuess =
        change.kind == BrowseChange::Kind::deleted && change.certainty == BrowseChange::Certainty::inferred;
    if (change.hidden || change.kind == BrowseChange::Kind::metadata || isGuess)
        return false;
    return !change.movedFrom || !isHidden(change.path, change.isFolder);
}

} // namespace

bool markerEntriesMatch(const std::string& folder, FileSystemProbe& probe)
{
    // Stops at the first marker found; a folder without any costs twelve stat calls.
    return std::any_of(projectMarkers.begin(), projectMarkers.end(),
        [&](const char* marker) { return probe.stat(folder + "/" + marker).has_value(); });
}

bool hasFolderChange(const std::vector<BrowseChange>& changes, const HiddenTest& isHidden)
{
    std::vector<const BrowseChange*> folders;
    std::set<std::string_view> moved; // from where
    for (const BrowseChange& change : changes) {
        if (!change.isFolder || change.hidden || change.package || change.contentKind() != ContentKind::folder)
            continue;
        // The judgement waits until all moves are collected, since a deletion of the old path may
        // stand before its move in the list. A deleted /a together with a move from /a to /b gives
        // no folder change for /a.
        if (change.isMove() && !isHidden(change.path, true))
            moved.insert(*change.movedFrom);
        else if (change.kind != BrowseChange::Kind::metadata)
            folders.push_back(&change);
    }
    return std::ranges::any_of(folders, [&](const BrowseChange* folder) { return !moved.contains(folder->path); });
}

GlancePending pending(const std::vector<BrowseChange>& changes, const HiddenTest& isHidden, const std::string& home,
    const FolderTest& isProjectFolder, bool hasGap)
{
    std::set<std::string_view> documents; // a package counts once
    std::set<std::string_view> deleted;
    std::set<std::string_view> moved; // from where
    for (const BrowseChange& change : changes) {
        const std::string& item = change.package ? *change.package : change.path;
        if (contentKind(item, change.package || change.isFolder) != ContentKind::document || !counts(change, isHidden))
            continue;
        (change.kind == BrowseChange::Kind::deleted ? deleted : documents).insert(item);
        if (change.movedFrom)
            moved.insert(*change.movedFrom);
    }
    // A deletion at the source of a counted move is the other half of that move. If a.txt and
    // b.txt are deleted and c.txt was moved from a.txt, two documents remain: b.txt and c.txt.
    // Both sets are sorted alike, as set_difference requires.
    std::ranges::set_difference(deleted, moved, std::inserter(documents, documents.end()));

    GlanceFolders folders(home, isProjectFolder);
    std::set<std::string_view> projects;
    GlancePending pending;
    pending.mayBeIncomplete = hasGap || hasFolderChange(changes, isHidden);
    pending.hasGap = hasGap;
    for (const std::string_view document : documents) {
        const std::vector<std::string_view> chain = folders.chain(document);
        // The search passes over the chain's first entry; for an empty chain the offset is 0,
        // which keeps the start in range.
        const auto project = std::find_if(chain.begin() + !chain.empty(), chain.end(),
            [&](std::string_view folder) { return folders.isProject(folder); });
        if (project == chain.end())
            ++pending.documents;
        else
            projects.insert(*project);
    }
    pending.projects = static_cast<std::int64_t>(projects.size());
    return pending;
}

} // namespace corvane::GlanceBuilder

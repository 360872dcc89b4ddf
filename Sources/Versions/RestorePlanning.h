#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/BrowseChange.h"
#include "Sources/Browse/FileHistory.h"
#include "Sources/Browse/FileVersion.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A copy that can be restored.
struct RestoreChoice {
    enum class Role {
        lastCopy, // of an item that was deleted
        before,   // the version before the change
        after,    // the version after the change
        added,    // the first version of a new item
        version,  // chosen in a file's history
    };

    std::string path; // under which the backup holds it
    BrowseBackup backup;
    bool isFolder = false;
    Role role = Role::version;
    bool inferred = false;     // it can't be confirmed to be exactly that version
    bool nearBoundary = false; // the change came close to the backup, which may hold either side of it
    std::optional<BrowseBackup> laterCopyOf = std::nullopt; // the removed backup in which the version appeared

    friend bool operator==(const RestoreChoice&, const RestoreChoice&) = default;
};

enum class RestoreUnavailable { notBackedUpYet, thinned, noVersion };

/// What can be restored, or why nothing can.
struct RestoreOffer {
    RestoreOffer(std::optional<RestoreChoice> first, std::vector<RestoreChoice> more = {},
        std::optional<RestoreUnavailable> whyNot = std::nullopt)
        : primary(std::move(first)), others(std::move(more))
    {
        if (!primary)
            reason = whyNot.value_or(RestoreUnavailable::noVersion);
    }
    static RestoreOffer unavailable(RestoreUnavailable reason) { return {std::nullopt, {}, reason}; }

    std::vector<RestoreChoice> choices() const;

    std::optional<RestoreChoice> primary; // what the button restores
    std::vector<RestoreChoice> others;
    std::optional<RestoreUnavailable> reason; // set exactly if there is no `primary`

    friend bool operator==(const RestoreOffer&, const RestoreOffer&) = default;
};

/// Which copies are offered, from what the browser already knows.
struct RestorePlanning {
    /// For a change in a list. `groupBackup`: the backup under which it is listed. `previous`: the backup before the
    /// change's older one, for changes that are not backed up yet.
    static RestoreOffer offer(const BrowseChange& change, const std::optional<BrowseBackup>& groupBackup,
        const std::optional<FileHistory>& history, const std::optional<BrowseBackup>& previous);

    /// For a version in the history of `path`.
    static RestoreOffer offerForHistory(const FileVersion& version, const std::string& path, bool isFolder);

    /// Whether the backup's version is inferred rather than observed. If the history doesn't say and `fallsBack` is
    /// set, the change decides.
    static bool isInferred(const BrowseBackup& backup, const BrowseChange& change,
        const std::optional<FileHistory>& history, bool fallsBack);
};

} // namespace corvane

#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Fact.h"

#include <string>
#include <vector>

namespace corvane {

struct FileHistory;
struct Placement;

/// Words what is known of one change as the facts of its inspector. The pointers may be null.
struct ChangeFacts {
    const BrowseChange& change;
    const BrowserText& text;
    const ChangeGroup::Header* header = nullptr; // of the group that lists the change
    const CopyRisk* risk = nullptr;
    const FileHistory* history = nullptr;
    bool attention = false; // the backups' status calls for attention

    /// In display order, without the closing `historyFacts`.
    std::vector<Fact> facts() const;

    /// The backup that holds the change; null for a run of unindexed backups and while it is not backed up yet.
    const BrowseBackup* groupBackup() const;
    /// The stretch of backups through which alone the change is known, or null.
    const SpanningSet* span() const;
};

/// "Kind" and, where it applies, "Visibility".
std::vector<Fact> itemFacts(const std::string& path, bool isFolder, const Placement& placement);

} // namespace corvane

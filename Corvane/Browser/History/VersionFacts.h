#pragma once

#include "Corvane/Browser/Text/Fact.h"
#include "Platform/Foundation/Time.h"

#include <optional>
#include <vector>

namespace corvane {

struct BrowserText;
struct FileHistory;
struct FileVersion;

/// What the history page says about one version of `history`: when it came and went, which backups hold it, and how
/// sure that is. `lastCopy`: when thinning removes its last backup. `attention`: what isn't backed up yet is marked.
std::vector<Fact> versionFacts(const FileHistory& history, const FileVersion& version, const BrowserText& text,
    std::optional<platform::Time> lastCopy, bool attention);

} // namespace corvane

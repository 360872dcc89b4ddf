#pragma once

#include "Sources/Pipeline/Pipeline.h"

#include <optional>

namespace corvane {

/// Whether the running version is an alpha, a beta or a release candidate.
bool isPreReleaseBuild();

/// Gathers the diagnostics in the background, for seven seconds at most, and opens a mail to support with them; without
/// a mail program, the website's support page. Both arguments are absent while no pipeline runs. Main thread only.
void sendFeedback(std::optional<BackupScannerStatus> scan, std::optional<Pipeline::InvariantCheck> indexCheck);

} // namespace corvane

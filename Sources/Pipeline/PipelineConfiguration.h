#pragma once

#include "Sources/Journal/Recording/RecorderState.h"

#include <string>
#include <vector>

namespace corvane {

/// The times are in seconds.
struct PipelineConfiguration {
    std::string storeURL;           // the file of journal and index
    std::vector<std::string> paths; // what is recorded and indexed, normalised
    RecorderConfiguration recorder;
    double indexCheckInterval = 300;      // from the end of a check to the next
    double retentionFirstCheck = 600;     // after the start
    double retentionCheckInterval = 3600; // from the end of a pass to the next
    double lockRetryInterval = 300;       // while another process records
    double backfillHorizon = 3 * 86'400;  // older backups are the scanner's

    PipelineConfiguration(std::string store, const std::vector<std::string>& folders);
};

} // namespace corvane

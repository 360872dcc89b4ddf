#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// How the latest backup ended, kept for `tmutil status` and the settings pane.
struct BackupReport {
    /// An item that is missing from the backup though nobody excluded it. A folder stands for all it holds.
    struct LeftOut {
        std::string path;
        int error = 0; // an error number, as in `CopyResult::leftOut`

        /// For people: "Permission denied".
        std::string reason() const;
    };
    static constexpr std::size_t mostListed = 100;

    Time date;                    // when it ended
    std::string destinationID;    // empty if it failed before one was chosen
    std::string failure;          // the reason, for people; empty if the backup was completed
    std::vector<LeftOut> leftOut; // by the latest backup that read the files; the first `mostListed`
    std::int64_t leftOutCount = 0;
    /// Links in the home folder to folders outside it. The same backup holds the links alone.
    std::vector<std::string> linkedFolders;
    /// Files that the same backup holds, but perhaps torn, since they were written to for as long as it copied them.
    std::vector<std::string> torn; // the first `mostListed`
    std::int64_t tornCount = 0;

    /// A line for the failure and for each item that is missing or may be torn. Empty if all went well.
    std::vector<std::string> lines() const;

    /// Nothing before the first backup, or if the file is damaged.
    static std::optional<BackupReport> latest();
    /// Logs the report and makes it the latest. Never throws.
    void publish() const;
};

} // namespace platform::timemachine

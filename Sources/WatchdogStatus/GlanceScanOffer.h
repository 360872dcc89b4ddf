#pragma once

#include "Sources/Scanner/BackupScannerStatus.h"
#include "Sources/WatchdogStatus/GlanceScanFlags.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"

#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// What At a Glance shows of the scan of older backups: a panel that offers it, or a line that reports it.
struct GlanceScanOffer {
    enum class Form { offer, line };

    Form form = Form::offer;
    std::string destinationID; // the key of `GlanceScanFlags`
    BackfillPlan::Progress progress;
    std::string title;
    std::optional<std::string> body;
    std::optional<TrackingStatus::Action> action;
    std::optional<std::string> note; // below the button
    std::optional<std::string> detail;
    std::optional<std::string> help;
    bool hidable = false;
    bool isLocalDisk = false;

    /// Nothing while there is nothing worth showing. `dayAndTime` writes a moment inside a sentence.
    static std::optional<GlanceScanOffer> make(const std::optional<BackupScannerStatus>& scan, GlanceScanFlags flags,
        const std::function<std::string(platform::Time)>& dayAndTime, const platform::Locale& locale);

    friend bool operator==(const GlanceScanOffer&, const GlanceScanOffer&) = default;
};

} // namespace corvane

#pragma once

#include "Sources/Scanner/BackupScannerStatus.h"

#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace corvane {

/// What At a Glance remembers of the scan of older backups, by destination. A destination without an ID has the empty
/// one.
struct GlanceScanFlags {
    static constexpr const char* excludedDestinationID = ""; // never remembered from one launch to the next

    std::set<std::string> started; // the user started its scan
    std::set<std::string> hidden;  // the user dismissed the offer

    static std::string destinationKey(const std::optional<ScanDestination>& destination);

    /// The user has started the scan.
    void noteStarted(const std::optional<BackupScannerStatus>& scan);
    void hide(const std::string& destinationKey) { hidden.insert(destinationKey); }
    /// Forgets scans that are done or that never began; true when that changed something.
    bool forgettingFinished(const std::optional<BackupScannerStatus>& scan);

    /// As the preferences keep them: a JSON object with both lists.
    std::string encoded() const;
    /// Nothing where the text is not such an object.
    static std::optional<GlanceScanFlags> decoded(std::string_view text);

    friend bool operator==(const GlanceScanFlags&, const GlanceScanFlags&) = default;
};

} // namespace corvane

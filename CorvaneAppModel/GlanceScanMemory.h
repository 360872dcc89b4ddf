#pragma once

#include "Platform/Language/Defaults.h"
#include "Sources/WatchdogStatus/GlanceScanFlags.h"

#include <functional>
#include <optional>
#include <string>

namespace corvane {

/// Remembers for which destinations the user started the scan of older backups, and for which the user hid the offer.
/// The preferences are read once and written on each change. Main thread only.
class GlanceScanMemory {
public:
    static constexpr const char* startedKey = "glanceScanStartedDestinations";
    static constexpr const char* hiddenKey = "glanceScanHiddenDestinations";

    /// Without storage.
    explicit GlanceScanMemory(GlanceScanFlags flags = {}) : flags_(std::move(flags)) {}
    /// `storage` outlives the memory.
    explicit GlanceScanMemory(platform::Defaults& storage);

    const GlanceScanFlags& flags() const { return flags_; }

    /// Whether the user started the scan of the scanner's current destination.
    bool wasStarted(const std::optional<BackupScannerStatus>& scan) const;
    void noteStarted(const std::optional<BackupScannerStatus>& scan);
    void forgetFinished(const std::optional<BackupScannerStatus>& scan);

    void hide(const std::string& destinationID);
    /// Forgets the hidden destinations that are gone. The one without an ID is never asked about.
    void pruneHidden(const std::function<bool(const std::string& destinationID)>& isGone);

private:
    void change(const std::function<void(GlanceScanFlags&)>& edit);

    platform::Defaults* storage_ = nullptr;
    GlanceScanFlags flags_;
};

} // namespace corvane

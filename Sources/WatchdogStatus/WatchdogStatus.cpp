#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include "Sources/WatchdogStatus/StatusTexts.h"

#include <algorithm>
#include <array>

namespace corvane {

using namespace statusTexts;

std::string statusTexts::replacing(std::string text, std::string_view old, std::string_view replacement)
{
    for (std::size_t at = 0; (at = text.find(old, at)) != std::string::npos; at += replacement.size())
        text.replace(at, old.size(), replacement);
    return text;
}

std::string WatchdogStatus::Action::url() const
{
    switch (kind) {
    case Kind::connect: return address;
    case Kind::openPrivacySettings: return "x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles";
    case Kind::openTimeMachineSettings: break;
    }
    return "x-apple.systempreferences:com.apple.Time-Machine-Settings.extension";
}

WatchdogStatus WatchdogStatus::checking()
{
    WatchdogStatus status;
    // tr: Popover headline before the first status check has finished.
    status.headline = engineString("Checking Time Machine…");
    // tr: VoiceOver label of the menu-bar icon while the first check runs.
    status.menuBarAccessibilityLabel = engineString("Quillmere, checking");
    return status;
}

bool WatchdogStatus::isReadableGiven(const std::optional<platform::Time>& latestBackup) const
{
    return latestBackup && verdict != BackupHealth::Verdict::unknown && !needsFullDiskAccess;
}

std::string WatchdogStatus::headerAccessibilityLabel(const std::optional<std::string>& detail) const
{
    std::string label = headline;
    if (tone == Tone::attention)
        // tr: VoiceOver label of the popover/window header when backups need attention. %@ is the headline, such as “No
        // backup for 26 hours”.
        label = engineString({"Warning: %@", headline});
    if (detail)
        label += ", " + replacing(*detail, partSeparator, ", ");
    return replacing(label, "\u00A0", " ");
}

std::optional<BackupSpan::GlanceLine> WatchdogStatus::glanceLine(platform::Time now, const platform::Calendar& calendar,
    const std::optional<BackupSpan::Jump>& jump, const std::optional<BackupSpan::Move>& move,
    const BackupSpan::TimeTexts& texts) const
{
    if (!backupSpan)
        return std::nullopt;
    return backupSpan->glanceLine(now, calendar, spanDestination, jump, move, texts);
}

bool WatchdogStatus::isPermissionError(std::string_view message)
{
    static constexpr auto phrases = std::to_array<std::string_view>({"operation not permitted", "permission denied",
        "eperm", "eacces", "don’t have permission", "don't have permission", "code=257", "exited 80:"});
    const std::string words = platform::lowercased(message);
    return std::ranges::any_of(phrases, [&](std::string_view phrase) { return words.find(phrase) != words.npos; });
}

} // namespace corvane

#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"
#include "Sources/Browse/PendingSummary.h"
#include "Sources/Health/BackupHealth.h"
#include "Sources/Health/BackupSpan.h"
#include "Sources/WatchdogStatus/StatusFormatting.h"
#include "Sources/WatchdogStatus/TimeMachineReading.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The backups' status in words and symbols, for every place that shows it. It may be built and read on any thread.
struct WatchdogStatus {
    using Formatting = StatusFormatting;

    enum class Tone { normal, attention };
    enum class Badge {
        protected_, // backed up
        inProgress, // a backup runs, and all is well
        attention,  // something needs the user
        unknown,    // the state can't be read
    };

    struct Action {
        enum class Kind { connect, openTimeMachineSettings, openPrivacySettings };

        Kind kind = Kind::openTimeMachineSettings;
        std::string address = {}; // of `connect`

        /// What to open.
        std::string url() const;
        friend bool operator==(const Action&, const Action&) = default;
    };
    struct PrimaryAction {
        std::string title;
        Action action;
        friend bool operator==(const PrimaryAction&, const PrimaryAction&) = default;
    };
    struct DestinationLine {
        std::string name;
        std::string detail;
        friend bool operator==(const DestinationLine&, const DestinationLine&) = default;
    };
    /// When the next automatic backup is expected.
    struct NextBackup {
        std::optional<platform::Time> around; // absent: once the computer is on power
        friend bool operator==(const NextBackup&, const NextBackup&) = default;
    };

    BackupHealth::Verdict verdict = BackupHealth::Verdict::unknown;
    std::string headline;
    std::optional<std::string> subtitle;                   // its parts are joined with " · "
    std::optional<std::string> popoverSubtitle = subtitle; // the popover has a line of its own for the next backup
    std::optional<NextBackup> nextBackup;                  // only while all is backed up
    Tone tone = Tone::normal;
    Badge badge = Badge::unknown;
    std::optional<PrimaryAction> primaryAction;
    std::optional<std::string> actionHint;
    bool needsFullDiskAccess = false;
    std::vector<DestinationLine> destinationLines; // only where there are several destinations
    std::vector<std::string> errorDetails;         // only while the verdict is unknown
    std::string menuBarAccessibilityLabel;
    std::optional<BackupSpan> backupSpan;                   // of the destination that the verdict is about
    bool isBackingUp = false;                               // and not stalled
    std::map<std::string, platform::Time> newestBackups;    // by destination ID; only those that have a backup
    std::map<std::string, std::string> destinationNames;    // by destination ID
    std::optional<BackupSpan::Destination> spanDestination; // where there are several

    friend bool operator==(const WatchdogStatus&, const WatchdogStatus&) = default;

    /// Before the first check has finished.
    static WatchdogStatus checking();
    /// `report` is made from the same reading.
    static WatchdogStatus make(
        const TimeMachineReading& reading, const BackupHealth::Report& report, const Formatting& formatting);

    bool showsMenuBarDot() const { return tone == Tone::attention; }
    /// Whether Time Machine could be read, and has a backup.
    bool isReadableGiven(const std::optional<platform::Time>& latestBackup) const;

    /// What a screen reader says of the header, with the detail that stands below the headline.
    std::string headerAccessibilityLabel(const std::optional<std::string>& detail) const;
    std::string windowHeaderLabel() const { return headerAccessibilityLabel(subtitle); }
    std::string popoverHeaderLabel() const { return headerAccessibilityLabel(popoverSubtitle); }

    /// How far back the backups go; jump and move are those of the status's destination.
    std::optional<BackupSpan::GlanceLine> glanceLine(platform::Time now, const platform::Calendar& calendar,
        const std::optional<BackupSpan::Jump>& jump, const std::optional<BackupSpan::Move>& move,
        const BackupSpan::TimeTexts& texts) const;

    // Lines of the popover; nothing where there is nothing to say, or the facts are missing or too old.

    std::optional<std::string> nextBackupText(
        platform::Time now, const platform::Calendar& calendar, const platform::Locale& locale) const;
    /// `confirmedAt`: when the summary was last known to hold.
    std::optional<std::string> pendingLine(const std::optional<PendingSummary>& summary,
        const std::optional<platform::Time>& latestBackup, const std::optional<platform::Time>& confirmedAt,
        platform::Time now, const platform::Calendar& calendar, const platform::Locale& locale) const;
    static std::optional<std::string> atRiskText(
        const std::optional<std::int64_t>& count, const std::optional<platform::Time>& countedAt, platform::Time now);

    // What other texts share with the status:

    /// A destination's name as a text begins with it; "The backup disk" where it has none.
    static std::string destinationName(const std::optional<std::string>& name, const platform::Locale& locale);
    /// "Copying 42%"
    static std::string progressText(const TMStatus& status);
    /// "14:10", "yesterday 14:10", "Mon 09:00": a moment inside a sentence.
    static std::string dayAndTimePhrase(
        platform::Time date, platform::Time now, const platform::Calendar& calendar, const platform::Locale& locale);
    /// The time of day alone.
    static std::string dayAndTimePhraseAtDate(
        platform::Time date, const platform::Calendar& calendar, const platform::Locale& locale);
    /// A time of day that is already written, as it reads inside a sentence.
    static std::string timePhrase(const std::string& time, platform::Time date, const platform::Calendar& calendar,
        const platform::Locale& locale);
    /// Like `timePhrase`, for a day.
    static std::string dayInSentence(const std::string& day);

    /// Begins the message of an error met while Time Machine's preferences were read.
    static constexpr std::string_view preferencesErrorPrefix = "Preferences: ";
    static bool isPermissionError(std::string_view message);
};

} // namespace corvane

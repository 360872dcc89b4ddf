#include "Corvane/Popover/StatusPopover.h"
#include "CorvaneAppModel/BrowserDestination.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {
namespace {

std::string withPlainSpaces(std::string text)
{
    constexpr std::string_view noBreakSpace = "\u00A0";
    for (std::size_t at = 0; (at = text.find(noBreakSpace, at)) != std::string::npos;)
        text.replace(at, noBreakSpace.size(), " ");
    return text;
}

std::string opensHealthHint()
{
    // tr: VoiceOver hint of a popover line that opens the window on Backup Health.
    return UILanguage::localized("Opens Backup Health in Quillmere");
}

std::string trackingLinkHelp(const std::optional<std::string>& detail)
{
    if (!detail) {
        // tr: Popover tooltip of the change tracking line when it has no detail.
        return UILanguage::localized("Click for Backup Health.");
    }
    // tr: Popover tooltip of the change tracking line. %@: what is wrong, such as “New backups’ changes don’t appear”
    // (no trailing period).
    return UILanguage::localized({"%@. Click for Backup Health.", *detail});
}

PopoverLink::Model trackingLink(const TrackingStatus::PopoverLine& line)
{
    const bool attention = line.tone == TrackingStatus::Tone::attention;
    return {
        .id = "tracking",
        .symbol = attention ? "exclamationmark.triangle.fill" : "info.circle",
        .text = line.text,
        .attention = attention,
        .target = {.page = BrowserDestination::health},
        .accessibility = line.detail ? line.text + ", " + *line.detail : line.text,
        .hint = opensHealthHint(),
        .help = trackingLinkHelp(line.detail),
    };
}

PopoverLink::Model nextBackupLink(const std::string& text)
{
    return {
        .id = "next",
        .symbol = "clock",
        .text = text,
        .target = {.page = BrowserDestination::health},
        .accessibility = withPlainSpaces(text),
        .hint = opensHealthHint(),
        .help = UILanguage::localized(
            // tr: Popover tooltip of the “Next backup around 15:10” line.
            "Estimated from the last backup and Time Machine’s schedule. Click for Backup Health."),
    };
}

PopoverLink::Model pendingLink(const std::string& text)
{
    return {
        .id = "pending",
        .symbol = "doc.badge.clock",
        .text = text,
        .target = {.page = BrowserDestination::notBackedUpYet},
        // tr: VoiceOver label of the popover's pending line. %@: the line, such as “12 documents changed since 07:11”.
        .accessibility = UILanguage::localized({"%@, not backed up yet", withPlainSpaces(text)}),
        // tr: VoiceOver hint of the popover's pending line. “Not backed up yet” is the name of a group in the window's
        // list.
        .hint = UILanguage::localized("Shows them under Not backed up yet in Quillmere"),
        .help = UILanguage::localized(
            // tr: Popover tooltip of the “12 documents changed since 07:11” line.
            "Documents Finder shows that changed since the last backup and aren’t backed up yet. Click to see them in "
            "Quillmere."),
    };
}

PopoverLink::Model riskLink(const std::string& text)
{
    return {
        .id = "risk",
        .symbol = "exclamationmark.triangle",
        .text = text,
        .target = {.page = BrowserDestination::lastCopyAtRisk},
        .accessibility = text,
        // tr: VoiceOver hint of the popover's Last Copy at Risk line. “Last Copy at Risk” is a view of the window.
        .hint = UILanguage::localized("Shows them under Last Copy at Risk in Quillmere"),
        .help = UILanguage::localized(
            // tr: Popover tooltip of the “Last copy of 2 documents at risk” line.
            "Documents no longer on this Mac (or only in the cloud) whose last backed-up copy Time Machine will "
            "remove. Click to see them in Quillmere."),
    };
}

PopoverLink::Model updateLink(const std::string& version, bool hasAccent)
{
    return {
        .id = "update",
        .symbol = "arrow.down.circle",
        // tr: The popover's line when a scheduled check found an update while the application was in the background.
        // It opens the update window, like the menu item “Update Available…”. %@: the new version, such as “1.0.1”.
        .text = UILanguage::localized({"Update available: %@ · Install…", version}),
        .accentSymbol = hasAccent,
        .target = {.kind = PopoverLink::Target::Kind::update},
        // tr: VoiceOver label of the popover's update line. %@: the new version, such as “1.0.1”.
        .accessibility = UILanguage::localized({"Update available: Quillmere %@", version}),
        // tr: VoiceOver hint of the popover's update line.
        .hint = UILanguage::localized("Shows what’s new and installs the update"),
        // tr: Popover tooltip of the update line “Update available: 1.0.1 · Install…”. %@: the new version, such as
        // “1.0.1”.
        .help = UILanguage::localized({"Quillmere %@ is out. Click to see what’s new and install it.", version}),
    };
}

PopoverLink::Model feedbackLink()
{
    // tr: The popover's last line in a beta version; opens a feedback mail to support.
    const std::string text = UILanguage::localized("Beta: tell us what you think");
    return {
        .id = "feedback",
        .symbol = "bubble.left",
        .text = text,
        .target = {.kind = PopoverLink::Target::Kind::feedback},
        .accessibility = text,
        // tr: VoiceOver hint of the popover's beta feedback line.
        .hint = UILanguage::localized("Writes an email to Quillmere support"),
        .help = UILanguage::localized(
            // tr: Popover tooltip of the beta feedback line “Beta: tell us what you think”.
            "Questions, problems, ideas: click to write to support. Your mail lists the app’s version, macOS and the "
            "Mac model, and nothing from your files."),
    };
}

} // namespace

std::vector<PopoverLink::Model> StatusPopover::links() const
{
    // While the backups themselves need attention, change tracking is not worth a line.
    const bool backupsAreFine = status.tone != WatchdogStatus::Tone::attention;
    const std::optional<PopoverLink::Model> tracking =
        backupsAreFine && lines.tracking ? std::optional(trackingLink(*lines.tracking)) : std::nullopt;
    const bool trackingNeedsAttention = tracking && tracking->attention;

    std::vector<PopoverLink::Model> models;
    if (trackingNeedsAttention)
        models.push_back(*tracking);
    if (lines.next)
        models.push_back(nextBackupLink(*lines.next));
    if (lines.pending)
        models.push_back(pendingLink(*lines.pending));
    if (lines.risk)
        models.push_back(riskLink(*lines.risk));
    if (tracking && !trackingNeedsAttention)
        models.push_back(*tracking);
    if (lines.update)
        models.push_back(updateLink(*lines.update, backupsAreFine));
    else if (lines.feedback && isCalm() && !trackingNeedsAttention)
        models.push_back(feedbackLink());
    return models;
}

bool StatusPopover::isCalm() const
{
    const bool isProtected =
        status.badge == WatchdogStatus::Badge::protected_ || status.badge == WatchdogStatus::Badge::inProgress;
    return status.verdict == BackupHealth::Verdict::ok && status.tone != WatchdogStatus::Tone::attention &&
           isProtected && !status.primaryAction && status.errorDetails.empty() && !footerNote();
}

void StatusPopover::handle(const PopoverLink::Model& link, const PopoverActions& actions)
{
    switch (link.target.kind) {
    case PopoverLink::Target::Kind::browser: return actions.openBrowser(link.target.page);
    case PopoverLink::Target::Kind::feedback: return actions.sendFeedback();
    case PopoverLink::Target::Kind::update: return actions.checkForUpdates();
    }
}

} // namespace corvane

/*
 * Builds the support mail on a thread of its own, since gathering the disk diagnostics blocks, and
 * then opens it from the main loop. The finished mail passes between the two as a plain URL
 * string. If that URL can't be opened, the website's support page is opened instead, in the
 * current interface language. A separate check tells whether the bundle's version names a
 * pre-release.
 */
#include "Corvane/Shell/Feedback/Feedback.h"

#include "Corvane/Shell/Feedback/FeedbackMail.h"
#include "Corvane/Shell/Feedback/Website.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Language/Settings.h"
#include "Platform/Threads/MainLoop.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Scanner/ScanDiagnostics.h"

namespace corvane {
namespace {

constexpr double diagnosticsTimeLimit = 7;

/// Blocks.
FeedbackMail makeFeedbackMail(
    const std::optional<BackupScannerStatus>& scan, const std::optional<Pipeline::InvariantCheck>& indexCheck)
{
    const ScanDiagnostics disk = ScanDiagnostics::gather(scan, diagnosticsTimeLimit);
    return {
        .to = platform::Settings::shared().supportAddress,
        .diagnostics = FeedbackMail::Diagnostics::current(),
        .backupDisk = FeedbackMail::backupDiskLines(disk.text(platform::folders::home())),
        .indexCheck = FeedbackMail::indexCheckLines(indexCheck, platform::Time::now()),
    };
}

void openFeedbackMail(const std::string& url)
{
    platform::ui::openURL(url, [](bool isOpened) {
        if (!isOpened)
            platform::ui::openURL(Website::support(UILanguage::currentLanguage()));
    });
}

} // namespace

bool isPreReleaseBuild()
{
    // The version can't change during a run, so it is parsed on the first call only.
    static const bool isPreRelease =
        Website::preReleaseKind(platform::Bundle::main()->info("version").value_or("")).has_value();
    return isPreRelease;
}

void sendFeedback(std::optional<BackupScannerStatus> scan, std::optional<Pipeline::InvariantCheck> indexCheck)
{
    BlockingWork::startThread("Feedback mail", platform::Quality::userInitiated,
        [scan = std::move(scan), indexCheck = std::move(indexCheck)] {
            // The capture's initializer runs here, on the feedback thread: the blocking work is
            // over before the main loop gets the action.
            platform::MainLoop::shared().post(
                [url = makeFeedbackMail(scan, indexCheck).url()] { openFeedbackMail(url); });
        });
}

} // namespace corvane

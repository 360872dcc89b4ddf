#include "Corvane/Shell/Notifier.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Services/Notifications.h"
#include "Sources/Base/UILanguage.h"

#include <cstdio>

namespace corvane {

void Notifier::requestAuthorization()
{
    if (!center_ && UILanguage::isRunningAsApp() && platform::Bundle::main()->info("bundleIdentifier"))
        center_ = std::make_shared<platform::NotificationCenter>();
}

void Notifier::post(const std::string& title, const std::string& body) const
{
    if (center_)
        center_->post(title, body);
    else
        std::fputs(platform::concat("CorvaneWatchdog: ", title, ": ", body, "\n").c_str(), stderr);
}

std::string healthNotificationTitle(const BackupHealth::Report& report)
{
    switch (report.cause) {
    case BackupHealth::Cause::stalled:
        // tr: Notification title: a running backup's progress has stood still for hours.
        return UILanguage::localized("Time Machine backup is stalled");
    case BackupHealth::Cause::unfinishedAttempts:
        // tr: Notification title: several backup attempts in a row didn't finish, though the last backup is recent.
        return UILanguage::localized("Time Machine backups aren’t finishing");
    case BackupHealth::Cause::age: break;
    }
    if (report.verdict == BackupHealth::Verdict::alert) {
        // tr: Notification title: no backup for three days or more, or never.
        return UILanguage::localized("Time Machine has not backed up for days");
    }
    // tr: Notification title: no backup for more than a day.
    return UILanguage::localized("Time Machine backup is overdue");
}

} // namespace corvane

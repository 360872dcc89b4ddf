#include "Platform/Interface/Desktop/Opening.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Services/Installation.h"
#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/ThreadShortage.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QUrl>

namespace platform::ui {
namespace {

constexpr std::string_view timeMachineSettingsLink =
    "x-apple.systempreferences:com.apple.Time-Machine-Settings.extension";
constexpr std::string_view fullDiskAccessLink =
    "x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles";

/// A program that is still running after this many seconds counts as started: xdg-open may stay until the handler
/// exits.
constexpr double startingTime = 3;

bool starts(const std::string& program, const std::vector<std::string>& arguments)
{
    return launchProgram(program, arguments, startingTime).value_or(0) == 0;
}

/// Without this check xdg-open would hand a URL of any scheme to a web browser and report success.
bool hasHandler(const std::string& scheme)
{
    if (scheme == "http" || scheme == "https" || scheme == "file")
        return true;
    const auto found = runProcess("/usr/bin/env", {"xdg-mime", "query", "default", "x-scheme-handler/" + scheme}, 5);
    return found && !trimmed(found->output).empty();
}

/// Blocks for a few seconds.
bool startHandler(const std::string& url)
{
    const std::string scheme = QUrl(QString::fromStdString(url)).scheme().toStdString();
    try {
        if (url == timeMachineSettingsLink)
            return starts(installation::program("timemachine-settings"), {});
        if (scheme == "quillmere") // a second start hands the link to the running instance
            return starts(installation::program(installation::applicationName), {url});
        // A scheme begins with a letter, so the URL can't be taken for an option.
        return !scheme.empty() && hasHandler(scheme) && starts("xdg-open", {url});
    } catch (const std::exception& error) {
        Log("opening").error("a link can't be opened: ", Private{error.what()});
        return false;
    }
}

/// There is no permission to grant here: the file's owner and mode decide.
void explainFullDiskAccess()
{
    runAlert({
        // tr: Alert title, in place of the Full Disk Access settings, which this system doesn't have.
        .title = localized("Time Machine’s settings can’t be read"),
        // tr: Alert text, in place of the Full Disk Access settings: %@ the path of a file.
        .text = localized(
            {"Give your account permission to read this file:\n%@", machine::path(machine::timeMachinePreferences)}),
    });
}

std::string fileURL(const std::string& path)
{
    return "file://" + QByteArray::fromStdString(path).toPercentEncoding("/").toStdString();
}

} // namespace

void openURL(const std::string& url, std::function<void(bool)> answer)
{
    if (!answer)
        answer = [](bool) {};
    if (url == fullDiskAccessLink) {
        MainLoop::shared().post([answer] {
            explainFullDiskAccess();
            answer(true);
        });
        return;
    }
    runOnThread("Open URL", Quality::userInitiated, [url, answer = std::move(answer)] {
        MainLoop::shared().post([answer, isOpened = startHandler(url)] { answer(isOpened); });
    });
}

void revealFile(const std::string& path)
{
    if (!files::info(path))
        return;
    const auto openFolder = [path] { openURL(fileURL(paths::parent(path))); };
    const QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected())
        return openFolder();
    const QString fileManager = QStringLiteral("org.freedesktop.FileManager1");
    QDBusMessage call = QDBusMessage::createMethodCall(
        fileManager, QStringLiteral("/org/freedesktop/FileManager1"), fileManager, QStringLiteral("ShowItems"));
    call << QStringList{QString::fromStdString(fileURL(path))} << QString();
    auto* const watcher = new QDBusPendingCallWatcher(bus.asyncCall(call), QCoreApplication::instance());
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, [watcher, openFolder] {
        watcher->deleteLater();
        if (watcher->isError())
            openFolder();
    });
}

} // namespace platform::ui

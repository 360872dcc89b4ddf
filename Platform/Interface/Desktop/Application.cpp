#include "Platform/Interface/Desktop/Application.h"

#include "Platform/Interface/Desktop/EndingSignals.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/SingleInstance.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/Accessible.h"
#include "Platform/Interface/Nodes/DesktopSettings.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Language/Locale.h"
#include "Platform/Language/Settings.h"
#include "Platform/Services/Installation.h"
#include "Platform/Services/LoginItem.h"
#include "Platform/Threads/Alarm.h"
#include "Platform/Threads/MainLoop.h"

#include <QApplication>
#include <QFile>
#include <QIcon>
#include <QImageReader>
#include <QSessionManager>
#include <QSocketNotifier>
#include <QThreadPool>
#include <QTimer>
#include <QUrl>

#include <optional>

namespace platform::ui {
namespace {

Application* theApplication = nullptr;

/// The icon as pictures in the sizes that window managers ask for; X11 takes no scalable ones.
QIcon loadApplicationIcon()
{
    QIcon icon;
    for (const int side : {16, 32, 48, 72, 144}) {
        QImageReader reader(QFile::decodeName(installation::iconFile().c_str()));
        reader.setScaledSize({side, side});
        icon.addPixmap(QPixmap::fromImage(reader.read()));
    }
    return icon;
}

/// The toolkit fills large areas on threads of its pool and waits for them, for ever if such a thread can't be started
/// at that moment. So the pool has one thread, from now on.
void keepPaintingThread()
{
    QThreadPool& pool = *QThreadPool::globalInstance();
    pool.setMaxThreadCount(1);
    pool.setExpiryTimeout(-1);
    pool.start([] {});
}

std::vector<std::string> linksOnCommandLine()
{
    std::vector<std::string> links;
    for (const QString& argument : QApplication::arguments().mid(1))
        if (!QUrl(argument).scheme().isEmpty())
            links.push_back(argument.toStdString());
    return links;
}

} // namespace

struct Application::Impl {
    Impl(int& count, char** arguments) : application(count, arguments) {}

    /// Has the toolkit's event loop run the main loop's pending actions; called from any thread.
    void drive(double seconds)
    {
        QMetaObject::invokeMethod(
            &application, [this, due = uptime() + seconds] { runPendingAt(due); }, Qt::QueuedConnection);
    }

    void runPendingAt(double due)
    {
        const double wait = due - uptime();
        if (wait <= 0) {
            if (!atOnce.isActive())
                atOnce.start(0);
        } else if (!alarmTime || due < *alarmTime) {
            alarmTime = due;
            alarm.set(wait);
        }
    }

    /// The toolkit's own timers stand still while the computer sleeps.
    void followAlarm()
    {
        QObject::connect(&alarmNotifier, &QSocketNotifier::activated, [this] {
            alarmTime.reset();
            alarm.turnOff();
            atOnce.start(0);
        });
    }

    void followEnvironment() const
    {
        setLayerLocale(environment.locale);
        QApplication::setPalette(paletteFor(environment.colorScheme));
        useInAllWindows(environment);
    }

    void serveSecondStart(const std::vector<std::string>& urls) const
    {
        if (!urls.empty() && events.openURLs)
            events.openURLs(urls);
        else if (urls.empty() && events.reopen)
            events.reopen();
    }

    /// Ends the program without asking.
    void end()
    {
        hasEnded = true;
        saveWindowFrames();
        if (events.willQuit)
            std::exchange(events.willQuit, nullptr)();
        QApplication::exit(0);
    }

    QApplication application;
    QTimer atOnce;
    Alarm alarm;
    QSocketNotifier alarmNotifier{alarm.descriptor(), QSocketNotifier::Read};
    std::optional<double> alarmTime;
    DesktopSettings settings;
    SingleInstance instance{[this](const std::vector<std::string>& urls) { serveSecondStart(urls); }};
    Environment environment;
    Events events;
    Observed<bool> isActive{false};
    ActivationPolicy activationPolicy = ActivationPolicy::accessory;
    bool isDecidingToQuit = false;
    bool hasEnded = false;
};

/// As a Wayland client, a program can't place its windows or bring back one that is minimised or covered, and its
/// dialogs have no border on GNOME. So GNOME and Plasma are reached through Xwayland, or as a Wayland client if no X
/// display opens, unless the user has chosen a platform.
std::unique_ptr<Application::Impl> Application::connect(int& count, char** arguments)
{
    constexpr const char* choice = "QT_QPA_PLATFORM";
    const bool prefersX11 =
        qEnvironmentVariableIsEmpty(choice) && (windowSystem::isDesktop("GNOME") || windowSystem::isDesktop("KDE"));
    if (prefersX11)
        qputenv(choice, "xcb;wayland");
    auto impl = std::make_unique<Impl>(count, arguments);
    if (prefersX11)
        qunsetenv(choice); // the programs that this one starts choose for themselves
    return impl;
}

Application::Application(int& count, char** arguments, const std::string& name) : impl_(connect(count, arguments))
{
    theApplication = this;
    QApplication::setApplicationName(toQt(name));
    QApplication::setApplicationDisplayName(toQt(name));
    QApplication::setDesktopFileName(toQt(Settings::shared().bundleIdentifier + ".desktop"));
    QApplication::setWindowIcon(loadApplicationIcon());
    QApplication::setQuitOnLastWindowClosed(false);   // the status item stays
    QApplication::setStyle(QStringLiteral("Fusion")); // first, since it brings the theme's font
    QApplication::setFont(toQt(Font::body));
    installAccessibility();
    keepPaintingThread();

    impl_->atOnce.setSingleShot(true);
    QObject::connect(&impl_->atOnce, &QTimer::timeout, [] { MainLoop::shared().runPending(); });
    impl_->followAlarm();
    MainLoop::shared().setDriver([impl = impl_.get()](double seconds) { impl->drive(seconds); });

    const Locale locale = Locale::current();
    impl_->environment.locale = locale.identifier();
    impl_->environment.isRightToLeft = locale.isRightToLeft();
    impl_->settings.follow([this](const DesktopSettings::Values& values) {
        changeEnvironment([&](Environment& environment) {
            environment.colorScheme = values.colorScheme;
            environment.reducesMotion = values.reducesMotion;
        });
    });
    impl_->followEnvironment();

    QObject::connect(
        &impl_->application, &QGuiApplication::applicationStateChanged, [this](Qt::ApplicationState state) {
            const bool isActive = state == Qt::ApplicationActive;
            if (impl_->isActive.set(isActive) && isActive && impl_->events.becameActive)
                impl_->events.becameActive();
        });
    // A session manager asks for this at "Save Session" too, so it doesn't mean that the program ends. Starting the
    // program at the next login is the login item's job.
    QObject::connect(&impl_->application, &QGuiApplication::saveStateRequest,
        [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); });
}

Application::~Application()
{
    MainLoop::shared().setDriver(nullptr);
    theApplication = nullptr;
}

Application& Application::shared() { return *theApplication; }

bool Application::exists() { return theApplication != nullptr; }

void Application::setEvents(Events events) { impl_->events = std::move(events); }

int Application::run()
{
    const EndingSignals endingSignals([this] { impl_->end(); });
    impl_->hasEnded = false;
    if (const auto links = linksOnCommandLine(); !links.empty() && impl_->events.openURLs)
        impl_->events.openURLs(links);
    if (impl_->events.didFinishLaunching)
        impl_->events.didFinishLaunching();
    const int exitCode = impl_->hasEnded ? 0 : QApplication::exec();
    impl_->end(); // at logout the toolkit leaves its loop by itself
    return exitCode;
}

void Application::quit()
{
    if (std::exchange(impl_->isDecidingToQuit, true))
        return;
    const QuitAnswer answer = impl_->events.shouldQuit ? impl_->events.shouldQuit() : QuitAnswer::now;
    if (answer != QuitAnswer::later)
        replyToQuit(answer == QuitAnswer::now);
}

void Application::replyToQuit(bool quits)
{
    impl_->isDecidingToQuit = false;
    if (quits)
        impl_->end();
}

bool Application::becomeOnlyInstance(const std::string& busName)
{
    return impl_->instance.claim(busName, {.urls = linksOnCommandLine(), .activates = !wasOpenedAtLogin()});
}

bool Application::wasOpenedAtLogin() const
{
    return QApplication::arguments().contains(QLatin1String(loginitem::argument));
}

bool Application::isActive() const { return impl_->isActive; }

Application::ActivationPolicy Application::activationPolicy() const { return impl_->activationPolicy; }

void Application::setActivationPolicy(ActivationPolicy policy) { impl_->activationPolicy = policy; }

const Environment& Application::environment() const { return impl_->environment; }

void Application::changeEnvironment(const std::function<void(Environment&)>& change)
{
    const Environment before = impl_->environment;
    change(impl_->environment);
    if (before != impl_->environment)
        impl_->followEnvironment();
}

} // namespace platform::ui

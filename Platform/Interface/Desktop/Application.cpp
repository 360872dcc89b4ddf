#include "Platform/Interface/Desktop/Application.h"

#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/Accessible.h"
#include "Platform/Interface/Nodes/DesktopSettings.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Language/Locale.h"
#include "Platform/Threads/MainLoop.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDesktopServices>
#include <QFileInfo>
#include <QTimer>
#include <QUrl>

#include <cmath>

namespace platform::ui {

struct Application::Impl {
    Impl(int& count, char** arguments) : application(count, arguments) {}

    /// Asks the toolkit's loop to run what the main loop has; called from any thread.
    void drive(double seconds)
    {
        QMetaObject::invokeMethod(
            &application,
            [this, seconds] {
                const int wanted = static_cast<int>(std::ceil(seconds * 1000));
                if (!timer.isActive() || timer.remainingTime() > wanted)
                    timer.start(wanted);
            },
            Qt::QueuedConnection);
    }

    QApplication application;
    QTimer timer;
    DesktopSettings settings;
    Environment environment;
    Events events;
    bool isQuitting = false;
};

namespace {
Application* theApplication = nullptr;
}

Application::Application(int& count, char** arguments, const std::string& name)
    : impl_(std::make_unique<Impl>(count, arguments))
{
    theApplication = this;
    QApplication::setApplicationName(toQt(name));
    QApplication::setApplicationDisplayName(toQt(name));
    QApplication::setQuitOnLastWindowClosed(false); // the status item stays
    QApplication::setFont(toQt(Font::body));
    QApplication::setStyle(QStringLiteral("Fusion"));
    QApplication::setPalette(paletteFor(impl_->environment.colorScheme));
    installAccessibility();
    impl_->timer.setSingleShot(true);
    QObject::connect(&impl_->timer, &QTimer::timeout, [] { MainLoop::shared().runPending(); });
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
    QObject::connect(
        &impl_->application, &QGuiApplication::applicationStateChanged, [this](Qt::ApplicationState state) {
            if (state == Qt::ApplicationActive && impl_->events.becameActive)
                impl_->events.becameActive();
        });
    QObject::connect(&impl_->application, &QGuiApplication::commitDataRequest, [this] { // the session ends
        if (impl_->events.willQuit)
            std::exchange(impl_->events.willQuit, nullptr)();
    });
}

Application::~Application()
{
    MainLoop::shared().setDriver(nullptr);
    theApplication = nullptr;
}

Application& Application::shared() { return *theApplication; }

int Application::run() { return QApplication::exec(); }

void Application::quit()
{
    if (std::exchange(impl_->isQuitting, true))
        return;
    const QuitAnswer answer = impl_->events.shouldQuit ? impl_->events.shouldQuit() : QuitAnswer::now;
    if (answer != QuitAnswer::later)
        replyToQuit(answer == QuitAnswer::now);
}

void Application::replyToQuit(bool quits)
{
    impl_->isQuitting = false;
    if (!quits)
        return;
    if (impl_->events.willQuit)
        std::exchange(impl_->events.willQuit, nullptr)();
    QApplication::exit(0);
}

void Application::setEvents(Events events) { impl_->events = std::move(events); }

const Environment& Application::environment() const { return impl_->environment; }

void Application::changeEnvironment(const std::function<void(Environment&)>& change)
{
    const Environment before = impl_->environment;
    change(impl_->environment);
    if (before == impl_->environment)
        return;
    QApplication::setPalette(paletteFor(impl_->environment.colorScheme));
    useInAllWindows(impl_->environment);
}

bool openURL(const std::string& url) { return QDesktopServices::openUrl(QUrl(toQt(url))); }

void revealFile(const std::string& path)
{
    const QString file = QFile::decodeName(path.c_str());
    if (!QFileInfo::exists(file) && !QFileInfo(file).isSymLink())
        return;
    QDBusMessage call = QDBusMessage::createMethodCall(QStringLiteral("org.freedesktop.FileManager1"),
        QStringLiteral("/org/freedesktop/FileManager1"), QStringLiteral("org.freedesktop.FileManager1"),
        QStringLiteral("ShowItems"));
    call << QStringList{QString::fromLatin1(QUrl::fromLocalFile(file).toEncoded())} << QString();
    const QDBusConnection bus = QDBusConnection::sessionBus();
    if (bus.isConnected() && bus.call(call, QDBus::Block, 1000).type() == QDBusMessage::ReplyMessage)
        return;
    QDesktopServices::openUrl(QUrl::fromLocalFile(QFileInfo(file).absolutePath()));
}

} // namespace platform::ui

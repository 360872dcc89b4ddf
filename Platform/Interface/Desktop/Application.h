#pragma once

#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Interface/Environment.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform::ui {

/// The process's connection to the desktop: event loop, life cycle and the environment of all windows. There is one per
/// process, created on the main thread before any window. It drives `MainLoop`. The application proper gets its
/// `Application` from `launchApplication` (Launch.h); tools and tests construct one directly.
class Application {
public:
    /// `name` is the name that people see.
    Application(int& count, char** arguments, const std::string& name);
    ~Application();
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;
    static Application& shared();
    /// False in programs and tests that only draw views into pictures.
    static bool exists();

    /// All are called on the main thread, and only from inside `run` or `quit`.
    enum class QuitAnswer { now, later, cancel };
    struct Events {
        /// Once, when the event loop starts.
        std::function<void()> didFinishLaunching;
        /// Links from the command line (before `didFinishLaunching`) or handed over by a second start (after it).
        std::function<void(const std::vector<std::string>& urls)> openURLs;
        /// The user started the program a second time, without a link: the main window should open.
        std::function<void()> reopen;
        /// Asked by `quit`. `later` waits for `replyToQuit`. Not asked on SIGTERM, SIGINT, SIGHUP or at logout.
        std::function<QuitAnswer()> shouldQuit;
        /// Once, right before `run` returns, whatever ended the program.
        std::function<void()> willQuit;
        /// One of the program's windows got the keyboard focus from another program.
        std::function<void()> becameActive;
    };
    void setEvents(Events events);

    /// Runs the event loop until the program quits, and returns the exit code.
    int run();
    /// Asks `shouldQuit` and acts on the answer. Does nothing while an earlier request is undecided.
    void quit();
    void replyToQuit(bool quits);

    /// Makes this process the only instance with this session bus name. False: another process has the name and has
    /// been handed this one's command line, so this one should exit. True without a session bus.
    bool becomeOnlyInstance(const std::string& busName);
    /// Whether the login item started this process.
    bool wasOpenedAtLogin() const;

    /// Whether one of the program's windows has the keyboard focus. Observed: a view that reads it follows it.
    bool isActive() const;

    /// Whether the program counts as an ordinary one or lives in the status bar alone. Desktops here list windows
    /// rather than programs, so the policy is only recorded.
    enum class ActivationPolicy { regular, accessory };
    ActivationPolicy activationPolicy() const;
    void setActivationPolicy(ActivationPolicy policy);

    /// The environment that every window starts from: locale, colour scheme, reduced motion. Windows follow a change,
    /// and the layer's and the toolkit's own texts follow the locale's language.
    const Environment& environment() const;
    void changeEnvironment(const std::function<void(Environment&)>& change);

private:
    struct Impl;
    static std::unique_ptr<Impl> connect(int& count, char** arguments);
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui

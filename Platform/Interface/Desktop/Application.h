#pragma once

#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Menus.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform::ui {

/// The program as its desktop sees it. One a process, made on the main thread before any window; it drives the main
/// loop.
class Application {
public:
    Application(int& count, char** arguments, const std::string& name);
    ~Application();
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;
    static Application& shared();

    /// Until the program quits; gives its exit code.
    int run();

    /// Asks `shouldQuit`, which may put it off: `later` waits for `replyToQuit`.
    enum class QuitAnswer { now, later, cancel };
    void quit();
    void replyToQuit(bool quits);

    struct Events {
        std::function<QuitAnswer()> shouldQuit;
        std::function<void()> willQuit;
        std::function<void()> becameActive;
    };
    void setEvents(Events events);

    /// What every window starts from: language, light or dark, reduced motion. Windows follow a change.
    const Environment& environment() const;
    void changeEnvironment(const std::function<void(Environment&)>& change);

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

/// Opens a URL, or a file, with the program that the desktop has for it.
bool openURL(const std::string& url);
/// Shows an item, selected, in the desktop's file manager; a missing one does nothing.
void revealFile(const std::string& path);

} // namespace platform::ui

#pragma once

#include <string>
#include <vector>

namespace corvane {

/// What is known about a launch. It is gathered before the engine starts, since the engine creates the store.
struct LaunchFacts {
    bool windowOpenedBefore = false; // an earlier launch has set `FirstStart::key`
    bool storeExisted = false;
    bool launchedAsLoginItem = false;
    bool linkWaiting = false; // a deep link will open the window anyway
};

/// The browser window opens by itself once, for a user who is new to the application.
struct FirstStart {
    static constexpr const char* key = "didOpenWindowOnFirstStart";

    static bool shouldOpenWindow(const LaunchFacts& launch)
    {
        return !launch.windowOpenedBefore && !launch.storeExisted && !launch.linkWaiting && !launch.launchedAsLoginItem;
    }
};

/// For a new user the application turns "Open at Login" on by itself, as soon as it runs from where it is installed.
struct OpenAtLoginDefault {
    static constexpr const char* decidedKey = "didDecideOpenAtLoginOnFirstStart";
    static constexpr const char* deferredKey = "openAtLoginDeferredUntilInstalled";

    enum class Decision {
        ignore,              // do nothing now
        settle,              // record that the question is settled, and register nothing
        deferUntilInstalled, // remember that registering is due
        register_,
    };
    struct Situation {
        bool isScratchStore = false;
        bool decided = false;  // the flag under `decidedKey`
        bool deferred = false; // the flag under `deferredKey`
        bool installed = false;
    };

    static Decision decide(const Situation& situation, const LaunchFacts& launch);
    static bool mayRegister(bool isScratchStore, bool decided) { return !isScratchStore && !decided; }
    /// Whether the bundle lies below one of the folders. The caller has resolved the links in all paths.
    static bool isInstalled(const std::string& bundlePath, const std::vector<std::string>& applicationFolders);
};

} // namespace corvane

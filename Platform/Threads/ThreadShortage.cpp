/*
 * Starts threads and, where the system has none to give, has the main loop try again every half
 * second.
 */
#include "Platform/Threads/ThreadShortage.h"

#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/Thread.h"

#include <system_error>
#include <utility>

namespace platform {

void runOnThread(std::string name, Quality quality, Action body)
{
    // Passes copies to startThread, since a failed attempt needs name and body again.
    startWhenPossible(
        [name = std::move(name), quality, body = std::move(body)] { startThread(name, quality, body).detach(); });
}

void startWhenPossible(Action start)
{
    constexpr double pause = 0.5; // seconds
    try {
        start();
    } catch (const std::system_error&) {
        MainLoop::shared().postAfter(pause, [start = std::move(start)] { startWhenPossible(start); });
    }
}

} // namespace platform

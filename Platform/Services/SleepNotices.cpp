/*
 * Listens on the system bus for logind's signals about sleep and shutdown and posts the matching
 * handlers to the caller's executor. The constructor subscribes first and starts the thread only
 * if that worked. From then on, only this thread uses the bus, and the signal callbacks run on it,
 * within sd_bus_process. Between signals it keeps a delay lock, so that a shutdown waits for the
 * handler.
 */
#include "Platform/Services/SleepNotices.h"

#include "Platform/Services/LoginManager.h"
#include "Platform/Threads/Thread.h"

#include <array>
#include <cerrno>
#include <poll.h>
#include <sys/eventfd.h>

namespace platform {

struct SleepNotices::State {
    Executor::Poster post;
    Handlers handlers;
    bus::Connection bus = bus::system();
    Descriptor stop{::eventfd(0, EFD_CLOEXEC)};
    std::shared_ptr<Descriptor> powerOffDelay; // lets go when the last handler that holds it has run
    std::thread thread;

    bool subscribe()
    {
        using namespace loginmanager;
        return bus && stop &&
               ::sd_bus_match_signal(
                   bus.get(), nullptr, service, object, interface, "PrepareForSleep", onSleep, this) >= 0 &&
               ::sd_bus_match_signal(
                   bus.get(), nullptr, service, object, interface, "PrepareForShutdown", onPowerOff, this) >= 0;
    }

    void delayPowerOff()
    {
        // If the lock is refused, the pointer holds an empty descriptor: the handler still runs,
        // but the shutdown doesn't wait for it.
        powerOffDelay = std::make_shared<Descriptor>(
            loginmanager::inhibit(bus.get(), "shutdown", "Saves what the widget shows", "delay"));
    }

    /// Both signals come with true before, and with false afterwards.
    static bool isBefore(sd_bus_message* signal)
    {
        // An int, since sd-bus stores a D-Bus boolean in four bytes and would write past a bool.
        int before = 0;
        return ::sd_bus_message_read(signal, "b", &before) >= 0 && before != 0;
    }

    static int onSleep(sd_bus_message* signal, void* context, sd_bus_error*)
    {
        State& state = *static_cast<State*>(context);
        if (!isBefore(signal) && state.handlers.didWake)
            state.post(state.handlers.didWake);
        return 0;
    }

    static int onPowerOff(sd_bus_message* signal, void* context, sd_bus_error*)
    {
        State& state = *static_cast<State*>(context);
        if (!isBefore(signal)) {
            // The previous lock has gone to the posted handler, so the next shutdown needs a new
            // one.
            state.delayPowerOff(); // it was called off
        } else if (state.handlers.willPowerOff) {
            // The lock is moved out of the state, not copied: a copy left there would hold up the
            // shutdown after the handler has finished.
            state.post([handler = state.handlers.willPowerOff, delay = std::move(state.powerOffDelay)] { handler(); });
        }
        return 0;
    }

    void listen()
    {
        delayPowerOff();
        std::array<pollfd, 2> waited{{{::sd_bus_get_fd(bus.get()), POLLIN, 0}, {stop.get(), POLLIN, 0}}};
        while (waited[1].revents == 0) {
            int result = 0;
            // Empties the connection's own queue before each wait. Messages that sd-bus has
            // already read, for example during the call that takes the lock, no longer wake poll.
            while ((result = ::sd_bus_process(bus.get(), nullptr)) > 0) {
            }
            if (result < 0 || (::poll(waited.data(), waited.size(), -1) < 0 && errno != EINTR))
                return;
        }
    }
};

SleepNotices::SleepNotices(Executor& executor, Handlers handlers)
    : state_(std::make_unique<State>(State{executor.poster(), std::move(handlers)}))
{
    if (state_->subscribe())
        state_->thread = startThread("sleep notices", Quality::utility, [state = state_.get()] { state->listen(); });
}

SleepNotices::~SleepNotices()
{
    if (!isWatching())
        return;
    ::eventfd_write(state_->stop.get(), 1);
    // The thread uses the state through a plain pointer, so it has to end before the state is
    // destroyed.
    state_->thread.join();
}

bool SleepNotices::isWatching() const { return state_->thread.joinable(); }

} // namespace platform

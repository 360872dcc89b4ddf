/*
 * Turns signals into calls on the event loop. The handler only sets a flag and writes to an
 * eventfd; a notifier watching that descriptor then runs `received` as ordinary code. The
 * constructor keeps the former signal actions, and the destructor puts them back.
 */
#include "Platform/Interface/Desktop/EndingSignals.h"

#include "Platform/Foundation/Process.h"

#include <QSocketNotifier>

#include <cerrno>
#include <csignal>
#include <map>
#include <sys/eventfd.h>

namespace platform::ui {
namespace {

/// Never closed: a handler may be running on another thread at any time.
int signalEvent = -1;

void noteSignal(int)
{
    isToldToEnd.test_and_set();
    // The interrupted code may be about to read `errno`, which the write can change.
    const int error = errno;
    ::eventfd_write(signalEvent, 1);
    errno = error;
}

} // namespace

struct EndingSignals::State {
    QSocketNotifier notifier{signalEvent, QSocketNotifier::Read};
    std::map<int, struct sigaction> formerActions;
};

EndingSignals::EndingSignals(std::function<void()> received)
{
    if (signalEvent < 0)
        signalEvent = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (signalEvent < 0)
        return;
    state_ = std::make_unique<State>();
    QObject::connect(&state_->notifier, &QSocketNotifier::activated, [received = std::move(received)] {
        // Reading resets the counter, so signals that arrive close together can share a call:
        // after two writes `count` is 2 and `received` runs once.
        if (eventfd_t count = 0; ::eventfd_read(signalEvent, &count) == 0)
            received();
    });
    struct sigaction action {};
    action.sa_handler = noteSignal;
    action.sa_flags = SA_RESTART;
    for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction& former = state_->formerActions[number];
        ::sigaction(number, nullptr, &former);
        if (former.sa_handler != SIG_IGN)
            ::sigaction(number, &action, nullptr);
    }
}

EndingSignals::~EndingSignals()
{
    if (state_)
        for (const auto& [number, former] : state_->formerActions)
            ::sigaction(number, &former, nullptr);
}

} // namespace platform::ui

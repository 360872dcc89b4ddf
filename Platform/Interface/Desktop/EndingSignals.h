#pragma once

#include <functional>
#include <memory>

namespace platform::ui {

/// While it exists, SIGTERM, SIGINT and SIGHUP call `received` on the main thread's event loop instead of killing the
/// process. A signal that the process was started to ignore (nohup) stays ignored. One at a time.
class EndingSignals {
public:
    explicit EndingSignals(std::function<void()> received);
    ~EndingSignals();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform::ui

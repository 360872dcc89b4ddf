#pragma once

#include "Platform/Threads/Executor.h"

#include <memory>

namespace platform {

/// The main thread's loop. A program without windows runs it itself (`run`); one with windows lets Qt's event loop
/// drive it through `setDriver`.
class MainLoop final : public Executor {
public:
    static MainLoop& shared();

    void post(Action action) override;
    void postAfter(double seconds, Action action, double leeway = 0) override;
    Poster poster() override;

    /// Runs actions on the calling thread until `quit`.
    void run();
    void quit();
    /// Runs what is due now and returns. For tests and for programs that wait for one answer.
    void runPending();

    /// Called, from any thread, whenever there is work: the driver arranges that `runPending` is called on the main
    /// thread after `seconds`, in which time asleep counts. A null driver hands control back to `run`.
    using Driver = std::function<void(double seconds)>;
    void setDriver(Driver driver);

    /// Whether this is the thread that runs the loop.
    bool isCurrent() const;

private:
    MainLoop();
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform

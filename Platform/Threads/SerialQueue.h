#pragma once

#include "Platform/Threads/Executor.h"

#include <memory>
#include <string>

namespace platform {

/// Actions of one queue run one at a time, in their order, on a thread of the queue's own.
/// Its destructor waits for the action that is running and for those already posted; delayed ones that are not due, and
/// those posted from then on, are dropped. It must not be destroyed by an action of its own.
class SerialQueue final : public Executor {
public:
    explicit SerialQueue(std::string label, Quality quality = Quality::standard);
    ~SerialQueue() override;
    SerialQueue(const SerialQueue&) = delete;
    SerialQueue& operator=(const SerialQueue&) = delete;

    void post(Action action) override;
    void postAfter(double seconds, Action action, double leeway = 0) override;
    Poster poster() override;

    /// Runs `action` after all earlier actions and waits for it, rethrowing its exception. Never call it from the queue
    /// itself.
    void run(const Action& action);

    const std::string& label() const;
    Quality quality() const;

private:
    void start();

    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform

#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Scanner/IdleSleepPreventing.h"

namespace corvane {

/// Asks the system on a queue of its own, since that may take a while.
class LiveIdleSleepAssertion final : public IdleSleepPreventing {
public:
    LiveIdleSleepAssertion();

    void setHeld(bool isHeld) override;

private:
    platform::Descriptor held_; // used by the queue alone
    platform::SerialQueue queue_;
};

} // namespace corvane

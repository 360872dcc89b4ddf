#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Scanner/IdleSleepPreventing.h"

namespace corvane {

/// Takes the system's sleep inhibitor on a private queue, since the call may block.
class LiveIdleSleepAssertion final : public IdleSleepPreventing {
public:
    LiveIdleSleepAssertion();

    void setHeld(bool isHeld) override;

private:
    platform::Descriptor held_; // used by the queue alone
    platform::SerialQueue queue_;
};

} // namespace corvane

#include "Sources/Scanner/LiveIdleSleepAssertion.h"

#include "Platform/Language/Settings.h"
#include "Platform/Services/IdleSleep.h"

#include <system_error>

namespace corvane {

LiveIdleSleepAssertion::LiveIdleSleepAssertion()
    : queue_(platform::Settings::shared().bundleIdentifier + ".backfill.sleep", platform::Quality::utility)
{}

void LiveIdleSleepAssertion::setHeld(bool isHeld)
{
    const auto change = [this, isHeld] {
        if (!isHeld)
            held_.close();
        else if (!held_)
            held_ = platform::preventIdleSleep("Quillmere scans older backups");
    };
    try {
        queue_.post(change);
    } catch (const std::system_error&) {
        // No thread can be started now: the computer may sleep during this scan.
    }
}

} // namespace corvane

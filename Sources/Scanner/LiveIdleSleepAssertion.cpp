#include "Sources/Scanner/LiveIdleSleepAssertion.h"

#include "Platform/Language/Settings.h"
#include "Platform/Services/IdleSleep.h"

namespace corvane {

LiveIdleSleepAssertion::LiveIdleSleepAssertion()
    : queue_(platform::Settings::shared().bundleIdentifier + ".backfill.sleep", platform::Quality::utility)
{}

void LiveIdleSleepAssertion::setHeld(bool isHeld)
{
    queue_.post([this, isHeld] {
        if (!isHeld)
            held_.close();
        else if (!held_)
            held_ = platform::preventIdleSleep("Quillmere scans older backups");
    });
}

} // namespace corvane

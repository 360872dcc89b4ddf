/*
 * Takes readings of the awake clock and measures the time between two of them, falling back to the
 * time since boot where they can't be subtracted.
 */
#include "WidgetModel/WidgetClock.h"

#include "Platform/Services/BootSession.h"

namespace corvane {

WidgetClock WidgetClock::current()
{
    auto session = platform::bootSessionID();
    if (session && session->empty())
        session.reset();
    return {platform::awakeTime(), std::move(session)};
}

double WidgetClock::awake(const WidgetClock& earlier) const
{
    // An unknown session doesn't count as another one: 5900 after 5000 is then 900.
    const bool isOtherSession = bootSession && earlier.bootSession && bootSession != earlier.bootSession;
    if (isOtherSession || earlier.uptime > uptime)
        return uptime > 0 ? uptime : 0;
    return uptime - earlier.uptime;
}

} // namespace corvane

/*
 * Sends desktop notifications over the user's bus from a queue of its own, so that a slow or
 * absent service doesn't hold up the caller. post() hands the texts to that queue, where the state
 * appends them to a list and delivers from its front. What can't be delivered stays in the list,
 * and a timer tries again.
 */
#include "Platform/Services/Notifications.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Settings.h"
#include "Platform/Services/Bus.h"
#include "Platform/Services/Installation.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Threads/ThreadShortage.h"

#include <cerrno>
#include <deque>
#include <string_view>
#include <utility>

namespace platform {
namespace {

constexpr const char* notificationService = "org.freedesktop.Notifications";
constexpr const char* notificationObject = "/org/freedesktop/Notifications";

// A failed call counts as no, and the body is then sent unescaped.
bool readsMarkup(sd_bus* bus)
{
    sd_bus_message* received = nullptr;
    const int result = ::sd_bus_call_method(
        bus, notificationService, notificationObject, notificationService, "GetCapabilities", nullptr, &received, "");
    const bus::Message answer(received);
    if (result < 0 || ::sd_bus_message_enter_container(answer.get(), 'a', "s") < 0)
        return false;
    const char* capability = nullptr;
    while (::sd_bus_message_read(answer.get(), "s", &capability) > 0) {
        if (std::string_view(capability) == "body-markup")
            return true;
    }
    return false;
}

// Goes over the text once and appends to a new string, so the ampersands of inserted entities
// aren't escaped again.
std::string withoutMarkup(const std::string& text)
{
    std::string escaped;
    for (const char character : text) {
        if (character == '&')
            escaped += "&amp;";
        else if (character == '<')
            escaped += "&lt;";
        else if (character == '>')
            escaped += "&gt;";
        else
            escaped += character;
    }
    return escaped;
}

struct Notification {
    std::string title;
    std::string body;
};

/// False if no service took the notification. Blocks for a few seconds at most.
bool deliver(const Notification& notification)
{
    const bus::Connection bus = bus::user();
    if (!bus)
        return false;
    // D-Bus takes only valid UTF-8 in strings. A bad byte would make each attempt fail and hold up
    // the notifications behind this one.
    const std::string text = repairedUTF8(notification.body);
    const std::string shown = readsMarkup(bus.get()) ? withoutMarkup(text) : text;
    constexpr int serversChoice = -1; // of how long it is shown
    // The 0u is the ID of the notification to replace, zero for none. After the body come the
    // lengths of two arrays: no actions, and one hint, which links the notification to the desktop
    // entry.
    const int result = ::sd_bus_call_method(bus.get(), notificationService, notificationObject, notificationService,
        "Notify", nullptr, nullptr, "susssasa{sv}i", installation::applicationName, 0u,
        repairedUTF8(installation::iconFile()).c_str(), repairedUTF8(notification.title).c_str(), shown.c_str(), 0, 1,
        "desktop-entry", "s", Settings::shared().bundleIdentifier.c_str(), serversChoice);
    return result >= 0 || result == -ETIMEDOUT; // a slow service still shows it, and would show a second try too
}

} // namespace

struct NotificationCenter::State {
    void add(Notification notification)
    {
        constexpr std::size_t mostKept = 20;
        // With 20 waiting, the oldest makes room for the new one.
        if (waiting.size() == mostKept)
            waiting.pop_front();
        waiting.push_back(std::move(notification));
        deliverWaiting();
    }

    void deliverWaiting()
    {
        // Stops at the first failure and removes an entry only after its delivery, which keeps the
        // order.
        while (!waiting.empty() && deliver(waiting.front()))
            waiting.pop_front();
        // The exchange sets the flag and returns its old value, so three posts without a service
        // still lead to one timer, not three.
        if (waiting.empty() || std::exchange(isRetryScheduled, true))
            return;
        queue.postAfter(retryInterval, [this] {
            // Cleared before the attempt, so that another failure can schedule the next retry.
            isRetryScheduled = false;
            deliverWaiting();
        });
    }

    double retryInterval;
    std::shared_ptr<bool> lifetime = std::make_shared<bool>();
    std::deque<Notification> waiting = {}; // used on the queue only, like the flag
    bool isRetryScheduled = false;
    SerialQueue queue{"notifications", Quality::utility}; // last, so that it ends first
};

NotificationCenter::NotificationCenter(double retryInterval) : state_(new State{retryInterval}) {}

NotificationCenter::~NotificationCenter() = default;

void NotificationCenter::post(std::string title, std::string body)
{
    State* const state = state_.get();
    const Notification notification{std::move(title), std::move(body)};
    // The weak pointer expires with the state, so a closure that runs after the destructor leaves
    // the plain pointer alone.
    startWhenPossible([state, notification, lifetime = std::weak_ptr(state->lifetime)] {
        if (!lifetime.expired())
            state->queue.post([state, notification] { state->add(notification); });
    });
}

} // namespace platform

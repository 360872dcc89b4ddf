#include "Platform/Services/Notifications.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Services/Bus.h"

#include <string_view>

namespace platform {
namespace {

constexpr const char* notificationService = "org.freedesktop.Notifications";
constexpr const char* notificationObject = "/org/freedesktop/Notifications";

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

} // namespace

bool postNotification(const std::string& title, const std::string& body)
{
    const bus::Connection bus = bus::user();
    if (!bus)
        return false;
    const std::string text = repairedUTF8(body);
    const std::string shown = readsMarkup(bus.get()) ? withoutMarkup(text) : text;
    constexpr int serversChoice = -1; // how long it is shown
    return ::sd_bus_call_method(bus.get(), notificationService, notificationObject, notificationService, "Notify",
               nullptr, nullptr, "susssasa{sv}i", "Quillmere", 0u, "", repairedUTF8(title).c_str(), shown.c_str(), 0, 0,
               serversChoice) >= 0;
}

} // namespace platform

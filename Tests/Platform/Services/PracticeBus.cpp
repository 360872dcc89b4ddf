/*
 * Starts a private dbus-daemon, points both bus address variables at it and answers method calls
 * there from a background thread. The connection is opened only once the variables are set, and
 * the thread starts last. From then on serve(), emit() and the destructor share the connection and
 * the ending flag through one lock. The thread has to be joined before the connection is dropped.
 */
#include "Tests/Platform/Services/PracticeBus.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <stdexcept>

using namespace platform;

namespace {

int onMessage(sd_bus_message* message, void* context, sd_bus_error*)
{
    const auto& answers = *static_cast<const std::map<std::string, PracticeBus::Answer>*>(context);
    const char* member = ::sd_bus_message_get_member(message);
    const auto answer = answers.find(member ? member : "");
    // Zero leaves the message to sd-bus's further handling, one marks it as answered. Signals and
    // replies pass through this filter too, hence the check for a method call.
    if (answer == answers.end() || ::sd_bus_message_is_method_call(message, nullptr, nullptr) <= 0)
        return 0;
    answer->second(message);
    return 1;
}

} // namespace

PracticeBus::PracticeBus(std::vector<std::string> names, std::map<std::string, Answer> answers)
    : answers_(std::move(answers))
{
    FILE* output = ::popen("dbus-daemon --session --fork --print-address=1 --print-pid=1", "r");
    char address[512] = "";
    if (!output || std::fscanf(output, "%511s %d", address, &daemon_) != 2)
        throw std::runtime_error("there is no dbus-daemon");
    ::pclose(output);
    system_ = std::make_unique<TestVariable>("DBUS_SYSTEM_BUS_ADDRESS", address);
    user_ = std::make_unique<TestVariable>("DBUS_SESSION_BUS_ADDRESS", address);

    bus_ = bus::user();
    for (const std::string& name : names)
        ::sd_bus_request_name(bus_.get(), name.c_str(), 0);
    ::sd_bus_add_filter(bus_.get(), nullptr, onMessage, &answers_);
    thread_ = std::thread([this] { serve(); });
}

PracticeBus::~PracticeBus()
{
    {
        const std::lock_guard guard(lock_);
        isEnding_ = true;
    }
    thread_.join();
    bus_.reset();
    ::kill(daemon_, SIGTERM);
}

void PracticeBus::emit(const char* object, const char* interface, const char* signal, bool value)
{
    const std::lock_guard guard(lock_);
    ::sd_bus_emit_signal(bus_.get(), object, interface, signal, "b", value ? 1 : 0);
    ::sd_bus_flush(bus_.get());
}

void PracticeBus::serve()
{
    for (;;) {
        {
            const std::lock_guard guard(lock_);
            if (isEnding_)
                return;
            while (::sd_bus_process(bus_.get(), nullptr) > 0) {
            }
        }
        // Sleeps outside the lock, so that emit() and the destructor get their turn.
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
}

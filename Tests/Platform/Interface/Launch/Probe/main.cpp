#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Launch.h"

#include <fstream>
#include <unistd.h>

using namespace platform;

/// launch-probe LOG INSTANCE [ARGUMENT...]: an application that only writes its events to LOG, a line each, after a
/// first line with its process ID.
int main(int count, char** arguments)
{
    if (count < 3)
        return 64;
    const std::string logFile = arguments[1];
    const auto application = ui::launchApplication(count, arguments, {.name = "Probe", .instance = arguments[2]});
    if (!application)
        return 0;
    std::ofstream log(logFile, std::ios::app);
    log << ::getpid() << std::endl;
    application->setEvents({
        .didFinishLaunching = [&] { log << "launched" << std::endl; },
        .openURLs = [&](const std::vector<std::string>& urls) { log << join(urls, " ") << std::endl; },
        .reopen = [&] { log << "reopen" << std::endl; },
        .shouldQuit = [] { return ui::Application::QuitAnswer::cancel; },
        .willQuit =
            [&] {
                events::currentEventID(); // starts the event service where it may
                log << "will quit" << std::endl;
            },
    });
    return application->run();
}

// The settings pane that "Open Time Machine Settings…" leads to. One runs for each machine; it ends with its window.

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Language/Settings.h"
#include "Platform/Machine/timemachine-settings/PaneModel.h"
#include "Platform/Machine/timemachine-settings/PaneView.h"
#include "Platform/Services/Installation.h"

using namespace platform;

int main(int count, char** arguments)
{
    ui::Application application(count, arguments, installation::applicationName);
    if (!application.becomeOnlyInstance(
            concat(Settings::shared().bundleIdentifier, ".TimeMachine", fnv1a64(machine::root()))))
        return 0;
    timemachine::PaneModel model;
    // tr: Title of the window with the settings for backups.
    ui::Window window(timemachine::PaneView{&model}, {.title = ui::localized("Time Machine Settings")});
    window.setEvents({.closed = [&] { application.quit(); }});
    application.setEvents({.reopen = [&] { window.show(); }});
    window.show();
    return application.run();
}

#include "Corvane/Main/CorvaneWatchdogApp.h"
#include "Corvane/Shell/LoginItem.h"
#include "Platform/Interface/Desktop/Launch.h"
#include "Platform/Language/Defaults.h"
#include "Platform/Services/DesktopEntry.h"
#include "Platform/Services/Installation.h"
#include "Sources/Base/StoreLocation.h"

#include <cstdlib>
#include <string_view>

using namespace corvane;

namespace {

/// There is one instance of the application for each store.
std::string instanceName()
{
    if (!PipelineService::isScratchStore())
        return "";
    const std::optional<std::string>& store = PipelineService::storeURL();
    return store ? StoreLocation::canonicalPath(*store) : "no store";
}

} // namespace

int main(int count, char** arguments)
{
    if (LoginItem::isInstalled())
        platform::desktopentry::followInstallation();
    if (count == 2 && arguments[1] == std::string_view("--update-desktop-entries")) // as "./install" does
        return EXIT_SUCCESS;
    if (PipelineService::isScratchStore())
        platform::Defaults::keepStandardInMemory(); // also where the windows were
    const auto application = platform::ui::launchApplication(
        count, arguments, {.name = platform::installation::applicationName, .instance = instanceName()});
    if (!application)
        return EXIT_SUCCESS;

    CorvaneWatchdogApp app(*application);
    // The delegate has stopped what must stop in order. No destructor runs: it would wait for an index run or a hanging
    // `tmutil`, and whatever those write is a transaction.
    std::_Exit(application->run());
}

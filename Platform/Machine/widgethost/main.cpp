/*
 * Reads the command line and either shows the widgets on the desktop or draws them into a folder.
 * The number of arguments is compared exactly, so extra words lead to the usage text and exit code
 * 64. Exceptions from either way end here, with exit code 1.
 */
#include "Platform/Machine/widgethost/Desktop.h"
#include "Platform/Machine/widgethost/Pictures.h"

#include <cstdio>
#include <exception>
#include <string_view>

using platform::ui::WidgetRenderingMode;

/// widgethost [--accented|--vibrant]    shows widgets on the desktop, in full colour or in one colour
/// widgethost --pictures FOLDER         draws them into the folder
int main(int count, char** arguments)
{
    const std::string_view option = count > 1 ? arguments[1] : "";
    try {
        // "--pictures" without a folder matches no case below either and ends at the usage text.
        if (option == "--pictures" && count == 3) {
            widgethost::drawPictures(arguments[2]);
            return 0;
        }
        if (count == 1)
            return widgethost::showOnDesktop(count, arguments, WidgetRenderingMode::fullColor);
        if (count == 2 && option == "--accented")
            return widgethost::showOnDesktop(count, arguments, WidgetRenderingMode::accented);
        if (count == 2 && option == "--vibrant")
            return widgethost::showOnDesktop(count, arguments, WidgetRenderingMode::vibrant);
        std::fputs("usage: widgethost [--accented | --vibrant | --pictures FOLDER]\n", stderr);
        return 64;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "widgethost: %s\n", error.what());
        return 1;
    }
}

/*
 * Renders widgets without a window and saves them as PNG files. Each program is started once and
 * asked for its widgets; each supported size is then drawn in two colour schemes and three modes,
 * so a widget with three sizes gives 18 pictures. Nothing is caught here, so a program that throws
 * ends the whole run.
 */
#include "Platform/Machine/widgethost/Pictures.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Widgets/WidgetFrame.h"
#include "Platform/Widgets/WidgetProgram.h"

namespace widgethost {

using namespace platform;
using namespace platform::ui;

namespace {

// Both arrays are indexed by the enum's value, so their order must follow the enums'.
constexpr const char* familyNames[] = {"small", "medium", "large"};
constexpr const char* modeNames[] = {"", "-accented", "-vibrant"};

} // namespace

void drawPictures(const std::string& folder)
{
    for (const std::string& program : installedWidgetPrograms()) {
        WidgetProcess process(program);
        for (const WidgetDescription& widget : process.widgets()) {
            for (const WidgetFamily family : widget.supportedFamilies) {
                // Comes before the pictures, which name an entry by its index, here 0.
                process.entries(widget.kind, WidgetConfiguration::Question::snapshot, {family});
                for (const ColorScheme scheme : {ColorScheme::light, ColorScheme::dark}) {
                    for (const WidgetRenderingMode mode :
                        {WidgetRenderingMode::fullColor, WidgetRenderingMode::accented, WidgetRenderingMode::vibrant}) {
                        const WidgetLook look{family, mode, scheme, 2, Time::now()};
                        Environment environment;
                        environment.colorScheme = scheme;
                        environment.scale = look.scale;
                        // For a program "clock", for example, "clock-medium-dark-accented.png";
                        // full colour adds nothing.
                        const std::string name = concat(paths::lastComponent(program), "-",
                            familyNames[static_cast<int>(family)], scheme == ColorScheme::dark ? "-dark" : "-light",
                            modeNames[static_cast<int>(mode)], ".png");
                        Shown(WidgetFrame{process.picture(widget.kind, 0, look), mode}, {}, environment)
                            .save(paths::append(folder, name));
                    }
                }
            }
        }
    }
}

} // namespace widgethost

#include "Examples/Showpiece/Samples.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/StatusItem.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <cstdio>
#include <exception>
#include <functional>
#include <utility>

using namespace platform::ui;

namespace {

/// Every sample in light and dark, at one and two pixels a point, and from right to left.
int drawPictures(const std::string& folder)
{
    try {
        const std::pair<const char*, std::function<void(Environment&)>> variants[] = {
            {"-light", [](Environment&) {}},
            {"-light@2x", [](Environment& environment) { environment.scale = 2; }},
            {"-dark", [](Environment& environment) { environment.colorScheme = ColorScheme::dark; }},
            {"-dark@2x",
                [](Environment& environment) {
                    environment.colorScheme = ColorScheme::dark;
                    environment.scale = 2;
                }},
            {"-from-right", [](Environment& environment) { environment.isRightToLeft = true; }},
        };
        for (const auto& sample : showpiece::samples()) {
            for (const auto& [name, change] : variants) {
                Environment environment;
                change(environment);
                Shown shown(sample.element | background(Color::windowBackground),
                    {sample.width, sample.height > 0 ? std::optional(sample.height) : std::nullopt}, environment);
                shown.save(folder + "/" + sample.name + name + ".png");
            }
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "showpiece: %s\n", error.what());
        return 1;
    }
    return 0;
}

} // namespace

/// showpiece                      opens a window to try
/// showpiece --pictures FOLDER    draws all samples into the folder
int main(int count, char** arguments)
{
    if (count > 2 && std::string(arguments[1]) == "--pictures")
        return drawPictures(arguments[2]);
    Application application(count, arguments, "Quillmere");
    Window window(showpiece::browser(),
        {.title = "Quillmere", .size = {1000, 640}, .leastSize = {788, 420}, .rememberedAs = "Showpiece"});
    window.setEvents({.closed = [&] { application.quit(); }});
    StatusItem item({.draw =
                            [](Drawing& drawing, Size size) {
                                drawing.symbol("checkmark.shield", {14, Weight::medium}, Color::primary,
                                    {0, 0, size.width, size.height});
                            },
                        .label = "Quillmere"},
        showpiece::statusPopover);
    window.show();
    return application.run();
}

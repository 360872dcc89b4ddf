/*
 * Runs in one of two ways. With --pictures and a folder it draws each sample in five environments,
 * saves the pictures and ends without making an Application. Otherwise it opens the gallery in a
 * window, with the dialogs as main menu commands and the control sheet behind a status item, and
 * hands over to the application's run(). The window and the application live in main() and are
 * captured by reference, so the callbacks may use them until run() has returned.
 */
#include "Examples/Showpiece/Samples.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Interface/Desktop/AboutPanel.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Dialogs.h"
#include "Platform/Interface/Desktop/MainMenu.h"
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
    // The first failure ends the whole run with exit status 1; pictures saved before it stay in
    // the folder.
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
                // Made new for each picture, so that no change carries over from one variant to
                // the next.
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

/// The layer's dialogs, as commands of the main menu. Their answers go to the standard output.
MenuItems dialogCommands(Window& window)
{
    // Flushed at once, since standard output to a pipe or a file is buffered and the answers would
    // otherwise show up late.
    const auto print = [](const std::optional<std::string>& answer) {
        std::puts(answer.value_or("cancelled").c_str());
        std::fflush(stdout);
    };
    const auto about = [] { showStandardAboutPanel(Text(linked("quillmere.example", "https://quillmere.example"))); };
    const auto alert = [print, &window] {
        const Alert question{.title = "A restore is still running",
            .text = "Quitting stops it and removes what it has copied so far.",
            .buttons = {"Keep Restoring", "Quit"},
            .cancelButton = 0};
        // The answer is used as an index into the buttons: 0 prints "Keep Restoring", 1 prints
        // "Quit", and at() throws on an index outside the list. The two file dialogs below take
        // print as a callback instead.
        print(question.buttons.at(static_cast<std::size_t>(runAlert(question, &window))));
    };
    const auto folder = [print, &window] {
        showFolderDialog({.message = "Choose a folder to pin.", .prompt = "Pin", .folder = platform::folders::home()},
            &window, print);
    };
    const auto save = [print, &window] {
        showSaveDialog({.title = "Restore",
                           .message = "Choose where the copy goes.",
                           .prompt = "Restore",
                           .folder = platform::folders::home(),
                           .name = "Report.txt"},
            &window, print);
    };
    return {
        {.title = "About Quillmere", .action = about, .shortcut = {{{"1"}, true}}},
        {.title = "Alert…", .action = alert, .shortcut = {{{"2"}, true}}},
        {.title = "Choose a Folder…", .action = folder, .shortcut = {{{"3"}, true}}},
        {.title = "Save…", .action = save, .shortcut = {{{"4"}, true}}},
    };
}

} // namespace

/// showpiece                      opens a window to try
/// showpiece --pictures FOLDER    draws all samples into the folder
int main(int count, char** arguments)
{
    // The count includes the program's name, so more than 2 means that arguments[2] exists;
    // --pictures without a folder falls through and opens the window.
    if (count > 2 && std::string(arguments[1]) == "--pictures")
        return drawPictures(arguments[2]);
    Application application(count, arguments, "Quillmere");
    Window window(showpiece::gallery(),
        {.title = "Quillmere", .size = {1000, 640}, .leastSize = {788, 420}, .rememberedAs = "Showpiece"});
    window.setEvents({.closed = [&] { application.quit(); }});
    application.setEvents({.willQuit = [] { std::puts("will quit"); }});
    setMainMenu([&window] { return dialogCommands(window); });
    // A named object, so that it lives until run() has returned; it is then destroyed before the
    // window and the application.
    StatusItem item({.draw =
                            [](Drawing& drawing, Size size) {
                                drawing.symbol("checkmark.shield", {14, Weight::medium}, Color::primary,
                                    {0, 0, size.width, size.height});
                            },
                        .label = "Quillmere"},
        [] { return showpiece::controlSheet() | frame({.width = 560}); });
    window.show();
    return application.run();
}

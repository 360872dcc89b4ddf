/*
 * Renders the samples to PNG files without a window, four for each sample. Every combination gets
 * its own `Shown`, so no view state passes from one picture to the next. The first exception ends
 * the run with exit code 1, and pictures already saved stay.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Showpiece/Samples.h"
#include "Platform/Interface/Views.h"

#include <cstdio>
#include <exception>

using namespace platform::ui;

/// showpiece --pictures FOLDER: draws every sample in light and dark, at one and two pixels a point.
int main(int count, char** arguments)
{
    const std::string folder = count > 2 ? arguments[2] : "pictures";
    try {
        for (const auto& sample : showpiece::samples()) {
            for (const ColorScheme scheme : {ColorScheme::light, ColorScheme::dark}) {
                for (const int scale : {1, 2}) {
                    Environment environment;
                    environment.colorScheme = scheme;
                    environment.scale = scale;
                    // Only the width is offered, so the picture's height follows from the sample.
                    Shown shown(
                        sample.element | background(Color::windowBackground), {.width = sample.width}, environment);
                    shown.save(folder + "/" + sample.name + (scheme == ColorScheme::dark ? "-dark" : "-light") +
                               (scale == 2 ? "@2x" : "") + ".png");
                }
            }
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "showpiece: %s\n", error.what());
        return 1;
    }
    return 0;
}

#include "CorvaneWidget/Timeline/QuillmereWidget.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Platform/Widgets/WidgetPicture.h"
#include "Tests/CorvaneWidget/Samples.h"

#include <cstdlib>
#include <gtest/gtest.h>

using namespace corvane;
using namespace platform::ui;

namespace {

const std::pair<const char*, WidgetLook> looks[] = {
    {"light", {.mode = WidgetRenderingMode::fullColor, .colorScheme = ColorScheme::light}},
    {"dark", {.mode = WidgetRenderingMode::fullColor, .colorScheme = ColorScheme::dark}},
    {"vibrant", {.mode = WidgetRenderingMode::vibrant, .colorScheme = ColorScheme::dark}},
    {"accented", {.mode = WidgetRenderingMode::accented, .colorScheme = ColorScheme::dark}},
};

Element drawn(const WidgetContent& content, WidgetLook look, WidgetFamily family)
{
    look.family = family;
    look.scale = 2;
    look.now = samples::now;
    const bool isColorful = look.mode == WidgetRenderingMode::fullColor;
    return Image(drawWidget(WidgetEntryView{{samples::now, content}}, look).image) |
           background(isColorful ? Color::clear : Color(0.25, 0.27, 0.3)) | clipped(Shape::roundedRectangle(20));
}

/// The three sizes, as they lie on a desktop.
Element desktop(const WidgetContent& content, const WidgetLook& look)
{
    return VStack({.alignment = Horizontal::leading, .spacing = 16},
               {
                   HStack({.spacing = 16}, {drawn(content, look, WidgetFamily::systemSmall),
                                               drawn(content, look, WidgetFamily::systemMedium)}),
                   drawn(content, look, WidgetFamily::systemLarge),
               }) |
           padding(20) | background(Color(0.5, 0.58, 0.68));
}

} // namespace

/// Draws all samples for people to look at, into the folder that CORVANE_PICTURES names.
TEST(WidgetPictures, AreDrawn)
{
    const char* const folder = std::getenv("CORVANE_PICTURES");
    if (!folder)
        GTEST_SKIP() << "CORVANE_PICTURES names no folder";
    needToolkit();
    Environment environment;
    environment.scale = 2;
    for (const char* language : {"en", "de", "es"})
        for (const auto& sample : samples::translatedContents(language))
            for (const auto& [name, look] : looks)
                Shown(desktop(sample.content, look), {}, environment)
                    .save(platform::concat(folder, "/", sample.name, "-", language, "-", name, ".png"));
    int number = 0;
    for (const std::string& disk : samples::hardNames())
        Shown(desktop(samples::onDiskNamed(disk), looks[0].second), {}, environment)
            .save(platform::concat(folder, "/disk-", ++number, ".png"));
}

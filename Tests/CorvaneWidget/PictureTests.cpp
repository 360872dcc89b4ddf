/*
 * Draws the widget at three sizes in four looks and fails when a picture is nearly even in both
 * brightness and opacity. The tests hand their contents to check, which has desktop lay out the
 * sizes; desktop calls drawn for each, and there the contrast is measured. Saving is optional and
 * comes after the checks. No stored pictures are compared, so a drawing may change as long as it
 * stands out.
 */
#include "CorvaneWidget/Timeline/QuillmereWidget.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Platform/Widgets/WidgetPicture.h"
#include "Sources/Base/UILanguage.h"
#include "Tests/CorvaneWidget/Samples.h"

#include <QImage>
#include <algorithm>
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

/// The spread of brightness or of opacity, 0 to 255, away from the picture's edges. A blank widget has none.
int contrast(const QImage& picture)
{
    // The margin counts pixels, so at the scale of 2 set in drawn it leaves out 10 points on each
    // side. A picture 40 pixels high or less gives no samples; the result is then -255 and the
    // check fails.
    constexpr int margin = 20;
    int darkest = 255, brightest = 0, clearest = 255, mostOpaque = 0;
    for (int y = margin; y < picture.height() - margin; y += 2) {
        for (int x = margin; x < picture.width() - margin; x += 2) {
            const QRgb pixel = picture.pixel(x, y);
            darkest = std::min(darkest, qGray(pixel));
            brightest = std::max(brightest, qGray(pixel));
            clearest = std::min(clearest, qAlpha(pixel));
            mostOpaque = std::max(mostOpaque, qAlpha(pixel));
        }
    }
    // One spread is enough: greys from 90 to 230 give 140 on an opaque picture, while a single
    // grey at opacities from 0 to 255 gives 255.
    return std::max(brightest - darkest, mostOpaque - clearest);
}

/// Draws the widget, and fails the test if nothing in it stands out from its background.
Element drawn(const WidgetContent& content, WidgetLook look, WidgetFamily family)
{
    // The look is a copy, so the shared table stays as it is.
    look.family = family;
    look.scale = 2;
    look.now = samples::now;
    const bool isColorful = look.mode == WidgetRenderingMode::fullColor;
    const ImageData picture = drawWidget(WidgetEntryView{{samples::now, content}}, look).image;
    EXPECT_GE(contrast(picture.image()), 100) << "family " << static_cast<int>(family);
    // The contrast was measured before this background is added, so the background can't hide a
    // blank widget or make one pass.
    return Image(picture) | background(isColorful ? Color::clear : Color(0.25, 0.27, 0.3)) |
           clipped(Shape::roundedRectangle(20));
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

/// Checks the three sizes, and saves them for people to look at if CORVANE_PICTURES names a folder.
void check(const std::string& name, const WidgetContent& content, const WidgetLook& look)
{
    SCOPED_TRACE(name);
    needToolkit();
    const Element picture = desktop(content, look);
    if (const char* const folder = std::getenv("CORVANE_PICTURES"))
        Shown(picture, {}, {.scale = 2}).save(platform::concat(folder, "/", name, ".png"));
}

} // namespace

TEST(WidgetPictures, EverySampleIsVisibleInEveryLook)
{
    for (const std::string& language : UILanguage::supportedLanguages())
        for (const auto& sample : samples::translatedContents(language))
            for (const auto& [name, look] : looks)
                check(platform::concat(sample.name, "-", language, "-", name), sample.content, look);
}

TEST(WidgetPictures, NoDiskNameLeavesTheWidgetBlank)
{
    int number = 0;
    // The pictures are numbered from disk-1 on because the names themselves can hold line breaks,
    // 300 letters or bytes that are not UTF-8.
    for (const std::string& disk : samples::hardNames())
        check(platform::concat("disk-", ++number), samples::onDiskNamed(disk), looks[0].second);
}

#pragma once

#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Shown.h"
#include "Sources/Base/UILanguage.h"

#include <QImage>
#include <gtest/gtest.h>

#include <cstdlib>
#include <initializer_list>
#include <string>
#include <vector>

/// For tests that draw every state of a view. If CORVANE_PICTURES names a folder, they draw each state in every variant
/// (language, colour scheme, size) and save the pictures there for people to look at.
namespace pictures {

inline const char* folder() { return std::getenv("CORVANE_PICTURES"); }

/// All variants when pictures are saved, otherwise only the first.
template <class Variant>
std::vector<Variant> variants(std::initializer_list<Variant> all)
{
    return {all.begin(), folder() ? all.end() : all.begin() + 1};
}

/// German alone where no pictures are saved, because its texts are the longest.
inline std::vector<std::string> languages()
{
    return folder() ? corvane::UILanguage::supportedLanguages() : std::vector<std::string>{"de"};
}

inline std::vector<platform::ui::ColorScheme> schemes()
{
    return variants({platform::ui::ColorScheme::dark, platform::ui::ColorScheme::light});
}

inline bool isBlank(const QImage& picture)
{
    QImage plain = picture.copy();
    plain.fill(picture.pixelColor(0, 0));
    return picture == plain;
}

/// Draws the view, and fails the test if it is blank, has no text, or shows a placeholder in place of a number.
inline void check(platform::ui::Shown& shown, const std::string& name)
{
    SCOPED_TRACE(name);
    EXPECT_FALSE(isBlank(shown.image().image()));
    const std::vector<std::string> texts = shown.texts();
    EXPECT_FALSE(texts.empty());
    for (const std::string& text : texts)
        EXPECT_EQ(text.find("%lld"), std::string::npos) << text;
    if (folder())
        shown.save(platform::concat(folder(), '/', name, ".png"));
}

} // namespace pictures

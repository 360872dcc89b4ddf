/*
 * Compares environments by value and wraps elements so that a function can change the environment
 * they see.
 */
#include "Platform/Interface/Environment.h"

#include "Platform/Interface/Nodes/ElementRecipes.h"

#include <tuple>

namespace platform::ui {

bool operator==(const Environment& a, const Environment& b)
{
    // A field that is missing here does not count: two environments that differ in it alone
    // compare equal.
    const auto parts = [](const Environment& e) {
        return std::tie(e.colorScheme, e.isRightToLeft, e.reducesMotion, e.scale, e.font, e.foreground, e.tint,
            e.lineLimit, e.truncation, e.textAlignment, e.lineSpacing, e.leastTextScale, e.hasEqualDigits,
            e.isTextSelectable, e.isEnabled, e.controlSize, e.buttonStyle, e.openURL, e.dismiss, e.locale, e.values);
    };
    return parts(a) == parts(b);
}

Modifier changeEnvironment(std::function<void(Environment&)> change)
{
    return [change = std::move(change)](Element element) {
        // An empty element stays empty, so later tests for emptiness still work.
        return element ? Element(std::make_shared<EnvironmentRecipe>(std::move(element), change)) : Element();
    };
}

} // namespace platform::ui

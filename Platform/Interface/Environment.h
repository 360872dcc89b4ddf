#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Font.h"
#include "Platform/Interface/Geometry.h"

#include <any>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

namespace platform::ui {

/// Where a text that doesn't fit loses characters.
enum class Truncation { head, middle, tail };
enum class ControlSize { small, regular, large };

/// What a button's style gets to draw.
struct ButtonLook {
    Element label;
    bool isPressed = false;
    bool isHovered = false;
    bool isEnabled = true;
    bool isDefault = false; // Return presses it
};
using ButtonStyle = Handler<Element(ButtonLook)>;

/// A value of the application's own that reaches views through the environment. The key is the object itself:
///     inline const EnvironmentKey<bool> widgetLinksEnabled{true};
template <class Value>
struct EnvironmentKey {
    Value fallback;
    EnvironmentKey(Value value) : fallback(std::move(value)) {}
    EnvironmentKey(const EnvironmentKey&) = delete;
};

/// The values that a view inherits: the system's settings, and what the modifiers above it have set.
struct Environment {
    // The system's
    std::string locale = "en"; // identifier of the language and region in which texts are written
    ColorScheme colorScheme = ColorScheme::light;
    bool isRightToLeft = false;
    bool reducesMotion = false;
    double scale = 1;            // pixels per point
    std::function<double()> now; // seconds since 1970, for texts that count time

    // For texts and symbols
    Font font;
    Color foreground = Color::primary;
    Color tint = Color::accent;
    std::optional<int> lineLimit;
    Truncation truncation = Truncation::tail;
    Horizontal textAlignment = Horizontal::leading;
    double lineSpacing = 0;
    double leastTextScale = 1;
    bool hasEqualDigits = false;
    bool isTextSelectable = false;

    // For controls
    bool isEnabled = true;
    ControlSize controlSize = ControlSize::regular;
    ButtonStyle buttonStyle;
    Handler<bool(const std::string& url)> openURL; // true: done; else the system opens it
    Handler<> dismiss;                             // closes the sheet, popover or window that holds the view

    /// The application's own values, by their keys.
    struct Entry {
        std::any value;
        bool (*equals)(const std::any&, const std::any&);
        friend bool operator==(const Entry& a, const Entry& b)
        {
            return a.equals == b.equals && a.equals(a.value, b.value);
        }
    };
    std::map<const void*, Entry> values;

    template <class Value>
    const Value& operator[](const EnvironmentKey<Value>& key) const
    {
        const auto found = values.find(&key);
        return found == values.end() ? key.fallback : *std::any_cast<Value>(&found->second.value);
    }
    template <class Value>
    void set(const EnvironmentKey<Value>& key, Value value)
    {
        values[&key] = {std::move(value), [](const std::any& a, const std::any& b) {
                            return *std::any_cast<Value>(&a) == *std::any_cast<Value>(&b);
                        }};
    }
};

/// Whether views below would see any difference. (`now` is one clock for the whole window.)
bool operator==(const Environment& a, const Environment& b);

/// Only for use in `body()`. The view is rebuilt when its environment changes.
const Environment& environment();

/// Changes the environment of an element and of all that it holds.
Modifier changeEnvironment(std::function<void(Environment&)> change);

template <class Value>
Modifier environment(const EnvironmentKey<Value>& key, std::type_identity_t<Value> value)
{
    return changeEnvironment(
        [&key, value = std::move(value)](Environment& environment) { environment.set(key, value); });
}

} // namespace platform::ui

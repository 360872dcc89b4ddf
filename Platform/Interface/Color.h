#pragma once

namespace platform::ui {

enum class ColorScheme { light, dark };

/// sRGB with opacity, each from 0 to 1.
struct RGBA {
    double red = 0;
    double green = 0;
    double blue = 0;
    double opacity = 1;

    friend bool operator==(const RGBA&, const RGBA&) = default;
};

/// A colour for light windows and one for dark ones; which of them is drawn is decided when it is drawn.
struct Color {
    RGBA light;
    RGBA dark;

    constexpr Color() = default;
    constexpr Color(double r, double g, double b, double share = 1) : light{r, g, b, share}, dark(light) {}
    constexpr Color(RGBA inLight, RGBA inDark) : light(inLight), dark(inDark) {}

    /// The same colour with `share` of its opacity.
    constexpr Color opacity(double share) const
    {
        Color color = *this;
        color.light.opacity *= share;
        color.dark.opacity *= share;
        return color;
    }
    constexpr RGBA in(ColorScheme scheme) const { return scheme == ColorScheme::dark ? dark : light; }

    /// Text and symbols, from the most to the least important.
    static const Color primary, secondary, tertiary, quaternary;
    /// What the user can act on, and what is selected.
    static const Color accent, selection;
    static const Color red, orange, yellow, green, blue;
    static const Color white, black, clear;
    /// Behind things: the window, the sidebar, controls, texts that can be edited; lines between things.
    static const Color windowBackground, sidebarBackground, controlBackground, textBackground, separator;

    friend constexpr bool operator==(const Color&, const Color&) = default;
};

inline constexpr Color Color::primary{{0, 0, 0, 0.85}, {1, 1, 1, 0.85}};
inline constexpr Color Color::secondary{{0, 0, 0, 0.54}, {1, 1, 1, 0.58}};
inline constexpr Color Color::tertiary{{0, 0, 0, 0.36}, {1, 1, 1, 0.36}};
inline constexpr Color Color::quaternary{{0, 0, 0, 0.16}, {1, 1, 1, 0.16}};
inline constexpr Color Color::accent{{0.04, 0.42, 0.89}, {0.24, 0.56, 0.98}};
inline constexpr Color Color::selection{{0.02, 0.37, 0.82}, {0.10, 0.38, 0.80}};
inline constexpr Color Color::red{{0.84, 0.18, 0.15}, {1.0, 0.36, 0.32}};
inline constexpr Color Color::orange{{0.85, 0.47, 0.0}, {1.0, 0.62, 0.16}};
inline constexpr Color Color::yellow{{0.80, 0.62, 0.0}, {1.0, 0.84, 0.16}};
inline constexpr Color Color::green{{0.13, 0.60, 0.27}, {0.26, 0.80, 0.40}};
inline constexpr Color Color::blue{{0.04, 0.42, 0.89}, {0.24, 0.56, 0.98}};
inline constexpr Color Color::white{1, 1, 1};
inline constexpr Color Color::black{0, 0, 0};
inline constexpr Color Color::clear{0, 0, 0, 0};
inline constexpr Color Color::windowBackground{{0.965, 0.965, 0.97}, {0.125, 0.125, 0.135}};
inline constexpr Color Color::sidebarBackground{{0.925, 0.925, 0.935}, {0.165, 0.165, 0.18}};
inline constexpr Color Color::controlBackground{{1, 1, 1}, {0.11, 0.11, 0.12}};
inline constexpr Color Color::textBackground{{1, 1, 1}, {0.11, 0.11, 0.12}};
inline constexpr Color Color::separator{{0, 0, 0, 0.10}, {1, 1, 1, 0.12}};

} // namespace platform::ui

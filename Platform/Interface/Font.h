#pragma once

namespace platform::ui {

enum class Weight { regular = 400, medium = 500, semibold = 600, bold = 700 };

/// A font of the interface: its size in points and its weight. Symbols take their size and stroke from it as well.
struct Font {
    double size = 13;
    Weight weight = Weight::regular;
    bool monospaced = false;

    constexpr Font withWeight(Weight other) const { return {size, other, monospaced}; }

    static const Font title, title2, title3, headline, body, callout, caption;

    friend constexpr bool operator==(const Font&, const Font&) = default;
};

inline constexpr Font Font::title{22};
inline constexpr Font Font::title2{17};
inline constexpr Font Font::title3{15};
inline constexpr Font Font::headline{13, Weight::semibold};
inline constexpr Font Font::body{13};
inline constexpr Font Font::callout{12};
inline constexpr Font Font::caption{10};

} // namespace platform::ui

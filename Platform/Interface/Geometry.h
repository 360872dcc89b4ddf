/*
 * Plain values for positions, sizes, rectangles, insets, offered sizes and alignments, with the
 * arithmetic on them. A rectangle stores its origin and size; its far edges are derived from
 * these, so moving it leaves its size alone. Operations return new values and leave their operands
 * as they were. Ranges aren't checked, so a negative width or height is kept as it is. Equality
 * compares the doubles exactly, so results that differ only by rounding are unequal.
 */
#pragma once

#include <algorithm>
#include <limits>
#include <optional>

namespace platform::ui {

/// Lengths are in points; the screen's scale gives the pixels per point. Horizontal positions count from the leading
/// edge, which is the right edge in right-to-left languages.
inline constexpr double infinity = std::numeric_limits<double>::infinity();

struct Point {
    double x = 0;
    double y = 0;

    friend bool operator==(const Point&, const Point&) = default;
    friend Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
    friend Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
};

struct Size {
    double width = 0;
    double height = 0;

    friend bool operator==(const Size&, const Size&) = default;
};

struct Rect {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;

    double maxX() const { return x + width; }
    double maxY() const { return y + height; }
    Point origin() const { return {x, y}; }
    Point center() const { return {x + width / 2, y + height / 2}; }
    Size size() const { return {width, height}; }
    // Negative sizes count as empty too, since `inset` can produce them.
    bool isEmpty() const { return width <= 0 || height <= 0; }
    // The far edges are excluded, so a point on the border between two adjoining rectangles lies
    // in just one: x = 10 is outside 0 to 10 but inside 10 to 20.
    bool contains(Point point) const { return point.x >= x && point.x < maxX() && point.y >= y && point.y < maxY(); }
    // Rectangles that merely touch don't intersect. One of zero width strictly inside another
    // does, so test `isEmpty` as well where that matters.
    bool intersects(const Rect& other) const
    {
        return x < other.maxX() && other.x < maxX() && y < other.maxY() && other.y < maxY();
    }
    Rect moved(Point by) const { return {x + by.x, y + by.y, width, height}; }
    // A negative value enlarges the rectangle. The size isn't clamped: a width of 10 inset by 6
    // becomes -2.
    Rect inset(double by) const { return {x + by, y + by, width - 2 * by, height - 2 * by}; }
    // Empty rectangles count with their position: a default one united with {50, 50, 10, 10} gives
    // {0, 0, 60, 60}.
    Rect united(const Rect& other) const
    {
        const double left = std::min(x, other.x);
        const double top = std::min(y, other.y);
        return {left, top, std::max(maxX(), other.maxX()) - left, std::max(maxY(), other.maxY()) - top};
    }

    // Without an overlap the size is clamped to 0: for 0 to 10 and 20 to 30, the result starts at
    // 20 with width 0.
    Rect intersected(const Rect& other) const
    {
        const double left = std::max(x, other.x);
        const double top = std::max(y, other.y);
        return {left, top, std::max(0.0, std::min(maxX(), other.maxX()) - left),
            std::max(0.0, std::min(maxY(), other.maxY()) - top)};
    }

    friend bool operator==(const Rect&, const Rect&) = default;
};

/// Insets. The fields add up: {.horizontal = 8, .top = 4}. Negative insets let an element overflow its place.
struct Edges {
    double horizontal = 0;
    double vertical = 0;
    double top = 0;
    double leading = 0;
    double bottom = 0;
    double trailing = 0;

    double above() const { return vertical + top; }
    double before() const { return horizontal + leading; }
    double below() const { return vertical + bottom; }
    double after() const { return horizontal + trailing; }
    // Compares the fields, not their sums: {.horizontal = 8} differs from {.leading = 8, .trailing
    // = 8}.
    friend bool operator==(const Edges&, const Edges&) = default;
};

/// The size that a parent offers. A direction left open asks for the child's ideal size, 0 for its minimum and
/// `infinity` for its maximum.
struct Proposal {
    std::optional<double> width;
    std::optional<double> height;

    friend bool operator==(const Proposal&, const Proposal&) = default;
};

enum class Axis { horizontal, vertical };

enum class Horizontal { leading, center, trailing };
enum class Vertical { top, center, bottom, firstTextBaseline, lastTextBaseline };

struct Alignment {
    Horizontal horizontal = Horizontal::center;
    Vertical vertical = Vertical::center;

    // Defined below the struct, because a constexpr member needs its type to be complete.
    static const Alignment center, leading, trailing, top, bottom, topLeading, topTrailing, bottomLeading,
        bottomTrailing;

    friend bool operator==(const Alignment&, const Alignment&) = default;
};

inline constexpr Alignment Alignment::center{};
inline constexpr Alignment Alignment::leading{Horizontal::leading, Vertical::center};
inline constexpr Alignment Alignment::trailing{Horizontal::trailing, Vertical::center};
inline constexpr Alignment Alignment::top{Horizontal::center, Vertical::top};
inline constexpr Alignment Alignment::bottom{Horizontal::center, Vertical::bottom};
inline constexpr Alignment Alignment::topLeading{Horizontal::leading, Vertical::top};
inline constexpr Alignment Alignment::topTrailing{Horizontal::trailing, Vertical::top};
inline constexpr Alignment Alignment::bottomLeading{Horizontal::leading, Vertical::bottom};
inline constexpr Alignment Alignment::bottomTrailing{Horizontal::trailing, Vertical::bottom};

} // namespace platform::ui

#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

namespace platform::ui {

/// Elements side by side from the leading edge on. The room offered goes first to those of the highest layout priority,
/// then to those that can change their size least.
class HStack : public Element {
public:
    struct Style {
        Vertical alignment = Vertical::center;
        double spacing = 8;
    };
    explicit HStack(Elements members) : HStack(Style(), std::move(members)) {}
    HStack(Style style, Elements members);
};

/// Elements below each other.
class VStack : public Element {
public:
    struct Style {
        Horizontal alignment = Horizontal::center;
        double spacing = 8;
    };
    explicit VStack(Elements members) : VStack(Style(), std::move(members)) {}
    VStack(Style style, Elements members);
};

/// Elements over each other, the first at the back.
class ZStack : public Element {
public:
    explicit ZStack(Elements members) : ZStack(Alignment::center, std::move(members)) {}
    ZStack(Alignment alignment, Elements members);
};

/// Takes the room that the others in its stack leave, at least `leastLength`.
class Spacer : public Element {
public:
    explicit Spacer(double leastLength = 8);
};

/// A line across a vertical stack, or down a horizontal one.
class Divider : public Element {
public:
    Divider();
};

} // namespace platform::ui

#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/State.h"

#include <string>

namespace platform::ui {

/// How wide a column of a window may be. The user moves its edge.
struct ColumnWidth {
    double least = 200;
    double ideal = 240;
    double greatest = 400;
    double leastBeside = 0; // the column shrinks towards `least` to leave this width for the content
};

/// A sidebar beside the content that it chooses.
class SplitView : public Element {
public:
    SplitView(ColumnWidth width, Element sidebar, Element detail);
};

/// A column at the trailing edge, there while `isShown`.
Modifier inspector(Binding<bool> isShown, ColumnWidth width, Handler<Element()> panel);

/// The bar at the top of a window's content: what the window shows, with buttons before it and fields after it. It also
/// names the window for the system.
class WindowBar : public Element {
public:
    struct Style {
        std::string title;
        std::string subtitle = {};
        Elements leading = {};
        Elements trailing = {};
    };
    explicit WindowBar(Style style);
};

/// A modal sheet: it lies over the window's content, which takes no input meanwhile. It is there while `isShown`, and
/// any way of closing it writes false. Inside, the environment's `dismiss` closes it.
Modifier sheet(Binding<bool> isShown, Handler<Element()> content);

/// Keeps a strip at an edge of the content, which scrolls below it.
Modifier topInset(Element strip);
Modifier bottomInset(Element strip);

/// A page without content: says why, and what to do.
class EmptyPage : public Element {
public:
    EmptyPage(std::string title, std::string symbol, std::string description = {}, Elements actions = {});
    EmptyPage(Element title, Element description, Elements actions);
};

/// Settings as systems show them: rows on a card, with lines between them.
class FormSection : public Element {
public:
    explicit FormSection(Elements rows) : FormSection({}, std::move(rows)) {}
    FormSection(std::string title, Elements rows);
};

} // namespace platform::ui

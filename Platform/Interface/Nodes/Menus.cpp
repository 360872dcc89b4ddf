/*
 * Puts menus among the views, as a button that opens one or as a wrapper that gives its content a
 * context menu. Both nodes keep a handler instead of a list, so the items are made anew whenever a
 * menu opens or a shortcut is looked up. The button's node also offers key presses to its items
 * through `runShortcut`.
 */
#include "Platform/Interface/Menus.h"

#include "Platform/Interface/Nodes/ButtonNode.h"
#include "Platform/Interface/Nodes/MenuShortcuts.h"
#include "Platform/Interface/Nodes/Scene.h"

namespace platform::ui {
namespace {

struct MenuValues {
    Element label;
    Handler<MenuItems()> items;
};

/// A button whose press opens the menu, and that listens for the shortcuts of the menu's items.
class MenuNode final : public NodeWith<MenuNode, WrapperNode, MenuValues> {
public:
    bool shortcutPressed(const KeyPress& press) override
    {
        // The tests run from left to right, so plain typing, with or without shift, never has the
        // items made.
        return environment().isEnabled && (press.command || press.option) && runShortcut(values().items(), press);
    }
    SpeechItems speech() override
    {
        SpeechItems items = WrapperNode::speech();
        for (SpeechItem& item : items)
            item.menu = values().items;
        return items;
    }

protected:
    void update(const Recipe*) override
    {
        show(makeElement<ButtonNode>({values().label, [this] { open(); }, SpeechItem::Role::menuButton}));
    }

private:
    void open()
    {
        const MenuItems items = values().items();
        // Without a host there is nowhere to open a menu, and an empty one isn't opened.
        if (SceneHost* const host = scene().host(); host && !items.empty())
            host->showMenu(items, frameInScene());
    }
};

struct ContextValues {
    Element content;
    Handler<MenuItems()> items;
};

class ContextNode final : public NodeWith<ContextNode, WrapperNode, ContextValues> {
public:
    bool takesPointer() const override { return true; }
    MenuItems contextMenu(Point) override { return values().items(); }
    SpeechItems speech() override
    {
        SpeechItems items = WrapperNode::speech();
        // Content that brings its own menu keeps it; the others get this one.
        for (SpeechItem& item : items)
            if (!item.menu)
                item.menu = values().items;
        return items;
    }

protected:
    void update(const Recipe*) override { show(values().content); }
};

} // namespace

bool runShortcut(const MenuItems& items, const KeyPress& press)
{
    for (const MenuItem& item : items) {
        // Goes depth first: a match inside a submenu wins over the item's own shortcut and over
        // later items.
        if (runShortcut(item.items, press))
            return true;
        if (item.isEnabled && item.shortcut == press) {
            item.action();
            return true;
        }
    }
    return false;
}

void append(MenuItems& items, const MenuItems& more) { items.insert(items.end(), more.begin(), more.end()); }

Menu::Menu(Element label, Handler<MenuItems()> items)
    : Element(makeElement<MenuNode>({std::move(label), std::move(items)}))
{}

Modifier contextMenu(Handler<MenuItems()> items)
{
    // The handler is copied for each element, so one modifier can be applied to several.
    return [=](Element element) { return makeElement<ContextNode>({std::move(element), items}); };
}

} // namespace platform::ui

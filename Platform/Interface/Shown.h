#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Image.h"
#include "Platform/Interface/Keys.h"
#include "Platform/Interface/Menus.h"

#include <functional>
#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

namespace platform::ui {

class Scene;
struct SpeechItem;

/// An element on show without a window: for pictures, and for tests, which ask for the views that are shown and press
/// what a screen reader would name. It needs no display.
///     Shown popover(StatusPopover{...}, {.width = 344});
///     EXPECT_EQ(popover.only<VerdictHeader>().compact, true);
///     popover.press("Open Quillmere");
class Shown {
public:
    /// The size offered; the picture is as large as the element then wants to be.
    explicit Shown(Element element, Proposal offered = {}, Environment environment = {});
    ~Shown();
    Shown(const Shown&) = delete;
    Shown& operator=(const Shown&) = delete;

    /// Another element in the same place: state stays with what keeps its identity.
    void show(Element element);
    void resize(Proposal offered);
    void setEnvironment(Environment environment);
    Environment environment() const;

    Size size();
    ImageData image();
    /// As a PNG file; the folder is created.
    void save(const std::string& path);

    /// The values of the views of this type that are on show, from front to back in reading order.
    template <class Type>
    std::vector<Type> all()
    {
        std::vector<Type> views;
        for (const void* view : viewsOfType(typeid(Type)))
            views.push_back(*static_cast<const Type*>(view));
        return views;
    }
    /// The one view of this type; throws where there are none or several.
    template <class Type>
    Type only()
    {
        auto views = all<Type>();
        if (views.size() != 1)
            failCount(typeid(Type), views.size());
        return std::move(views.front());
    }
    template <class Type>
    bool has()
    {
        return !viewsOfType(typeid(Type)).empty();
    }

    /// All texts that are drawn, in reading order.
    std::vector<std::string> texts();
    bool hasText(const std::string& text);
    /// What a screen reader finds, a line an element, indented: 'button "Open Quillmere", hint "…"'.
    std::string spoken();

    /// By the name that a screen reader says. They throw, with all that is there, when there is no such element, or
    /// when it can't do that.
    void press(const std::string& name);
    void perform(const std::string& name, const std::string& action);
    Rect frameOf(const std::string& name);
    /// Into a field, in place of what it holds; a day as "2025-01-31".
    void enter(const std::string& name, const std::string& text);
    /// What the menu of a button, or the context menu of an element, would hold; `choose` takes one of it.
    std::vector<MenuItem> menu(const std::string& name);
    void choose(const std::string& name, const std::string& itemTitle);

    /// The pointer and the keyboard, as a user moves them.
    void moveTo(Point point);
    void click(Point point);
    void doubleClick(Point point);
    void leave();
    /// Presses at one point and lets go at another.
    void drag(Point from, Point to);
    /// The wheel: down, or up for less than 0.
    void scroll(Point at, double points);
    bool type(const KeyPress& press);
    std::string tooltipAt(Point point);

    /// Lets what follows the environment's clock catch up with it.
    void tick();
    /// Runs the main loop until `isDone`, for views that wait for their tasks; false after ten seconds.
    bool wait(const std::function<bool()>& isDone);

private:
    std::vector<const void*> viewsOfType(const std::type_info& type);
    [[noreturn]] void failCount(const std::type_info& type, std::size_t count);
    void settle();
    SpeechItem item(
        const std::string& name, const std::string& ability, const std::function<bool(const SpeechItem&)>& suits);

    std::unique_ptr<Scene> scene_;
    Proposal offered_;
};

} // namespace platform::ui

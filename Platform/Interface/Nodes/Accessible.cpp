#include "Platform/Interface/Nodes/Accessible.h"

#include "Platform/Interface/Nodes/AccessibleElement.h"
#include "Platform/Interface/Nodes/SceneWidget.h"

#include <QAccessibleWidget>

#include <algorithm>

namespace platform::ui {
namespace {

bool isAtOrBelow(const Node* node, const Node* ancestor)
{
    while (node && node != ancestor)
        node = node->parent();
    return node != nullptr;
}

/// The element that stands for the focused node. The two rarely share a node, because modifiers wrap the control and a
/// list is focused as a whole. In this order: the selected element inside the node (a list's row); the nearest element
/// around the node, unless that is a mere group; the first element inside the node; that group.
AccessibleElement* elementForFocus(const std::vector<AccessibleElement*>& elements, const Node* focus)
{
    AccessibleElement* around = nullptr;
    AccessibleElement* firstInside = nullptr;
    for (AccessibleElement* element : elements) { // parents come first
        const SpeechItem& item = element->item();
        const bool isInside = isAtOrBelow(item.node, focus);
        if (isInside && item.isSelected)
            return element;
        if (isAtOrBelow(focus, item.node) && (!around || around->item().node != item.node))
            around = element;
        else if (isInside && !firstInside)
            firstInside = element;
    }
    return firstInside && (!around || around->item().role == SpeechItem::Role::group) ? firstInside : around;
}

QAccessible::Role roleOfWidget(const QWidget& widget)
{
    if (!widget.isWindow())
        return QAccessible::Client;
    return widget.windowType() == Qt::Dialog ? QAccessible::Dialog : QAccessible::Window;
}

/// A scene's window in the accessibility tree. While no screen reader listens, its elements are only brought up to date
/// when somebody asks for them.
class SceneInterface final : public QAccessibleWidget {
public:
    explicit SceneInterface(SceneWidget& widget) : QAccessibleWidget(&widget, roleOfWidget(widget)), widget_(widget) {}

    int childCount() const override { return children().count(); }
    QAccessibleInterface* child(int index) const override { return children().at(index); }
    int indexOfChild(const QAccessibleInterface* child) const override { return children_.indexOf(child); }
    QAccessibleInterface* childAt(int x, int y) const override { return children().atPoint(x, y); }
    QAccessibleInterface* focusChild() const override
    {
        children();
        return focused_ != 0 ? QAccessible::accessibleInterface(focused_) : QAccessibleWidget::focusChild();
    }
    QAccessible::State state() const override
    {
        QAccessible::State state = QAccessibleWidget::state();
        state.focused = state.focused && focused_ == 0;
        return state;
    }

    void sceneChanged()
    {
        isCurrent_ = false;
        if (QAccessible::isActive())
            update();
    }

private:
    const AccessibleChildren& children() const
    {
        if (!isCurrent_)
            const_cast<SceneInterface&>(*this).update();
        return children_;
    }

    void update()
    {
        isCurrent_ = true;
        Node* const layer = widget_.scene().frontLayer();
        AccessibleEvents events;
        children_.update(layer ? layer->speech() : SpeechItems(), events);
        updateFocus(events);
        for (const auto& event : events)
            QAccessible::updateAccessibility(event.get());
    }

    void updateFocus(AccessibleEvents& events)
    {
        std::vector<AccessibleElement*> elements;
        children_.collect(elements);
        // While one of the toolkit's fields has the focus, the widget doesn't, and the field reports it.
        const Node* const node = widget_.hasFocus() ? widget_.scene().focus() : nullptr;
        AccessibleElement* const focused = node ? elementForFocus(elements, node) : nullptr;
        for (AccessibleElement* element : elements)
            element->setFocus(element == focused || element->item().press, element == focused);
        const QAccessible::Id id = focused ? QAccessible::uniqueId(focused) : 0;
        if (std::exchange(focused_, id) != id && focused)
            events.push_back(std::make_unique<QAccessibleEvent>(focused, QAccessible::Focus));
    }

    SceneWidget& widget_;
    AccessibleChildren children_{*this, widget_};
    QAccessible::Id focused_ = 0;
    bool isCurrent_ = false;
};

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    auto* const widget = dynamic_cast<SceneWidget*>(object);
    return widget ? new SceneInterface(*widget) : nullptr;
}

} // namespace

void installAccessibility() { QAccessible::installFactory(makeInterface); }

void accessibilityChanged(SceneWidget& widget)
{
    if (auto* const scene = dynamic_cast<SceneInterface*>(QAccessible::queryAccessibleInterface(&widget)))
        scene->sceneChanged();
}

} // namespace platform::ui

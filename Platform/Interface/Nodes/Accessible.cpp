#include "Platform/Interface/Nodes/Accessible.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Threads/MainLoop.h"

#include <QAccessible>
#include <QAccessibleWidget>

#include <map>
#include <memory>
#include <vector>

namespace platform::ui {
namespace {

QAccessible::Role roleOf(const SpeechItem& item)
{
    if (item.isHeader)
        return QAccessible::Heading;
    switch (item.role) {
    case SpeechItem::Role::text: return QAccessible::StaticText;
    case SpeechItem::Role::button: return QAccessible::Button;
    case SpeechItem::Role::link: return QAccessible::Link;
    case SpeechItem::Role::toggle: return QAccessible::CheckBox;
    case SpeechItem::Role::image: return QAccessible::Graphic;
    case SpeechItem::Role::header: return QAccessible::Heading;
    case SpeechItem::Role::group: return QAccessible::Grouping;
    case SpeechItem::Role::field: return QAccessible::EditableText;
    case SpeechItem::Role::list: return QAccessible::List;
    case SpeechItem::Role::row: return QAccessible::ListItem;
    case SpeechItem::Role::table: return QAccessible::Table;
    case SpeechItem::Role::progress: return QAccessible::ProgressBar;
    case SpeechItem::Role::menuButton: return QAccessible::ButtonMenu;
    }
    return QAccessible::Client;
}

class SceneInterface;

QAccessibleInterface* interfaceFor(SceneInterface& scene, QAccessibleInterface& parent, SpeechItem item);

/// One element of a scene, as it was when the scene was last asked.
class ItemInterface final : public QAccessibleInterface, public QAccessibleActionInterface {
public:
    ItemInterface(SceneInterface& scene, QAccessibleInterface& parent, SpeechItem item);

    bool isValid() const override { return true; }
    QObject* object() const override { return nullptr; }
    QAccessibleInterface* parent() const override { return &parent_; }
    QAccessibleInterface* childAt(int x, int y) const override
    {
        for (QAccessibleInterface* child : children_)
            if (child->rect().contains(x, y))
                return child;
        return nullptr;
    }
    QAccessibleInterface* child(int index) const override
    {
        return index >= 0 && index < childCount() ? children_[static_cast<std::size_t>(index)] : nullptr;
    }
    int childCount() const override { return static_cast<int>(children_.size()); }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        for (int index = 0; index < childCount(); ++index)
            if (this->child(index) == child)
                return index;
        return -1;
    }

    QString text(QAccessible::Text which) const override
    {
        if (which == QAccessible::Name)
            return toQt(item_.label);
        if (which == QAccessible::Description)
            return toQt(item_.hint);
        return which == QAccessible::Value ? toQt(item_.value) : QString();
    }
    void setText(QAccessible::Text which, const QString& text) override
    {
        if (which == QAccessible::Value)
            item_.setText(text.toStdString());
    }
    QRect rect() const override;
    QAccessible::Role role() const override { return roleOf(item_); }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.disabled = !item_.isEnabled;
        state.selectable = item_.role == SpeechItem::Role::row;
        state.selected = item_.isSelected;
        state.checkable = item_.role == SpeechItem::Role::toggle;
        state.checked = state.checkable && item_.value == "on";
        state.hasPopup = static_cast<bool>(item_.menu);
        state.editable = static_cast<bool>(item_.setText);
        return state;
    }

    void* interface_cast(QAccessible::InterfaceType type) override
    {
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
    }
    QStringList actionNames() const override
    {
        QStringList names;
        if (item_.press)
            names.append(pressAction());
        for (const auto& action : item_.actions)
            names.append(toQt(action.name));
        return names;
    }
    void doAction(const QString& name) override
    {
        Handler<> run = name == pressAction() ? item_.press : nullptr;
        for (const auto& action : item_.actions)
            if (toQt(action.name) == name)
                run = action.run;
        MainLoop::shared().post([run] { run(); }); // it may do away with this element
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

private:
    SceneInterface& scene_;
    QAccessibleInterface& parent_;
    SpeechItem item_;
    std::vector<QAccessibleInterface*> children_;
};

class SceneInterface final : public QAccessibleWidget {
public:
    explicit SceneInterface(SceneWidget& widget) : QAccessibleWidget(&widget, QAccessible::Client), widget_(widget) {}
    ~SceneInterface() override { forget(); }

    int childCount() const override { return static_cast<int>(items().size()); }
    QAccessibleInterface* child(int index) const override
    {
        return index >= 0 && index < childCount() ? items()[static_cast<std::size_t>(index)] : nullptr;
    }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        for (int index = 0; index < childCount(); ++index)
            if (items()[static_cast<std::size_t>(index)] == child)
                return index;
        return -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override
    {
        for (QAccessibleInterface* item : items())
            if (item->rect().contains(x, y))
                return item;
        return nullptr;
    }

    SceneWidget& widget() const { return widget_; }
    void keep(QAccessible::Id id) { ids_.push_back(id); }

    /// The elements are asked for again when somebody wants them.
    void forget()
    {
        for (const QAccessible::Id id : std::exchange(ids_, {}))
            QAccessible::deleteAccessibleInterface(id);
        items_.clear();
        isCurrent_ = false;
    }

private:
    const std::vector<QAccessibleInterface*>& items() const
    {
        auto& self = const_cast<SceneInterface&>(*this);
        if (!std::exchange(self.isCurrent_, true) && widget_.scene().frontLayer())
            for (SpeechItem& item : widget_.scene().frontLayer()->speech())
                self.items_.push_back(interfaceFor(self, self, std::move(item)));
        return items_;
    }

    SceneWidget& widget_;
    std::vector<QAccessibleInterface*> items_; // the toolkit owns them, by these ids
    std::vector<QAccessible::Id> ids_;
    bool isCurrent_ = false;
};

ItemInterface::ItemInterface(SceneInterface& scene, QAccessibleInterface& parent, SpeechItem item)
    : scene_(scene), parent_(parent), item_(std::move(item))
{
    scene_.keep(QAccessible::registerAccessibleInterface(this));
    for (SpeechItem& inside : std::exchange(item_.children, {}))
        children_.push_back(interfaceFor(scene_, *this, std::move(inside)));
}

/// Fields of the toolkit have an interface that also tells of the cursor and the selection.
QAccessibleInterface* interfaceFor(SceneInterface& scene, QAccessibleInterface& parent, SpeechItem item)
{
    if (item.field)
        if (QAccessibleInterface* const field = QAccessible::queryAccessibleInterface(item.field))
            return field;
    return new ItemInterface(scene, parent, std::move(item));
}

QRect ItemInterface::rect() const
{
    const QRect area = platform::ui::toQt(item_.frame).toRect();
    return {scene_.widget().mapToGlobal(area.topLeft()), area.size()};
}

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    auto* const widget = dynamic_cast<SceneWidget*>(object);
    return widget ? new SceneInterface(*widget) : nullptr;
}

} // namespace

void installAccessibility() { QAccessible::installFactory(makeInterface); }

void accessibilityChanged(SceneWidget& widget)
{
    if (!QAccessible::isActive())
        return;
    if (auto* const scene = dynamic_cast<SceneInterface*>(QAccessible::queryAccessibleInterface(&widget))) {
        scene->forget();
        QAccessibleEvent event(&widget, QAccessible::ObjectReorder);
        QAccessible::updateAccessibility(&event);
    }
}

} // namespace platform::ui

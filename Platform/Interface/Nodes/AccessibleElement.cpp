/*
 * Keeps Qt's accessibility tree in step with the speech items of a scene.
 * AccessibleChildren::update() matches new items with the present elements and calls
 * AccessibleElement::update(), which first does the same for its own children and then compares
 * its old item with the new one. Changes and additions go into the caller's event list, to be sent
 * later, while removals are announced at once. Lists hold ids rather than pointers, because Qt's
 * cache owns the interfaces. Screen readers then read the elements through the Qt interface
 * methods, which answer from the stored item.
 */
#include "Platform/Interface/Nodes/AccessibleElement.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Threads/MainLoop.h"

#include <QWidget>

#include <algorithm>
#include <map>

namespace platform::ui {
namespace {

QAccessible::Role roleOf(const SpeechItem& item)
{
    // This outranks the role, so a button that is also a header is reported as a heading. As
    // update() compares roles, an item that becomes a header gets a new element.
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

/// Null for a field of the toolkit, which has an interface of its own that also reports the cursor and the selection.
AccessibleElement* elementWithID(QAccessible::Id id)
{
    return dynamic_cast<AccessibleElement*>(QAccessible::accessibleInterface(id));
}

} // namespace

AccessibleChildren::~AccessibleChildren()
{
    // Interfaces of toolkit fields are in the list too, but elementWithID() gives null for them,
    // so they are left alone. Deleting an element runs the destructor of its own children_, which
    // clears the whole subtree.
    for (const QAccessible::Id id : ids_)
        if (elementWithID(id))
            QAccessible::deleteAccessibleInterface(id);
}

void AccessibleChildren::update(SpeechItems items, AccessibleEvents& events)
{
    // Elements are taken out of this pool as items claim them; what is left at the end has no item
    // any more and is removed.
    std::multimap<const Node*, AccessibleElement*> former; // a text with links is several elements of one node
    for (const QAccessible::Id id : ids_)
        if (AccessibleElement* const element = elementWithID(id))
            former.emplace(element->item().node, element);

    std::vector<QAccessible::Id> ids;
    for (SpeechItem& item : items) {
        // A toolkit field contributes its own interface, so no AccessibleElement is made for it
        // and the item's other values aren't used.
        if (QAccessibleInterface* const field = QAccessible::queryAccessibleInterface(item.field)) {
            ids.push_back(QAccessible::uniqueId(field));
        } else if (const auto kept = former.lower_bound(item.node);
                   kept != former.end() && kept->first == item.node && kept->second->role() == roleOf(item)) {
            // Equal keys keep their insertion order and lower_bound() finds the first, so the
            // elements of one node are reused in sequence: for a text with two links, the erase
            // below lets the next item meet the next element. If the role differs, the old element
            // stays in the pool and a new one is made, since an element is only kept with the role
            // it had.
            ids.push_back(QAccessible::uniqueId(kept->second));
            kept->second->update(std::move(item), events);
            former.erase(kept);
        } else {
            auto* const element = new AccessibleElement(parent_, window_);
            // Registering hands the element to Qt's cache, which is why nothing here deletes it
            // directly.
            ids.push_back(QAccessible::registerAccessibleInterface(element));
            AccessibleEvents unheard; // a new element has no changes to report
            // The discarded list also swallows the creation events of all descendants, so a new
            // subtree is announced by the single event for its topmost element.
            element->update(std::move(item), unheard);
            events.push_back(std::make_unique<QAccessibleEvent>(element, QAccessible::ObjectCreated));
        }
    }
    for (const auto& [node, element] : former) {
        QAccessibleEvent removal(element, QAccessible::ObjectDestroyed);
        QAccessible::updateAccessibility(&removal); // now, while the element still has its place
        const QAccessible::Id id = QAccessible::uniqueId(element);
        // The id leaves the list before the interface is deleted, so that a query during the next
        // removal event doesn't come across it.
        std::erase(ids_, id);
        QAccessible::deleteAccessibleInterface(id);
    }
    // Until this point at() and count() still answer with the old children less the removed ones;
    // the new order shows only when it is complete.
    ids_ = std::move(ids);
}

QAccessibleInterface* AccessibleChildren::at(int index) const
{
    // The result can be null for a valid index too, when a field's interface has gone from the
    // cache, so atPoint() checks each child.
    return index >= 0 && index < count() ? QAccessible::accessibleInterface(ids_[static_cast<std::size_t>(index)])
                                         : nullptr;
}

QAccessibleInterface* AccessibleChildren::atPoint(int x, int y) const
{
    // Expects screen coordinates, as rect() returns them. Only direct children are tested, and the
    // first in list order wins where several overlap.
    for (int index = 0; index < count(); ++index)
        if (QAccessibleInterface* const child = at(index); child && child->rect().contains(x, y))
            return child;
    return nullptr;
}

int AccessibleChildren::indexOf(const QAccessibleInterface* child) const
{
    for (int index = 0; index < count(); ++index)
        if (at(index) == child)
            return index;
    return -1;
}

void AccessibleChildren::collect(std::vector<AccessibleElement*>& elements) const
{
    for (const QAccessible::Id id : ids_) {
        if (AccessibleElement* const element = elementWithID(id)) {
            elements.push_back(element);
            element->children().collect(elements);
        }
    }
}

AccessibleElement::AccessibleElement(QAccessibleInterface& parent, QWidget& window) : parent_(parent), window_(window)
{}

void AccessibleElement::update(SpeechItem item, AccessibleEvents& events)
{
    // Moving the children out first means that item_ is stored without them. Their events come
    // before those of this element.
    children_.update(std::exchange(item.children, {}), events);
    // The description and state are worked out from item_, so both must be read before the
    // exchange below replaces it.
    const QString formerDescription = text(QAccessible::Description);
    const QAccessible::State formerState = state();
    const SpeechItem former = std::exchange(item_, std::move(item));

    const auto report = [&](QAccessible::Event type) {
        events.push_back(std::make_unique<QAccessibleEvent>(this, type));
    };
    if (former.label != item_.label)
        report(QAccessible::NameChanged);
    if (formerDescription != text(QAccessible::Description))
        report(QAccessible::DescriptionChanged);
    if (former.isSelected != item_.isSelected)
        report(item_.isSelected ? QAccessible::SelectionAdd : QAccessible::SelectionRemove);
    // For a progress bar going from "40%" to "55%" this reports 55. Other values in words are
    // covered by the description above, and those of a toggle by its checked state.
    if (former.value != item_.value && hasPercentage())
        events.push_back(std::make_unique<QAccessibleValueChangeEvent>(this, currentValue()));
    // The bridge reports one state for each event.
    if (QAccessible::State changed; (changed.checked = formerState.checked != state().checked))
        events.push_back(std::make_unique<QAccessibleStateChangeEvent>(this, changed));
    // The bits tell which states changed, not what they are now; a receiver reads the new ones
    // from state().
    if (QAccessible::State changed; (changed.disabled = former.isEnabled != item_.isEnabled))
        events.push_back(std::make_unique<QAccessibleStateChangeEvent>(this, changed));
}

void AccessibleElement::setFocus(bool isFocusable, bool isFocused)
{
    // Only stored for state(); no event is raised here.
    isFocusable_ = isFocusable;
    isFocused_ = isFocused;
}

QWindow* AccessibleElement::window() const { return window_.window()->windowHandle(); }

QString AccessibleElement::text(QAccessible::Text which) const
{
    if (which == QAccessible::Name)
        return toQt(item_.label);
    if (which == QAccessible::Value)
        return toQt(item_.value);
    if (which != QAccessible::Description)
        return {};
    // AT-SPI has numeric values only, so a value in words ("expanded", a choice) leads the description.
    if (item_.value.empty() || item_.role == SpeechItem::Role::toggle || hasPercentage())
        return toQt(item_.hint);
    // With the value "expanded" and the hint "Shows details" this gives "expanded, Shows details";
    // without a hint, just "expanded".
    return toQt(item_.hint.empty() ? item_.value : item_.value + ", " + item_.hint);
}

void AccessibleElement::setText(QAccessible::Text which, const QString& text)
{
    if (which == QAccessible::Value)
        item_.setText(text.toStdString());
}

QRect AccessibleElement::rect() const
{
    // The item's frame is relative to the widget, so only its corner is mapped to the screen; the
    // size stays.
    const QRect area = platform::ui::toQt(item_.frame).toRect();
    return {window_.mapToGlobal(area.topLeft()), area.size()};
}

QAccessible::Role AccessibleElement::role() const { return roleOf(item_); }

QAccessible::State AccessibleElement::state() const
{
    QAccessible::State state;
    state.disabled = !item_.isEnabled;
    state.focusable = isFocusable_;
    state.focused = isFocused_;
    state.selectable = item_.role == SpeechItem::Role::row || item_.isSelected;
    state.selected = item_.isSelected;
    state.checkable = item_.role == SpeechItem::Role::toggle;
    // Needs the role as well as the exact value "on", so a field that happens to contain "on"
    // isn't reported as checked.
    state.checked = state.checkable && item_.value == "on";
    state.hasPopup = static_cast<bool>(item_.menu);
    state.editable = static_cast<bool>(item_.setText);
    return state;
}

void* AccessibleElement::interface_cast(QAccessible::InterfaceType type)
{
    // The casts matter: each base class has its own address within the object, and the caller
    // turns the void pointer straight back into the interface type it asked for.
    if (type == QAccessible::ValueInterface && hasPercentage())
        return static_cast<QAccessibleValueInterface*>(this);
    return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
}

QStringList AccessibleElement::actionNames() const
{
    QStringList names;
    // A disabled button leaves its press handler empty, so it offers no press action.
    if (item_.press)
        names.append(pressAction());
    for (const auto& action : item_.actions)
        names.append(toQt(action.name));
    return names;
}

void AccessibleElement::doAction(const QString& name)
{
    // Custom actions are looked through afterwards, so one named like the press action replaces
    // it, and the last of several equal names wins. The handler is copied into the posted call,
    // which therefore doesn't touch this element.
    Handler<> run = name == pressAction() ? item_.press : nullptr;
    for (const auto& action : item_.actions)
        if (toQt(action.name) == name)
            run = action.run;
    MainLoop::shared().post([run] { run(); }); // later, as it may destroy this element
}

bool AccessibleElement::hasPercentage() const
{
    // A progress item whose value doesn't end in a percent sign has no number to offer, so it gets
    // no value interface.
    return item_.role == SpeechItem::Role::progress && item_.value.ends_with('%');
}

// "40%" becomes 40; toInt() gives 0 if the rest isn't a whole number.
QVariant AccessibleElement::currentValue() const { return toQt(item_.value).remove(QLatin1Char('%')).toInt(); }

} // namespace platform::ui

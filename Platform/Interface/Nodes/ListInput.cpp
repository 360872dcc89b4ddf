/*
 * Turns pointer, keyboard and screen reader input into scrolling and selection. Scrolling only
 * adjusts `offset_` and the anchor and asks the scene to rearrange the list; the layout that
 * follows settles both by real heights. The selection isn't stored in the node: `select` is called
 * with an id, and the highlight follows once `values().selected` has changed. An index into
 * `items_` holds only until the next `gather`, so what is remembered from one event to the next is
 * an id.
 */
#include "Platform/Interface/Nodes/ListNode.h"

#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Nodes/Scene.h"

#include <algorithm>

namespace platform::ui {

// The thumb is tested before the rows that it lies over, so a press on it reaches the list itself.
// A row that is cut off at an edge reaches beyond the list, and the bounds check keeps that part
// from being hit.
Node* ListNode::hit(Point point)
{
    if (!Rect{0, 0, frame().width, frame().height}.contains(point))
        return nullptr;
    return bar_.thumb(frame().size(), position()).contains(point) ? this : Node::hit(point);
}

// Returns whether the offset changed; at either end, or without items, it doesn't. The anchor has
// to move along, because the next layout derives the offset from it: going from 100 to 130 takes
// an `anchorY_` of 20 to -10, and `tops_[anchor_] - anchorY_` grows by the same 30.
bool ListNode::scrollTo(double offset)
{
    if (items_.empty())
        return false;
    offset = std::clamp(offset, 0.0, std::max(0.0, total() - frame().height));
    if (offset == offset_)
        return false;
    const double by = offset - std::exchange(offset_, offset); // another request may come before the next layout
    if (std::abs(by) > frame().height) {                       // a jump: nothing that is in sight now stays in sight
        anchor_ = itemAt(offset);
        anchorY_ = tops_[anchor_] - offset;
    } else {
        anchorY_ -= by;
    }
    scene().rearrange(*this);
    return true;
}

bool ListNode::scroll(Point by) { return scrollTo(offset_ + by.y); }

// With a height of 300, an area from 280 to 320 scrolls the list by 20. An area as high as the
// list or higher is not aligned to the bottom, which would push its start out of sight.
void ListNode::reveal(Rect area)
{
    if (area.y < 0)
        scrollTo(offset_ + area.y);
    else if (area.maxY() > frame().height && area.height < frame().height)
        scrollTo(offset_ + area.maxY() - frame().height);
    Node::reveal(area.intersected({0, 0, frame().width, frame().height}));
}

// Rows without an id have an empty one, so an empty `id` must find nothing instead of the first of
// them. Of rows with equal ids the first one counts.
std::optional<std::size_t> ListNode::indexOf(const std::string& id) const
{
    const auto found = std::find_if(
        items_.begin(), items_.end(), [&](const Item& item) { return !item.isHeader && item.known.id == id; });
    return found == items_.end() || id.empty() ? std::nullopt
                                               : std::optional(static_cast<std::size_t>(found - items_.begin()));
}

// Finds only rows that can be selected: headers, rows without an id and those marked as not
// selectable count as empty space.
std::optional<std::size_t> ListNode::rowUnder(Point point) const
{
    if (const auto header = headerInSight();
        header && items_[*header].node && items_[*header].node->frame().contains(point))
        return std::nullopt; // the pinned header covers the row
    for (std::size_t index = first_; index < end_; ++index) {
        const Item& item = items_[index];
        if (item.node && !item.isHeader && !item.known.id.empty() && item.known.isSelectable &&
            item.node->frame().contains(point))
            return index;
    }
    return std::nullopt;
}

bool ListNode::pointerDown(const PointerEvent& event)
{
    if (!environment().isEnabled)
        return false;
    // The thumb is tried first, as in `hit`; a press there neither takes the focus nor selects the
    // row beneath.
    if (bar_.press(event.position, frame().size(), position())) {
        pointerMoved(event);
        return true;
    }
    scene().setFocus(this);
    if (const auto index = rowUnder(event.position)) {
        // A copy, which stays valid if `select` leads to a `gather` that replaces `items_`.
        const std::string id = items_[*index].known.id;
        // The rows may have changed between the two clicks: both must have hit the same row.
        const bool isDoubleClick = std::exchange(clickedID_, id) == id && event.clicks == 2;
        // Fetched before `select` is called, so that the handler in force at the time of the click
        // is the one that opens the row.
        const auto open = isDoubleClick ? values().style.open : nullptr;
        if (values().selected != id)
            Handler<void(std::optional<std::string>)>(values().select)(id);
        open(id);
    }
    return true;
}

void ListNode::pointerMoved(const PointerEvent& event)
{
    if (bar_.isHeld())
        scrollTo(bar_.offsetFor(event.position, frame().size(), position()));
}

void ListNode::pointerUp(const PointerEvent&)
{
    bar_.release();
    repaint();
}

MenuItems ListNode::contextMenu(Point point)
{
    if (point.x < 0) // the menu key
        return values().selected ? values().style.menu(*values().selected) : MenuItems();
    // The menu belongs to the row under the pointer, which need not be the selected one and
    // doesn't become it.
    const auto index = rowUnder(point);
    return index ? values().style.menu(items_[*index].known.id) : MenuItems();
}

Rect ListNode::menuArea() const
{
    const auto index = values().selected ? indexOf(*values().selected) : std::nullopt;
    const bool isInSight = index && *index >= first_ && *index < end_ && items_[*index].node;
    return isInSight ? items_[*index].node->frame() : Node::menuArea();
}

void ListNode::focusChanged(bool hasFocus)
{
    hasFocus_ = hasFocus;
    repaint();
}

// Scrolls just far enough to show the whole item: in a list 300 high, a row from 400 to 432 needs
// an offset of 132. The positions may rest on estimates, so the id is left in `revealed_` for
// `completeReveal` to correct during the next layout. `tops_` has one more entry than there are
// items, which makes `index + 1` valid for the last one too.
void ListNode::revealItem(std::size_t index)
{
    const auto ownHeader = sections_[items_[index].section].header; // will be pinned above it
    const double header = values().style.kind != List::Kind::sidebar && ownHeader ? items_[*ownHeader].height : 0;
    bool scrolls = false;
    if (tops_[index] - header < offset_)
        scrolls = scrollTo(tops_[index] - header);
    else if (tops_[index + 1] > offset_ + frame().height)
        scrolls = scrollTo(tops_[index + 1] - frame().height);
    if (scrolls)
        revealed_ = items_[index].known.id;
}

/// Gives a screenful of items their real heights, from this one downwards (`step` 1) or upwards (-1).
void ListNode::measureScreenful(std::size_t from, std::ptrdiff_t step)
{
    // Counts down by real heights: with 400 to fill and rows of 32, thirteen are measured, as
    // twelve leave 16.
    double room = frame().height;
    for (auto index = static_cast<std::ptrdiff_t>(from); index >= 0 && index < std::ssize(items_) && room > 0;
         index += step) {
        Item& item = items_[static_cast<std::size_t>(index)];
        // The node is needed just for measuring. Dropping it again keeps nodes limited to what is
        // in sight.
        if (!item.node) {
            measureItem(item, frame().width);
            item.node.reset();
        }
        room -= item.height;
    }
    // The new heights move the tops, so the offset is derived again from the anchor; otherwise the
    // rows in sight would jump.
    findTops();
    offset_ = tops_[anchor_] - anchorY_;
}

// Reveals first: once `select` has been called, the rows may be others and `index` may no longer
// fit.
void ListNode::choose(std::size_t index)
{
    revealItem(index);
    if (values().selected != items_[index].known.id)
        Handler<void(std::optional<std::string>)>(values().select)(items_[index].known.id);
}

// Needs at least one item, which `keyDown` ensures. A key that is handled here counts as used even
// if there is no row to move to.
bool ListNode::moveSelection(const Key& key)
{
    const auto canChoose = [&](std::size_t index) {
        return !items_[index].isHeader && !items_[index].known.id.empty() && items_[index].known.isSelectable;
    };
    // The first row that can be chosen, starting with `from` itself. A start outside the list,
    // such as -1 above the first row, gives none.
    const auto towards = [&](std::ptrdiff_t from, int step) -> std::optional<std::size_t> {
        for (auto index = from; index >= 0 && index < static_cast<std::ptrdiff_t>(items_.size()); index += step)
            if (canChoose(static_cast<std::size_t>(index)))
                return static_cast<std::size_t>(index);
        return std::nullopt;
    };
    const auto current = values().selected ? indexOf(*values().selected) : std::nullopt;
    const auto at = static_cast<std::ptrdiff_t>(current.value_or(0));
    // The distance of a page is looked up in `tops_`, so the rows it spans need real heights
    // before that.
    if (key == Key::pageDown || key == Key::pageUp)
        measureScreenful(current.value_or(0), key == Key::pageDown ? 1 : -1);
    const auto last = static_cast<std::ptrdiff_t>(items_.size()) - 1;
    std::optional<std::size_t> next;
    // A page is 0.9 of the height. In a list 400 high with rows of 32 and no headers, page down
    // from the row at 320 aims at 680, which is item 21. From there the search runs back towards
    // the current row, so headers at the target never make the step longer than a page.
    if (key == Key::home || (!current && key == Key::down))
        next = towards(0, 1);
    else if (key == Key::end || (!current && key == Key::up))
        next = towards(last, -1);
    else if (key == Key::down)
        next = towards(at + 1, 1);
    else if (key == Key::up)
        next = towards(at - 1, -1);
    else if (key == Key::pageDown)
        next = towards(
            std::min(last, static_cast<std::ptrdiff_t>(itemAt(tops_[current.value_or(0)] + frame().height * 0.9))), -1);
    else if (key == Key::pageUp)
        next = towards(static_cast<std::ptrdiff_t>(itemAt(tops_[current.value_or(0)] - frame().height * 0.9)), 1);
    else
        return false;
    if (next)
        choose(*next);
    return true;
}

bool ListNode::keyDown(const KeyPress& press)
{
    if (press.command || press.option || items_.empty())
        return false;
    if (press.key == Key::enter && values().selected && values().style.open) {
        Handler<void(const std::string&)>(values().style.open)(*values().selected);
        return true;
    }
    return moveSelection(press.key);
}

SpeechItems ListNode::speech()
{
    SpeechItem list;
    list.role = SpeechItem::Role::list;
    list.label = values().style.label;
    list.frame = frameInScene();
    list.node = this;
    std::vector<std::size_t> inSight;
    // A pinned header from above the visible range is added separately; one within the range comes
    // with the loop below and must not appear twice.
    if (const auto header = headerInSight(); header && *header < first_)
        inSight.push_back(*header);
    for (std::size_t index = first_; index < end_; ++index)
        inSight.push_back(index);
    for (const std::size_t index : inSight) {
        const Item& item = items_[index];
        if (!item.node)
            continue;
        SpeechItems inside = item.node->speech();
        SpeechItem row;
        // A single element stands for the row itself and keeps its own role and press. Several
        // become children, with their words joined as the row's label.
        if (inside.size() == 1)
            row = std::move(inside.front());
        else
            row.label = joinedWords(inside), row.children = std::move(inside);
        row.frame = item.node->frameInScene();
        row.node = item.node.get();
        if (item.isHeader) {
            row.isHeader = true;
        } else if (!item.known.id.empty() && item.known.isSelectable) {
            row.role = SpeechItem::Role::row;
            row.isSelected = values().selected == item.known.id;
            // Captured by value, as the actions may be called after `items_` has changed.
            const std::string id = item.known.id;
            if (!row.press)
                row.press = [select = values().select, id] { select(id); };
            if (const auto open = values().style.open) {
                // tr: What a screen reader offers for a row of a list: the same as a double click.
                row.actions.push_back({localized("Open"), [open, id] { open(id); }});
            }
            if (const auto menu = values().style.menu; menu && !row.menu)
                row.menu = [menu, id] { return menu(id); };
        }
        list.children.push_back(std::move(row));
    }
    return {std::move(list)};
}

} // namespace platform::ui

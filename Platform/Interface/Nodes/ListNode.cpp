/*
 * Lays out and paints a list while keeping nodes just for the items in sight and a pinned header.
 * `update` calls `gather` when sections change, which carries heights and nodes over to the new
 * items; `arrange` then measures what is in sight, places it and reports the scroll position. The
 * state that ties this together is the anchor: `offset_` equals `tops_[anchor_] - anchorY_`, so
 * corrected heights above the anchor change the offset and not what is seen. Whoever changes a
 * height has to call `findTops` and derive the offset again before using positions.
 */
#include "Platform/Interface/Nodes/ListNode.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Sizing.h"

#include <algorithm>
#include <cmath>

namespace platform::ui {
namespace {

/// How far the shape of a selected row stays away from the list's sides, and the row's content from that shape.
constexpr double sideInset = 8;
constexpr double contentInset = 8;
constexpr double gapToScrollBar = 2; // from the selection's highlight

// Stands in for the height of an item that has not been measured yet. It affects the total and the
// thumb, and `measureItem` replaces it.
double estimatedHeight(List::Kind kind, bool isHeader) { return isHeader ? 30 : kind == List::Kind::sidebar ? 28 : 32; }

} // namespace

// Compares nothing, since `showRow` has already left out rows that would show the same.
void ListRowNode::update(const Recipe*) { rebuild(); }

void ListRowNode::rebuild()
{
    build(recipe(), [this]() -> Element {
        const ListRowValues& row = values();
        if (row.header) {
            const bool isSidebar = row.kind == List::Kind::sidebar;
            return row.header | font(11, Weight::semibold) | foreground(Color::secondary) |
                   fillWidth(Horizontal::leading) |
                   padding({.horizontal = sideInset + contentInset, .top = isSidebar ? 12.0 : 8.0, .bottom = 5});
        }
        // The minimum is applied outside the padding and so includes it: content 16 high makes 20
        // with its padding and is raised to 24, while content 30 high gives a row of 34.
        const double least = row.kind == List::Kind::sidebar ? 28 : 24;
        return row.content(row.index) | fillWidth(Horizontal::leading) |
               padding({.horizontal = sideInset + contentInset, .vertical = 2}) | ui::frame({.minHeight = least});
    });
}

ListNode::~ListNode() = default;

void ListNode::update(const Recipe* previous)
{
    // Compares the handlers and the count without asking for a single row, so the cost doesn't
    // grow with the number of rows.
    const auto isSame = [](const ListSection& a, const ListSection& b) {
        return a.id == b.id && a.header == b.header && a.rows.count == b.rows.count && a.rows.row == b.rows.row &&
               a.rows.content == b.rows.content;
    };
    const auto* const former = previous ? &valuesOf(*previous) : nullptr;
    // A new selection alone doesn't gather anything: the highlight is painted by the list, not by
    // the row nodes, so a repaint is enough.
    if (!former || former->style.kind != values().style.kind ||
        !std::equal(former->sections.begin(), former->sections.end(), values().sections.begin(),
            values().sections.end(), isSame)) {
        gather();
    } else {
        if (former->selected != values().selected)
            repaint();
        for (std::size_t index = first_; index < end_; ++index)
            if (items_[index].node)
                showRow(items_[index]); // the environment may be another one
    }
    // The number tells one request from another, so scrolling to the same row again takes a new
    // number. As `scrolledNumber_` starts at 0, a target with the number 0 is not followed.
    const auto& target = values().style.scrollTarget;
    if (target && target->number != scrolledNumber_)
        scene().rearrange(*this);
}

/// Takes the rows as they are now; those that were there before keep their node and height.
void ListNode::gather()
{
    // Only measured items are worth finding again; the others would get an estimate anyway. With
    // equal keys the first one is kept.
    std::unordered_map<std::string, std::size_t> places;
    std::vector<Item> former = std::exchange(items_, {});
    for (std::size_t index = 0; index < former.size(); ++index)
        if (former[index].measuredAt >= 0)
            places.emplace(former[index].key(), index);
    const std::string anchorKey = anchor_ < former.size() ? former[anchor_].key() : "";
    // The anchor's former and new index. If it was removed, the next item in sight that remains takes over.
    std::optional<std::pair<std::size_t, std::size_t>> moved;

    // Also looks for the item that is to hold the scroll position. If the anchor is item 5 and
    // items up to 9 are in sight, a remaining item 6 is preferred to 7 in whatever order they now
    // come, and the anchor itself is preferred to both.
    const auto add = [&](Item item) {
        const std::string& key = item.key();
        if (const auto known = places.find(key); known != places.end()) {
            Item& same = former[known->second];
            item.height = same.height;
            item.measuredAt = same.measuredAt;
            // If a key occurs twice, the second item finds the node already taken; it has the
            // height but starts without a node.
            item.node = std::move(same.node);
            if (known->second > anchor_ && known->second < (moved ? moved->first : end_))
                moved.emplace(known->second, items_.size());
        } else {
            item.height = estimatedHeight(values().style.kind, item.isHeader);
        }
        if (key == anchorKey && (!moved || moved->first != anchor_))
            moved.emplace(anchor_, items_.size());
        // Has to come last, as `key` may refer to a string inside `item`.
        items_.push_back(std::move(item));
    };
    sections_.clear();
    for (const ListSection& section : values().sections) {
        const std::size_t number = sections_.size();
        sections_.push_back({section.header ? std::optional(items_.size()) : std::nullopt});
        // The zero bytes set these keys apart from ordinary row ids and separate their parts:
        // without them, row 23 of section "1" and row 3 of section "12" would both be "123".
        const std::string sectionKey = '\0' + (section.id.empty() ? std::to_string(number) : section.id) + '\0';
        if (section.header)
            add({.section = number, .isHeader = true, .placeKey = sectionKey});
        for (std::size_t row = 0; row < section.rows.count; ++row) {
            Item item{.section = number, .row = row, .known = section.rows.row(row)};
            // Such a row is known by its place alone: after an insertion above it, the height and
            // node found here were those of another row.
            if (item.known.id.empty())
                item.placeKey = sectionKey + std::to_string(row);
            add(std::move(item));
        }
        sections_.back().end = items_.size();
    }
    // `tops_` still holds the former positions here, which is why this comes before `findTops`. If
    // an anchor at 160 with an `anchorY_` of 10 gives way to an item at 192, `anchorY_` becomes
    // 42, just where that item already stood on screen.
    if (offset_ <= 0) { // a list at its top shows what is added there
        anchor_ = 0;
    } else if (moved) {
        anchorY_ += tops_[moved->first] - tops_[anchor_];
        anchor_ = moved->second;
    } else {
        anchor_ = std::min(anchor_, items_.empty() ? 0 : items_.size() - 1);
    }
    // `chooseVisible` removes nodes only between these two bounds. Until it has run, they don't
    // tell what is in sight.
    first_ = 0;
    end_ = items_.size(); // any of them may still have a node
    findTops();
    // Makes the offset exactly 0, also in a bordered list, whose first item begins at 4.
    if (offset_ <= 0)
        anchorY_ = tops_[0];
    offset_ = tops_[anchor_] - anchorY_;
    repaint();
    if (frame().height > 0)
        scene().rearrange(*this);
}

void ListNode::showRow(Item& item)
{
    const ListSection& section = values().sections[item.section];
    Element header = item.isHeader ? section.header : Element();
    if (item.node) {
        // The cast holds because the nodes of items are made only at the end of this method, from
        // a `ListRowNode` element.
        const auto& shown = static_cast<const RecipeFor<ListRowNode>&>(*item.node->recipe()).values;
        const bool isSame = shown.header == header &&
                            (item.isHeader || (shown.content == section.rows.content && shown.index == item.row));
        // The same environment pointer settles the matter cheaply; the values are compared only if
        // the pointers differ.
        if (isSame &&
            (item.node->environmentPointer() == environmentPointer() || item.node->environment() == environment()))
            return;
    }
    const Element element =
        makeElement<ListRowNode>({section.rows.content, item.row, std::move(header), values().style.kind});
    showIn(item.node, resolve(element, environmentPointer()), *this);
}

/// Whether the height turned out another one.
bool ListNode::measureItem(Item& item, double width)
{
    showRow(item);
    // Without a proposed height the row takes the one its content needs at this width.
    const double height = item.node->measure({width, std::nullopt}).size.height;
    item.measuredAt = width;
    // After true, `tops_` is out of date until the caller runs `findTops`.
    return std::exchange(item.height, height) != height;
}

// Heights of 30 and 32 give 0, 30 and 70 in a plain list, where the last entry includes 8 of space
// at the end. A bordered list has 4 at both ends and gives 4, 34 and 70.
void ListNode::findTops()
{
    tops_.resize(items_.size() + 1);
    double top = values().style.kind == List::Kind::bordered ? 4 : 0;
    for (std::size_t index = 0; index < items_.size(); ++index) {
        tops_[index] = top;
        top += items_[index].height;
    }
    tops_[items_.size()] = items_.empty() ? 0 : top + (values().style.kind == List::Kind::bordered ? 4 : 8);
}

// The item that covers `y`, limited to the first and last: with tops of 0, 30 and 70, 29 gives
// item 0, while 30 and 100 give item 1. The end of the list is left out of the search, as no item
// starts there. `findTops` must have run before.
std::size_t ListNode::itemAt(double y) const
{
    const auto after = std::upper_bound(tops_.begin(), tops_.end() - 1, y);
    return after == tops_.begin() ? 0 : static_cast<std::size_t>(after - tops_.begin()) - 1;
}

// Takes the space it is offered and never asks its rows, so changes to them don't alter the list's
// own size.
Measured ListNode::measureFor(const Proposal& proposal)
{
    constexpr Size ideal{240, 120};
    return {{proposal.width.value_or(ideal.width), proposal.height.value_or(ideal.height)}};
}

// The order matters: a scroll target sets the anchor before anything is measured, the start at the
// selection and a pending reveal need measured heights, and `placeItems` relies on the nodes that
// measuring has made.
void ListNode::arrange(Size size, const Proposal&)
{
    if (const auto& target = values().style.scrollTarget; target && target->number != scrolledNumber_) {
        // Noted even if the id isn't found, so a target for a missing row is dropped and doesn't
        // take effect later.
        scrolledNumber_ = target->number;
        const auto index = indexOf(target->id);
        // The range is that of the previous layout. Its outermost items may be cut off or covered
        // by the header and so don't count as in sight: for items 10 to 19, only 12 to 18 do.
        if (index && !(target->onlyIfOutOfSight && *index > first_ + 1 && *index + 1 < end_)) {
            anchor_ = *index;
            anchorY_ = target->anchor * size.height;
        }
    }
    measureVisible(size);
    // The conditions before the exchange keep `hasStarted_` false until there are items and a
    // height. An earlier scroll target takes precedence over the selection.
    if (!items_.empty() && size.height > 0 && !std::exchange(hasStarted_, true) && scrolledNumber_ == 0)
        startAtSelection(size);
    // Taken out so that the reveal happens once; later scrolling must not be pulled back to that
    // row.
    if (const auto index = indexOf(std::exchange(revealed_, {})))
        completeReveal(*index, size);
    placeItems(size.width);
    reportScroll({offset_, size.height, total()});
}

/// Chooses the items in sight by their real heights.
void ListNode::measureVisible(Size size)
{
    // Real heights can bring other items into sight, which then need measuring too. This repeats
    // until a round changes no height, and the limit ends it if heights never settle.
    constexpr int mostRounds = 8;
    bool isKnown = items_.empty();
    for (int round = 0; round < mostRounds && !isKnown; ++round) {
        offset_ = tops_[anchor_] - anchorY_;
        chooseVisible(size.height);
        isKnown = true;
        // `&=` doesn't stop at the first change, as `&&` would: each item in the range must get
        // its node, because `placeItems` uses them unchecked.
        for (std::size_t index = first_; index < end_; ++index)
            isKnown &= !measureItem(items_[index], size.width);
        if (!isKnown)
            findTops();
    }
}

/// A list that comes back, as after a page that took its place, shows the row that was selected. With its first row
/// selected it shows its top, whatever stands above that row.
void ListNode::startAtSelection(Size size)
{
    const auto selected = values().selected ? indexOf(*values().selected) : std::nullopt;
    const auto isRow = [](const Item& item) {
        return !item.isHeader && !item.known.id.empty() && item.known.isSelectable;
    };
    if (!selected || std::none_of(items_.begin(), items_.begin() + static_cast<std::ptrdiff_t>(*selected), isRow) ||
        tops_[*selected + 1] <= offset_ + size.height)
        return;
    // In a list 400 high the row starts at 120, unless the end of the list is too near; then
    // `chooseVisible` limits the offset.
    anchor_ = *selected;
    anchorY_ = size.height * 0.3;
    measureVisible(size);
}

// Repeats the test of `revealItem` with real heights. The header is measured first, as its height
// decides where the visible part begins.
void ListNode::completeReveal(std::size_t index, Size size)
{
    double header = 0;
    if (const auto own = sections_[items_[index].section].header; own && values().style.kind != List::Kind::sidebar) {
        if (measureItem(items_[*own], size.width)) {
            findTops();
            offset_ = tops_[anchor_] - anchorY_;
        }
        header = items_[*own].height;
    }
    constexpr int mostRounds = 3; // coming into sight, the item itself may turn out higher
    for (int round = 0; round < mostRounds; ++round) {
        // An item that is too high up goes right below the header, one that is too low ends at the
        // bottom edge: 32 high in a list of 400, it starts at 368.
        if (tops_[index] - header < offset_)
            anchorY_ = header;
        else if (tops_[index + 1] > offset_ + size.height)
            anchorY_ = size.height - items_[index].height;
        else
            return;
        anchor_ = index;
        measureVisible(size);
    }
}

/// The items in sight at the present offset, which is brought within bounds. Others lose their nodes.
void ListNode::chooseVisible(double height)
{
    // A list shorter than its frame stays at 0. `anchorY_` is then adapted to the limited offset,
    // or the next round would return to the one out of bounds.
    offset_ = std::clamp(offset_, 0.0, std::max(0.0, total() - height));
    anchorY_ = tops_[anchor_] - offset_;
    const std::size_t first = itemAt(offset_);
    std::size_t end = first;
    // At an offset of 40 and a height of 100, tops of 0, 30, 62, 94, 126 and 158 give items 1 to
    // 4: an item belongs to the range even if it shows only in part.
    while (end < items_.size() && tops_[end] < offset_ + height)
        ++end;
    // Goes over the former range, so the bounds may be replaced only afterwards. The pinned header
    // keeps its node although it can lie above the range.
    for (std::size_t index = first_; index < end_; ++index)
        if ((index < first || index >= end) && index != pinned_)
            items_[index].node.reset();
    first_ = first;
    end_ = end;
}

/// The header that stays at the top while its section scrolls by.
std::optional<std::size_t> ListNode::headerInSight() const
{
    if (first_ >= items_.size() || values().style.kind == List::Kind::sidebar)
        return std::nullopt;
    // This may be the first visible item itself or lie far above the range, so callers have to
    // handle both.
    return sections_[items_[first_].section].header;
}

void ListNode::placeItems(double width)
{
    const Proposal proposal{width, std::nullopt};
    for (std::size_t index = first_; index < end_; ++index)
        items_[index].node->place({0, tops_[index] - offset_}, proposal);
    const auto header = headerInSight();
    // The former header loses its node here, since `chooseVisible` spared it. The rows may have
    // become fewer since then, hence the check of the size.
    if (pinned_ && pinned_ != header && *pinned_ < items_.size() && (*pinned_ < first_ || *pinned_ >= end_))
        items_[*pinned_].node.reset();
    pinned_ = header;
    if (header) {
        Item& item = items_[*header];
        measureItem(item, width);
        // The next section pushes the header out: if its own section ends at 20 and it is 30 high,
        // it stands at -10. The lower limit in the next line keeps a header that has not reached
        // the top yet at its natural place, such as 4 in a bordered list at its start.
        const double pushed = tops_[sections_[item.section].end] - offset_ - item.height;
        item.node->place({0, std::max(std::min(0.0, pushed), tops_[*header] - offset_)}, proposal);
    }
    if (first_ < items_.size()) { // the first item that is whole stays where it is when others change
        anchor_ = first_ + 1 < end_ && tops_[first_] < offset_ ? first_ + 1 : first_;
        anchorY_ = tops_[anchor_] - offset_;
    }
}

// The pinned header comes last, matching the order of painting, in which it lies over the rows.
std::vector<Node*> ListNode::children() const
{
    std::vector<Node*> rows;
    rows.reserve(end_ - first_ + 1);
    const auto header = headerInSight();
    for (std::size_t index = first_; index < end_; ++index)
        if (items_[index].node && index != header)
            rows.push_back(items_[index].node.get());
    if (header && items_[*header].node)
        rows.push_back(items_[*header].node.get());
    return rows;
}

void ListNode::drawRowBackground(Painting& painting, Point origin, const Item& item, bool isLast) const
{
    const Rect row = item.node->frame().moved(origin);
    if (!row.intersects(painting.exposed))
        return;
    const ColorScheme scheme = environment().colorScheme;
    const bool isSelected = !item.isHeader && !item.known.id.empty() && values().selected == item.known.id;
    if (isSelected) {
        const Color fill = hasFocus_ ? environment().tint.opacity(0.22) : Color::primary.opacity(0.09);
        // The highlight ends short of the thumb: with the thumb at 290 it reaches to 288, and
        // without one it keeps the side inset.
        const Rect thumb = bar_.thumb(frame().size(), position());
        const double end = thumb.isEmpty() ? row.maxX() - sideInset : origin.x + thumb.x - gapToScrollBar;
        const Rect shape{row.x + sideInset, row.y, end - row.x - sideInset, row.height};
        fillRoundedRect(painting, shape, 6, fill.in(scheme));
    } else if (!item.isHeader && !isLast && item.known.hasSeparator && values().style.kind == List::Kind::inset) {
        // One device pixel, so 0.5 at a scale of 2.
        const double line = 1 / painting.scale;
        fillRect(painting,
            {row.x + sideInset + contentInset, row.maxY() - line, row.width - 2 * (sideInset + contentInset), line},
            Color::separator.opacity(0.6).in(scheme));
    }
}

void ListNode::drawChildren(Painting& painting, Point origin)
{
    const Rect area = snapped(Rect{origin.x, origin.y, frame().width, frame().height}, painting.scale);
    if (!area.intersects(painting.exposed))
        return;
    const ColorScheme scheme = environment().colorScheme;
    const bool isBordered = values().style.kind == List::Kind::bordered;
    QPainter& painter = painting.painter;
    painter.save();
    painter.setClipRect(platform::ui::toQt(area), Qt::IntersectClip);
    // Narrowed so that rows outside the list's area are skipped, and restored below for whatever
    // is painted after the list.
    const Rect outer = std::exchange(painting.exposed, painting.exposed.intersected(area));
    if (isBordered)
        fillRect(painting, area, Color::textBackground.in(scheme));
    const auto header = headerInSight();
    for (std::size_t index = first_; index < end_; ++index) {
        if (index == header || !items_[index].node)
            continue;
        // Also true for the row above the selected one, as a separator would touch the highlight
        // there.
        const bool isLast = index + 1 == items_.size() || items_[index + 1].isHeader ||
                            (!items_[index + 1].known.id.empty() && values().selected == items_[index + 1].known.id);
        drawRowBackground(painting, origin, items_[index], isLast);
        if (items_[index].node->frame().moved(origin).intersects(painting.exposed))
            items_[index].node->paint(painting, origin + items_[index].node->frame().origin());
    }
    if (header && items_[*header].node) {
        const Rect place = items_[*header].node->frame().moved(origin);
        // Only a header that has left its natural place needs an opaque background and a line
        // beneath it.
        if (tops_[*header] < offset_) { // rows pass below it
            const Color behind = isBordered ? Color::textBackground : Color::windowBackground;
            fillRect(painting, place, behind.in(scheme));
            fillRect(painting, {place.x, place.maxY() - 1, place.width, 1}, Color::separator.in(scheme));
        }
        items_[*header].node->paint(painting, place.origin());
    }
    bar_.draw(painting, origin, frame().size(), position(), scheme);
    painting.exposed = outer;
    if (isBordered) {
        // Painted last, over the rows. The inset of 0.5 centres the line, which is 1 wide, inside
        // the clip; on the edge itself half of it would be cut off.
        painter.setPen(QPen(toQt(Color::separator.in(scheme)), 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
        painter.setBrush(Qt::NoBrush);
        painter.drawRect(toQt(area).adjusted(0.5, 0.5, -0.5, -0.5));
    }
    painter.restore();
}

} // namespace platform::ui

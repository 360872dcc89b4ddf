#pragma once

#include "Platform/Interface/Lists.h"
#include "Platform/Interface/Nodes/ScrollBar.h"
#include "Platform/Interface/Nodes/ViewNode.h"

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace platform::ui {

struct ListRowValues {
    Handler<Element(std::size_t)> content;
    std::size_t index;
    Element header; // in place of the content
    List::Kind kind;
};

/// A row or section header in sight.
class ListRowNode final : public NodeWith<ListRowNode, BuildingNode, ListRowValues> {
protected:
    void update(const Recipe* previous) override;
    void rebuild() override;
};

struct ListValues {
    std::optional<std::string> selected;
    Handler<void(std::optional<std::string>)> select;
    List::Style style;
    std::vector<ListSection> sections;
};

/// A virtualised list of rows with varying heights: only visible rows have nodes. A height is estimated until its row
/// has been visible, and scroll anchoring keeps the visible rows in place as estimates are corrected.
class ListNode final : public NodeWith<ListNode, Node, ListValues> {
public:
    ~ListNode() override;

    std::vector<Node*> children() const override;
    std::optional<Axis> stackAxis() const override { return std::nullopt; }
    bool isLayoutBoundary() const override { return true; }
    bool clipsChildren() const override { return true; }
    bool wantsFirstFocus() const override { return true; }

    Node* hit(Point point) override;
    bool takesPointer() const override { return true; }
    bool scroll(Point by) override;
    bool pointerDown(const PointerEvent& event) override;
    void pointerMoved(const PointerEvent& event) override;
    void pointerUp(const PointerEvent& event) override;
    MenuItems contextMenu(Point position) override;
    Rect menuArea() const override;
    bool takesFocus() const override { return environment().isEnabled; }
    void focusChanged(bool hasFocus) override;
    bool keyDown(const KeyPress& press) override;
    bool yieldsKeys() const override { return true; }
    void reveal(Rect area) override;
    SpeechItems speech() override;

protected:
    void update(const Recipe* previous) override;
    Measured measureFor(const Proposal& proposal) override;
    void arrange(Size size, const Proposal& proposal) override;
    Rect reach() const override { return {0, 0, frame().width, frame().height}; }
    void drawChildren(Painting& painting, Point origin) override;

private:
    /// A row or a section's header, from top to bottom.
    struct Item {
        std::size_t section = 0;
        std::size_t row = 0;
        bool isHeader = false;
        ListRow known;
        std::string placeKey; // identifies a header, or a row without an id, by its place in its section
        double height = 0;
        std::unique_ptr<Node> node; // while in sight
        double measuredAt = -1;     // the width for which the height holds

        const std::string& key() const { return placeKey.empty() ? known.id : placeKey; }
    };

    void gather();
    void showRow(Item& item);
    bool measureItem(Item& item, double width);
    void findTops();
    void measureVisible(Size size);
    void startAtSelection(Size size);
    void completeReveal(std::size_t index, Size size);
    void chooseVisible(double height);
    void placeItems(double width);
    std::size_t itemAt(double y) const;
    std::optional<std::size_t> indexOf(const std::string& id) const;
    std::optional<std::size_t> rowUnder(Point point) const;
    double total() const { return tops_.empty() ? 0 : tops_.back(); }
    ScrollPosition position() const { return {offset_, frame().height, total()}; }
    bool scrollTo(double offset);
    void revealItem(std::size_t index);
    void measureScreenful(std::size_t from, std::ptrdiff_t step);
    void choose(std::size_t index);
    bool moveSelection(const Key& key);
    std::optional<std::size_t> headerInSight() const;
    void drawRowBackground(Painting& painting, Point origin, const Item& item, bool isLast) const;

    struct Section {
        std::optional<std::size_t> header;
        std::size_t end = 0;
    };

    std::vector<Item> items_;
    std::vector<Section> sections_;
    std::optional<std::size_t> pinned_; // the header at the top
    std::vector<double> tops_;          // of each item, and the end of all
    double offset_ = 0;
    std::size_t first_ = 0; // in sight: up to `end_`
    std::size_t end_ = 0;
    /// The scroll anchor: this item stays in place on screen while heights above it change.
    std::size_t anchor_ = 0;
    double anchorY_ = 0;
    std::string revealed_; // scrolled to by heights that may be estimates, which the next layout corrects
    int scrolledNumber_ = 0;
    bool hasStarted_ = false; // it has been laid out with rows
    std::string clickedID_;
    bool hasFocus_ = false;
    ScrollBar bar_;
};

} // namespace platform::ui

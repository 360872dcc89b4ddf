/*
 * Shows a styled text: joins its pieces into one string with spans, hands both to a TextBlock, and
 * answers pointer, keyboard and speech for it. update sets the string anew when text or style has
 * changed; after that the block is measured for a proposal and laid out for the frame before it is
 * drawn or asked for a position. Links and selection count in the block's text, so setText renews
 * the one and clears the other. The modifiers only write to the environment, from which the
 * TextStyle is read.
 */
#include "Platform/Interface/Text.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/TextBlock.h"

#include <QClipboard>
#include <QGuiApplication>

#include <algorithm>

namespace platform::ui {
namespace {

struct TextValues {
    StyledText text;
};

class TextNode final : public NodeWith<TextNode, Node, TextValues> {
public:
    bool takesPointer() const override { return true; }
    Pointer pointer(Point position) const override
    {
        if (!block().linkAt(position).empty())
            return Pointer::hand;
        return environment().isTextSelectable ? Pointer::text : Pointer::arrow;
    }

    bool pointerDown(const PointerEvent& event) override
    {
        pressedLink_ = block().linkAt(event.position);
        if (!environment().isTextSelectable)
            return !pressedLink_.empty();
        scene().setFocus(this);
        // Comes after setFocus, because focusChanged marks the first link and a click is to leave
        // none marked.
        focusedLink_.reset();
        selectionStart_ = block().positionAt(event.position);
        // block() has just laid the text out, so block_ can be used directly. A single click
        // selects an empty range, which clears the old selection.
        select(event.clicks == 2 ? block_.wordAt(selectionStart_) : std::pair(selectionStart_, selectionStart_));
        return true;
    }
    void pointerMoved(const PointerEvent& event) override
    {
        // minmax puts the ends in order when the drag goes backwards: from 8 to 3 gives 3 to 8. It
        // returns references, one of them to a temporary, and these are copied into select's pair
        // before the temporary ends.
        if (environment().isTextSelectable)
            select(std::minmax(selectionStart_, block().positionAt(event.position)));
    }
    void pointerUp(const PointerEvent& event) override
    {
        if (event.isInside && block().linkAt(event.position) == pressedLink_)
            open(pressedLink_);
    }

    bool takesFocus() const override { return !links_.empty() && environment().isEnabled; }
    bool keyDown(const KeyPress& press) override
    {
        // focusedLink_ is a valid index into links_ whenever it is set, as setText drops one that
        // is past the end. At the first or last link the arrow isn't handled and the method
        // returns false.
        if (focusedLink_ && press == KeyPress{Key::space})
            open(links_[*focusedLink_].link);
        else if (focusedLink_ && press == KeyPress{Key::right} && *focusedLink_ + 1 < links_.size())
            focusLink(*focusedLink_ + 1);
        else if (focusedLink_ && press == KeyPress{Key::left} && *focusedLink_ > 0)
            focusLink(*focusedLink_ - 1);
        else if (press == KeyPress{{"a"}, true} && environment().isTextSelectable)
            select({0, static_cast<int>(block_.text().size())});
        else if (press == KeyPress{{"c"}, true} && hasSelection())
            QGuiApplication::clipboard()->setText(selectedText());
        else
            return false;
        return true;
    }
    void focusChanged(bool hasFocus) override
    {
        if (!hasFocus)
            select({0, 0});
        focusLink(hasFocus && !links_.empty() ? std::optional<std::size_t>(0) : std::nullopt);
    }
    MenuItems contextMenu(Point) override
    {
        if (!hasSelection())
            return {};
        // The action holds the words and not the node, so it copies what was selected when the
        // menu was made, even if the selection changes meanwhile. In Qt's texts the ampersand
        // marks a shortcut letter.
        return {{.title = QCoreApplication::translate("QLineEdit", "&Copy").remove(QLatin1Char('&')).toStdString(),
            .action = [text = selectedText()] { QGuiApplication::clipboard()->setText(text); }}};
    }

    std::string text() const override { return shownWords_; }
    SpeechItems speech() override
    {
        SpeechItem item;
        item.role = SpeechItem::Role::text;
        item.label = shownWords_;
        item.frame = frameInScene();
        item.node = this;
        for (const auto& piece : values().text.pieces()) {
            if (piece.link.empty())
                continue;
            SpeechItem link;
            link.role = SpeechItem::Role::link;
            link.label = piece.text;
            link.frame = item.frame;
            link.node = this;
            link.press = [this, url = piece.link] { open(url); };
            item.children.push_back(std::move(link));
        }
        return item.label.empty() ? SpeechItems() : SpeechItems{std::move(item)};
    }

protected:
    void update(const Recipe* previous) override
    {
        // Colours aren't part of the style: draw reads them from the environment, so a new tint
        // needs a repaint but no new line breaks.
        const TextStyle style = TextStyle::of(environment());
        if (!previous || valuesOf(*previous).text != values().text || style != style_) {
            style_ = style;
            setText();
            keepLive();
        }
        repaint();
    }

    Measured measureFor(const Proposal& proposal) override { return block_.measure(proposal); }

    void draw(Painting& painting, Point origin) override
    {
        const Rect rect{origin.x, origin.y, frame().width, frame().height};
        if (!rect.inset(-3).intersects(painting.exposed))
            return;
        // areas and draw go by the last layout, which measuring may have undone. The highlights
        // are painted first, so that the glyphs lie on top.
        block_.layOut(frame().size());
        if (hasSelection())
            for (const Rect& area : block_.areas(selection_.first, selection_.second))
                fillRect(painting, area.moved(origin), environment().tint.opacity(0.3).in(environment().colorScheme));
        if (focusedLink_) {
            const TextSpan& link = links_[*focusedLink_];
            for (const Rect& area : block_.areas(link.start, link.start + link.length))
                fillRect(painting, area.moved(origin), Color::accent.opacity(0.22).in(environment().colorScheme));
        }
        block_.draw(painting.painter, snapped(origin, painting.scale), environment().foreground, environment().tint,
            environment().colorScheme);
    }

private:
    /// As it is set on screen; measuring may have broken it into other lines.
    TextBlock& block() const
    {
        block_.layOut(frame().size());
        return block_;
    }
    bool hasSelection() const { return selection_.first < selection_.second; }
    QString selectedText() const
    {
        // TextBlock::set turned the line breaks into line separators; the clipboard gets newlines
        // again.
        return block_.text()
            .mid(selection_.first, selection_.second - selection_.first)
            .replace(QChar::LineSeparator, QLatin1Char('\n'));
    }
    void focusLink(std::optional<std::size_t> link)
    {
        if (std::exchange(focusedLink_, link) != link)
            repaint();
    }
    void select(std::pair<int, int> selection)
    {
        if (std::exchange(selection_, selection) != selection)
            repaint();
    }

    void setText()
    {
        select({0, 0});
        QString text;
        std::vector<TextSpan> spans;
        shownWords_.clear();
        links_.clear();
        for (const auto& piece : values().text.pieces()) {
            // Spans count in QString's UTF-16 units and not in the bytes of the words: after
            // "Größe: ", which has 9 bytes, the next piece starts at 7.
            const int start = static_cast<int>(text.size());
            const std::string words = piece.live ? piece.live(scene().now()) : piece.text;
            shownWords_ += words;
            text += toQt(words);
            if (piece.color || piece.weight || !piece.link.empty())
                spans.push_back({start, static_cast<int>(text.size()) - start, piece.color, piece.weight, piece.link});
            if (!piece.link.empty())
                links_.push_back(spans.back());
        }
        if (focusedLink_ && *focusedLink_ >= links_.size())
            focusedLink_.reset();
        block_.set(std::move(text), std::move(spans), style_);
        invalidateLayout();
        repaint();
    }

    void keepLive()
    {
        // The shortest interval among the live pieces serves them all: with 1 and 60 seconds, the
        // words are compared every second. The text is set anew only where they differ, so a clock
        // that shows minutes is laid out once a minute.
        double seconds = infinity;
        for (const auto& piece : values().text.pieces())
            if (piece.live)
                seconds = std::min(seconds, piece.liveSeconds);
        if (seconds == infinity)
            return;
        scene().animate(*this, seconds, [this](double) {
            if (values().text.words(scene().now()) != shownWords_)
                setText();
            return true;
        });
    }

    void open(std::string url)
    {
        // What is needed after the handler has run must not belong to this node: the host pointer
        // is local, url is a copy rather than a reference into links_ or pressedLink_, and the
        // handler itself is copied out of the environment. The host opens the address only if the
        // handler returns false.
        SceneHost* const host = scene().host();
        if (!Handler<bool(const std::string&)>(environment().openURL)(url) && host) // it may do away with this text
            host->openURL(url);
    }

    mutable TextBlock block_;
    TextStyle style_;
    std::string shownWords_;
    std::string pressedLink_;
    std::vector<TextSpan> links_;
    std::optional<std::size_t> focusedLink_; // by the keyboard
    int selectionStart_ = 0;
    std::pair<int, int> selection_{0, 0};
};

} // namespace

std::string StyledText::words(double now) const
{
    // Joins the pieces by the same rule as setText. keepLive compares the two results, so if the
    // rules differed, the text would be set again at each tick.
    std::string words;
    for (const Piece& piece : pieces_)
        words += piece.live ? piece.live(now) : piece.text;
    return words;
}

StyledText colored(std::string text, Color color) { return StyledText::Piece{std::move(text), color}; }

StyledText linked(std::string text, std::string url)
{
    return StyledText::Piece{std::move(text), {}, {}, std::move(url)};
}

StyledText live(Handler<std::string(double now)> words, double seconds)
{
    return StyledText::Piece{{}, {}, {}, {}, std::move(words), seconds};
}

Text::Text(StyledText text) : Element(makeElement<TextNode>({std::move(text)})) {}

Modifier lineLimit(std::optional<int> lines)
{
    return changeEnvironment([=](Environment& environment) { environment.lineLimit = lines; });
}

Modifier truncated(Truncation where)
{
    return changeEnvironment([=](Environment& environment) {
        environment.lineLimit = 1;
        environment.truncation = where;
    });
}

Modifier textAlignment(Horizontal alignment)
{
    return changeEnvironment([=](Environment& environment) { environment.textAlignment = alignment; });
}

Modifier lineSpacing(double points)
{
    return changeEnvironment([=](Environment& environment) { environment.lineSpacing = points; });
}

Modifier shrinkable(double leastScale)
{
    // Below 1, this also puts a text that is too wide on one line: at 0.8 it shrinks to 80 percent
    // at the least, and past that it is cut with an ellipsis.
    return changeEnvironment([=](Environment& environment) { environment.leastTextScale = leastScale; });
}

Modifier equalDigits()
{
    return changeEnvironment([](Environment& environment) { environment.hasEqualDigits = true; });
}

Modifier selectable()
{
    return changeEnvironment([](Environment& environment) { environment.isTextSelectable = true; });
}

} // namespace platform::ui

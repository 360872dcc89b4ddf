#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Font.h"

#include <optional>
#include <string>
#include <vector>

namespace platform::ui {

/// A text put together from pieces: "Listed with the backup of " + linked(date, url). Always plain: nothing in it is
/// read as markup. Bytes that are no UTF-8 are shown as U+FFFD.
class StyledText {
public:
    struct Piece {
        std::string text;
        std::optional<Color> color; // else the text's
        std::optional<Weight> weight;
        std::string link; // a URL: the piece can be clicked, and goes to the environment's `openURL`
        Handler<std::string(double now)> live; // in place of the text
        double liveSeconds = 10;

        friend bool operator==(const Piece&, const Piece&) = default;
    };

    StyledText() = default;
    StyledText(std::string text) : pieces_{{std::move(text)}} {}
    StyledText(const char* text) : StyledText(std::string(text)) {}
    StyledText(Piece piece) : pieces_{std::move(piece)} {}

    StyledText& operator+=(const StyledText& other)
    {
        pieces_.insert(pieces_.end(), other.pieces_.begin(), other.pieces_.end());
        return *this;
    }
    friend StyledText operator+(StyledText a, const StyledText& b) { return std::move(a += b); }

    const std::vector<Piece>& pieces() const { return pieces_; }
    bool isEmpty() const { return pieces_.empty(); }
    /// The words alone, live ones as of `now`.
    std::string words(double now) const;

    friend bool operator==(const StyledText&, const StyledText&) = default;

private:
    std::vector<Piece> pieces_;
};

StyledText colored(std::string text, Color color);
StyledText linked(std::string text, std::string url);
/// Text that changes with time ("12 min"), re-evaluated every `seconds`.
StyledText live(Handler<std::string(double now)> words, double seconds = 10);

/// A text. It wraps in the width offered and, where the height isn't enough, is cut after its last whole line. Its
/// links are clicked, or opened with Space: the arrow keys go from one to the next.
class Text : public Element {
public:
    Text(StyledText text);
    Text(std::string text) : Text(StyledText(std::move(text))) {}
    Text(const char* text) : Text(StyledText(text)) {}
};

// For the texts in an element:
Modifier lineLimit(std::optional<int> lines);
/// One line, cut at its start, middle or end.
Modifier truncated(Truncation where);
Modifier textAlignment(Horizontal alignment);
Modifier lineSpacing(double points);
/// A line that doesn't fit may shrink to this share of its size before it is cut.
Modifier shrinkable(double leastScale);
/// Tabular digits, so that numbers line up and don't jump while they count.
Modifier equalDigits();
/// The user can select and copy the text.
Modifier selectable();

} // namespace platform::ui

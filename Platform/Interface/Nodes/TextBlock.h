#pragma once

#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Font.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Nodes/Node.h"

#include <QGlyphRun>
#include <QString>
#include <QTextLayout>

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace platform::ui {

/// A part of a text with a look of its own.
struct TextSpan {
    int start = 0;
    int length = 0;
    std::optional<Color> color;
    std::optional<Weight> weight;
    std::string link;
};

/// How a text is set.
struct TextStyle {
    Font font;
    std::optional<int> lineLimit;
    Truncation truncation = Truncation::tail;
    Horizontal alignment = Horizontal::leading;
    double lineSpacing = 0;
    double leastScale = 1;
    bool hasEqualDigits = false;
    bool isRightToLeft = false;

    static TextStyle of(const Environment& environment);
    friend bool operator==(const TextStyle&, const TextStyle&) = default;
};

/// Plain text broken into lines, measured and drawn.
class TextBlock {
public:
    void set(QString text, std::vector<TextSpan> spans, TextStyle style);

    Measured measure(const Proposal& proposal);
    /// Lays the text out for this size; `draw` and the other calls use that layout.
    void layOut(Size size);
    void draw(QPainter& painter, Point origin, Color color, Color linkColor, ColorScheme scheme) const;
    /// The link there, or empty.
    std::string linkAt(Point point) const;
    const QString& text() const { return text_; }

    /// For selections: the place in the text next to a point, and the areas of a part of it.
    int positionAt(Point point) const;
    std::pair<int, int> wordAt(int position) const;
    std::vector<Rect> areas(int start, int end) const;

private:
    /// One or more lines that were broken together, out of `text`.
    struct Setting {
        std::unique_ptr<QTextLayout> layout;
        QString text;
        std::vector<TextSpan> spans;
        double y = 0;
    };
    struct Run {
        QGlyphRun glyphs;
        std::optional<Color> color;
        bool isLink = false;
        QPointF offset;
    };

    /// What a digit lacks to be as wide as the widest, where they are to be equal.
    double missingWidth(QChar character) const;
    Setting makeSetting(QString text, std::vector<TextSpan> spans) const;
    int breakLines(Setting& setting, double width, int mostLines) const;
    Setting shortened(int start, double width) const;
    void keepRuns(const Setting& setting, double scale);
    /// Where a line begins in a block of this width.
    double lineStart(const QTextLine& line, double width) const;
    double shownWidth() const { return laidOut_ ? laidOut_->width : 0; }
    double naturalWidth();
    int lineLimitFor(std::optional<double> height) const;

    QString text_;
    std::vector<TextSpan> spans_;
    TextStyle style_;
    std::vector<double> digitSpacing_;
    double lineHeight_ = 0;
    double baseline_ = 0;
    std::optional<double> naturalWidth_;
    int naturalLines_ = 1;
    Setting whole_;

    std::optional<Size> laidOut_;
    std::vector<Run> runs_;
    double scale_ = 1;
    std::optional<Setting> lastLine_;
};

QString toQt(const std::string& text);

} // namespace platform::ui

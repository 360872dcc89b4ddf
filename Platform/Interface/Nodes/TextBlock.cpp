/*
 * Breaks a text into lines with QTextLayout, measures it for an offered size and keeps the
 * positioned glyph runs that are drawn. set comes first and discards the former width and layout;
 * measure and layOut then both break the one layout in whole_, so measure clears laidOut_ when it
 * disturbs the lines. layOut must precede draw, linkAt, positionAt and areas. A text that doesn't
 * fit is drawn from new settings, with the last line from shortened, while positions and areas
 * keep to whole_ and count in the full text.
 */
#include "Platform/Interface/Nodes/TextBlock.h"

#include "Platform/Interface/Nodes/Painting.h"

#include <QFontMetricsF>
#include <QTextBoundaryFinder>

#include <algorithm>
#include <cmath>
#include <limits>

namespace platform::ui {
namespace {

constexpr double unbounded = 1e6;
constexpr double tolerance = 0.5;
const QString ellipsis(QChar(0x2026));

/// What makes all digits as wide as the widest: the missing width, digit by digit.
std::vector<double> digitSpacing(const QFont& font)
{
    const QFontMetricsF metrics(font);
    std::vector<double> widths;
    for (char digit = '0'; digit <= '9'; ++digit)
        widths.push_back(metrics.horizontalAdvance(QLatin1Char(digit)));
    const double widest = *std::max_element(widths.begin(), widths.end());
    for (double& width : widths)
        width = widest - width;
    return widths;
}

/// The spans that lie in a part of their text, counted from `newStart` on.
std::vector<TextSpan> cut(const std::vector<TextSpan>& spans, int start, int end, int newStart)
{
    std::vector<TextSpan> inside;
    for (TextSpan span : spans) {
        // A span from 4 to 10, cut to the part from 6 to 20 and counted from 0, gets start 0 and
        // length 4.
        const int from = std::max(span.start, start);
        const int to = std::min(span.start + span.length, end);
        if (from >= to)
            continue;
        span.start = newStart + from - start;
        span.length = to - from;
        inside.push_back(std::move(span));
    }
    return inside;
}

} // namespace

QString toQt(const std::string& text) { return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())); }

TextStyle TextStyle::of(const Environment& environment)
{
    // Filled by position, so the order must match the fields of TextStyle.
    return {environment.font, environment.lineLimit, environment.truncation, environment.textAlignment,
        environment.lineSpacing, environment.leastTextScale, environment.hasEqualDigits, environment.isRightToLeft};
}

void TextBlock::set(QString text, std::vector<TextSpan> spans, TextStyle style)
{
    // Both replacements below are one character for one, which keeps the positions of the spans
    // right. QTextLayout breaks a line at a line separator, but not at a newline.
    text_ = std::move(text);
    // A file's name may contain line breaks; on a single line they are spaces.
    text_.replace(QLatin1Char('\n'), QChar::LineSeparator);
    if (style.lineLimit == 1)
        text_.replace(QChar::LineSeparator, QChar::Space);
    spans_ = std::move(spans);
    style_ = std::move(style);
    const QFontMetricsF metrics(toQt(style_.font));
    const double height = metrics.ascent() + metrics.descent();
    // A hair over a whole number adds no further unit: 15.03 becomes 15, but 15.2 becomes 16. What
    // is added is split above and below, so with an ascent of 12 the baseline comes to 12.4 and is
    // rounded to 12.
    lineHeight_ = std::ceil(height - 0.05);
    baseline_ = std::round(metrics.ascent() + (lineHeight_ - height) / 2);
    digitSpacing_ = style_.hasEqualDigits ? digitSpacing(toQt(style_.font)) : std::vector<double>();
    whole_ = makeSetting(text_, spans_);
    naturalWidth_.reset();
    laidOut_.reset();
}

double TextBlock::missingWidth(QChar character) const
{
    const int digit = character.unicode() - u'0';
    return digit >= 0 && digit < static_cast<int>(digitSpacing_.size()) ? digitSpacing_[static_cast<std::size_t>(digit)]
                                                                        : 0;
}

TextBlock::Setting TextBlock::makeSetting(QString text, std::vector<TextSpan> spans) const
{
    const QFont font = toQt(style_.font);
    Setting setting{std::make_unique<QTextLayout>(text, font), text, std::move(spans)};
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    option.setTextDirection(Qt::LayoutDirectionAuto); // a path or a name keeps its own
    // Lines are set from the left here; lineStart applies the alignment later.
    option.setAlignment(Qt::AlignLeft | Qt::AlignAbsolute);
    setting.layout->setTextOption(option);
    // Keeps the shaped glyphs after the layout ends, for the widths, cursor positions and glyph
    // runs that are read from it.
    setting.layout->setCacheEnabled(true);

    QList<QTextLayout::FormatRange> formats;
    for (const TextSpan& span : setting.spans) {
        if (!span.weight)
            continue;
        QTextCharFormat format;
        format.setFontWeight(static_cast<int>(*span.weight));
        formats.append({span.start, span.length, format});
    }
    if (style_.hasEqualDigits) {
        for (int index = 0; index < text.size(); ++index) {
            const double missing = missingWidth(text[index]);
            if (missing <= 0)
                continue;
            QTextCharFormat format;
            format.setFontLetterSpacingType(QFont::AbsoluteSpacing);
            format.setFontLetterSpacing(missing);
            formats.append({index, 1, format});
        }
    }
    setting.layout->setFormats(formats);
    return setting;
}

/// Breaks into lines, `mostLines` of them at most, and says how many the text would need.
int TextBlock::breakLines(Setting& setting, double width, int mostLines) const
{
    QTextLayout& layout = *setting.layout;
    int needed = 0;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        // Puts the baselines on a fixed grid, whatever ascent a line has. With a line height of
        // 16, spacing 2 and baseline 12, a second line with an ascent of 13 is placed at 18 + 12 -
        // 13 = 17, which puts its baseline at 30.
        line.setPosition({0, needed * (lineHeight_ + style_.lineSpacing) + baseline_ - line.ascent()});
        // Stops one line past the limit, so the result is mostLines + 1 at most: enough to tell
        // that the text doesn't fit, without breaking the rest.
        if (++needed > mostLines)
            break;
    }
    layout.endLayout();
    return std::max(1, needed);
}

double TextBlock::naturalWidth()
{
    // Breaks whole_ as a side effect, but only on the first call after set, when there is no
    // layout yet to spoil. naturalLines_ is valid from then on.
    if (!naturalWidth_) {
        naturalLines_ = breakLines(whole_, unbounded, std::numeric_limits<int>::max());
        double width = 0;
        for (int index = 0; index < whole_.layout->lineCount(); ++index)
            width = std::max(width, whole_.layout->lineAt(index).naturalTextWidth());
        naturalWidth_ = std::ceil(width - 0.01);
    }
    return *naturalWidth_;
}

int TextBlock::lineLimitFor(std::optional<double> height) const
{
    const int limit = style_.lineLimit.value_or(std::numeric_limits<int>::max());
    if (!height || *height > 1e5)
        return limit;
    // Three lines of 16 with spacing 2 need 52: (52 + 0.5 + 2) / 18 gives 3, while a height of 51
    // gives 2. One line is granted even where none fits.
    const double fitting = std::floor((*height + tolerance + style_.lineSpacing) / (lineHeight_ + style_.lineSpacing));
    return std::clamp(static_cast<int>(fitting), 1, std::max(1, limit));
}

Measured TextBlock::measure(const Proposal& proposal)
{
    const double natural = naturalWidth();
    const int limit = lineLimitFor(proposal.height);
    int lines = naturalLines_;
    double width = natural;
    if (proposal.width && *proposal.width < natural - tolerance) {
        const double offered = std::max(0.0, *proposal.width);
        width = offered;
        if (style_.leastScale < 1) {
            lines = 1;
            width = std::min(offered, std::ceil(natural * std::max(style_.leastScale, offered / natural)));
        } else if (offered < 1) {
            lines = 1;
        } else if (limit > 1) {
            laidOut_.reset(); // shares the layout
            lines = breakLines(whole_, offered, limit);
            // Past the limit the width stays as offered, since the last line will be cut to fit
            // it.
            if (lines <= limit) {
                width = 0;
                for (int index = 0; index < whole_.layout->lineCount(); ++index)
                    width = std::max(width, whole_.layout->lineAt(index).naturalTextWidth());
                width = std::min(offered, std::ceil(width - 0.01));
            }
        }
    }
    lines = std::min(lines, limit);
    const double height = lines * lineHeight_ + (lines - 1) * style_.lineSpacing;
    return {{width, height}, baseline_, height - lineHeight_ + baseline_};
}

/// The text from `start` on as one line of this width, with an ellipsis in place of what doesn't fit.
TextBlock::Setting TextBlock::shortened(int start, double width) const
{
    const int end = static_cast<int>(text_.size());
    QString rest = text_.mid(start);
    rest.replace(QChar::LineSeparator, QLatin1Char(' '));
    Setting line = makeSetting(rest, cut(spans_, start, end, 0));
    breakLines(line, unbounded, 1);
    const QTextLine natural = line.layout->lineAt(0);
    // What spilled over only because of a line break or a glyph's overhang fits here, and gets no
    // ellipsis.
    if (natural.naturalTextWidth() <= width + tolerance)
        return line;

    const double dots = QFontMetricsF(toQt(style_.font)).horizontalAdvance(ellipsis);
    const double room = std::max(0.0, width - dots);
    const int length = static_cast<int>(rest.size());
    const double beginning = natural.cursorToX(0);
    // A distance, because x falls as the position grows in a right-to-left line.
    const auto widthTo = [&](int position) { return std::abs(natural.cursorToX(position) - beginning); };
    const auto lastWithin = [&](double limit) { // the longest start that is no wider
        int low = 0;
        int high = length;
        while (low < high) {
            // Rounded up; otherwise low would stay at 3 for good with high at 4.
            const int middle = (low + high + 1) / 2;
            widthTo(middle) <= limit ? low = middle : high = middle - 1;
        }
        // Steps back where the place falls inside a surrogate pair or a combined character.
        return line.layout->isValidCursorPosition(low) ? low : line.layout->previousCursorPosition(low);
    };
    const double all = widthTo(length);
    int headEnd = 0;
    int tailStart = length;
    // Say the text is 200 wide and the room is 100. Cut in the middle, the head gets 50 at most;
    // if it takes 48, the tail starts at about 148 and gets the other 52. Cut at the head, headEnd
    // stays 0 and the tail gets the whole 100.
    if (style_.truncation != Truncation::head)
        headEnd = lastWithin(style_.truncation == Truncation::middle ? room / 2 : room);
    if (style_.truncation != Truncation::tail) {
        tailStart = lastWithin(all - (room - widthTo(headEnd)));
        // lastWithin rounds down, which can make the tail too wide; this moves its start on until
        // it fits.
        while (tailStart < length && all - widthTo(tailStart) > room - widthTo(headEnd) + 0.01)
            tailStart = line.layout->nextCursorPosition(tailStart);
    }
    QString head = rest.left(headEnd);
    while (!head.isEmpty() && head.back().isSpace())
        head.chop(1);
    headEnd = static_cast<int>(head.size());
    auto spans = cut(line.spans, 0, headEnd + 1, 0); // the ellipsis looks like what it stands for
    const auto after = cut(line.spans, tailStart, length, headEnd + 1);
    spans.insert(spans.end(), after.begin(), after.end());
    Setting shorter = makeSetting(head + ellipsis + rest.mid(tailStart), std::move(spans));
    breakLines(shorter, unbounded, 1);
    return shorter;
}

void TextBlock::layOut(Size size)
{
    if (laidOut_ == size)
        return;
    runs_.clear();
    lastLine_.reset();
    scale_ = 1;
    const double natural = naturalWidth();
    // With a least scale of 0.8 and a natural width of 100, a width of 90 gives 0.9 and all the
    // words stay. A width of 60 gives 0.8, and the text is cut to 60 / 0.8 = 75 before it is
    // scaled down.
    if (style_.leastScale < 1 && natural > size.width + tolerance)
        scale_ = std::max(style_.leastScale, size.width / natural);
    const double width = natural <= size.width + tolerance ? std::max(natural, size.width) + 1 : size.width / scale_;
    const int limit = scale_ < 1 ? 1 : lineLimitFor(size.height);
    // Qt counts the overhang of a line's last glyph when it breaks lines, but not in the width that it reports. In
    // exactly its measured width a text may therefore need one more line, and gets a point of slack before it is cut.
    int needed = breakLines(whole_, std::max(1.0, width), limit);
    // whole_ holds the lines of the last attempt. If the extra point doesn't help, they are broken
    // again at the true width, because the start of the last line is read from them below.
    if (limit > 1 && needed > limit)
        needed =
            breakLines(whole_, width + 1, limit) <= limit ? limit : breakLines(whole_, std::max(1.0, width), limit);
    laidOut_ = size;
    if (needed <= limit) {
        keepRuns(whole_, size.width);
        return;
    }
    // If five lines are needed and three allowed, the first two are set from the text before the
    // third line's start, and everything from there on goes to shortened.
    const int lastStart = limit == 1 ? 0 : whole_.layout->lineAt(limit - 1).textStart();
    if (limit > 1) {
        Setting upper = makeSetting(text_.left(lastStart), cut(spans_, 0, lastStart, 0));
        breakLines(upper, std::max(1.0, width), limit - 1);
        keepRuns(upper, size.width);
    }
    lastLine_ = shortened(lastStart, width);
    lastLine_->y = (limit - 1) * (lineHeight_ + style_.lineSpacing);
    keepRuns(*lastLine_, size.width);
}

double TextBlock::lineStart(const QTextLine& line, double width) const
{
    // Leading means left and trailing right, and right-to-left swaps them. The painter scales
    // later, so a width of 90 at scale 0.9 counts as 100 here: a line of 80 starts at 10 when
    // centred, and at 20 when it is set to the right.
    const bool isLeft = (style_.alignment == Horizontal::leading) != style_.isRightToLeft;
    const double room = width / scale_ - line.naturalTextWidth();
    return style_.alignment == Horizontal::center ? room / 2 : isLeft ? 0 : room;
}

/// Takes the glyphs over, each line moved to where the alignment wants it within `width`.
void TextBlock::keepRuns(const Setting& setting, double width)
{
    for (int index = 0; index < setting.layout->lineCount(); ++index) {
        const QTextLine line = setting.layout->lineAt(index);
        const QPointF offset(lineStart(line, width), setting.y);
        int position = line.textStart();
        const int end = position + line.textLength();
        // Cuts the line into stretches of one look: with a link from 4 to 7, a line of 10
        // characters gives 0 to 4, 4 to 7 and 7 to 10. A digit that is too narrow forms a stretch
        // of its own, so that it alone is moved by half its missing width. next ends up past
        // position in each case, so the loop ends.
        while (position < end) {
            int next = end;
            const TextSpan* inside = nullptr;
            for (const TextSpan& span : setting.spans) {
                if (span.start <= position && position < span.start + span.length) {
                    inside = &span;
                    next = std::min(next, span.start + span.length);
                } else if (span.start > position) {
                    next = std::min(next, span.start);
                }
            }
            const auto missing = [&](int place) { return missingWidth(setting.text[place]); };
            const double spare = missing(position); // a narrow digit stands in the middle of its width
            if (spare > 0)
                next = position + 1;
            for (int place = position + 1; place < next; ++place)
                if (missing(place) > 0)
                    next = place;
            for (const QGlyphRun& glyphs : line.glyphRuns(position, next - position))
                runs_.push_back({glyphs, inside ? inside->color : std::nullopt, inside && !inside->link.empty(),
                    offset + QPointF(spare / 2, 0)});
            position = next;
        }
    }
}

void TextBlock::draw(QPainter& painter, Point origin, Color color, Color linkColor, ColorScheme scheme) const
{
    if (scale_ < 1) {
        painter.save();
        // Shrinks about the first baseline, which thereby stays where measure reported it.
        painter.translate(origin.x, origin.y + baseline_);
        painter.scale(scale_, scale_);
        painter.translate(-origin.x, -origin.y - baseline_);
    }
    for (const Run& run : runs_) {
        const RGBA ink = run.color.value_or(run.isLink ? linkColor : color).in(scheme);
        if (ink.opacity <= 0)
            continue;
        painter.setPen(toQt(ink));
        painter.drawGlyphRun(toQt(origin) + run.offset, run.glyphs);
    }
    if (scale_ < 1)
        painter.restore();
}

std::string TextBlock::linkAt(Point point) const
{
    for (const TextSpan& span : spans_) {
        if (span.link.empty())
            continue;
        for (const Rect& area : areas(span.start, span.start + span.length))
            if (area.contains(point))
                return span.link;
    }
    return {};
}

int TextBlock::positionAt(Point point) const
{
    const double step = lineHeight_ + style_.lineSpacing;
    const int lines = whole_.layout->lineCount();
    if (lines == 0)
        return 0;
    const QTextLine line = whole_.layout->lineAt(std::clamp(static_cast<int>(point.y / step), 0, lines - 1));
    return line.xToCursor(point.x - lineStart(line, shownWidth()));
}

std::pair<int, int> TextBlock::wordAt(int position) const
{
    QTextBoundaryFinder finder(QTextBoundaryFinder::Word, text_);
    finder.setPosition(position);
    const int start = finder.isAtBoundary() ? position : static_cast<int>(finder.toPreviousBoundary());
    finder.setPosition(start);
    const auto end = static_cast<int>(finder.toNextBoundary());
    // At the end of the text there is no next boundary and the finder returns -1; the range is
    // then empty.
    return {start, std::max(start, end)};
}

std::vector<Rect> TextBlock::areas(int start, int end) const
{
    std::vector<Rect> areas;
    for (int index = 0; index < whole_.layout->lineCount(); ++index) {
        const QTextLine line = whole_.layout->lineAt(index);
        const int from = std::max(start, line.textStart());
        const int to = std::min(end, line.textStart() + line.textLength());
        if (from >= to)
            continue;
        const double begins = lineStart(line, shownWidth());
        // In right-to-left text the later position has the smaller x, hence min and max.
        const double left = begins + std::min(line.cursorToX(from), line.cursorToX(to));
        const double right = begins + std::max(line.cursorToX(from), line.cursorToX(to));
        areas.push_back({left, index * (lineHeight_ + style_.lineSpacing), right - left, lineHeight_});
    }
    return areas;
}

} // namespace platform::ui

#pragma once

#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Platform/Interface/Element.h"
#include "Sources/Versions/LineDiff.h"

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// A line diff under a header that names its two sides. In a history it scrolls by itself; in an inspector it scrolls
/// with the inspector, and the indentation that all lines share is removed.
struct DiffView {
    struct Row {
        enum class Kind {
            line,
            skipped, // a run of unchanged lines
            more,    // the changed lines beyond `maxLines`
        };

        Kind kind = Kind::line;
        const LineDiff::Line* line = nullptr; // `line`: within `diff`
        std::size_t count = 0;                // `skipped`, `more`
    };

    std::shared_ptr<const LineDiff> diff;
    std::string from;
    std::string to;
    std::size_t maxLines = 0;
    VersionPreview::Layout layout = VersionPreview::Layout::inspector;

    platform::ui::Element body() const;

    std::vector<Row> rows() const;
    /// The spaces removed from the start of every line.
    std::size_t commonIndent(const std::vector<Row>& rows) const;
    /// Tabs as four spaces, without carriage returns and without `indent` leading spaces. A line far longer than any
    /// window is wide is cut: laying out a minified file's one line would stall the window.
    static std::string shownText(std::string_view line, std::size_t indent);

    friend bool operator==(const DiffView&, const DiffView&) = default;
};

} // namespace corvane

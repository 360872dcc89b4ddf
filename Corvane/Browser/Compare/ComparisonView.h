#pragma once

#include "Corvane/Browser/Compare/PreviewSides.h"
#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Platform/Interface/Element.h"

#include <memory>
#include <optional>

namespace corvane {

class BrowserModel;

/// A version's copy and the file that it is compared with: a line diff, a note that the texts are the same, or the two
/// files side by side. It starts the comparison itself.
struct ComparisonView {
    std::shared_ptr<BrowserModel> model;
    ComparedFile left;
    std::optional<ComparedFile> right; // without it the left file stands alone
    bool isFolder = false;
    VersionPreview::Layout layout = VersionPreview::Layout::inspector;

    platform::ui::Element body() const;

    friend bool operator==(const ComparisonView&, const ComparisonView&) = default;
};

} // namespace corvane

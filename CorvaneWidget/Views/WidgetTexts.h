#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Text.h"
#include "WidgetModel/WidgetContent.h"

#include <optional>
#include <string>

namespace corvane {

/// A text of the snapshot: the first marker in it is a live duration, or one frozen at `frozenNow`. For use in
/// `body()`.
platform::ui::StyledText elapsedText(const std::string& text, const std::optional<WidgetElapsed>& elapsed,
    const std::optional<platform::Time>& frozenNow);

struct WidgetHeadline {
    WidgetContent content;
    double size;

    platform::ui::Element body() const;
};

/// The whole text where the disk's name fits on a line, else the name, shortened, with the rest below.
struct WidgetSubtitle {
    WidgetText text;
    std::optional<WidgetElapsed> elapsed;
    double size;

    platform::ui::Element body() const;
};

} // namespace corvane

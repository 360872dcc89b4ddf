#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"

#include <optional>
#include <string>

namespace corvane {

/// A framed tile with a thumbnail of a file, or its icon while there is none. It takes the size offered.
struct FilePreview {
    std::string path;
    bool isFolder = false;
    bool exists = false; // only then is a thumbnail made; otherwise the icon is dimmed
    std::optional<std::string> caption = {};
    platform::ui::Handler<> open = {}; // opens Quick Look; without it the tile is inert

    platform::ui::Element body() const;
};

} // namespace corvane

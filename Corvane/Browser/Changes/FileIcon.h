#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Image.h"

#include <string>

namespace corvane {

/// The icon of a file or folder, as a square of `size` points. An item that is gone gets the icon of its kind.
struct FileIcon {
    std::string path;
    bool isFolder = false;
    double size = 24;

    platform::ui::Element body() const;

    friend bool operator==(const FileIcon&, const FileIcon&) = default;
};

} // namespace corvane

#pragma once

#include <string_view>

namespace platform {

/// Classifies a file by its extension.
struct FileType {
    /// Whether such a file is user content (documents, pictures, recordings), as opposed to settings and logs. The
    /// extension is in lower case, without its dot.
    static bool isContent(std::string_view extension);
};

} // namespace platform

#pragma once

#include <string_view>

namespace platform {

/// What the system takes a file for because of its extension.
struct FileType {
    /// Whether such a file holds what people write, draw, record or read; programs' settings and logs are no such
    /// thing. Given in lower case, without its dot.
    static bool isContent(std::string_view extension);
};

} // namespace platform

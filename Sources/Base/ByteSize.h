#pragma once

#include "Platform/Language/Locale.h"

#include <cstdint>
#include <string>

namespace corvane {

struct ByteSize {
    /// A size as it is shown: "999 bytes", "1 KB", "12.3 MB".
    static std::string string(std::int64_t bytes, const platform::Locale& locale);
};

} // namespace corvane

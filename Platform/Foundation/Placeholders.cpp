#include "Platform/Foundation/Placeholders.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <utility>

namespace platform::files {

namespace {
thread_local bool refuses = false;
}

RefusingPlaceholders::RefusingPlaceholders() : previous_(std::exchange(refuses, true)) {}

RefusingPlaceholders::~RefusingPlaceholders() { refuses = previous_; }

void checkPlaceholder(const std::string& path)
{
    if (refuses && (flags(paths::real(path).value_or(path)) & datalessFlag) != 0)
        throw SystemError(EDEADLK, concat("cannot read ", path));
}

} // namespace platform::files

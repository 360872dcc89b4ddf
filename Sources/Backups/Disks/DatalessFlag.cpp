/*
 * Recognises refused placeholder reads by looking at an error and at most one error nested in it.
 */
#include "Sources/Backups/Disks/DatalessFlag.h"

#include "Platform/Foundation/SystemError.h"

#include <cerrno>

namespace corvane {

namespace {

bool isRefusal(const std::exception& error)
{
    const auto* system = dynamic_cast<const platform::SystemError*>(&error);
    return system && system->number() == EDEADLK;
}

} // namespace

bool DatalessFlag::isDatalessRefusal(const std::exception& error)
{
    if (isRefusal(error))
        return true;
    try {
        // Does nothing when `error` nests nothing, so control then falls through to the final
        // false.
        std::rethrow_if_nested(error);
    } catch (const std::exception& cause) {
        return isRefusal(cause);
    } catch (...) {
    }
    return false;
}

} // namespace corvane

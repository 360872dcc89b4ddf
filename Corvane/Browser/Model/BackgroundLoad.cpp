/*
 * Reads the stored exception of a failed load by throwing it again, to get its message and to tell
 * an unopened index from other failures.
 */
#include "Corvane/Browser/Model/BackgroundLoad.h"

#include "Sources/Index/Store/ChangeIndexErrors.h"

namespace corvane {
namespace {

std::optional<ChangeIndexReadOnlyError> indexOpenError(const std::exception_ptr& error)
{
    // `error` must not be null here: rethrowing a null pointer is undefined.
    try {
        std::rethrow_exception(error);
    } catch (const ChangeIndexReadOnlyError& unopened) {
        return unopened;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

} // namespace

std::string LoadFailure::message() const
{
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& failure) {
        return failure.what();
    }
}

bool LoadFailure::isIndexUnopened() const { return indexOpenError(error).has_value(); }

std::optional<std::string> LoadFailure::messageUnlessIndexMissing() const
{
    const auto unopened = indexOpenError(error);
    // A newer schema means that an index exists, so that reason still gets its message.
    if (unopened && unopened->reason() != ChangeIndexReadOnlyError::Reason::newerSchema)
        return std::nullopt;
    return message();
}

} // namespace corvane

/*
 * Builds the errors of a restore, pairing each kind with its text for `what`. Plain kinds take a
 * fixed text, while read failures, lack of space and general failures bring their own text or
 * data.
 */
#include "Sources/Versions/RestoreError.h"

#include "Platform/Foundation/Text.h"

namespace corvane {

using platform::concat;

namespace {

const char* description(RestoreError::Kind kind)
{
    using Kind = RestoreError::Kind;
    switch (kind) {
    case Kind::destinationMissing: return "the destination folder doesn't exist";
    case Kind::destinationNotWritable: return "the destination folder can't be written";
    case Kind::destinationInsideSnapshot: return "the destination is inside a snapshot or backup";
    case Kind::thinned: return "the backup was removed by Time Machine, and no local snapshot of it is left";
    case Kind::cancelled: return "cancelled";
    // These get their text from the other constructor or the factories; made from the kind alone,
    // they would have an empty one.
    case Kind::read:
    case Kind::notEnoughSpace:
    case Kind::failed: break;
    }
    return "";
}

} // namespace

RestoreError::RestoreError(Kind kind) : RestoreError(kind, description(kind)) {}

RestoreError::RestoreError(const ReadError& cause)
    : RestoreError(cause.kind() == ReadError::Kind::cancelled ? Kind::cancelled : Kind::read, cause.what())
{
    // `kind_` was settled by the delegated constructor, so a cancelled read keeps no cause.
    if (kind_ == Kind::read)
        cause_ = cause;
}

RestoreError RestoreError::notEnoughSpace(std::int64_t needed, std::optional<std::int64_t> available)
{
    // The bracket is closed here: 500 needed and 200 free end in "(500 bytes needed, 200 free)",
    // an unknown amount in "(500 bytes needed)".
    const std::string rest = available ? concat(", ", *available, " free)") : ")";
    RestoreError error(Kind::notEnoughSpace, concat("not enough space (", needed, " bytes needed", rest));
    error.needed_ = needed;
    error.available_ = available;
    return error;
}

RestoreError RestoreError::failed(const std::string& text) { return {Kind::failed, text}; }

} // namespace corvane

/*
 * Turns the reason why a store file can't be read without writing to it, and the schema version
 * found there, into the exception's text; describe runs while the base class is initialised, so
 * what() is complete from the start.
 */
#include "Sources/Index/Store/ChangeIndexErrors.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/IndexMigration.h"

namespace corvane {

namespace {

std::string describe(ChangeIndexReadOnlyError::Reason reason, std::int64_t version)
{
    using Reason = ChangeIndexReadOnlyError::Reason;
    switch (reason) {
    case Reason::olderSchema:
        return platform::concat("the index has an older schema (", version, ") that isn't migrated yet");
    // A stored version of 9 gives a text that ends in "(schema 9, this one reads 7)".
    case Reason::newerSchema:
        return platform::concat("the index was written by a newer version of Quillmere (schema ", version,
            ", this one reads ", IndexMigration::currentVersion, ")");
    case Reason::missing: return "the store file doesn't exist yet";
    case Reason::noIndex: return "the store file has no index yet";
    }
    // Reached only by a value that is none of the enumerators.
    return {};
}

} // namespace

ChangeIndexReadOnlyError::ChangeIndexReadOnlyError(Reason reason, std::int64_t version)
    : std::runtime_error(describe(reason, version)), reason_(reason), version_(version)
{}

} // namespace corvane

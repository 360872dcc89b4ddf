/*
 * Fixes the English text of `what` at construction, from the kind and the data that goes with it.
 * The factories and the public constructor all end in the private one, and leave what their kind
 * doesn't use empty or false, so that `==` compares equal for errors built the same way.
 */
#include "Sources/Backups/ReadError.h"

#include "Platform/Foundation/Text.h"

namespace corvane {

using platform::concat;

namespace {

std::string description(ReadError::Kind kind, const std::optional<std::string>& text, bool isNetwork,
    const std::optional<std::int64_t>& size)
{
    using Kind = ReadError::Kind;
    switch (kind) {
    case Kind::destinationNotConnected: return concat("backup disk not connected", text ? ": " + *text : "");
    case Kind::otherDiskNotConnected:
        // For a disk named "Archive": "on Archive, its backup not open (network)" or "on Archive,
        // not connected".
        return concat("on ", text.value_or(""), ", ", isNetwork ? "its backup not open (network)" : "not connected");
    case Kind::backupNotOnDestination: return "backup not on the backup disk";
    case Kind::snapshotGone: return "local snapshot no longer exists";
    case Kind::fileNotInBackup: return "file not in that backup";
    case Kind::isFolder: return "folder";
    case Kind::tooLarge: return concat("too large (", size.value_or(0), " bytes)");
    case Kind::notPermitted: return "not permitted";
    // The size is optional here: 2048 gives "needs a click (2048 bytes)", none gives the bare
    // text.
    case Kind::needsClick: return size ? concat("needs a click (", *size, " bytes)") : "needs a click";
    case Kind::cancelled: return "cancelled";
    case Kind::onlyInCloud: return "only a cloud placeholder (not downloaded then)";
    // Leaves the switch for the carried text, which is the whole message of this kind.
    case Kind::failed: break;
    }
    return text.value_or("");
}

} // namespace

// `description` must read `text` before `text_` takes it over; this holds because the base class
// is initialised before the members.
ReadError::ReadError(Kind kind, std::optional<std::string> text, bool isNetwork, std::optional<std::int64_t> size)
    : std::runtime_error(description(kind, text, isNetwork, size)),
      kind_(kind),
      text_(std::move(text)),
      isNetwork_(isNetwork),
      size_(size)
{}

// `failed` or `otherDiskNotConnected` built this way would have no text to show; their factories
// supply it.
ReadError::ReadError(Kind kind) : ReadError(kind, std::nullopt, false, std::nullopt) {}

ReadError ReadError::destinationNotConnected(std::optional<std::string> text)
{
    return {Kind::destinationNotConnected, std::move(text), false, std::nullopt};
}

ReadError ReadError::otherDiskNotConnected(std::string name, bool isNetwork)
{
    return {Kind::otherDiskNotConnected, std::move(name), isNetwork, std::nullopt};
}

ReadError ReadError::tooLarge(std::int64_t size) { return {Kind::tooLarge, std::nullopt, false, size}; }

ReadError ReadError::needsClick(std::optional<std::int64_t> size)
{
    return {Kind::needsClick, std::nullopt, false, size};
}

ReadError ReadError::failed(std::string text) { return {Kind::failed, std::move(text), false, std::nullopt}; }

} // namespace corvane

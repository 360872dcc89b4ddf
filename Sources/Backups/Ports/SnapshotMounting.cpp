#include "Sources/Backups/Ports/SnapshotMounting.h"

namespace corvane {
namespace {

std::string description(SnapshotMountError::Kind kind, const std::string& text)
{
    using Kind = SnapshotMountError::Kind;
    switch (kind) {
    case Kind::refused: return "refused: " + text;
    case Kind::failed: return text;
    case Kind::noSuchSnapshot: return "no such snapshot";
    case Kind::busy: return "snapshot already mounted";
    case Kind::notPermitted: return "operation not permitted";
    case Kind::timedOut: return "timed out";
    }
    return text;
}

} // namespace

std::optional<MountedSnapshot> MountedSnapshot::parse(std::string_view source, std::string mountPoint)
{
    const std::size_t at = source.find('@');
    if (at == std::string_view::npos || at == 0 || !source.substr(at + 1).starts_with("/dev/"))
        return std::nullopt;
    return MountedSnapshot{
        std::string(source.substr(0, at)), std::string(source.substr(at + 1)), std::move(mountPoint)};
}

SnapshotMountError::SnapshotMountError(Kind kind, std::string text)
    : std::runtime_error(description(kind, text)), kind_(kind), text_(std::move(text))
{}

} // namespace corvane

/*
 * Chooses the text that a `ScanMountError` carries: two kinds have a fixed sentence and drop the
 * caller's text, the others pass it on, so `what()` is empty where none was given.
 */
#include "Sources/Scanner/Disks/ScanMounting.h"

namespace corvane {
namespace {

std::string description(ScanMountError::Kind kind, const std::string& text)
{
    switch (kind) {
    case ScanMountError::Kind::notAttached: return "the backup disk is not attached";
    case ScanMountError::Kind::noSuchBackup: return "the backup disk has no such backup";
    case ScanMountError::Kind::wrongBackup:
    case ScanMountError::Kind::unreadableBackup:
    case ScanMountError::Kind::failed: break;
    }
    return text;
}

} // namespace

ScanMountError::ScanMountError(Kind kind, const std::string& text)
    : std::runtime_error(description(kind, text)), kind_(kind)
{}

} // namespace corvane

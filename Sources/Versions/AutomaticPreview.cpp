/*
 * Chooses between reading a preview at once, waiting for a click and giving none, by where the
 * version would be read from.
 */
#include "Sources/Versions/AutomaticPreview.h"

namespace corvane {

AutomaticPreview AutomaticPreview::decide(
    const VersionSource& source, bool readsBackupDiskAtOnce, std::optional<std::int64_t> size, std::int64_t limit)
{
    AutomaticPreview preview;
    switch (source.kind) {
    case VersionSource::Kind::localSnapshot: preview.kind = Kind::read; break;
    case VersionSource::Kind::unavailable: preview.whyNot = source.whyNot; break;
    case VersionSource::Kind::backup:
        if (!readsBackupDiskAtOnce) {
            preview.kind = Kind::waitForClick;
        } else if (size && *size > limit) {
            preview.kind = Kind::waitForClick;
            preview.size = size;
        } else {
            // A size equal to the limit is still read, and so is an unknown one, which makes the
            // limit passed along matter.
            preview.kind = Kind::read;
            preview.userClicked = true;
            preview.sizeLimit = limit;
        }
    }
    return preview;
}

} // namespace corvane

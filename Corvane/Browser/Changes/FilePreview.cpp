/*
 * Shows a picture of a file and loads its thumbnail in the background. The body starts a task
 * keyed by existence and path; the loader first clears the view state it shares with the body,
 * then fills it. The body draws from that state only when the loaded path is the current one, and
 * falls back to the icon otherwise.
 */
#include "Corvane/Browser/Changes/FilePreview.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "Platform/Interface/FilePictures.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

/// Carries its path, so that it is never shown for another file.
struct LoadedThumbnail {
    std::string path;
    ImageData image;

    friend bool operator==(const LoadedThumbnail&, const LoadedThumbnail&) = default;
};

// The path is taken by value because the coroutine still needs it after its wait, when the
// caller's string may have changed.
platform::Task<> loadThumbnail(std::string path, bool exists, State<LoadedThumbnail> loaded)
{
    // Clearing comes before the existence check, so a file that has gone also loses its old image.
    loaded = LoadedThumbnail();
    if (!exists)
        co_return;
    const Size size{320, 220};
    ImageData image = co_await thumbnail(path, size, 2);
    // A cancelled load must not write: if the path went from a.txt to b.txt, a late result for
    // a.txt would replace b.txt's image, and the tile would drop back to the icon.
    if (!platform::isTaskCancelled())
        loaded = LoadedThumbnail{std::move(path), std::move(image)};
}

} // namespace

Element FilePreview::body() const
{
    const auto loaded = state(LoadedThumbnail());
    // After a change of path, the body can run before the task has cleared the state. The
    // comparison keeps the old file's image out of that pass.
    const bool hasThumbnail = exists && loaded->path == path && !loaded->image.isEmpty();
    const Shape outline = Shape::roundedRectangle(8);

    const Element picture =
        hasThumbnail ? Image(loaded->image) | padding(10) : FileIcon{path, isFolder, 72} | opacity(exists ? 1 : 0.55);
    Element tile = VStack({.spacing = 6}, {
                                              ZStack({outline.filled(Color::primary.opacity(0.04)),
                                                  outline.bordered(Color::primary.opacity(0.08)), picture}),
                                              when(caption,
                                                  [](const std::string& words) {
                                                      return Text(words) | font(11) | foreground(Color::secondary) |
                                                             textAlignment(Horizontal::center) | lineLimit(2) |
                                                             idealHeight();
                                                  }),
                                          });
    if (open) {
        // tr: Tooltip and screen reader name of the inspector's preview, which opens Quick Look.
        const std::string help = UILanguage::localized("Show in Quick Look");
        tile = tile | onTap(open) | tooltip(help) |
               speech({.label = caption.value_or(help),
                   .children = Speech::Children::combined,
                   .isButton = true,
                   .press = open,
                   .actions = {{UILanguage::localized("Quick Look"), open}}});
    }
    // The outer frame keeps the task alive when `open` comes or goes.
    return ZStack({tile}) |
           task(std::pair(exists, path), [this, loaded] { return loadThumbnail(path, exists, loaded); });
}

} // namespace corvane

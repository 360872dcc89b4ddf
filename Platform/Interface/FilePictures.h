#pragma once

#include "Platform/Interface/Image.h"
#include "Platform/Threads/Task.h"

#include <string>

namespace platform::ui {

/// The desktop's icon of a file or folder; `size` in points. Never empty. It goes by the extension alone, so it never
/// waits for a disk.
ImageData fileIcon(const std::string& path, bool isFolder, double size, double scale);

/// A picture of what a file holds: of images, texts and PDF files. Made in turn on a few threads, within bounds of
/// bytes, pixels and time whatever the file says of itself; empty where there is none.
Task<ImageData> thumbnail(std::string path, Size size, double scale);

/// Like `thumbnail`, on the calling thread.
ImageData makeThumbnail(const std::string& path, Size size, double scale);

} // namespace platform::ui

/*
 * Draws the item's icon for the current display scale in a fixed square and hides it from speech.
 */
#include "Corvane/Browser/Changes/FileIcon.h"

#include "Platform/Interface/FilePictures.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

Element FileIcon::body() const
{
    return Image(fileIcon(path, isFolder, size, environment().scale)) | frame(size, size) | unspoken();
}

} // namespace corvane

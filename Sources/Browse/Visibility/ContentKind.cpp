/*
 * Tells what kind of item a path names from its extension and the caller's folder flag.
 * contentKind takes the extension of the last component, lowercases it and looks up a file type
 * for files or, through kindOfFolder, a folder type for folders. A folder without a package type
 * stays a plain folder.
 */
#include "Sources/Browse/Visibility/ContentKind.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Types/FileType.h"
#include "Platform/Types/FolderType.h"
#include "Sources/Base/FileExtension.h"

#include <string>

namespace corvane {
namespace {

ContentKind kindOfFolder(std::string_view extension)
{
    const auto type = platform::FolderType::forExtension(extension);
    if (!type || !type->isPackage)
        return ContentKind::folder;
    // Tested before isBundle, so a type with both flags counts as an application.
    if (type->isApplication)
        return ContentKind::application;
    if (type->isBundle)
        return ContentKind::data;
    // Songs are documents, although their type does not say so.
    const bool isSong = extension == "logicx" || extension == "band";
    return type->isContent || isSong ? ContentKind::document : ContentKind::library;
}

} // namespace

ContentKind contentKind(std::string_view path, bool isFolder)
{
    const auto written = fileExtension(path.substr(path.rfind('/') + 1));
    if (!written)
        return isFolder ? ContentKind::folder : ContentKind::data;
    const std::string extension = platform::lowercased(*written);
    if (isFolder)
        return kindOfFolder(extension);
    return platform::FileType::isContent(extension) ? ContentKind::document : ContentKind::data;
}

} // namespace corvane

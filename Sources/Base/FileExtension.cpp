/*
 * Splits off a name's extension, looks it up in lower case among the platform's folder types, and
 * applies that test to the folders above a path.
 */
#include "Sources/Base/FileExtension.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Types/FolderType.h"
#include "Sources/Base/PathSets.h"

namespace corvane {

std::optional<std::string_view> fileExtension(std::string_view name)
{
    const std::size_t dot = name.rfind('.');
    // ".profile" and "name." have no extension, while "a.tar.gz" has "gz".
    if (dot == name.npos || dot == 0 || dot == name.size() - 1)
        return std::nullopt;
    return name.substr(dot + 1);
}

bool isPackageExtension(std::string_view name)
{
    const auto extension = fileExtension(name);
    if (!extension)
        return false;
    const auto type = platform::FolderType::forExtension(platform::lowercased(*extension));
    return type && type->isPackage;
}

bool isInsidePackage(std::string_view path)
{
    // Tests the folder's last component. Without a slash, `npos + 1` wraps to 0 and the whole text
    // is used.
    return anyFolderAbove(
        path, [](std::string_view folder) { return isPackageExtension(folder.substr(folder.rfind('/') + 1)); });
}

} // namespace corvane

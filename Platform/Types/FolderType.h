#pragma once

#include <optional>
#include <string_view>

namespace platform {

/// Classifies a folder by its extension.
struct FolderType {
    bool isPackage = false; // shown as one item
    bool isApplication = false;
    bool isBundle = false;  // code or resources with a layout of their own
    bool isContent = false; // a document

    /// Nothing for an extension that says nothing about folders. Given in lower case, without its dot.
    static std::optional<FolderType> forExtension(std::string_view extension);
};

} // namespace platform

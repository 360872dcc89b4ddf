#pragma once

#include "Platform/Language/Catalogue.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// A folder of resources: texts by language ("de.lproj"), pictures, and an "Info.json" that says what it belongs to.
/// Immutable and thread-safe.
class Bundle {
public:
    /// Null where there is no such folder.
    static std::shared_ptr<const Bundle> open(const std::string& folder);

    /// The running program's own. An application has a folder "NAME.app" (a widget extension "NAME.appex") in the
    /// resources, named after the program; every other program has just the folder that it lies in.
    static const std::shared_ptr<const Bundle>& main();

    const std::string& folder() const { return folder_; }

    /// A value of "Info.json" that is a text: "bundleIdentifier", "version", "build" …
    std::optional<std::string> info(const std::string& key) const;

    /// The path of a resource, where it exists: resource("de", "lproj").
    std::optional<std::string> resource(const std::string& name, const std::string& type) const;

    /// The languages that it has a folder for, in no order.
    std::vector<std::string> localizations() const;

    /// Its own table of texts; null where it has none that can be read. Read on first use.
    const Catalogue* texts() const;

private:
    explicit Bundle(std::string folder);
    struct Content;

    std::string folder_;
    std::shared_ptr<Content> content_;
};

/// The folder with all that is installed beside the programs: "../share/quillmere" seen from them, or the one that
/// "CORVANE_RESOURCES" names.
std::string resourcesFolder();

} // namespace platform

#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/FileHistory.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>

namespace corvane {

class BrowserModel;

/// One version of a file beside what it is compared with: this Mac's file or a newer backup's version. While it is
/// shown it has its versions read and supplies the Quick Look panel. Texts are compared line by line, other files stand
/// side by side.
struct VersionPreview {
    struct Subject {
        enum class Kind { change, lastCopy, version };

        /// The version before a change; `newer`, where known, is the backup that holds the change.
        static Subject change(BrowseBackup older, std::optional<BrowseBackup> newer)
        {
            return {Kind::change, std::move(older), std::move(newer)};
        }
        /// Of an item that was deleted on this Mac. It is compared with nothing.
        static Subject lastCopy(BrowseBackup backup) { return {Kind::lastCopy, std::move(backup), std::nullopt}; }
        /// Compared with this Mac's file.
        static Subject version(BrowseBackup backup) { return {Kind::version, std::move(backup), std::nullopt}; }

        Kind kind = Kind::version;
        BrowseBackup backup; // of the left side
        std::optional<BrowseBackup> newer;

        friend bool operator==(const Subject&, const Subject&) = default;
    };
    enum class Layout { inspector, history };

    std::shared_ptr<BrowserModel> model;
    std::optional<Subject> subject; // without one only this Mac's file is shown
    std::string path;               // on this Mac
    bool isFolder = false;
    std::optional<FileHistory> history = std::nullopt;
    Layout layout = Layout::inspector;
    bool readsBackupDiskAtOnce = false;
    std::optional<std::string> pathInBackup = std::nullopt; // where the left side's backup holds it under another name

    platform::ui::Element body() const;
};

} // namespace corvane

#pragma once

#include "Platform/Interface/Element.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BrowserModel;
struct FileHistory;
struct FileVersion;

/// The history page of one item: its versions, the selected one's preview and facts, and the restore controls. It takes
/// all the room offered.
struct FileHistoryView {
    std::shared_ptr<BrowserModel> model;
    std::string path;
    bool attention = false; // the backups need the user, so what isn't backed up yet is marked

    platform::ui::Element body() const;

    /// The version whose backups span `picked`, else the newest; null without versions. A version is named by its first
    /// backup, which moves back while older backups are read, so an exact match would lose the user's pick.
    static const FileVersion* selectedVersion(const FileHistory& history, std::optional<std::int64_t> picked);

    friend bool operator==(const FileHistoryView&, const FileHistoryView&) = default;
};

} // namespace corvane

#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/Browse/FileHistory.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BrowserModel;

/// The inspector of one change: its preview, its facts and the restore controls.
struct ChangeInspector {
    std::shared_ptr<BrowserModel> model;
    BrowseChange change;
    bool attention = false; // the backups' status calls for attention

    platform::ui::Element body() const;

    friend bool operator==(const ChangeInspector&, const ChangeInspector&) = default;
};

/// The history that the model has loaded for its selection, if it is that of `path`.
std::optional<FileHistory> inspectedHistory(const BrowserModel& model, const std::string& path);

} // namespace corvane

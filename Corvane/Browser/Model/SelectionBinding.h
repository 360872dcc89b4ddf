#pragma once

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/State.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

/// The model's selection, for the list of a section's page.
inline platform::ui::Binding<std::optional<std::string>> selectionBinding(const std::shared_ptr<BrowserModel>& model)
{
    return {[model] { return model->selection.get(); },
        [model](std::optional<std::string> id) { model->setSelection(std::move(id)); }};
}

} // namespace corvane

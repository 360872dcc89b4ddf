#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

namespace corvane {

struct WidgetLocation {
    /// The folder of the widget's snapshot and of the backup log. Nothing where none is written: only the default store
    /// has a widget, unless the environment names a folder. `store` is absent where no store could be chosen.
    static std::optional<std::string> directory(const std::optional<std::string>& store,
        const std::map<std::string, std::string>& environment,
        const std::function<std::optional<std::string>()>& groupFolder);
};

} // namespace corvane

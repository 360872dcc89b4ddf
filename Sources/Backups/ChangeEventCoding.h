#pragma once

#include "Sources/Backups/ChangeEvent.h"

#include <nlohmann/json_fwd.hpp>

namespace corvane {

/// Events as JSON objects, for `nlohmann::ordered_json` to find. The path keeps its bytes: whoever dumps the object as
/// text chooses what becomes of bytes that are not UTF-8. A missing or mistyped member, and a source that does not
/// exist, throw `nlohmann::json::exception`.
void to_json(nlohmann::ordered_json& json, const ChangeEvent& event);
void from_json(const nlohmann::ordered_json& json, ChangeEvent& event);

} // namespace corvane

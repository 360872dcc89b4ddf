#pragma once

#include "Sources/Journal/Validation.h"

#include <nlohmann/json_fwd.hpp>

namespace corvane::Validation {

/// Reports as JSON objects, for `nlohmann::ordered_json` to find. Paths keep their bytes: whoever dumps the object as
/// text chooses what becomes of bytes that are not UTF-8. A missing or mistyped member, and a reason that does not
/// exist, throw `nlohmann::json::exception`.
void to_json(nlohmann::ordered_json& json, const Report& report);
void from_json(const nlohmann::ordered_json& json, Report& report);

} // namespace corvane::Validation

#pragma once

#include "Sources/Journal/Validation.h"

#include <nlohmann/json_fwd.hpp>

namespace corvane::Validation {

/// Reports as JSON objects, found by `nlohmann::ordered_json` through argument-dependent lookup. Paths keep their
/// bytes: the caller of `dump` decides how invalid UTF-8 is handled. A missing or mistyped member, and a reason that
/// does not exist, throw `nlohmann::json::exception`.
void to_json(nlohmann::ordered_json& json, const Report& report);
void from_json(const nlohmann::ordered_json& json, Report& report);

} // namespace corvane::Validation

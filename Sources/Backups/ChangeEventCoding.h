#pragma once

#include "Sources/Backups/ChangeEvent.h"

#include <nlohmann/json_fwd.hpp>

namespace corvane {

/// Events as JSON objects, found by `nlohmann::ordered_json` through argument-dependent lookup. The path keeps its
/// bytes: the caller of `dump` decides how invalid UTF-8 is handled. A missing or mistyped member, and a source that
/// does not exist, throw `nlohmann::json::exception`.
void to_json(nlohmann::ordered_json& json, const ChangeEvent& event);
void from_json(const nlohmann::ordered_json& json, ChangeEvent& event);

} // namespace corvane

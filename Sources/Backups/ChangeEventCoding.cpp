/*
 * Converts change events to JSON objects and back, with enums stored as numbers and `observedAt`
 * as its count of seconds. Writing and reading must agree on the member names. `fileID` is the one
 * optional member: left out when empty, and read as empty when absent or null.
 */
#include "Sources/Backups/ChangeEventCoding.h"

#include <nlohmann/json.hpp>

namespace corvane {

void to_json(nlohmann::ordered_json& json, const ChangeEvent& event)
{
    json = {
        {"eventID", event.eventID},
        {"path", event.path},
        {"kind", rawValue(event.kind)},
        {"observedAt", event.observedAt.seconds},
        {"rawFlags", event.rawFlags},
    };
    if (event.fileID)
        json["fileID"] = *event.fileID;
    json["source"] = static_cast<int>(event.source);
}

void from_json(const nlohmann::ordered_json& json, ChangeEvent& event)
{
    // Filled apart from `event`, so a member that throws leaves the caller's event unchanged.
    ChangeEvent read;
    json.at("eventID").get_to(read.eventID);
    json.at("path").get_to(read.path);
    read.kind = static_cast<ChangeEvent::Kind>(json.at("kind").get<std::uint32_t>());
    json.at("observedAt").get_to(read.observedAt.seconds);
    json.at("rawFlags").get_to(read.rawFlags);
    if (const auto fileID = json.find("fileID"); fileID != json.end() && !fileID->is_null())
        read.fileID = fileID->get<std::uint64_t>();
    const auto source = json.at("source").get<std::int64_t>();
    if (source != 0 && source != 1)
        throw nlohmann::json::other_error::create(501, "no such event source", &json);
    read.source = static_cast<ChangeEvent::Source>(source);
    event = std::move(read);
}

} // namespace corvane

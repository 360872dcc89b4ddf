/*
 * Writes check results as a JSON array and reads them back. `encoded` and `decoded` handle one
 * result each and must agree on the keys. Reading is all or nothing: one entry that doesn't fit
 * empties the whole list, and `needsCheck` then finds no stored result.
 */
#include "Sources/Health/BackupLeftovers.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace corvane::BackupLeftovers {

using nlohmann::json;
using platform::Time;

namespace {

json encoded(const Result& result)
{
    json object = {{"destination", result.destinationID}, {"volume", result.volumeUUID},
        {"checked_at", result.checkedAt.floorSeconds()}, {"folders", result.folders}};
    if (result.newestBackup)
        object["newest_backup"] = result.newestBackup->floorSeconds();
    return object;
}

/// What is not as `encoded` writes it throws `json::exception`.
Result decoded(const json& object)
{
    const auto newest = object.find("newest_backup");
    // A missing key, as `encoded` leaves it, and a null both mean that there was no newest backup.
    const bool hasNewest = newest != object.end() && !newest->is_null();
    return {object.at("destination").get<std::string>(), object.at("volume").get<std::string>(),
        Time{object.at("checked_at").get<double>()},
        hasNewest ? std::optional(Time{newest->get<double>()}) : std::nullopt,
        object.at("folders").get<std::vector<std::string>>()};
}

} // namespace

std::string encodeResults(std::vector<Result> results)
{
    // Gives the same text for the same destinations in whatever order they came; results with
    // equal IDs keep their given order.
    std::stable_sort(results.begin(), results.end(),
        [](const Result& a, const Result& b) { return a.destinationID < b.destinationID; });
    json array = json::array();
    for (const Result& result : results)
        array.push_back(encoded(result));
    // Folder names need not be valid UTF-8, and `dump` would throw on that by default. `replace`
    // writes U+FFFD for the bad bytes instead.
    return array.dump(-1, ' ', false, json::error_handler_t::replace);
}

std::vector<Result> decodeResults(const std::optional<std::string>& text)
{
    if (!text)
        return {};
    std::vector<Result> results;
    try {
        const json array = json::parse(*text);
        // Valid JSON that is not an array, such as `{}`, makes `get_ref` throw, so it ends in the
        // handler below too.
        for (const json& object : array.get_ref<const json::array_t&>())
            results.push_back(decoded(object));
    } catch (const json::exception&) {
        return {};
    }
    return results;
}

} // namespace corvane::BackupLeftovers

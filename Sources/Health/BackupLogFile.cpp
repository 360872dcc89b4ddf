/*
 * Keeps the log as a JSON file next to the store. Writing encodes the whole log and replaces the
 * file; reading checks the version first, then decodes, and turns each failure it handles into an
 * empty log plus an access value. Writing does not look at that value, so a caller has to heed it
 * before replacing a file.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Health/BackupLog.h"
#include "Sources/Health/BackupLogTimes.h"

#include <nlohmann/json.hpp>

#include <cerrno>

namespace corvane {

using nlohmann::json;
using platform::Time;

namespace {

constexpr int formatVersion = 1;

json encoded(const std::vector<Time>& times)
{
    json array = json::array();
    for (const Time time : times)
        array.push_back(time.seconds);
    return array;
}

json encoded(const BackupLog& log)
{
    // Starts as an object, and the lists below as arrays, because a default JSON value is null,
    // which decoding would reject for an empty log.
    json destinations = json::object();
    for (const auto& [id, destination] : log.destinations)
        destinations[id] = {{"backups", encoded(destination.backups)}, {"attempts", encoded(destination.attempts)}};
    json stalls = json::array();
    for (const BackupLog::Stall& stall : log.stalls) {
        json& object = stalls.emplace_back(json{{"key", stall.key.after.seconds}, {"seen", stall.seen.seconds}});
        if (stall.key.destinationID)
            object["destinationID"] = *stall.key.destinationID;
    }
    json covered = json::array();
    for (const BackupLog::Span& span : log.covered)
        covered.push_back({{"from", span.from.seconds}, {"to", span.to.seconds}});
    return {{"version", formatVersion}, {"destinations", std::move(destinations)}, {"stalls", std::move(stalls)},
        {"covered", std::move(covered)}};
}

// What is not as the log writes it throws `json::exception`.

Time timeIn(const json& object, const char* key) { return {object.at(key).get<double>()}; }

std::vector<Time> timesIn(const json& object, const char* key)
{
    std::vector<Time> times;
    for (const json& time : object.at(key).get_ref<const json::array_t&>())
        times.push_back({time.get<double>()});
    // Restores the ascending order that the binary search in `days` relies on, and drops repeats:
    // 5.0001 and 5.0004 seconds both round to 5000 ms, so the first one in the file stays.
    return backuplog::merged(std::move(times), {});
}

BackupLog decoded(const json& object)
{
    BackupLog log;
    for (const auto& [id, destination] : object.at("destinations").get_ref<const json::object_t&>())
        log.destinations[id] = {timesIn(destination, "backups"), timesIn(destination, "attempts")};
    for (const json& stall : object.at("stalls").get_ref<const json::array_t&>()) {
        const auto id = stall.find("destinationID");
        const bool hasID = id != stall.end() && !id->is_null();
        const BackupLog::StallKey key{
            hasID ? std::optional(id->get<std::string>()) : std::nullopt, timeIn(stall, "key")};
        const Time seen = timeIn(stall, "seen");
        // Of several stalls with the same key, the first in the file stays, and with it its `seen`
        // time.
        if (!log.hasStall(key))
            log.stalls.push_back({key, seen});
    }
    for (const json& span : object.at("covered").get_ref<const json::array_t&>())
        log.covered.push_back({timeIn(span, "from"), timeIn(span, "to")});
    return log;
}

} // namespace

std::string BackupLog::fileURL(const std::string& store)
{
    return platform::paths::append(platform::paths::parent(store), "backup-log.json");
}

BackupLog::Stored BackupLog::read(const std::string& path)
{
    std::string bytes;
    try {
        bytes = platform::files::read(path);
    } catch (const platform::SystemError& error) {
        // Either error means that there is no file at this path, so nothing can be lost by
        // writing. Any other error may hide an intact log.
        const bool isMissing = error.number() == ENOENT || error.number() == ENOTDIR;
        return {{}, isMissing ? Stored::Access::writable : Stored::Access::unreadable};
    }
    // With exceptions turned off, damaged text gives a discarded value, which is not an object and
    // so ends in the empty, writable result below.
    const json object = json::parse(bytes, nullptr, false);
    const auto version = object.is_object() ? object.find("version") : object.end();
    if (version == object.end() || !version->is_number())
        return {};
    // Has to come before decoding: a newer layout might fail there and be reported as writable.
    // Version 2 stops here, while version 0 passes and gives an empty log.
    if (*version > formatVersion)
        return {{}, Stored::Access::newerFormat};
    try {
        return {*version == formatVersion ? decoded(object) : BackupLog()};
    } catch (const json::exception&) {
        return {};
    }
}

void BackupLog::write(const std::string& path, const BackupLog& log)
{
    platform::files::createFolders(platform::paths::parent(path), 0700); // the store's own
    // Invalid UTF-8 in an ID is replaced, where the default handler would throw `json::exception`
    // instead of the promised `platform::SystemError`.
    platform::files::writeAtomically(path, encoded(log).dump(-1, ' ', false, json::error_handler_t::replace));
}

} // namespace corvane

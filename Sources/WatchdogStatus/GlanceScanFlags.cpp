/*
 * Keeps two sets of destination keys, started and hidden, and converts them to and from JSON text.
 * Starting a scan replaces the started set, and a later status prunes it; neither touches the
 * hidden set.
 */
#include "Sources/WatchdogStatus/GlanceScanFlags.h"

#include <nlohmann/json.hpp>

namespace corvane {

using nlohmann::json;

std::string GlanceScanFlags::destinationKey(const std::optional<ScanDestination>& destination)
{
    return destination ? destination->id.value_or("") : "";
}

void GlanceScanFlags::noteStarted(const std::optional<BackupScannerStatus>& scan)
{
    if (scan && scan->destination)
        started = {destinationKey(scan->destination)};
}

bool GlanceScanFlags::forgettingFinished(const std::optional<BackupScannerStatus>& scan)
{
    if (!scan || !scan->destination || started.empty())
        return false;
    const std::string key = destinationKey(scan->destination);
    // Without progress both tests are false, so the key stays. At 0 of 31 scanned it stays only
    // while a manual scan is active.
    const bool neverBegan = scan->progress && scan->progress->scanned == 0 && !scan->manual.isActive();
    const bool isDone = scan->progress && !scan->hasWorkLeft();
    std::set<std::string> kept;
    if (started.contains(key) && !neverBegan && !isDone)
        kept.insert(key);
    // Keys of other destinations drop out too, which also counts as a change.
    const bool changes = kept != started;
    started = std::move(kept);
    return changes;
}

std::string GlanceScanFlags::encoded() const
{
    // The replace handler substitutes invalid UTF-8 in an ID, where the default would throw.
    return json{{"started", started}, {"hidden", hidden}}.dump(-1, ' ', false, json::error_handler_t::replace);
}

std::optional<GlanceScanFlags> GlanceScanFlags::decoded(std::string_view text)
{
    // Malformed text yields a discarded value instead of an exception; it is no object, so the
    // loop returns nothing.
    const json object = json::parse(text, nullptr, false);
    GlanceScanFlags flags;
    for (const auto& [key, ids] : {std::pair("started", &flags.started), std::pair("hidden", &flags.hidden)}) {
        const auto list = object.is_object() ? object.find(key) : object.end();
        if (list == object.end() || !list->is_array())
            return std::nullopt;
        for (const json& id : *list) {
            if (!id.is_string())
                return std::nullopt;
            ids->insert(id.get<std::string>());
        }
    }
    return flags;
}

} // namespace corvane

#pragma once

#include "Platform/Database/Database.h"

#include <optional>
#include <string>

namespace corvane {

/// The change index's own settings in its file (table `index_meta`).
struct IndexMeta {
    static std::optional<std::string> value(platform::Database& database, const char* key)
    {
        platform::Query row = database.query("SELECT value FROM index_meta WHERE key = ?1");
        return row.with(key).step() ? row.optionalText(0) : std::nullopt;
    }

    /// Without a value the setting is removed.
    static void setValue(platform::Database& database, const char* key, const std::optional<std::string>& value)
    {
        if (value)
            database
                .query("INSERT INTO index_meta(key, value) VALUES (?1, ?2) "
                       "ON CONFLICT(key) DO UPDATE SET value = excluded.value")
                .with(key, *value)
                .run();
        else
            database.query("DELETE FROM index_meta WHERE key = ?1").with(key).run();
    }
};

} // namespace corvane

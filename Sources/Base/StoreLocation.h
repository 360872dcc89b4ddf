#pragma once

#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// Locates the store (the SQLite file with journal and index) and its lock files. Two paths name the same store exactly
/// when their canonical paths are equal.
struct StoreLocation {
    static constexpr const char* productFolderName = "Quillmere";
    static constexpr const char* storeName = "change-index.sqlite";
    static constexpr const char* argument = "--store-path";
    static constexpr const char* environmentKey = "CORVANE_STORE_PATH";
    /// The journal's meta key under which the application records its horizon, in seconds.
    static constexpr const char* horizonMetaKey = "app_index_horizon_seconds";

    /// A store or a setting that must not be used; the text says why.
    class Refused : public std::runtime_error {
    public:
        using std::runtime_error::runtime_error;
    };

    /// `name` in the user's application support folder. Nothing is created.
    static std::string applicationSupportFolder(std::string_view name);
    static std::string productFolder();
    static std::string defaultStore();

    /// Links resolved as far down as the path exists: a store has the same canonical path before and after it and its
    /// folders are created.
    static std::string canonicalPath(const std::string& store);

    /// The store that this process uses: the one after "--store-path" among its arguments, else the one that the
    /// environment names, else the default store. A flag without a usable path throws `Refused`.
    static std::string resolve(
        const std::vector<std::string>& arguments, const std::map<std::string, std::string>& environment);

    static bool isDefaultStore(const std::string& store);
    /// Whether the store belongs to the command-line tool that records live.
    static bool isLiveRecording(const std::string& store);

    /// The lock file beside the store whose name ends in `suffix`.
    static std::string lockURL(const std::string& store, std::string_view suffix);
    /// Held for as long as a process records the journal.
    static std::string recorderLockURL(const std::string& store) { return lockURL(store, ".recorder-lock"); }
    /// Held around each index run, each retention pass and each save of a scanned pair of backups.
    static std::string indexLockURL(const std::string& store) { return lockURL(store, ".index-lock"); }

    /// How far back, in seconds, the application indexes the store; `recorded` is what the meta table says.
    static std::optional<double> appHorizon(const std::string& store, const std::optional<std::string>& recorded);
    /// The horizon to work with. One that reaches further back than the application's is refused.
    static std::optional<double> checkHorizon(std::optional<double> requested, std::optional<double> application);
};

} // namespace corvane

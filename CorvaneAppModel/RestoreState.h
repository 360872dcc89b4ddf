#pragma once

#include "CorvaneAppModel/VersionKey.h"
#include "Sources/Versions/Restorer.h"

#include <optional>
#include <string>
#include <unordered_map>
#include <variant>

namespace corvane {

struct RestoreRunning {
    std::optional<Restorer::Stage> stage; // none until the first progress report

    friend bool operator==(const RestoreRunning&, const RestoreRunning&) = default;
};

struct RestoreDone {
    std::string url;       // where the item is now
    bool renamed = false;  // the requested name was taken
    std::string requested; // the name that the user chose
    int onlyInCloud = 0;   // items inside it that the backup doesn't hold

    friend bool operator==(const RestoreDone&, const RestoreDone&) = default;
};

struct RestoreFailed {
    std::string text;

    friend bool operator==(const RestoreFailed&, const RestoreFailed&) = default;
};

/// How the restore of one version goes or went.
using RestoreState = std::variant<RestoreRunning, RestoreDone, RestoreFailed>;
using RestoreStates = std::unordered_map<VersionKey, RestoreState>;

} // namespace corvane

#pragma once

#include "Platform/Interface/Observed.h"
#include "Platform/Threads/SerialQueue.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// What the settings pane shows and does. Disks can be slow, so all work runs on a queue, which also reads the state
/// again every second. Main thread only; it must outlive the main loop.
class PaneModel {
public:
    struct Disk {
        std::string id;
        std::string name;
        std::string place; // its folder or URL, if known
        bool isAvailable = false;
        std::optional<double> latestBackup; // seconds since 1970
        std::optional<std::string> refusal; // why it takes no backups from this computer

        friend bool operator==(const Disk&, const Disk&) = default;
    };
    struct State {
        std::vector<Disk> disks;
        std::optional<std::string> loss; // what damaged settings have cost
        bool isAutomatic = false;
        bool isRunning = false;
        std::optional<double> fraction;     // of the running backup, once it copies
        std::optional<std::string> failure; // of the last backup
        std::vector<std::string> leftOut;   // by the last backup: "PATH: REASON"
        std::int64_t leftOutCount = 0;
        std::vector<std::string> linkedFolders; // links out of the home folder
        std::vector<std::string> torn;          // files that the last backup may hold damaged
        std::int64_t tornCount = 0;
        std::optional<std::string> readError;

        friend bool operator==(const State&, const State&) = default;
    };

    PaneModel();

    Observed<std::optional<State>> state;         // absent until it was read
    Observed<std::optional<std::string>> problem; // why the last action failed
    Observed<bool> isWorking{false};

    void addDisk(const std::string& folder);
    void removeDisk(const std::string& id);
    void setAutomatic(bool isOn);
    void backUpNow();
    void stopBackup();

private:
    void perform(std::function<void()> action);
    // On the queue:
    void poll();
    void publishState();

    SerialQueue queue_{"settings"};
};

} // namespace platform::timemachine

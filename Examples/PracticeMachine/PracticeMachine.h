#pragma once

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Machine/Backup.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// A machine of its own to try things on: a home folder, backup disks and everything that the platform keeps, below one
/// temporary folder that is gone afterwards. While it lives, this process and the programs that it starts take it for
/// the machine that they run on.
///
///     PracticeMachine machine;
///     machine.addDisk("Backups");
///     machine.write("Documents/a.txt", "one");
///     const PracticeBackup first = machine.backUp();
///     machine.write("Documents/a.txt", "two");
///     machine.backUp();
///     EXPECT_EQ(first.read("Documents/a.txt"), "one");
///
/// Files of the user are named from the home folder on, or by their whole path.
class PracticeMachine;

/// A backup that was made there.
struct PracticeBackup {
    std::string name; // "2024-03-05-141502"
    platform::Time date;
    std::string destinationID;
    std::string folder; // with a folder for each volume
    std::string home;   // the user's files in it
    platform::timemachine::CopyProgress progress;

    std::int64_t key() const { return date.floorSeconds(); }
    std::string path(const std::string& file) const;
    std::string read(const std::string& file) const { return platform::files::read(path(file)); }
    bool has(const std::string& file) const { return platform::files::info(path(file)).has_value(); }
};

class PracticeMachine {
public:
    struct Options {
        /// Changes are recorded by the machine's event service. Without it event IDs are mere numbers: see `eventID`.
        bool recordsEvents = false;
        std::string timeZone = "Europe/Berlin"; // empty: the user's own
        /// The XDG folders lie beside the home folder, so the application's own writes are neither recorded nor backed
        /// up.
        bool keepsStoreOutsideHome = false;
    };

    PracticeMachine() : PracticeMachine(Options()) {}
    explicit PracticeMachine(const Options& options);
    ~PracticeMachine();
    PracticeMachine(const PracticeMachine&) = delete;
    PracticeMachine& operator=(const PracticeMachine&) = delete;

    /// Holds all of the machine.
    const std::string& folder() const { return folder_; }

    /// Files of the user.
    const std::string& home() const { return home_; }
    std::string path(const std::string& file) const;
    void write(const std::string& file, std::string_view contents) const; // with the folders above it
    std::string read(const std::string& file) const { return platform::files::read(path(file)); }
    void makeFolder(const std::string& folder) const;
    void move(const std::string& from, const std::string& to) const;
    void remove(const std::string& file) const;
    void setModified(const std::string& file, platform::Time time) const;

    /// Backup disks are known by their names. Each becomes a destination at once; the destination's ID comes back.
    std::string addDisk(const std::string& name);
    /// One that is full after so many bytes; an empty text where this takes rights that the tests don't have.
    std::string addSmallDisk(const std::string& name, std::int64_t bytes);
    std::string addServer(const std::string& host, const std::string& share = "Backups");
    void detach(const std::string& disk);
    void attach(const std::string& disk);
    /// Where the disk's files are while it is attached.
    std::string diskFolder(const std::string& disk) const;
    platform::timemachine::Destination destination(const std::string& id) const;

    /// `options.to`: a disk's name or a destination's ID; the only destination needs none.
    struct BackupOptions {
        std::optional<platform::Time> at; // nothing: an hour after the last one, the first a week ago
        std::string to = "";
        std::function<void(const std::string& phase, const platform::timemachine::CopyProgress&)> onStep = nullptr;
    };
    PracticeBackup backUp() { return backUp(BackupOptions()); }
    PracticeBackup backUp(const BackupOptions& options);
    /// One backup an hour, `count` of them, the last one at `end`; `between` runs before each.
    std::vector<PracticeBackup> backUpHourly(
        int count, platform::Time end, const std::function<void(int)>& between = nullptr);
    /// The backups on a disk, oldest first.
    std::vector<PracticeBackup> backups(const std::string& disk) const;

    /// What the next backup says to be the newest event, where events are not recorded.
    std::uint64_t eventID = 1000;
    std::string eventStoreUUID = "8C1A5A5E-2F4B-4B57-9E0B-0C5C3B6F1D21";

    /// The data volume's own snapshots, oldest first.
    std::vector<platform::disks::Snapshot> localSnapshots() const;

    /// Another program takes the place of one of the machine's, "/usr/bin/tmutil": a shell script.
    void replaceProgram(const std::string& program, const std::string& script);

    /// Runs one of the machine's programs by its fixed place, "/usr/sbin/diskutil".
    static platform::ProcessResult run(const std::string& program, const std::vector<std::string>& arguments);
    static platform::ProcessResult tmutil(const std::vector<std::string>& arguments);

private:
    std::string destinationID(const std::string& diskOrID) const;
    void setEnvironment(const std::string& name, const std::string& value);

    Options options_;
    std::string folder_;
    std::string home_;
    std::map<std::string, std::string> diskUUIDs_;      // by name
    std::map<std::string, std::string> destinationIDs_; // by name
    std::map<std::string, std::optional<std::string>> oldEnvironment_;
    std::vector<std::string> smallDisks_;
    std::optional<platform::Time> lastDate_;
};

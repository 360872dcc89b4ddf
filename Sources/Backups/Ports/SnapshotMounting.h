#pragma once

#include <compare>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// A snapshot that is mounted now.
struct MountedSnapshot {
    std::string snapshot; // "com.apple.TimeMachine.2024-03-05-141502.backup"
    std::string device;   // the one that the snapshot belongs to: "/dev/disk5s1"
    std::string mountPoint;

    /// The folder at the top of a mounted backup that holds it: "2024-03-05-141502.backup".
    std::string backupFolder() const;

    /// From an entry of the mount table; nothing where that isn't a snapshot's.
    static std::optional<MountedSnapshot> parse(std::string_view source, std::string mountPoint);

    friend auto operator<=>(const MountedSnapshot&, const MountedSnapshot&) = default;
};

class SnapshotMountError : public std::runtime_error {
public:
    enum class Kind {
        refused, // before a tool ran
        failed,
        noSuchSnapshot,
        busy, // usually: already mounted
        notPermitted,
        timedOut, // it may still be mounted later
    };

    /// `text` is only for `refused` and `failed`.
    explicit SnapshotMountError(Kind kind, std::string text = "");

    Kind kind() const { return kind_; }
    const std::string& text() const { return text_; }

    friend bool operator==(const SnapshotMountError& a, const SnapshotMountError& b)
    {
        return a.kind_ == b.kind_ && a.text_ == b.text_;
    }

private:
    Kind kind_;
    std::string text_;
};

/// How the engine looks into snapshots. Calls block, and callers must serialise their mounts. Failures are
/// `SnapshotMountError`s or those of `TMUtil::runProcess`.
class SnapshotMounting {
public:
    virtual ~SnapshotMounting() = default;

    /// In the order of the mount table.
    virtual std::vector<MountedSnapshot> mountedSnapshots() = 0;

    /// Whether the mount's snapshot is still on its disk. A mount can outlive its snapshot, and then looks empty.
    virtual bool snapshotExists(const MountedSnapshot&) { return true; }

    /// The name on that disk of a snapshot that the caller named after its date: Time Machine's names are in the time
    /// zone of their creation, not in the current one. Nothing where another snapshot has the caller's name.
    virtual std::optional<std::string> nameOnDisk(const std::string& snapshot, const std::string& device)
    {
        (void)device;
        return snapshot;
    }

    /// Mounts a snapshot read-only at an empty folder.
    virtual void mount(const std::string& snapshot, const std::string& device, const std::string& mountPoint) = 0;
    virtual void mount(
        const std::string& snapshot, const std::string& device, const std::string& mountPoint, double timeout) = 0;
    virtual void unmount(const std::string& mountPoint) = 0;

    /// The first mount of a backup, named after its date, that isn't on one of this computer's own disks.
    std::optional<MountedSnapshot> mountedBackup(const std::string& snapshot, const std::set<std::string>& ownDevices);
};

} // namespace corvane

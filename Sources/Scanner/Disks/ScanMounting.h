#pragma once

#include "Sources/Scan/BackupTree.h"
#include "Sources/Scanner/Disks/BackupDiskLookup.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

namespace corvane {

/// A backup that Time Machine lists.
struct ScanBackupRef {
    std::int64_t key = 0; // its `epochKey`
    std::string name;     // "2024-03-05-141502"

    friend bool operator==(const ScanBackupRef&, const ScanBackupRef&) = default;
};

/// Why a backup can't be opened.
class ScanMountError : public std::runtime_error {
public:
    enum class Kind {
        wrongBackup, // the disk holds another one under this name
        unreadableBackup,
        failed,
        notAttached, // there is no disk
        noSuchBackup,
    };

    /// `text` is only for the first three kinds.
    explicit ScanMountError(Kind kind, const std::string& text = "");

    Kind kind() const { return kind_; }
    /// Whether a retry would fail in the same way.
    bool isPermanent() const
    {
        return kind_ == Kind::wrongBackup || kind_ == Kind::unreadableBackup || kind_ == Kind::noSuchBackup;
    }

    friend bool operator==(const ScanMountError& a, const ScanMountError& b)
    {
        return a.kind_ == b.kind_ && std::string_view(a.what()) == b.what();
    }

private:
    Kind kind_;
};

struct OpenedBackup {
    std::shared_ptr<const BackupTree> tree;
    bool mountedByScanner = false;
    std::function<void()> release;     // called once, when the scanner is done with it
    std::function<bool()> stillWanted; // whether there is still a reason to keep it mounted
};

/// How the scanner gets at backups. Calls may block for minutes, and are made without any lock.
class ScanMounting {
public:
    virtual ~ScanMounting() = default;

    /// Throws `ScanMountError`, or what the file system says.
    virtual OpenedBackup open(const ScanBackupRef& backup) = 0;
    /// After everything that was opened has been released.
    virtual void removeLeftoverMounts() = 0;
    /// Whether Time Machine or another program has backups mounted.
    virtual bool timeMachineMountsBackups() = 0;
    /// Whether the scanner itself has something mounted from the device.
    virtual bool scannerMounts(const std::string& device) = 0;
    /// The disk lookup behind the last `open` that failed with `notAttached`.
    virtual std::optional<BackupDiskLookup> lastNotAttached() = 0;
};

} // namespace corvane

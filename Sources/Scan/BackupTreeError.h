#pragma once

#include <stdexcept>
#include <string>

namespace corvane {

/// Why a backup could not be read: one of its folders can't be, or the whole backup is gone.
class BackupTreeError : public std::runtime_error {
public:
    enum class Kind { unreadable, gone };

    static BackupTreeError unreadable(std::string path, int number)
    {
        return {Kind::unreadable, std::move(path), number};
    }
    static BackupTreeError gone() { return {Kind::gone, {}, 0}; }

    Kind kind() const { return kind_; }
    bool isGone() const { return kind_ == Kind::gone; }
    /// Whether the error is permanent and specific to the item, so that a scan records it and continues. An
    /// unresponsive disk, or a shortage of descriptors or memory, is not: it ends the scan.
    bool isLasting() const;
    /// Of an unreadable item: its path in the backup, and the system's error number.
    const std::string& path() const { return path_; }
    int number() const { return number_; }

    friend bool operator==(const BackupTreeError& a, const BackupTreeError& b)
    {
        return a.kind_ == b.kind_ && a.path_ == b.path_ && a.number_ == b.number_;
    }

private:
    BackupTreeError(Kind kind, std::string path, int number);

    Kind kind_;
    std::string path_;
    int number_;
};

/// A listing that its stop test ended.
class ListingInterrupted : public std::runtime_error {
public:
    ListingInterrupted() : std::runtime_error("the listing was interrupted (the walk stops)") {}
};

} // namespace corvane

#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Versions/RestoreError.h"
#include "Sources/Versions/TreeSize.h"

#include <cstdint>
#include <functional>
#include <string>

namespace corvane {

/// Copies an item recursively out of a backup, with its dates, permissions and extended attributes. It never
/// overwrites, and skips cloud placeholders. After an exception the partial copy remains for the caller to remove.
class TreeCopier {
public:
    /// `expectedBytes`: what the whole copy needs, for the message when the disk is full. `isStopped` is asked between
    /// steps; `progress` gets the bytes copied so far, at most ten times a second.
    TreeCopier(std::int64_t expectedBytes, std::function<bool()> isStopped, std::function<void(std::int64_t)> progress);

    /// Throws `RestoreError`.
    void copyItem(const std::string& source, const std::string& destination);

    /// Returns once the finished copy is on the disk. Throws `RestoreError`.
    void flush(const std::string& source, const std::string& destination) const;

    /// Files, folders and links, the top item included.
    std::int64_t copiedItems() const { return items_; }
    std::int64_t copiedBytes() const { return done_; }
    int skippedOnlyInCloud() const { return skippedOnlyInCloud_; }

    /// The error for sockets and the like.
    static RestoreError notFileOrFolder();
    /// What a folder holds. Throws `RestoreError` (`cancelled`).
    static TreeTotals measure(const std::string& folder, const std::function<bool()>& isStopped);
    /// Removes a tree, including folders without write permission. What can't be removed stays.
    static void removeTree(const std::string& path);

private:
    void checkStopped() const;
    void makeFolder(const std::string& source, const std::string& destination);
    void makeFile(const std::string& source, const std::string& destination);
    void makeLink(const std::string& source, const std::string& destination);
    [[noreturn]] void failToCreate(int number, const std::string& destination) const;
    RestoreError copyError(int number, const std::string& source) const;
    void copyMarks(const std::string& source, const std::string& destination) const;
    void report(std::int64_t ofCurrentFile);

    const std::int64_t expectedBytes_;
    const std::function<bool()> isStopped_;
    const std::function<void(std::int64_t)> progress_;
    std::int64_t done_ = 0; // bytes of the files that are complete
    std::int64_t items_ = 0;
    int skippedOnlyInCloud_ = 0;
    platform::Time lastReport_ = platform::Time::distantPast();
};

} // namespace corvane

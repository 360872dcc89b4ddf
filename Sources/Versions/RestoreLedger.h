#pragma once

#include "Platform/Foundation/Files.h"

#include <string>
#include <vector>

namespace corvane {

/// A small file that lists the partly restored items, so that the next start can remove what a crash left behind. It is
/// best effort: restores continue if it can't be written. Safe across threads and processes.
class RestoreLedger {
public:
    /// What the names of half-restored items begin with.
    static constexpr const char* temporaryPrefix = ".corvane-restore-";

    /// "restores-in-progress.json" in the store's folder.
    static std::string besideStore(const std::string& store);

    explicit RestoreLedger(std::string url) : url_(std::move(url)) {}

    const std::string& url() const { return url_; }
    std::vector<std::string> entries() const;
    void add(const std::string& path);
    void remove(const std::string& path);

    /// Locks out `cleanUp`, in every process, while the descriptor is open. Waits for a clean-up that is under way.
    [[nodiscard]] platform::Descriptor beginRestore() const;

    /// Removes the items of restores that did not end, and returns their paths. Items that can't be removed yet, as on
    /// a disk that isn't connected, stay noted. Does nothing while a restore is running.
    std::vector<std::string> cleanUp();

private:
    void makeFolder() const;
    platform::Descriptor lockRestores(int operation) const;
    platform::Descriptor lockEntries() const;
    std::vector<std::string> read() const;
    void write(const std::vector<std::string>& entries) const;

    const std::string url_;
};

} // namespace corvane

#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace corvane {

/// Which half-restored items there are, in a small file, so that the next start removes what a crash left behind. It is
/// a note, not a condition: where it can't be written, restores go on all the same. Any thread may use it.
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

    /// Removes the items of restores that did not end, and answers which. Those that can't be removed yet, as on a disk
    /// that isn't connected, stay noted.
    std::vector<std::string> cleanUp();

private:
    std::vector<std::string> read() const;
    void write(const std::vector<std::string>& entries) const;

    const std::string url_;
    mutable std::mutex lock_;
};

} // namespace corvane

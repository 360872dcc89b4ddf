#pragma once

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Machine/EarlierCopy.h"
#include "Platform/Machine/TreeCopy.h"

#include <optional>
#include <string>
#include <sys/stat.h>

namespace platform::timemachine {

/// What copying and measuring a tree share: the path of the current item, and the rules that say whether that item is
/// backed up and whether it has changed.
class SourceWalk {
public:
    /// Throws `SystemError` if the source can't be opened.
    explicit SourceWalk(const TreeCopy& copy);

    int root() const { return root_.get(); }
    EarlierCopy& earlier() { return earlier_; }

    /// The current item in the source, absolute.
    const std::string& sourcePath() const { return sourcePath_; }
    /// The current item in the copies, relative to their roots.
    const std::string& copyPath() const { return copyPath_; }

    /// Makes an item below the current one the current item, for as long as it lives.
    class Step {
    public:
        Step(SourceWalk& walk, std::string_view relativePath);
        ~Step();
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

    private:
        SourceWalk& walk_;
        const std::size_t sourceLength_;
        const std::size_t copyLength_;
    };

    struct Item {
        struct stat status;
        std::uint64_t identity = 0;   // not for folders
        std::string_view earlierPath; // where the earlier copy may have the file; valid until the next step
        bool isUnchanged = false;     // proven by the earlier copy's record, without reading the file
    };
    /// Looks at the current item, an entry of the open `folder`. Nothing if it is excluded. Throws `Unreadable`; with
    /// EXDEV for another file system, which is not touched.
    std::optional<Item> examine(int folder, const disks::FolderEntry& entry) const;

    /// The entries of an open folder. Throws `Unreadable`.
    static std::vector<disks::FolderEntry> list(int folder);

private:
    const Exclusions* const exclusions_;
    const Descriptor root_;
    std::uint64_t device_ = 0;
    EarlierCopy earlier_;
    std::string sourcePath_;
    std::string copyPath_;
};

} // namespace platform::timemachine

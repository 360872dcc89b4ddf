#pragma once

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Machine/EarlierCopy.h"
#include "Platform/Machine/ItemCopying.h"
#include "Platform/Machine/TreeCopy.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <vector>

namespace platform::timemachine {

/// What copying and measuring a tree share: the path of the current item, and the rules that say whether that item is
/// backed up and which earlier copy of it the new one links to.
class SourceWalk {
public:
    /// Throws `SystemError` if the source can't be opened. `whileComparing` is called during large files, and may
    /// throw.
    SourceWalk(const TreeCopy& copy, std::function<void()> whileComparing);

    int root() const { return root_.get(); }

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
        std::string_view earlierPath; // where the latest copy may have the file; valid until the next step
        std::string_view movedFrom;   // where it may have the file instead, if the contents agree; empty: nowhere
        bool isUnchanged = false;     // proven by the latest copy's record, without reading the file
        std::int64_t liveChange = 0;  // the ctime of the live file that a snapshot's file was copied from; 0: unknown
    };
    /// Looks at the current item, an entry of the open `folder`. Nothing if it is excluded. Throws `Unreadable`; with
    /// EXDEV for another file system, which is not touched, and with ENAMETOOLONG for what lies too deep.
    std::optional<Item> examine(int folder, const disks::FolderEntry& entry) const;

    /// The earlier copy of a file or link.
    struct Match {
        std::optional<EarlierCopy::File> file; // the one to link to
        const std::string* further = nullptr;  // the one of `furtherEarlier` that has it; null: the latest copy
        bool hasOtherContents = false;         // the latest copy's file of the same size, date and mode differs
        bool isOpen = false;                   // no match, but comparing contents might have found one
    };
    /// Compares contents where nothing else decides, unless `comparesContents` is false.
    Match findEarlier(int folder, const char* name, const Item& item, bool comparesContents = true);

    /// Whether equal identities prove that two names belong to one file.
    bool canTrustIdentities() const { return hasLastingIdentities_; }
    /// Whether the current item has the contents and attributes of `copy`, an item of the same type and size.
    bool hasContentsOf(int copyFolder, const char* copy, int folder, const char* name, const struct stat& status);
    /// Opens the current item, a regular file. Throws `Unreadable`.
    Descriptor openFile(int folder, const char* name) const;

    /// The entries of an open folder. Throws `Unreadable`.
    static std::vector<disks::FolderEntry> list(int folder);

private:
    std::vector<std::size_t> furtherWithItem(int folder);
    bool hasKnownContentsOf(const EarlierCopy::File& copy, int folder, const char* name, const struct stat& status);

    const TreeCopy& copy_;
    const std::function<void()> whileComparing_;
    const Exclusions* const exclusions_;
    const Descriptor root_;
    const bool hasLastingIdentities_;
    std::uint64_t device_ = 0;
    std::vector<EarlierCopy> earlier_; // the latest copy first
    struct Versions {
        std::vector<std::size_t> copies; // the newest with each version, by their places in `earlier_`
        std::uint64_t last = 0;          // inode
    };
    /// The current folder in all further copies.
    struct FurtherFolder {
        std::string path;                                   // with a slash at the end
        off_t lookUpsLeft = 0;                              // before it is listed
        std::unordered_map<std::string, Versions> versions; // by name; empty until it is listed
    };
    FurtherFolder further_;
    /// By path, only where identities don't last.
    std::unordered_map<std::string_view, CopyRecord::Item> earlierItems_;
    std::unordered_map<std::string_view, CopyRecord::Item> liveItems_;
    FileContents contents_;
    std::string sourcePath_;
    std::string copyPath_;
};

} // namespace platform::timemachine

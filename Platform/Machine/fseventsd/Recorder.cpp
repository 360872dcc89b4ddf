#include "Platform/Machine/fseventsd/Recorder.h"

#include "Platform/Disks/KernelMounts.h"
#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/fseventsd/FileLookups.h"
#include "Platform/Machine/fseventsd/ServiceLog.h"

#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/fanotify.h>
#include <sys/stat.h>

namespace platform::fseventsd {
namespace {

using namespace events;
using Clock = std::chrono::steady_clock;

constexpr auto watchRetryTime = std::chrono::seconds(60);
constexpr std::size_t mostRemembered = 100'000; // files of one kind
constexpr std::size_t mostEntered = 10'000;     // inventory updates that a listing keeps in memory

std::int64_t nanosecondsNow() { return static_cast<std::int64_t>(Time::now().seconds * 1e9); }

/// A file that was written through memory gives no report before it is closed. What is older than this was written
/// before, and reported then.
constexpr std::int64_t longestMapping = 300'000'000'000; // nanoseconds

std::uint32_t typeOf(const std::optional<FileInfo>& info)
{
    if (!info)
        return itemIsFile;
    switch (info->kind) {
    case FileInfo::Kind::folder: return itemIsFolder;
    case FileInfo::Kind::link: return itemIsLink;
    case FileInfo::Kind::file: return info->links > 1 ? itemIsFile | itemIsHardLink : itemIsFile;
    case FileInfo::Kind::other: return itemIsFile;
    }
    return itemIsFile;
}

Inventory::Item inventoryItem(std::uint64_t identity, const FileInfo& info)
{
    return {identity, typeOf(info) & ~itemIsHardLink, Inventory::Stamp::of(info)};
}

} // namespace

Recorder::Recorder(
    FolderWatch& watch, History& history, const std::string& volume, const std::string& machineRoot, Hooks hooks)
    : watch_(watch),
      history_(history),
      inventory_(history.inventory()),
      volume_(volume),
      volumeName_(volume == "/" ? "" : paths::lastComponent(volume)),
      machineRoot_(files::identity(machineRoot).value_or(0)),
      hooks_(std::move(hooks))
{
    const auto info = files::info(volume);
    if (!info || info->kind != FileInfo::Kind::folder)
        throw SystemError(info ? ENOTDIR : ENOENT, concat("cannot record ", volume));
    device_ = info->device;
    aboveVolume_.path = volume == "/" || paths::parent(volume) == "/" ? "" : paths::parent(volume);
}

void Recorder::start()
{
    history_.leaveLostIDs();
    scanVolume();
    checkLater();
}

// MARK: Folders

void Recorder::scanVolume()
{
    const bool isFirstScan = !history_.continues() && !needsScan_;
    // The comparison reads the stored inventory, so that must be up to date.
    const bool canCompare = !isFirstScan && (!needsScan_ || hooks_.commit()) && inventory_.completeFor() != 0 &&
                            inventory_.completeFor() == files::identity(volume_);
    needsScan_ = false;
    isScanning_ = true;
    bool hasCaughtUp = false;
    if (canCompare) {
        try {
            catchUp_.emplace(inventory_, tree_);
            listVolume(Listing::compare);
            if (!hasEnded_)
                catchUp_->finish(std::bind_front(&Recorder::addAt, this));
            hasCaughtUp = true;
        } catch (const DatabaseError& error) {
            log.error("the inventory can't be read: ", error.what());
        }
        catchUp_.reset();
    }
    if (!hasCaughtUp) {
        if (!isFirstScan)
            addDrop();
        inventory_.clearAll();
        hasDiscarded_ = false;
        listVolume(Listing::enter);
    }
    isScanning_ = false;
    log.info("watching ", tree_.size(), " folders");
}

void Recorder::listVolume(Listing listing)
{
    tree_ = {};
    unwatched_.clear();
    tooDeep_.clear();
    const Descriptor folder(::open(volume_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const auto id = files::identity(volume_);
    if (!folder || !id) {
        hasEnded_ = true;
        return;
    }
    tree_.setRoot(*id, volume_);
    watch(folder.get(), *id, *tree_.find(*id));
    watch_.addRemoval(folder.get());
    std::vector<Found> deeper;
    list(folder.get(), *id, deeper, listing);
    for (Found& found : deeper)
        scan(std::move(found), listing);
}

void Recorder::scan(Found found, Listing listing)
{
    std::vector<Found> waiting;
    waiting.push_back(std::move(found));
    while (!waiting.empty()) {
        const Found next = std::move(waiting.back());
        waiting.pop_back();
        scanFolder(next, waiting, listing);
        if (++scannedItems_ % 256 == 0 || isScanning_)
            hooks_.whileScanning();
        if (listing == Listing::enter && inventory_.waiting() > mostEntered && scannedItems_ % 16 == 0)
            hooks_.commit();
    }
}

void Recorder::scanFolder(const Found& found, std::vector<Found>& deeper, Listing listing)
{
    const Folder* parent = tree_.find(found.parent);
    if (!parent || found.id == machineRoot_)
        return;
    std::string place = concat(parent->path, "/", found.name);
    if (isTooDeep(place))
        return tooDeep_.push_back(found);
    unchecked_.push_back(found);
    const DeepPath path(std::move(place));
    const Descriptor folder(::openat(path.folder(), path.rest(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const int error = folder ? 0 : errno;
    if (error == ENOENT || error == ENOTDIR || error == ELOOP)
        return;
    const auto id = folder ? files::identity(folder.get(), ".") : std::nullopt;
    if (id.value_or(found.id) != found.id)
        return;
    tree_.place(found.id, found.parent, found.name);
    Folder* known = tree_.find(found.id);
    struct stat status {};
    if (!known)
        tree_.moveOut(found.id); // something above it is elsewhere by now; this is seen to when the reports say so
    else if (id && ::fstat(folder.get(), &status) == 0 && status.st_dev != device_)
        known->isWatched = true; // another volume, with a history of its own if any
    else if (id && watch(folder.get(), found.id, *known))
        list(folder.get(), found.id, deeper, listing);
    else if (error != 0 && error != EACCES)
        noteUnwatched(found.id, error);
    // A folder that the user may not read isn't backed up either. A change of its rights is reported.
}

bool Recorder::watch(int descriptor, std::uint64_t id, Folder& folder)
{
    folder.isWatched = watch_.add(descriptor);
    if (folder.isWatched)
        unwatched_.erase(id);
    else
        noteUnwatched(id, errno);
    return folder.isWatched;
}

void Recorder::noteUnwatched(std::uint64_t id, int error)
{
    if (unwatched_.empty()) {
        log.error("a folder can't be watched: ",
            error == ENOSPC ? "the system's limit is reached (fs.fanotify.max_user_marks)" : errorText(error));
        nextRetry_ = Clock::now() + watchRetryTime;
        addDrop();
    }
    unwatched_.insert(id);
}

void Recorder::list(int descriptor, std::uint64_t id, std::vector<Found>& deeper, Listing listing)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::fdopendir(::fcntl(descriptor, F_DUPFD_CLOEXEC, 3)), ::closedir);
    if (!folder)
        return noteUnwatched(id, errno);
    if (listing == Listing::compare)
        catchUp_->beginFolder(id);
    else
        inventory_.clear(id);
    const auto next = [&] {
        errno = 0;
        return ::readdir(folder.get());
    };
    while (const dirent* entry = next()) {
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..")
            continue;
        const bool mayBeFolder = entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN;
        if (mayBeFolder && disks::isForeignMount(descriptor, entry->d_name, device_))
            continue;
        Inventory::Item item{.type = itemIsFolder};
        if (entry->d_type != DT_DIR) {
            const auto info = files::info(descriptor, entry->d_name);
            if (!info)
                continue; // it has gone since, and a report says so
            item = inventoryItem(0, *info);
        }
        std::optional<std::uint64_t> identity;
        const auto identify = [&] {
            return identity ? identity : identity = files::identity(descriptor, entry->d_name);
        };
        if (listing == Listing::compare) {
            catchUp_->see(name, item.type, item.stamp, identify);
        } else if (identify()) {
            item.identity = *identity;
            inventory_.put(id, name, item);
            if (listing == Listing::report) {
                add(*tree_.find(id), name, item.identity, itemCreated | item.type);
                if (foundAhead_.size() >= mostRemembered)
                    foundAhead_.clear();
                foundAhead_[item.identity] = {item.identity, id, std::string(name)};
            }
        }
        if (item.type == itemIsFolder && identify())
            deeper.push_back({*identity, id, std::string(name)});
        if (++scannedItems_ % 4096 == 0 && isScanning_)
            hooks_.whileScanning();
    }
    if (errno != 0 && errno != ENOENT) // the entries that weren't read have not gone
        return noteUnwatched(id, errno);
    if (listing == Listing::compare)
        catchUp_->endFolder();
}

bool Recorder::isWatchedAt(std::uint64_t id, const Place& place)
{
    const Folder* folder = tree_.find(id);
    return folder && folder->isWatched && tree_.isAt(id, place.folder, place.name);
}

bool Recorder::reached(std::uint64_t mark)
{
    const bool isFinal = checkMark_ && mark >= checkMark_;
    if (isFinal)
        checkMark_ = 0;
    const bool areThere = checkPlaces(std::exchange(waitingCheck_, {}), isFinal ? unchecked_ : waitingCheck_, isFinal);
    const bool areNewThere = checkPlaces(std::exchange(unchecked_, {}), unchecked_, false);
    if (unchecked_.empty() && waitingCheck_.empty())
        foundAhead_.clear();
    if (needsScan_)
        scanVolume();
    return areThere && areNewThere;
}

void Recorder::checkLater()
{
    if (checkMark_ || unchecked_.empty())
        return;
    waitingCheck_ = std::exchange(unchecked_, {});
    checkMark_ = watch_.mark();
}

/// Looks for folders where they were found. `isFinal`: all reports from before that have been seen, so that a folder
/// which is not there has a report of its own; the others go on to `later`. False where something above a folder has
/// moved and its report is still to come: nobody can find the folder before that.
bool Recorder::checkPlaces(std::vector<Found> places, std::vector<Found>& later, bool isFinal)
{
    bool areThere = true;
    for (Found& found : places) {
        // Where the parent isn't known, whoever finds that again finds this one, too.
        const Folder* parent = tree_.find(found.parent);
        bool isOutOfReach = false;
        if (parent && !tree_.isAt(found.id, found.parent, found.name)) {
            if (DeepPath(concat(parent->path, "/", found.name)).identity() == found.id) {
                scan(std::move(found), Listing::report);
                continue;
            }
            isOutOfReach = DeepPath(parent->path.empty() ? "/" : parent->path).identity() != found.parent;
        }
        areThere = areThere && !isOutOfReach;
        if (!isFinal || isOutOfReach)
            later.push_back(std::move(found));
    }
    return areThere;
}

void Recorder::retryUnwatched()
{
    if (unwatched_.empty() || Clock::now() < nextRetry_)
        return;
    nextRetry_ = Clock::now() + watchRetryTime;
    for (const std::uint64_t id : std::vector(unwatched_.begin(), unwatched_.end())) {
        if (const Folder* folder = tree_.find(id))
            scan({id, folder->parent, folder->name}, Listing::enter);
        else
            unwatched_.erase(id);
    }
}

// MARK: Reports

void Recorder::apply(const Report& report)
{
    if (report.changes & FAN_Q_OVERFLOW) {
        log.error("the kernel has lost reports");
        needsScan_ = true;
        watch_.mark();
    }
    if (needsScan_) // the tree may be wrong by now, and the catch-up finds this change too
        return;
    if (report.changes & FAN_RENAME) {
        applyRename(report);
    } else if (Folder* folder = tree_.find(report.place.folder)) {
        if (report.place.name.empty() || report.place.name == ".")
            applyToFolder(report, *folder);
        else
            applyToItem(report, *folder);
    }
    checkLater();
}

/// The kernel names no destination in a folder that was not watched yet. Then a listing has found the item there.
Place Recorder::destinationOf(const Report& report)
{
    const auto found = foundAhead_.find(report.item);
    if (found == foundAhead_.end())
        return report.destination;
    const Place place{found->second.parent, found->second.name};
    if (place.folder == report.place.folder && place.name == report.place.name) {
        foundAhead_.erase(found); // and has left again
        return report.destination;
    }
    return report.destination.folder ? report.destination : place;
}

void Recorder::applyRename(const Report& report)
{
    const Place destination = destinationOf(report);
    Folder* from = tree_.find(report.place.folder);
    Folder* to = tree_.find(destination.folder);
    const bool isFolder = report.isFolder();
    const std::uint32_t type = isFolder ? std::uint32_t{itemIsFolder} : 0;
    if (from)
        inventory_.erase(report.place.folder, report.place.name, report.item);
    if (to)
        inventory_.put(destination.folder, destination.name, {report.item, isFolder ? itemIsFolder : itemIsFile});
    if (!isFolder && to)
        noteFile(report.item, destination, false);
    // The volume's edge is as that of a disk: what crosses it is new here, or gone.
    if (from && to) {
        addPendingDrop();
        addAlone(*from, report.place.name, report.item, itemRenamed | type);
        addAlone(*to, destination.name, report.item, itemRenamed | type);
    } else if (from) {
        add(*from, report.place.name, report.item, itemRemoved | type);
    } else if (to) {
        add(*to, destination.name, report.item, itemCreated | type);
    }
    if (!isFolder)
        return;
    const Folder* known = tree_.find(report.item);
    if (to && known && known->isWatched)
        tree_.place(report.item, destination.folder, destination.name);
    else if (to)
        scan({report.item, destination.folder, std::string(destination.name)}, Listing::report);
    else if (tree_.isAt(report.item, report.place.folder, report.place.name)) // else a listing has found it elsewhere
        tree_.moveOut(report.item);
    for (Found& found : std::exchange(tooDeep_, {}))
        scan(std::move(found), Listing::report);
}

void Recorder::applyToFolder(const Report& report, Folder& folder)
{
    const std::uint64_t id = report.place.folder;
    if (report.changes & (FAN_DELETE_SELF | FAN_MOVE_SELF) && id == tree_.root()) {
        addFolder(folder, id, report.changes & FAN_DELETE_SELF ? itemRemoved : itemRenamed);
        hasEnded_ = true;
    } else if (report.changes & FAN_ATTRIB) {
        addFolder(folder, id, itemMetadataChanged);
        if (!folder.isWatched && !unwatched_.contains(id)) {
            scan({id, folder.parent, folder.name}, Listing::enter);
            if (folder.isWatched)
                addFolder(folder, id, mustScanSubfolders);
        }
    }
}

void Recorder::applyToItem(const Report& report, Folder& folder)
{
    std::uint32_t flags = 0;
    if (report.changes & FAN_CREATE)
        flags |= itemCreated;
    if (report.changes & FAN_DELETE)
        flags |= itemRemoved;
    if (report.changes & FAN_MODIFY)
        flags |= itemModified;
    if (report.changes & FAN_ATTRIB)
        flags |= itemMetadataChanged;
    if (flags & (itemCreated | itemModified))
        noteWriting(report.item);
    if (flags & itemRemoved)
        inventory_.erase(report.place.folder, report.place.name, report.item);
    else if (flags & itemCreated)
        inventory_.put(
            report.place.folder, report.place.name, {report.item, report.isFolder() ? itemIsFolder : itemIsFile});
    else if (!report.isFolder())
        inventory_.touch(report.place.folder, report.place.name, report.item);
    if (!report.isFolder() && !isGone(report))
        noteFile(report.item, report.place, report.changes & FAN_CLOSE_WRITE);
    if (!flags)
        return;
    if (report.isFolder())
        flags |= itemIsFolder;
    add(folder, report.place.name, report.item, flags);
    if (!report.isFolder())
        return;
    if (report.changes & FAN_DELETE) {
        tree_.remove(report.item);
        unwatched_.erase(report.item);
    } else if (report.changes & FAN_CREATE && !isWatchedAt(report.item, report.place)) {
        scan({report.item, report.place.folder, std::string(report.place.name)}, Listing::report);
    }
}

// MARK: Files

void Recorder::noteFile(std::uint64_t item, const Place& place, bool isClosed)
{
    ChangedFile& file = changedFiles_[item];
    file.folder = place.folder;
    file.name = place.name;
    file.isClosed = file.isClosed || isClosed;
}

/// Whether there is nothing left to look at.
bool Recorder::isGone(const Report& report)
{
    if (!(report.changes & FAN_DELETE) || report.changes & FAN_CREATE)
        return false;
    const auto file = changedFiles_.find(report.item);
    if (file != changedFiles_.end() && file->second.folder == report.place.folder &&
        file->second.name == report.place.name)
        changedFiles_.erase(file);
    return true;
}

void Recorder::noteWriting(std::uint64_t item)
{
    if (written_.size() >= mostRemembered)
        written_.clear();
    written_[item] = nanosecondsNow();
}

/// Whether a file that was closed after writing has changes that no report told of.
bool Recorder::wasWritten(std::uint64_t item, const FileInfo& info) const
{
    const auto reported = written_.find(item);
    const std::int64_t since = reported == written_.end() ? nanosecondsNow() - longestMapping : reported->second;
    return info.kind == FileInfo::Kind::file && info.modifiedNanoseconds > since;
}

void Recorder::complete()
{
    const auto changed = std::exchange(changedFiles_, {});
    std::vector<FileQuestion> questions;
    questions.reserve(changed.size());
    for (const auto& [item, file] : changed) {
        const Folder* folder = tree_.find(file.folder);
        questions.push_back({folder ? &folder->path : nullptr, file.name.c_str()});
    }
    lookUpFiles(questions);

    std::unordered_map<std::uint64_t, std::uint32_t> types(changed.size());
    auto question = questions.begin();
    for (const auto& [item, file] : changed) {
        const std::optional<FileInfo>& info = question++->info;
        types[item] = typeOf(info);
        if (info && info->kind != FileInfo::Kind::folder)
            inventory_.describe(inventoryItem(item, *info));
        if (info && file.isClosed && wasWritten(item, *info)) {
            noteWriting(item);
            add(*tree_.find(file.folder), file.name, item, itemModified);
        }
    }
    history_.describe(types);
    inventory_.setCompleteFor(isScanning_ || hasDiscarded_ || !unwatched_.empty() ? 0 : tree_.root());
}

// MARK: Changes

void Recorder::add(Folder& folder, std::string_view name, std::uint64_t item, std::uint32_t flags)
{
    addPendingDrop();
    history_.add(row(folder), name, item, flags);
}

void Recorder::addAlone(Folder& folder, std::string_view name, std::uint64_t item, std::uint32_t flags)
{
    history_.addAlone(row(folder), name, item, flags);
}

void Recorder::addFolder(Folder& folder, std::uint64_t id, std::uint32_t flags)
{
    if (id == tree_.root())
        add(aboveVolume_, volumeName_, id, flags | itemIsFolder);
    else if (Folder* parent = tree_.find(folder.parent))
        add(*parent, folder.name, id, flags | itemIsFolder);
}

std::uint64_t Recorder::row(Folder& folder)
{
    if (!history_.isRowGood(folder.historyRow))
        folder.historyRow = history_.addFolder(folder.path);
    return folder.historyRow;
}

void Recorder::addDrop()
{
    isDropPending_ = false;
    addAlone(aboveVolume_, volumeName_, 0, mustScanSubfolders | kernelDropped);
}

void Recorder::addReported(const std::string& path, std::uint32_t flags)
{
    if (path == volume_ || !paths::isInside(path, volume_))
        return;
    const std::size_t slash = path.rfind('/');
    const std::string folder = path.substr(0, slash);
    const std::string name = path.substr(slash + 1);
    addPendingDrop();
    addAt(folder, name, 0, flags);
    if (!(flags & (itemModified | itemMetadataChanged)))
        return;
    // The inventory follows, or the next catch-up would record the same change again.
    const std::optional<std::uint64_t> parent = DeepPath(folder).identity();
    if (const std::optional<std::uint64_t> item = DeepPath(path).identity(); item && parent) {
        inventory_.touch(*parent, name, *item);
        noteFile(*item, {*parent, name}, false);
    }
}

void Recorder::addAt(const std::string& folder, std::string_view name, std::uint64_t item, std::uint32_t flags)
{
    if (folder != addedAt_.path) {
        addedAt_.path = folder;
        addedAt_.historyRow = 0;
    }
    addAlone(addedAt_, name, item, flags);
}

void Recorder::discard()
{
    history_.discard();
    hasDiscarded_ = true;
    addDrop();
}

void Recorder::addPendingDrop()
{
    if (isDropPending_)
        addDrop();
}

void Recorder::willTellPosition()
{
    retryUnwatched();
    addPendingDrop();
}

} // namespace platform::fseventsd

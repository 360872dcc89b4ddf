#include "Platform/Machine/fseventsd/Recorder.h"

#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Text.h"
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
constexpr std::size_t mostWritten = 100'000;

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

} // namespace

Recorder::Recorder(FolderWatch& watch, History& history, const std::string& volume, const std::string& machineRoot,
    std::function<void()> whileLooking)
    : watch_(watch),
      history_(history),
      volume_(volume),
      volumeName_(volume == "/" ? "" : paths::lastComponent(volume)),
      machineRoot_(files::identity(machineRoot).value_or(0)),
      whileLooking_(std::move(whileLooking))
{
    const auto info = files::info(volume);
    if (!info || info->kind != FileInfo::Kind::folder)
        throw SystemError(info ? ENOTDIR : ENOENT, concat("cannot record ", volume));
    device_ = info->device;
    aboveVolume_.path = volume == "/" || paths::parent(volume) == "/" ? "" : paths::parent(volume);
}

void Recorder::start()
{
    if (history_.continues()) {
        addLoss();
        history_.leaveLostIDs();
    }
    lookAtVolume();
    checkLater();
}

// MARK: Folders

void Recorder::lookAtVolume()
{
    needsLook_ = false;
    isLooking_ = true;
    tree_ = {};
    unwatched_.clear();
    const Descriptor folder(::open(volume_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const auto id = files::identity(volume_);
    if (folder && id) {
        tree_.setRoot(*id, volume_);
        watch(folder.get(), *id, *tree_.find(*id));
        watch_.addRemoval(folder.get());
        std::vector<Found> deeper;
        list(folder.get(), *id, deeper, false);
        for (Found& found : deeper)
            look(std::move(found), false);
    } else {
        hasEnded_ = true;
    }
    isLooking_ = false;
    log.info("watching ", tree_.size(), " folders");
}

void Recorder::look(Found found, bool reports)
{
    std::vector<Found> waiting;
    waiting.push_back(std::move(found));
    while (!waiting.empty()) {
        const Found next = std::move(waiting.back());
        waiting.pop_back();
        lookAt(next, waiting, reports);
        if (++looked_ % 256 == 0)
            whileLooking_();
    }
}

void Recorder::lookAt(const Found& found, std::vector<Found>& deeper, bool reports)
{
    const Folder* parent = tree_.find(found.parent);
    if (!parent || found.id == machineRoot_)
        return;
    unchecked_.push_back(found);
    const DeepPath path(concat(parent->path, "/", found.name));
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
        list(folder.get(), found.id, deeper, reports);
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
        addLoss();
    }
    unwatched_.insert(id);
}

void Recorder::list(int descriptor, std::uint64_t id, std::vector<Found>& deeper, bool reports)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::fdopendir(::fcntl(descriptor, F_DUPFD_CLOEXEC, 3)), ::closedir);
    if (!folder)
        return noteUnwatched(id, errno);
    while (const dirent* entry = ::readdir(folder.get())) {
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..")
            continue;
        const bool mayBeFolder = entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN;
        if (mayBeFolder && files::isOnOtherDevice(descriptor, entry->d_name, device_))
            continue;
        std::uint32_t type = entry->d_type == DT_DIR ? itemIsFolder : entry->d_type == DT_LNK ? itemIsLink : itemIsFile;
        if (entry->d_type == DT_UNKNOWN)
            type = typeOf(files::info(descriptor, entry->d_name));
        if (type != itemIsFolder && !reports)
            continue;
        const auto item = files::identity(descriptor, entry->d_name);
        if (!item)
            continue; // it has gone since, and a report says so
        if (reports)
            add(*tree_.find(id), name, *item, itemCreated | type);
        if (type == itemIsFolder)
            deeper.push_back({*item, id, std::string(name)});
    }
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
    if (needsLook_)
        lookAtVolume();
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
                look(std::move(found), true);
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
            look({id, folder->parent, folder->name}, false);
        else
            unwatched_.erase(id);
    }
}

// MARK: Reports

void Recorder::apply(const Report& report)
{
    if (report.changes & FAN_Q_OVERFLOW) {
        log.error("the kernel has lost reports");
        addLoss();
        needsLook_ = true;
        watch_.mark();
        return;
    }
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

void Recorder::applyRename(const Report& report)
{
    Folder* from = tree_.find(report.place.folder);
    Folder* to = tree_.find(report.destination.folder);
    const bool isFolder = report.isFolder();
    const std::uint32_t type = isFolder ? std::uint32_t{itemIsFolder} : 0;
    if (!isFolder && to)
        noteFile(report.item, report.destination, false);
    // The volume's edge is as that of a disk: what crosses it is new here, or gone.
    if (from && to) {
        payLoss();
        addAlone(*from, report.place.name, report.item, itemRenamed | type);
        addAlone(*to, report.destination.name, report.item, itemRenamed | type);
    } else if (from) {
        add(*from, report.place.name, report.item, itemRemoved | type);
    } else if (to) {
        add(*to, report.destination.name, report.item, itemCreated | type);
    }
    if (!isFolder)
        return;
    const Folder* known = tree_.find(report.item);
    if (to && known && known->isWatched)
        tree_.place(report.item, report.destination.folder, report.destination.name);
    else if (to)
        look({report.item, report.destination.folder, std::string(report.destination.name)}, true);
    else if (tree_.isAt(report.item, report.place.folder, report.place.name)) // else a listing has found it elsewhere
        tree_.moveOut(report.item);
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
            look({id, folder.parent, folder.name}, false);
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
        look({report.item, report.place.folder, std::string(report.place.name)}, true);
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
    if (written_.size() >= mostWritten)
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
    std::unordered_map<std::uint64_t, std::uint32_t> types;
    for (const auto& [item, file] : std::exchange(changedFiles_, {})) {
        Folder* folder = tree_.find(file.folder);
        const auto info = folder ? DeepPath(concat(folder->path, "/", file.name)).info() : std::nullopt;
        types[item] = typeOf(info);
        if (info && file.isClosed && wasWritten(item, *info)) {
            noteWriting(item);
            add(*folder, file.name, item, itemModified);
        }
    }
    history_.describe(types);
}

// MARK: Changes

void Recorder::add(Folder& folder, std::string_view name, std::uint64_t item, std::uint32_t flags)
{
    payLoss();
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

void Recorder::addLoss()
{
    owesLoss_ = false;
    addAlone(aboveVolume_, volumeName_, 0, mustScanSubfolders | kernelDropped);
}

void Recorder::addReported(const std::string& path, std::uint32_t flags)
{
    if (path == volume_ || !paths::isInside(path, volume_))
        return;
    const std::size_t slash = path.rfind('/');
    if (std::string_view(path).substr(0, slash) != reportedIn_.path) {
        reportedIn_.path = path.substr(0, slash);
        reportedIn_.historyRow = 0;
    }
    payLoss();
    addAlone(reportedIn_, std::string_view(path).substr(slash + 1), 0, flags);
}

void Recorder::payLoss()
{
    if (owesLoss_)
        addLoss();
}

void Recorder::settle()
{
    retryUnwatched();
    payLoss();
}

} // namespace platform::fseventsd

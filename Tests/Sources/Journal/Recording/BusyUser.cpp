/*
 * Keeps a thread busy creating, appending to, moving and deleting files at random, and records a
 * range of event IDs for each path. Work goes in rounds of 50 steps: a new path gets the last
 * known ID as both ends of its range, and the end of the round reads the current ID and raises the
 * upper end of the paths touched. `files_` has no lock, so a reader must wait until stop() has
 * joined the thread.
 */
#include "Tests/Sources/Journal/Recording/BusyUser.h"

#include "Platform/Events/EventStream.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <chrono>
#include <fstream>
#include <utility>

namespace corvane {

namespace files = platform::files;

namespace {

void write(const std::string& path) { std::ofstream(path, std::ios::app) << "more\n"; }

} // namespace

// `thread_` is declared last and so starts last: work() finds the other members built.
BusyUser::BusyUser(std::string folder, std::uint32_t seed)
    : folder_(std::move(folder)), random_(seed), known_(platform::events::currentEventID()), thread_([this] { work(); })
{}

void BusyUser::stop()
{
    isStopped_ = true;
    if (thread_.joinable())
        thread_.join();
}

void BusyUser::work()
{
    while (!isStopped_) {
        for (int step = 0; step < 50; ++step) {
            doSomething();
            std::this_thread::sleep_for(std::chrono::microseconds(random_() % 2000));
        }
        known_ = platform::events::currentEventID();
        for (const std::size_t file : std::exchange(changed_, {}))
            files_[file].lifetime.upperInclusive = known_;
    }
}

void BusyUser::doSomething()
{
    const std::uint32_t choice = random_() % 100;
    // Below 10 files it creates whatever the choice, so takeAny() has something to pick. Otherwise
    // 40 to 59 deletes, 60 to 74 moves and the rest appends.
    if (existing_.size() < 10 || choice < 40)
        return create();
    const std::size_t file = takeAny();
    const std::string path = files_[file].path;
    if (choice < 60) {
        files::remove(path);
    } else if (choice < 75) {
        const std::string moved = newPath();
        files::move(path, moved);
        note(moved);
    } else {
        write(path);
        // takeAny() took the place out. Just an appended file goes back, since a moved one lives
        // on as the new entry from note().
        existing_.push_back(file);
    }
    changed_.push_back(file);
}

void BusyUser::create()
{
    const std::string path = newPath();
    write(path);
    note(path);
}

void BusyUser::note(const std::string& path)
{
    existing_.push_back(files_.size());
    changed_.push_back(files_.size());
    files_.push_back({path, {known_, known_}});
}

std::size_t BusyUser::takeAny()
{
    std::swap(existing_[random_() % existing_.size()], existing_.back());
    const std::size_t file = existing_.back();
    existing_.pop_back();
    return file;
}

/// In one of many folders, which appear as they are needed.
std::string BusyUser::newPath()
{
    // `files_.size()` grows with each noted path, so no number repeats: with 250 entries the path
    // is folder2, then 0, 1 or 2, then file250.
    const std::string folder = platform::concat(folder_, "/folder", files_.size() / 100, "/", random_() % 3);
    files::createFolders(folder);
    return platform::concat(folder, "/file", files_.size());
}

} // namespace corvane

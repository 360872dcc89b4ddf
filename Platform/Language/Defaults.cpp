/*
 * Keeps a program's choices by key in a property list file that several processes may change. A
 * read looks at the unsaved changes, then at the file's contents, reread if the file has changed,
 * then at the registered defaults. A write locks out other processes, loads the file afresh,
 * applies the unsaved changes and writes the result back. A mutex guards the state within the
 * process; observers are called after it is released.
 */
#include "Platform/Language/Defaults.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Settings.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <sys/file.h>

namespace platform {

namespace {

const Log& log()
{
    static const Log defaults("defaults");
    return defaults;
}

// Read just once, when `standard` is first called, so setting it later has no effect.
bool isStandardInMemory = false;

/// Keeps other processes from changing the file; waits for the one that does.
Descriptor lockFile(const std::string& path)
{
    Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!file)
        throw SystemError(errno, "cannot open " + path);
    // A signal can interrupt the wait, which then starts again. The lock lasts until the returned
    // descriptor is closed.
    while (flock(file.get(), LOCK_EX) != 0)
        if (errno != EINTR)
            throw SystemError(errno, "cannot lock " + path);
    return file;
}

} // namespace

// Methods other than `change` expect the caller to hold `lock`; `change` takes it itself. The
// mutex isn't recursive, so calling `change` while holding it would deadlock.
struct Defaults::State {
    struct Observer {
        std::string key;
        std::function<void()> changed;
    };

    const std::string path; // empty: in memory only
    mutable std::mutex lock;
    PropertyDictionary stored; // as the file had it when `readFrom` was true of it
    std::optional<FileInfo> readFrom;
    std::map<std::string, std::optional<PropertyList>> unsaved; // nothing: removed
    PropertyDictionary registered;
    std::vector<std::weak_ptr<Observer>> observers;

    explicit State(std::string file) : path(std::move(file)) {}

    std::optional<PropertyList> value(const std::string& key)
    {
        refresh();
        // A removed key is in `unsaved` with nothing as its value: that hides the file's value and
        // leads on to the registered one.
        if (const auto change = unsaved.find(key); change != unsaved.end()) {
            if (change->second)
                return change->second;
        } else if (const auto found = stored.find(key); found != stored.end()) {
            return found->second;
        }
        const auto fallback = registered.find(key);
        return fallback == registered.end() ? std::nullopt : std::optional(fallback->second);
    }

    /// Reads the file again where it is another than the one read last.
    void refresh()
    {
        if (path.empty() || files::info(path) == readFrom)
            return;
        try {
            load();
        } catch (const std::exception& error) {
            log().error("unreadable ", Private{path}, ": ", error.what());
        }
    }

    void load()
    {
        stored.clear();
        // Noted before the reading, so that a change made meanwhile is noticed next time, and a
        // damaged file isn't read and logged again at each access.
        readFrom = files::info(path);
        if (!readFrom)
            return;
        const PropertyList list = PropertyList::read(path);
        if (!list.dictionary())
            throw PropertyListError("not a dictionary");
        stored = *list.dictionary();
    }

    void save()
    {
        if (path.empty()) {
            apply(stored);
            unsaved.clear();
            return;
        }
        try {
            files::createFolders(paths::parent(path), 0700);
            // The lock is on a file of its own, so the list can be moved away and written anew
            // while it is held.
            const Descriptor guard = lockFile(path + ".lock");
            try {
                // Another process may have saved since the last read. Starting from its version,
                // only the keys changed here are overwritten.
                load();
            } catch (const PropertyListError&) {
                // `load` has emptied `stored` by now, so the new file starts with just the unsaved
                // changes, and the damaged one is kept.
                files::move(path, path + ".damaged");
            }
            PropertyDictionary changed = stored;
            apply(changed);
            files::writeAtomically(path, PropertyList(changed).xml(), 0600);
            // Reached only once the file is written. If that fails, `unsaved` keeps the changes:
            // this process goes on seeing them, and the next save tries them again.
            stored = std::move(changed);
            readFrom = files::info(path);
            unsaved.clear();
        } catch (const SystemError& error) {
            log().error("choices are not saved: ", Private{error.what()});
        }
    }

    void apply(PropertyDictionary& values)
    {
        for (const auto& [key, value] : unsaved) {
            if (value)
                values.insert_or_assign(key, *value);
            else
                values.erase(key);
        }
    }

    std::vector<std::shared_ptr<Observer>> observersOf(const std::string& key)
    {
        std::vector<std::shared_ptr<Observer>> found;
        // Also clears out observers that no longer exist. The ones returned are held, so they last
        // through their call even if their owner drops them meanwhile.
        std::erase_if(observers, [&](const std::weak_ptr<Observer>& weak) {
            const std::shared_ptr<Observer> observer = weak.lock();
            if (observer && observer->key == key)
                found.push_back(observer);
            return !observer;
        });
        return found;
    }

    void change(const std::string& key, std::optional<PropertyList> newValue)
    {
        std::vector<std::shared_ptr<Observer>> told;
        {
            const std::lock_guard guard(lock);
            const std::optional<PropertyList> before = value(key);
            unsaved[key] = std::move(newValue);
            save();
            // Compares what readers see, defaults included: storing false over a registered false
            // tells nobody.
            if (value(key) != before)
                told = observersOf(key);
        }
        // The mutex is free again here, so an observer can itself read or change values.
        for (const std::shared_ptr<Observer>& observer : told)
            observer->changed();
    }
};

Defaults& Defaults::standard()
{
    static Defaults& defaults = *new Defaults(
        isStandardInMemory ? ""
                           : paths::append(folders::preferences(), Settings::shared().bundleIdentifier + ".plist"));
    return defaults;
}

void Defaults::keepStandardInMemory() { isStandardInMemory = true; }

Defaults::Defaults(std::string path) : state_(std::make_shared<State>(std::move(path))) {}

Defaults Defaults::inMemory() { return Defaults(""); }

std::optional<PropertyList> Defaults::value(const std::string& key) const
{
    const std::lock_guard guard(state_->lock);
    return state_->value(key);
}

bool Defaults::boolean(const std::string& key) const
{
    const std::optional<PropertyList> found = value(key);
    return found && found->boolean().value_or(false);
}

std::optional<std::int64_t> Defaults::integer(const std::string& key) const
{
    const std::optional<PropertyList> found = value(key);
    return found ? found->integer() : std::nullopt;
}

std::optional<double> Defaults::number(const std::string& key) const
{
    const std::optional<PropertyList> found = value(key);
    return found ? found->number() : std::nullopt;
}

std::optional<std::string> Defaults::text(const std::string& key) const
{
    const std::optional<PropertyList> found = value(key);
    return found && found->text() ? std::optional(*found->text()) : std::nullopt;
}

std::optional<std::string> Defaults::data(const std::string& key) const
{
    const std::optional<PropertyList> found = value(key);
    return found && found->data() ? std::optional(found->data()->bytes) : std::nullopt;
}

std::optional<std::vector<std::string>> Defaults::texts(const std::string& key) const
{
    const std::optional<PropertyList> found = value(key);
    if (!found || !found->array())
        return std::nullopt;
    std::vector<std::string> result;
    for (const PropertyList& element : *found->array()) {
        // One element of another kind makes the whole list count as absent.
        if (!element.text())
            return std::nullopt;
        result.push_back(*element.text());
    }
    return result;
}

void Defaults::set(const std::string& key, PropertyList value) { state_->change(key, std::move(value)); }

void Defaults::remove(const std::string& key) { state_->change(key, std::nullopt); }

void Defaults::registerDefaults(PropertyDictionary values)
{
    const std::lock_guard guard(state_->lock);
    // Kept in memory alone; a later registration of a key replaces the earlier one, and observers
    // aren't told.
    for (auto& [key, value] : values)
        state_->registered.insert_or_assign(key, std::move(value));
}

Defaults::Observation Defaults::observe(const std::string& key, std::function<void()> changed)
{
    const auto observer = std::make_shared<State::Observer>(State::Observer{key, std::move(changed)});
    const std::lock_guard guard(state_->lock);
    // Only a weak reference is kept: the observation ends when the caller lets go of the returned
    // pointer.
    state_->observers.push_back(observer);
    return observer;
}

} // namespace platform

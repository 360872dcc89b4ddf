/*
 * Turns log lines into text and delivers them to a replaced sink, or else to the system's outputs.
 * `Log::write` shares ownership of the sink under a lock and calls it once the lock is released;
 * an empty sink stands for the normal route. That route drops debug lines that aren't watched,
 * masks private pieces, flattens control characters, and tries the journal before the shared file.
 * While stderr is watched it gets the lines alone; otherwise a fault goes there in addition.
 */
#include "Platform/Foundation/Log.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform {
namespace {

constexpr std::int64_t largestFile = 4 << 20; // one older file of this size is kept as well
constexpr const char* journalSocket = "/run/systemd/journal/socket";

struct LevelName {
    const char* text;
    int priority; // as the system's journal counts
};
// Indexed by the level's number, so the order must match `Log::Level`: `notice` is 2 and finds
// priority 5.
constexpr LevelName levelNames[] = {{"debug", 7}, {"info", 6}, {"notice", 5}, {"error", 3}, {"fault", 2}};

const LevelName& nameOf(Log::Level level) { return levelNames[static_cast<std::size_t>(level)]; }

bool isSet(const char* variable, std::string_view value)
{
    const char* found = std::getenv(variable);
    return found && found == value;
}

/// One line stays one line, whatever a file's name holds.
std::string onOneLine(std::string text)
{
    for (char& letter : text) {
        // Without the cast, the bytes of UTF-8 letters could be negative and would be blanked too.
        // A newline (0x0a) becomes a space, 0xc3 stays.
        if (static_cast<unsigned char>(letter) < 0x20 || letter == 0x7f)
            letter = ' ';
    }
    return text;
}

/// The system's journal, where this machine has one.
class Journal {
public:
    // Non-blocking, so a journal that is behind makes `send` fail instead of stalling the caller;
    // the line then goes to the file.
    Journal() : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0))
    {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        std::strcpy(address.sun_path, journalSocket);
        if (::connect(socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            socket_.close();
    }

    bool write(const Log::Line& line, const std::string& text) const
    {
        if (!socket_)
            return false;
        const std::string entry = concat("PRIORITY=", nameOf(line.level).priority,
            "\nSYSLOG_IDENTIFIER=quillmere\nMESSAGE=", line.category, ": ", text, "\n");
        return ::send(socket_.get(), entry.data(), entry.size(), MSG_NOSIGNAL) >= 0;
    }

private:
    Descriptor socket_;
};

/// The log file that all processes of the project share.
class LogFile {
public:
    void write(const std::string& line)
    {
        const std::lock_guard guard(lock_);
        const std::string path = paths::append(folders::caches(), "Quillmere/Quillmere.log");
        if (!file_ || path != path_ || !isCurrent())
            open(path);
        // A failed write drops the descriptor, so that the next line opens the file anew.
        if (file_ && ::write(file_.get(), line.data(), line.size()) < 0)
            file_.close();
    }

private:
    void open(const std::string& path)
    {
        path_ = path;
        files::createFolders(paths::parent(path), 0700);
        file_ = Descriptor(::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
    }

    /// Whether the file may be written on; one that is full is put aside, by one process alone.
    bool isCurrent()
    {
        struct stat opened;
        // A file without a name left was deleted; what is written to it would vanish with the
        // descriptor.
        if (::fstat(file_.get(), &opened) != 0 || opened.st_nlink == 0)
            return false;
        if (opened.st_size < largestFile)
            return true;
        ::flock(file_.get(), LOCK_EX);
        // While this process waited for the lock, another may have renamed the full file already.
        // Only if the path still leads to the opened inode is it renamed; otherwise the fresh file
        // would replace the older one that is kept.
        const std::optional<FileInfo> named = files::info(path_);
        if (named && named->inode == opened.st_ino)
            ::rename(path_.c_str(), (path_ + ".old").c_str());
        // False in either case: the caller then opens the path again, which creates the file if it
        // is missing.
        return false;
    }

    std::mutex lock_;
    std::string path_;
    Descriptor file_;
};

std::string stamped(const Log::Line& line, const std::string& text)
{
    const std::time_t now = std::time(nullptr);
    std::tm parts{};
    ::gmtime_r(&now, &parts);
    char stamp[32];
    std::strftime(stamp, sizeof stamp, "%Y-%m-%dT%H:%M:%SZ", &parts);
    return concat(stamp, " ", ::getpid(), " ", nameOf(line.level).text, " ", line.category, ": ", text, "\n");
}

void writeToSystem(const Log::Line& line)
{
    const bool isWatched = isSet("CORVANE_LOG", "stderr");
    if (line.level == Log::Level::debug && !isWatched)
        return;
    const std::string text = onOneLine(line.text(isSet("CORVANE_LOG_PRIVATE", "1")));
    if (isWatched || line.level == Log::Level::fault) {
        const std::string shown = stamped(line, text);
        std::fwrite(shown.data(), 1, shown.size(), stderr);
    }
    if (isWatched)
        return;
    // Never destroyed: threads may still have something to say while the process ends.
    static const Journal& journal = *new Journal;
    static LogFile& file = *new LogFile;
    if (!journal.write(line, text))
        file.write(stamped(line, text));
}

struct Output {
    std::mutex lock;
    // An empty function, which `Log::write` takes as the order to use `writeToSystem`.
    std::shared_ptr<const Log::Sink> sink = std::make_shared<Log::Sink>();
};

Output& output()
{
    static Output& shared = *new Output;
    return shared;
}

} // namespace

std::string Log::Line::text(bool showsPrivate) const
{
    std::string text;
    for (const Piece& piece : pieces)
        text += piece.isPrivate && !showsPrivate ? "<private>" : piece.text;
    return text;
}

Log::Sink Log::replaceSink(Sink sink)
{
    // Threads that are already inside `Log::write` hold the old sink, so it may still get a line
    // after this returns.
    auto replacement = std::make_shared<const Sink>(std::move(sink));
    const std::lock_guard guard(output().lock);
    return *std::exchange(output().sink, std::move(replacement));
}

void Log::write(const Line& line)
{
    // Shared ownership keeps the sink alive during the call even if it is replaced meanwhile. As
    // the lock is not held then, a sink may itself log.
    std::shared_ptr<const Sink> sink;
    {
        const std::lock_guard guard(output().lock);
        sink = output().sink;
    }
    try {
        if (*sink)
            (*sink)(line);
        else
            writeToSystem(line);
    } catch (const SystemError&) {
        // Nobody's work fails because its log line cannot be kept.
    }
}

} // namespace platform

#pragma once

#include "Platform/Foundation/Text.h"

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// A value in a log line that belongs to the user: paths and names. The log shows it only where the user has asked for
/// private values ("CORVANE_LOG_PRIVATE=1"); everywhere else "<private>" stands in its place.
struct Private {
    std::string text;
};

/// The unified log, one category of it. Lines go to the system's journal where there is one, else to a file in the
/// project's caches folder that is bounded in size; `CORVANE_LOG=stderr` shows them as they come, and only there the
/// debug lines appear. A fault, which ends the process, is always shown as well.
///     log.notice("pipeline: started (store ", Private{path}, ")");
class Log {
public:
    enum class Level { debug, info, notice, error, fault };

    /// A log line, as pieces that separate public text from private values.
    struct Line {
        Level level;
        std::string category;
        struct Piece {
            std::string text;
            bool isPrivate;
        };
        std::vector<Piece> pieces;

        std::string text(bool showsPrivate) const;
    };
    using Sink = std::function<void(const Line&)>;

    /// `category` is a literal, so that a static log has no destructor.
    explicit constexpr Log(const char* category) : category_(category) {}

    template <class... Pieces>
    void debug(const Pieces&... pieces) const
    {
        say(Level::debug, pieces...);
    }
    template <class... Pieces>
    void info(const Pieces&... pieces) const
    {
        say(Level::info, pieces...);
    }
    template <class... Pieces>
    void notice(const Pieces&... pieces) const
    {
        say(Level::notice, pieces...);
    }
    template <class... Pieces>
    void error(const Pieces&... pieces) const
    {
        say(Level::error, pieces...);
    }
    template <class... Pieces>
    void fault(const Pieces&... pieces) const
    {
        say(Level::fault, pieces...);
    }

    template <class... Pieces>
    void say(Level level, const Pieces&... pieces) const
    {
        Line line{level, category_, {}};
        (add(line, pieces), ...);
        write(line);
    }

    /// Writes a line that was assembled elsewhere.
    static void write(const Line& line);

    /// Every line goes to `sink` instead, until the returned sink is put back. For tests.
    static Sink replaceSink(Sink sink);

private:
    static void add(Line& line, const Private& value) { line.pieces.push_back({value.text, true}); }
    template <class Piece>
    static void add(Line& line, const Piece& piece)
    {
        line.pieces.push_back({concat(piece), false});
    }

    const char* category_;
};

} // namespace platform

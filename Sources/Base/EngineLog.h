#pragma once

#include "Platform/Foundation/Log.h"

#include <functional>
#include <string>
#include <vector>

namespace corvane {

enum class PipelineLogLevel { debug, info, notice, error };

/// A line of the engine's log:
///     log(PipelineLogLevel::notice, {"store opened: ", platform::Private{path}, " (", count, " rows)"});
/// The user's paths and names are kept as separate pieces, so that the log can redact them. Error texts and notes quote
/// paths too, so an absolute path within a public piece is made private as well.
class LogText {
public:
    template <class... Pieces>
    LogText(const Pieces&... pieces)
    {
        (add(pieces), ...);
    }

    const std::vector<platform::Log::Line::Piece>& pieces() const { return pieces_; }

    /// The whole line, with private values unredacted.
    std::string text() const
    {
        std::string text;
        for (const auto& piece : pieces_)
            text += piece.text;
        return text;
    }

private:
    void add(const platform::Private& value) { pieces_.push_back({value.text, true}); }
    void add(const LogText& text) { pieces_.insert(pieces_.end(), text.pieces_.begin(), text.pieces_.end()); }
    template <class Piece>
    void add(const Piece& piece)
    {
        addPublic(platform::concat(piece));
    }
    void addPublic(std::string text);

    std::vector<platform::Log::Line::Piece> pieces_;
};

/// The log callback of an engine component. It is called from any thread and must not call back into the component.
using EngineLog = std::function<void(PipelineLogLevel, const LogText&)>;

} // namespace corvane

#pragma once

#include "Sources/Base/EngineLog.h"
#include "Sources/Base/Locked.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace corvane {

/// Collects what engine components log, from any thread. It must outlive the components that were given its `log()`.
class LogLines {
public:
    EngineLog log()
    {
        return [this](PipelineLogLevel level, const LogText& text) {
            lines_.with([&](Lines& lines) { lines.push_back({level, text.text()}); });
        };
    }

    /// The lines without their levels.
    std::vector<std::string> texts() const { return textsOf(lines_.value()); }
    /// How many lines contain `part`.
    std::ptrdiff_t count(std::string_view part) const
    {
        return std::ranges::count_if(texts(), [&](const std::string& text) { return text.find(part) != text.npos; });
    }
    void clear() { lines_.setValue({}); }

    /// Removes all lines, and returns those of level `lowest` and above as "notice: store opened".
    std::vector<std::string> take(PipelineLogLevel lowest = PipelineLogLevel::debug)
    {
        constexpr std::array names{"debug: ", "info: ", "notice: ", "error: "};
        std::vector<std::string> taken;
        for (const Line& line : takeLines())
            if (line.level >= lowest)
                taken.push_back(names[static_cast<std::size_t>(line.level)] + line.text);
        return taken;
    }
    /// Removes all lines, and returns them without their levels.
    std::vector<std::string> takeTexts() { return textsOf(takeLines()); }

private:
    struct Line {
        PipelineLogLevel level;
        std::string text;
    };
    using Lines = std::vector<Line>;

    Lines takeLines()
    {
        return lines_.with([](Lines& lines) { return std::exchange(lines, {}); });
    }
    static std::vector<std::string> textsOf(const Lines& lines)
    {
        std::vector<std::string> texts;
        for (const Line& line : lines)
            texts.push_back(line.text);
        return texts;
    }

    Locked<Lines> lines_;
};

} // namespace corvane

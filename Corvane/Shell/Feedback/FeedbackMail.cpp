/*
 * Turns facts about the application, the system, the backup disk and the index check into a
 * "mailto" URL. System and version values are cleaned as `Diagnostics` is built, and the two
 * blocks of lines are prepared by static helpers that the caller runs before it fills the struct.
 * `url` then calls `subject` and `body` and percent-encodes both, so the text is composed
 * unencoded and encoded exactly once.
 */
#include "Corvane/Shell/Feedback/FeedbackMail.h"

#include "Corvane/Shell/Feedback/Website.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Bundle.h"
#include "Platform/Language/Characters.h"
#include "Platform/Services/SystemInfo.h"

#include <algorithm>

namespace corvane {

using platform::concat;

namespace {

constexpr std::size_t longestDiagnosticsValue = 40;

bool isAlphanumericOr(char character, std::string_view others)
{
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z') ||
           (character >= '0' && character <= '9') || others.find(character) != std::string_view::npos;
}

std::string cleanedValue(const std::optional<std::string>& value, std::string_view punctuation = ".,-_")
{
    // The value is kept whole or not at all: one of 41 characters becomes "unknown" and isn't cut.
    // The test goes byte by byte, so a letter outside ASCII also fails it.
    const std::string text = platform::trimmed(value.value_or(""));
    const bool isPlain = std::ranges::all_of(text, [&](char each) { return isAlphanumericOr(each, punctuation); });
    return isPlain && !text.empty() && text.size() <= longestDiagnosticsValue ? text : "unknown";
}

std::string percentEncoded(std::string_view text, std::string_view unreserved)
{
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string encoded;
    for (const char character : text) {
        // A plain `char` may be negative, and shifting it would then give a negative index into
        // `digits`. As an unsigned byte, 0xC3 splits into 12 and 3 and becomes "%C3".
        const auto byte = static_cast<unsigned char>(character);
        if (isAlphanumericOr(character, unreserved))
            encoded += character;
        else
            encoded += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return encoded;
}

} // namespace

// The system's name may also hold spaces, "/" and "!", so that one like "Debian GNU/Linux"
// survives. The pre-release kind is taken from the raw version and needs no cleaning, since it can
// only be one of three fixed words.
FeedbackMail::Diagnostics::Diagnostics(const std::optional<std::string>& version,
    const std::optional<std::string>& build, const platform::SystemInfo& system)
    : appVersion(cleanedValue(version)),
      appBuild(cleanedValue(build)),
      osName(cleanedValue(system.name, ".,-_ /!")),
      osVersion(cleanedValue(system.version)),
      osBuild(cleanedValue(system.build)),
      model(cleanedValue(system.model)),
      preRelease(Website::preReleaseKind(version.value_or("")))
{}

FeedbackMail::Diagnostics FeedbackMail::Diagnostics::current()
{
    platform::SystemInfo system = platform::SystemInfo::current();
    // Most firmware writes its model with spaces, which would make it "unknown".
    if (system.model)
        std::ranges::replace(*system.model, ' ', '_');
    const platform::Bundle& bundle = *platform::Bundle::main();
    return {bundle.info("version"), bundle.info("build"), system};
}

std::vector<std::string> FeedbackMail::backupDiskLines(std::vector<std::string> diagnosticsText)
{
    // Without the minimum, `resize` would pad a short text with empty lines: 3 lines stay 3, and
    // 20 become 15.
    diagnosticsText.resize(std::min(diagnosticsText.size(), maxBackupDiskLines));
    for (std::string& line : diagnosticsText)
        line = platform::abbreviated(line, maxLineLength);
    return diagnosticsText;
}

std::vector<std::string> FeedbackMail::indexCheckLines(
    const std::optional<Pipeline::InvariantCheck>& check, platform::Time now)
{
    if (!check)
        return {"Index check: not run yet"};
    // The difference is in seconds. A check that seems to lie in the future, after the clock was
    // set back, counts as 0 minutes old. Hours begin at 120 minutes and are rounded down: 7140
    // seconds read "119 min ago", 10740 seconds "2 h ago".
    const std::int64_t minutes = std::max<std::int64_t>(0, platform::Time{(now - check->at) / 60}.floorSeconds());
    const std::string age = minutes < 120 ? concat(minutes, " min ago") : concat(minutes / 60, " h ago");
    std::vector<std::string> counts;
    for (const auto& [label, count] : check->report.summary()) {
        if (count != "0")
            counts.push_back(concat(label, " ", count));
    }
    // The second line lists only the counts other than "0", and is empty when there are none.
    return {concat("Index check (", age, "): ", check->report.isClean() ? "clean" : "NOT clean"),
        platform::join(counts, ", ")};
}

std::string FeedbackMail::subject() const
{
    return concat("Quillmere feedback (", diagnostics.appVersion, ", build ", diagnostics.appBuild, ")");
}

std::string FeedbackMail::body() const
{
    // The empty lines at the top are the room for the user's message.
    std::vector<std::string> lines{"", "", "", "", "--",
        concat("Quillmere ", diagnostics.appVersion, " (build ", diagnostics.appBuild, ")",
            diagnostics.preRelease ? ", " + *diagnostics.preRelease : ""),
        concat(diagnostics.osName, " ", diagnostics.osVersion, " (", diagnostics.osBuild, ")"),
        "Mac model: " + diagnostics.model, ""};
    for (const std::vector<std::string>* block : {&backupDisk, &indexCheck}) {
        lines.insert(lines.end(), block->begin(), block->end());
        if (!block->empty())
            lines.emplace_back();
    }
    // Mail bodies in a "mailto" URL separate lines by CR and LF, which `url` encodes as "%0D%0A".
    return platform::join(lines, "\r\n");
}

std::string FeedbackMail::url() const
{
    // "&", "=" and "?" within a field are encoded, so they can't end it or start another. "@"
    // stays readable in the address only.
    return concat("mailto:", percentEncoded(to, "-._~@"), "?subject=", percentEncoded(subject(), "-._~"),
        "&body=", percentEncoded(body(), "-._~"));
}

} // namespace corvane

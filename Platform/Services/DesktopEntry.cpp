/*
 * Keeps the "Exec" lines of desktop entries pointing at a program that exists. Each entry file is
 * read and its lines go through `following`, which swaps only the path and leaves the rest of the
 * command alone. The file is written only if its text has changed. `quoted` and `escaped` put the
 * new path into the form that such a file needs.
 */
#include "Platform/Services/DesktopEntry.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Bundle.h"
#include "Platform/Language/Settings.h"
#include "Platform/Services/Installation.h"

#include <algorithm>
#include <string_view>

namespace platform::desktopentry {
namespace {

// Each double quote without a backslash before it opens or closes, so an odd number of them means
// inside.
bool isInsideQuotes(std::string_view before)
{
    bool isInside = false;
    for (std::size_t place = 0; place < before.size(); ++place)
        if (before[place] == '"' && (place == 0 || before[place - 1] != '\\'))
            isInside = !isInside;
    return isInside;
}

/// The line "Exec=…" with `program` in place of one that is gone. The path may stand inside a shell's command.
std::string following(const std::string& line, const std::string& program)
{
    constexpr std::string_view beforePath = " \t\"'=;&|(";
    constexpr std::string_view afterPath = " \t\"'\\;&|)";
    const std::string installed = concat("/quillmere/", paths::lastComponent(program));
    const std::size_t found = line.find(installed);
    const std::size_t end = found + installed.size();
    // The name must end here: "/quillmere/app" isn't taken from "/quillmere/app2".
    if (found == std::string::npos || (end < line.size() && afterPath.find(line[end]) == std::string_view::npos))
        return line;
    std::size_t start = found;
    // Goes back to a slash that follows a separator. In "Exec=/old/quillmere/app -s" that is the
    // one after "=". Spaces within a folder's name are passed over.
    while (start > 0 && (line[start] != '/' || beforePath.find(line[start - 1]) == std::string_view::npos))
        --start;
    std::string named = line.substr(start, end - start);
    // The command writes "%" as "%%", but the file on disk has a single one.
    for (std::size_t code = 0; (code = named.find("%%", code)) != std::string::npos; ++code)
        named.erase(code, 1);
    // Only a shell can tell what "$HOME/…" or "~/…" names.
    if (start == 0 || named.find_first_of("$~`\"'\\") != std::string::npos || files::exists(named))
        return line;
    std::string word = quoted(program);
    // The quotes already around the path stay, so the new word goes in without its own.
    if (isInsideQuotes(std::string_view(line).substr(0, start)))
        word = word.substr(1, word.size() - 2);
    return concat(line.substr(0, start), word, line.substr(end));
}

} // namespace

std::string escaped(const std::string& text)
{
    std::string value;
    for (const char character : text) {
        if (character == '\\')
            value += "\\\\";
        else if (character == '\n')
            value += "\\n";
        else
            value += character;
    }
    return value;
}

// Escapes twice, first for the command line and then for the file: a$b% becomes "a\\$b%%", quotes
// included.
std::string quoted(const std::string& word)
{
    std::string value = "\"";
    for (const char character : word) {
        if (std::string_view("\"`$\\").find(character) != std::string_view::npos)
            value += '\\';
        value += character;
        if (character == '%')
            value += '%';
    }
    return escaped(value + '"');
}

void followProgram(const std::string& file, const std::string& program)
{
    const std::string before = files::read(file);
    std::string after;
    for (const std::string& line : split(before, '\n'))
        after += (line.starts_with("Exec") ? following(line, program) : line) + '\n';
    // The last line got a newline too; left there, it would make an unchanged file look changed.
    after.pop_back();
    if (after != before)
        files::writeAtomically(file, after);
}

void followInstallation()
{
    const std::string& identifier = Settings::shared().bundleIdentifier;
    const std::string applications = paths::append(paths::parent(resourcesFolder()), "applications");
    for (const std::string& folder : {applications, paths::append(folders::preferences(), "autostart")}) {
        for (const auto& [entry, program] :
            {std::pair(identifier, installation::applicationName), std::pair(identifier + ".Widgets", "widgethost")}) {
            const std::string file = paths::append(folder, entry + ".desktop");
            try {
                // Only existing entries are updated; one that was removed isn't created again. A
                // failure doesn't keep the remaining files from their turn.
                if (files::exists(file))
                    followProgram(file, installation::program(program));
            } catch (const SystemError& error) {
                Log("desktop-entry").error("a desktop entry can't be brought up to date: ", Private{error.what()});
            }
        }
    }
}

} // namespace platform::desktopentry

#pragma once

#include <string>

/// The files (".desktop") that tell the desktop how a program is started.
namespace platform::desktopentry {

/// A value of such a file, which keeps to one line.
std::string escaped(const std::string& text);

/// One word of the command line that such a file has under "Exec".
std::string quoted(const std::string& word);

/// Where the entry's command names an installed program ("…/quillmere/NAME") that is gone, `program` of the same name
/// takes its place: the home folder was renamed, or copied to another computer. All else stays, since users add delays
/// and variables to the command, and switch entries off. Throws `SystemError`.
void followProgram(const std::string& file, const std::string& program);

/// Does so for the running installation's entries, among the applications and at login. Failures are logged.
void followInstallation();

} // namespace platform::desktopentry

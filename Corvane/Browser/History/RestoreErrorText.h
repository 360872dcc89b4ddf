#pragma once

#include <exception>
#include <string>

namespace corvane {

struct BrowseBackup;
struct BrowserText;

/// The message of a restore from this backup that failed.
std::string restoreErrorText(const std::exception& error, const BrowseBackup& backup, const BrowserText& text);

/// Why no restore can be started now.
std::string anotherRestoreText();

} // namespace corvane

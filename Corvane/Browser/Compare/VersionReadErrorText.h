#pragma once

#include <exception>
#include <string>

namespace corvane {

struct BrowseBackup;
struct BrowserText;

/// The sentence that says why an item can't be read from this backup, and what to do about it.
std::string versionReadErrorText(const std::exception& error, const BrowseBackup& backup, const BrowserText& text);

std::string diskNotConnectedText();

/// The sentence for a backup that Time Machine has removed, with no local snapshot left.
std::string thinnedBackupText(const BrowseBackup& backup, const BrowserText& text);

} // namespace corvane

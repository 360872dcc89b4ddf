#pragma once

#include <string>

namespace corvane {

struct BrowseBackup;
struct BrowserText;

/// The texts that several parts of the history page and the version preview share.
namespace HistoryTexts {

/// After a time that is estimated.
inline constexpr const char* approximateMark = " ≈";

std::string deleted();
std::string thisMac();
std::string notOnThisMac();
/// The help for a file that is a cloud placeholder on this Mac.
std::string placeholderHelp();
/// The progress text while a backup or its local snapshot is being mounted.
std::string opening(const BrowseBackup& backup, bool fromBackupDisk, const BrowserText& text);
std::string cancel();
std::string tryAgain();

} // namespace HistoryTexts
} // namespace corvane

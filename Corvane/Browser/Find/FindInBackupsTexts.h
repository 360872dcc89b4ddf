#pragma once

#include "CorvaneAppModel/FindInBackupsState.h"

#include <string>

namespace corvane {

struct BrowserText;

/// The sentences of Find in Backups that name a folder or a backup.
namespace FindInBackupsTexts {

/// The last part of the folder's path as the browser shows it, so that iCloud Drive keeps its name.
std::string folderName(const std::string& path, const BrowserText& text);
std::string status(const FindLooking& looking, const BrowserText& text);
/// "In “Offers” today, 14:10"
std::string header(const FindListing& listing, const BrowserText& text);
std::string noMatch(const std::string& name, const FindListing& listing, const BrowserText& text);
std::string problem(const FindProblem& problem, const BrowserText& text);

} // namespace FindInBackupsTexts
} // namespace corvane

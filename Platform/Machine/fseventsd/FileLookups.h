#pragma once

#include "Platform/Foundation/Files.h"

#include <optional>
#include <span>
#include <string>

namespace platform::fseventsd {

struct FileQuestion {
    const std::string* folder; // its path; null for a folder that is gone
    const char* name;
    std::optional<FileInfo> info; // the answer; empty if the file is not there
};

/// Calls `lstat` for each file. That takes longer than anything else the service does for an event, so the files of a
/// burst are shared out among a few threads.
void lookUpFiles(std::span<FileQuestion> questions);

} // namespace platform::fseventsd

#pragma once

#include "Platform/Threads/Task.h"

#include <cstdint>
#include <string>

namespace platform::updates {

/// Whether the text is a URL with the scheme "https" and a host.
bool isSecureAddress(const std::string& url);

struct DownloadLimits {
    std::int64_t bytes = 1 << 20;
    double seconds = 30; // for the whole transfer
};

/// Fetches a document over https alone; a redirect to anything else fails. Throws `UpdateError`. Main thread only, in a
/// program that has an application of the toolkit.
Task<std::string> download(std::string url, DownloadLimits limits = {});

} // namespace platform::updates

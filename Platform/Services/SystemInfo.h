#pragma once

#include <optional>
#include <string>

namespace platform {

/// The operating system and the hardware, for a support request. A value is absent if the system doesn't report it.
struct SystemInfo {
    std::string name;                   // "Debian GNU/Linux"; "Linux" if the distribution is unknown
    std::optional<std::string> version; // "12"
    std::optional<std::string> build;   // the kernel's release
    std::optional<std::string> model;   // the firmware's product name

    /// Reads a few small files. `root` is the folder that holds "etc", "proc" and "sys".
    static SystemInfo current(const std::string& root = "/");
};

} // namespace platform

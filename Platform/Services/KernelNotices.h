#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Threads/Executor.h"

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

namespace platform {

/// Listens to what the kernel tells everybody on one of its netlink families, on a thread of its own, until it is
/// destroyed. An empty notice comes first, and stands for any that were lost: look for yourself.
class KernelNotices {
public:
    KernelNotices(
        std::string threadName, int family, std::uint32_t groups, std::function<void(std::string_view notice)> handler);
    ~KernelNotices();
    KernelNotices(const KernelNotices&) = delete;
    KernelNotices& operator=(const KernelNotices&) = delete;

    bool isWatching() const { return thread_.joinable(); }

private:
    void listen(const std::function<void(std::string_view)>& handler) const;

    Descriptor socket_;
    Descriptor stop_;
    std::thread thread_;
};

} // namespace platform

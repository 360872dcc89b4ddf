#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Threads/Executor.h"

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

namespace platform {

/// Receives the kernel's broadcasts on a netlink socket (`family`, multicast `groups`) and calls `handler` on a thread
/// of its own, until it is destroyed. `handler` gets an empty notice at the start and after notices were lost: it
/// should then read the current state itself.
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

#pragma once

#include <optional>
#include <utility>

namespace corvane {

/// Coalesces requests for a slow reload: one runs at a time, and only the newest of the others waits. The owner starts
/// the request that `request` or `finish` returns, and calls `finish` when it has ended.
template <class Request>
class CoalescedReload {
public:
    const std::optional<Request>& running() const { return running_; }
    const std::optional<Request>& queued() const { return queued_; }

    std::optional<Request> request(Request request)
    {
        if (running_) {
            queued_ = std::move(request);
            return std::nullopt;
        }
        running_ = std::move(request);
        return running_;
    }

    std::optional<Request> finish()
    {
        running_ = std::exchange(queued_, std::nullopt);
        return running_;
    }

    friend bool operator==(const CoalescedReload&, const CoalescedReload&) = default;

private:
    std::optional<Request> running_;
    std::optional<Request> queued_;
};

} // namespace corvane

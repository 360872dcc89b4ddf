#pragma once

#include <atomic>
#include <memory>

namespace corvane {

/// A cooperative cancellation token. All copies share one flag, which long work polls between steps.
class CancelFlag {
public:
    void cancel() const { *isCancelled_ = true; }
    bool isCancelled() const { return *isCancelled_; }

private:
    std::shared_ptr<std::atomic<bool>> isCancelled_ = std::make_shared<std::atomic<bool>>(false);
};

} // namespace corvane

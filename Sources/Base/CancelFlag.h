#pragma once

#include <atomic>
#include <memory>

namespace corvane {

/// Asks long work to stop early. Whoever may cancel and whoever works each hold a copy; all copies are one flag. The
/// work looks at it between steps.
class CancelFlag {
public:
    void cancel() const { *isCancelled_ = true; }
    bool isCancelled() const { return *isCancelled_; }

private:
    std::shared_ptr<std::atomic<bool>> isCancelled_ = std::make_shared<std::atomic<bool>>(false);
};

} // namespace corvane

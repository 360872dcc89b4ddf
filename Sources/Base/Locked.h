#pragma once

#include <mutex>
#include <utility>

namespace corvane {

/// A value guarded by a mutex. No reference to it escapes: it is copied out, replaced, or passed to a short function
/// while the mutex is held.
template <class Value>
class Locked {
public:
    Locked() = default;
    explicit Locked(Value value) : value_(std::move(value)) {}

    Value value() const
    {
        const std::lock_guard guard(lock_);
        return value_;
    }
    void setValue(Value value)
    {
        const std::lock_guard guard(lock_);
        std::swap(value_, value); // the old one is destroyed after the lock is released
    }
    /// `work` must not call other components.
    template <class Work>
    auto with(Work&& work)
    {
        const std::lock_guard guard(lock_);
        return work(value_);
    }

private:
    Value value_{};
    mutable std::mutex lock_;
};

} // namespace corvane

#pragma once

#include <mutex>
#include <utility>

namespace corvane {

/// A value behind a lock. It is never handed out by reference: it is read and replaced whole, or worked on by a short
/// function while the lock is held.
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

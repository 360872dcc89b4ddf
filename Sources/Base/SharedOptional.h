#pragma once

#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

namespace corvane {

/// An immutable optional value whose copies share one allocation, for data that many records have in common. It is two
/// pointers large, and copies may be used from several threads. Equality compares the values.
template <class Value>
class SharedOptional {
public:
    SharedOptional() = default;
    SharedOptional(std::nullopt_t) {}
    SharedOptional(std::optional<Value> value)
    {
        if (value)
            value_ = std::make_shared<const Value>(std::move(*value));
    }
    template <class Other>
    requires(std::is_convertible_v<Other, Value> && !std::is_same_v<std::remove_cvref_t<Other>, SharedOptional>)
        SharedOptional(Other&& value)
        : value_(std::make_shared<const Value>(std::forward<Other>(value)))
    {}

    explicit operator bool() const { return value_ != nullptr; }
    bool has_value() const { return value_ != nullptr; }
    const Value& operator*() const { return *value_; }
    const Value* operator->() const { return value_.get(); }

    operator std::optional<Value>() const { return value_ ? std::optional<Value>(*value_) : std::nullopt; }

    friend bool operator==(const SharedOptional& a, const SharedOptional& b)
    {
        return a.value_ == b.value_ || (a.value_ && b.value_ && *a.value_ == *b.value_);
    }
    friend bool operator==(const SharedOptional& a, const std::optional<Value>& b)
    {
        return a.has_value() == b.has_value() && (!b || *a == *b);
    }
    friend bool operator==(const SharedOptional& a, const Value& b) { return a && *a == b; }
    friend bool operator==(const SharedOptional& a, std::nullopt_t) { return !a; }

private:
    std::shared_ptr<const Value> value_;
};

} // namespace corvane

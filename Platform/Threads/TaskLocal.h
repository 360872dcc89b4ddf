#pragma once

#include <memory>
#include <utility>

namespace platform {

/// The values bound on one thread or in one task: a chain, the latest first, whose tail may be shared.
struct LocalValues {
    struct Value {
        const void* key;
        std::shared_ptr<const void> value;
        std::shared_ptr<const Value> earlier;
    };
    std::shared_ptr<const Value> latest;

    /// Those of the running task; outside tasks, this thread's.
    static LocalValues& current();
};

/// A task-local (dynamically scoped) value. It holds while it is bound, in every function called or awaited on the way
/// and in the tasks that they start. New threads don't inherit it.
///     const TaskLocal<std::string> language; // a global
///     const TaskLocal<std::string>::Binding german(language, "de"); // to the end of the scope, also across co_await
///     if (const std::string* code = language.get()) ...
template <class T>
class TaskLocal {
public:
    constexpr TaskLocal() = default;
    TaskLocal(const TaskLocal&) = delete;
    TaskLocal& operator=(const TaskLocal&) = delete;

    /// The value bound last; null where none is. It stays valid as long as the binding.
    const T* get() const
    {
        for (const LocalValues::Value* value = LocalValues::current().latest.get(); value; value = value->earlier.get())
            if (value->key == this)
                return static_cast<const T*>(value->value.get());
        return nullptr;
    }

    class Binding {
    public:
        Binding(const TaskLocal& local, T value) : values_(LocalValues::current()), earlier_(values_.latest)
        {
            values_.latest = std::make_shared<const LocalValues::Value>(
                LocalValues::Value{&local, std::make_shared<const T>(std::move(value)), earlier_});
        }
        ~Binding() { values_.latest = std::move(earlier_); }
        Binding(const Binding&) = delete;
        Binding& operator=(const Binding&) = delete;

    private:
        LocalValues& values_;
        std::shared_ptr<const LocalValues::Value> earlier_;
    };
};

} // namespace platform

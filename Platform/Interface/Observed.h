#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace platform {

/// Dependency tracking: fires once when any value read during `track` changes. Main thread only, like the models that
/// it watches.
class Observer {
public:
    explicit Observer(std::function<void()> changed) : state_(std::make_shared<State>())
    {
        state_->changed = std::move(changed);
    }
    Observer(const Observer&) = delete;
    Observer& operator=(const Observer&) = delete;

    /// Runs `function` and notes each `Observed` value that it reads; what was noted before is forgotten.
    template <class Function>
    decltype(auto) track(Function&& function)
    {
        ++state_->run;
        state_->isWaiting = true;
        Scope scope(state_);
        return std::forward<Function>(function)();
    }

private:
    friend class Readers;
    struct State {
        std::function<void()> changed;
        std::uint64_t run = 0;
        bool isWaiting = false;
    };
    struct Scope {
        explicit Scope(std::shared_ptr<State> state) : outer(std::exchange(current(), std::move(state))) {}
        ~Scope() { current() = std::move(outer); }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;
        std::shared_ptr<State> outer;
    };
    static std::shared_ptr<State>& current()
    {
        static thread_local std::shared_ptr<State> state;
        return state;
    }

    std::shared_ptr<State> state_;
};

/// The observers that have read a value since it last changed. `Observed` is built on it. A model with a computed
/// property calls `noteRead` in the getter and `tell` after a change.
class Readers {
public:
    void noteRead() const
    {
        const auto& reader = Observer::current();
        if (!reader || (!entries_.empty() && entries_.back().is(*reader)))
            return;
        if (entries_.size() >= 2 * kept_)
            forgetThoseGone();
        entries_.push_back({reader, reader->run});
    }

    void tell()
    {
        const std::vector<Entry> entries = std::exchange(entries_, {});
        for (const Entry& entry : entries) {
            const auto reader = entry.reader.lock();
            if (reader && reader->run == entry.run && std::exchange(reader->isWaiting, false))
                reader->changed();
        }
    }

private:
    struct Entry {
        std::weak_ptr<Observer::State> reader;
        std::uint64_t run;

        bool is(const Observer::State& state) const { return run == state.run && reader.lock().get() == &state; }
    };

    void forgetThoseGone() const
    {
        std::erase_if(entries_, [](const Entry& entry) {
            const auto reader = entry.reader.lock();
            return !reader || reader->run != entry.run;
        });
        kept_ = entries_.size() < 8 ? 8 : entries_.size();
    }

    mutable std::vector<Entry> entries_;
    mutable std::size_t kept_ = 8;
};

/// A property of a model. Views that read it while they build their body are rebuilt when it changes; assigning an
/// equal value notifies no one.
///     platform::Observed<bool> isLoading{false};
///     ...
///     if (model->isLoading) ...      model->isLoading = true;
template <class Value>
class Observed {
public:
    Observed() = default;
    explicit Observed(Value value) : value_(std::move(value)) {}
    Observed(const Observed&) = delete;

    const Value& get() const
    {
        readers_.noteRead();
        return value_;
    }
    operator const Value&() const { return get(); }
    const Value& operator*() const { return get(); }
    const Value* operator->() const { return &get(); }

    /// Whether the value changed.
    bool set(Value value)
    {
        if constexpr (std::equality_comparable<Value>) {
            if (value == value_)
                return false;
        }
        value_ = std::move(value);
        readers_.tell();
        return true;
    }
    Observed& operator=(Value value)
    {
        set(std::move(value));
        return *this;
    }
    Observed& operator=(const Observed&) = delete;

    /// Changes the value in place: model.expanded.edit([&](auto& rows) { rows.insert(id); }). Always notifies.
    template <class Edit>
    void edit(Edit&& edit)
    {
        std::forward<Edit>(edit)(value_);
        readers_.tell();
    }

private:
    Value value_{};
    Readers readers_;
};

} // namespace platform

#pragma once

#include "Platform/Foundation/PropertyList.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// The user's persistent preferences, as keys and values. A value of another kind than the one asked for counts as
/// absent. May be used from any thread and by several processes: a change touches only its own key.
class Defaults {
public:
    /// Those of the application, in the user's preferences folder.
    static Defaults& standard();
    /// Makes `standard` one in memory only, for a run that must leave no trace. Call it before the first `standard`.
    static void keepStandardInMemory();

    /// Kept in the property list at `path`. A file that can't be read as one is set aside when the next value is
    /// written, never lost.
    explicit Defaults(std::string path);
    /// In memory only.
    static Defaults inMemory();

    bool boolean(const std::string& key) const; // false where absent
    std::optional<std::int64_t> integer(const std::string& key) const;
    std::optional<double> number(const std::string& key) const;
    std::optional<std::string> text(const std::string& key) const;
    std::optional<std::string> data(const std::string& key) const;
    std::optional<std::vector<std::string>> texts(const std::string& key) const;
    std::optional<PropertyList> value(const std::string& key) const;

    /// The new value is on disk when this returns; where that fails it still holds for this run, and the log says so.
    void set(const std::string& key, PropertyList value);
    void remove(const std::string& key);

    /// Default values for keys that the user hasn't set. They are not stored.
    void registerDefaults(PropertyDictionary values);

    /// Calls `changed` on the changing thread whenever the value under `key` changes, until the returned handle is
    /// destroyed.
    using Observation = std::shared_ptr<void>;
    [[nodiscard]] Observation observe(const std::string& key, std::function<void()> changed);

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform

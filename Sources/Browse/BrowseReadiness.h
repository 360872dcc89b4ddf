#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <optional>
#include <stdexcept>
#include <string>

namespace corvane {

/// Whether the browser can show changes yet, and when it should try again.
class BrowseReadiness {
public:
    enum class State {
        failing,
        refused,  // this build or this source can't use the store: no attempt will change that
        checking, // no attempt has ended yet
        building, // there is no index yet, or it has nothing to show
        ready,
    };

    /// Why there is no store to read. Thrown by the placeholder source that is used instead.
    class Unavailable : public std::runtime_error {
    public:
        using std::runtime_error::runtime_error;
    };

    static constexpr double buildingRetry = 10;
    static constexpr double longestRetry = 30;

    State state() const { return state_; }
    /// The reason, while it is failing or refused.
    const std::string& message() const { return message_; }
    bool hasOpened() const { return hasOpened_; }

    /// An attempt to open the source and list its locations succeeded or failed.
    void recordSuccess(std::size_t locations);
    void recordFailure(const std::exception& error);
    /// Something was loaded after all.
    void noteLoaded();

    /// In seconds; nothing where no attempt is made by itself.
    std::optional<double> retryDelay() const;

    friend bool operator==(const BrowseReadiness&, const BrowseReadiness&) = default;

private:
    void enter(State state, std::string message = {});

    State state_ = State::checking;
    std::string message_;
    bool hasOpened_ = false;
    std::int64_t failures_ = 0; // in a row
};

} // namespace corvane

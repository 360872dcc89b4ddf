#pragma once

#include "Platform/Database/Database.h"

#include <cstdint>
#include <stdexcept>
#include <string>

namespace corvane {

/// A failure of the change index; `what` begins with "change index store: ".
class ChangeIndexError : public platform::DatabaseError {
public:
    ChangeIndexError(int code, const std::string& message)
        : DatabaseError(code, "change index store: " + message), message_(message)
    {}

    /// What SQLite or the index itself said.
    const std::string& message() const { return message_; }

private:
    std::string message_;
};

/// Why a store file can't be read without writing to it.
class ChangeIndexReadOnlyError : public std::runtime_error {
public:
    enum class Reason {
        olderSchema, // opening it for writing migrates it
        newerSchema,
        missing,
        noIndex,
    };

    explicit ChangeIndexReadOnlyError(Reason reason, std::int64_t version = 0);

    Reason reason() const { return reason_; }
    /// The stored version, where the schema is the reason.
    std::int64_t version() const { return version_; }
    /// Whether the file may become readable while this build waits.
    bool notNewerSchema() const { return reason_ != Reason::newerSchema; }

    friend bool operator==(const ChangeIndexReadOnlyError& a, const ChangeIndexReadOnlyError& b)
    {
        return a.reason_ == b.reason_ && a.version_ == b.version_;
    }

private:
    Reason reason_;
    std::int64_t version_;
};

} // namespace corvane

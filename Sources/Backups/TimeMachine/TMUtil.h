#pragma once

#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/PropertyList.h"
#include "Sources/Base/CaseNames.h"

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

/// Every call of `tmutil` goes through `run`, which allows only read-only verbs. `runProcess` runs the other system
/// tools.
namespace corvane::TMUtil {

enum class ReadOnlyVerb {
    destinationinfo,
    status,
    latestbackup,
    listbackups,
    listlocalsnapshots,
    listlocalsnapshotdates,
    isexcluded,
    machinedirectory,
    compare,
    uniquesize,
};

constexpr auto caseNames(ReadOnlyVerb)
{
    return std::to_array<std::string_view>({"destinationinfo", "status", "latestbackup", "listbackups",
        "listlocalsnapshots", "listlocalsnapshotdates", "isexcluded", "machinedirectory", "compare", "uniquesize"});
}

constexpr double defaultTimeout = 30;

/// The tool exited with an error; `errors` is its trimmed standard error.
struct Failure : std::runtime_error {
    Failure(ReadOnlyVerb verb, std::int32_t exitCode, std::string errors);
    ReadOnlyVerb verb;
    std::int32_t exitCode;
    std::string errors;
    friend bool operator==(const Failure& a, const Failure& b)
    {
        return a.verb == b.verb && a.exitCode == b.exitCode && a.errors == b.errors;
    }
};

struct TimedOut : std::runtime_error {
    TimedOut(ReadOnlyVerb verb, double timeout);
    ReadOnlyVerb verb;
    double timeout;
    friend bool operator==(const TimedOut& a, const TimedOut& b) { return a.verb == b.verb && a.timeout == b.timeout; }
};

/// The tool ended, perhaps well, but part of its output is missing.
struct OutputUnread : std::runtime_error {
    OutputUnread(ReadOnlyVerb verb, std::int32_t exitCode);
    ReadOnlyVerb verb;
    std::int32_t exitCode;
    friend bool operator==(const OutputUnread& a, const OutputUnread& b)
    {
        return a.verb == b.verb && a.exitCode == b.exitCode;
    }
};

/// The tool's output doesn't have the format expected for the verb.
struct ParseError : std::runtime_error {
    ParseError(ReadOnlyVerb verb, std::string reason);
    ReadOnlyVerb verb;
    std::string reason;
    friend bool operator==(const ParseError& a, const ParseError& b)
    {
        return a.verb == b.verb && a.reason == b.reason;
    }
};

/// Refused before anything was started: the call would have read whole backups.
struct UnscopedCall : std::runtime_error {
    explicit UnscopedCall(ReadOnlyVerb verb);
    ReadOnlyVerb verb;
    friend bool operator==(const UnscopedCall& a, const UnscopedCall& b) { return a.verb == b.verb; }
};

using platform::OutputUnfinished;
using platform::ProcessResult;

/// Throws `UnscopedCall` where `compare` or `uniquesize` would run without the paths that bound their work.
void checkScope(ReadOnlyVerb verb, const std::vector<std::string>& arguments);

/// What "tmutil VERB ARGUMENT…" prints. Blocks. Throws the errors above, or `platform::SystemError` where the tool
/// can't be started.
std::string run(ReadOnlyVerb verb, const std::vector<std::string>& arguments, double timeout = defaultTimeout);

/// The property list that the verb printed. Throws `ParseError` where it is no dictionary, and
/// `platform::PropertyListError`.
platform::PropertyList parseDictionary(ReadOnlyVerb verb, std::string_view output);

/// Runs any tool, found at its real place (`platform::machine::path`): its result, whatever its exit code, or nothing
/// after a time-out. Throws `OutputUnfinished` and `platform::SystemError`. Blocks for at most `timeout` + 5 s.
std::optional<ProcessResult> runProcess(
    const std::string& executable, const std::vector<std::string>& arguments, double timeout);

} // namespace corvane::TMUtil

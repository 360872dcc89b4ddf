/*
 * Starts `tmutil`, waits for it and turns each way it can go wrong into an exception that names
 * the verb. `run` first lets `checkScope` refuse calls without bounds, then starts the tool
 * through `runProcess` and judges the result; `parseDictionary` is the next step for verbs that
 * print a property list. `runProcess` by itself checks neither scope nor exit code, so its other
 * callers have to look at the result themselves.
 */
#include "Sources/Backups/TimeMachine/TMUtil.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace corvane::TMUtil {

using platform::concat;

namespace {

// Only the end of the path counts: "/x/d.backup" is a whole backup, "/x/d.backup/Data" is not.
bool isWholeBackup(const std::string& path) { return path.ends_with(".backup") || path.ends_with(".backup/"); }

} // namespace

// The message is built in the base class, which is initialised first, so `text` is still intact
// there and can be moved into `errors` afterwards. `ParseError` below depends on the same order.
Failure::Failure(ReadOnlyVerb failed, std::int32_t code, std::string text)
    : std::runtime_error(concat("tmutil ", caseName(failed), " exited ", code, ": ", text)),
      verb(failed),
      exitCode(code),
      errors(std::move(text))
{}

TimedOut::TimedOut(ReadOnlyVerb late, double seconds)
    : std::runtime_error(concat("tmutil ", caseName(late), " timed out after ", seconds, " s")),
      verb(late),
      timeout(seconds)
{}

OutputUnread::OutputUnread(ReadOnlyVerb unread, std::int32_t code)
    : std::runtime_error(
          concat("tmutil ", caseName(unread), " exited ", code, ", but its output wasn't read to the end")),
      verb(unread),
      exitCode(code)
{}

ParseError::ParseError(ReadOnlyVerb misread, std::string why)
    : std::runtime_error(concat("tmutil ", caseName(misread), ": ", why)), verb(misread), reason(std::move(why))
{}

UnscopedCall::UnscopedCall(ReadOnlyVerb refused)
    : std::runtime_error(concat("tmutil ", caseName(refused), " refused: needs explicit paths")), verb(refused)
{}

void checkScope(ReadOnlyVerb verb, const std::vector<std::string>& arguments)
{
    std::vector<std::string> paths;
    // Whatever starts with "-" is taken for an option, so {"-X", "/a", "/b"} has two paths.
    std::copy_if(arguments.begin(), arguments.end(), std::back_inserter(paths),
        [](const std::string& argument) { return !argument.starts_with('-'); });
    // `compare` needs exactly two paths; `uniquesize` needs at least one, and none may be a whole
    // backup. Other verbs are never refused.
    const bool isRefused = verb == ReadOnlyVerb::compare ? paths.size() != 2
                           : verb == ReadOnlyVerb::uniquesize
                               ? paths.empty() || std::any_of(paths.begin(), paths.end(), isWholeBackup)
                               : false;
    if (isRefused)
        throw UnscopedCall(verb);
}

std::string run(ReadOnlyVerb verb, const std::vector<std::string>& arguments, double timeout)
{
    checkScope(verb, arguments);
    std::vector<std::string> all{std::string(caseName(verb))};
    all.insert(all.end(), arguments.begin(), arguments.end());

    std::optional<ProcessResult> result;
    try {
        result = runProcess(platform::machine::path(platform::machine::tmutil), all, timeout);
    } catch (const OutputUnfinished& unfinished) {
        // `OutputUnfinished` is translated so that the caller learns the verb; the exit code may
        // be 0 even so.
        throw OutputUnread(verb, unfinished.exitCode);
    }
    // An empty result means a time-out, and has to be ruled out before `result` is dereferenced
    // below.
    if (!result)
        throw TimedOut(verb, timeout);
    // Standard error may hold broken UTF-8, so it is repaired before it is trimmed and put into
    // the message.
    if (result->exitCode != 0)
        throw Failure(verb, result->exitCode, platform::trimmed(platform::repairedUTF8(result->errors)));
    // A member of a local isn't moved implicitly on return; without `std::move` the output would
    // be copied.
    return std::move(result->output);
}

platform::PropertyList parseDictionary(ReadOnlyVerb verb, std::string_view output)
{
    platform::PropertyList list = platform::PropertyList::parse(output);
    if (!list.dictionary())
        throw ParseError(verb, "top level is not a dictionary");
    return list;
}

std::optional<ProcessResult> runProcess(
    const std::string& executable, const std::vector<std::string>& arguments, double timeout)
{
    platform::ProcessOptions options;
    options.threadName = "TMUtil pipe reader";
    return platform::runProcess(executable, arguments, timeout, options);
}

} // namespace corvane::TMUtil

#pragma once

#include <cstdint>
#include <string>

/// The recording service itself, for whoever looks after a machine: tests make it fail on purpose. Its history holds
/// ten million events, or as many as "CORVANE_EVENT_HISTORY" says when it starts; then the oldest go.
namespace platform::events::service {

/// Ends the machine's service, where one runs, and returns when it has ended. The next question starts it again.
void stop();

/// Live streams get a `userDropped` entry in the place of the changes that come next, up to the next question for them;
/// the history holds them.
void dropForStreams();
/// The history says from here on that changes were lost (`kernelDropped`).
void dropForGood();
/// Live streams get an entry with just this flag: `idsWrapped` or `rootChanged`.
void announce(std::uint32_t flag);
/// The history starts anew, under another UUID. IDs go on rising.
void renewStore();

/// What becomes of streams that are made from now on.
enum class StreamFault { none, notCreated, notStarted, hangs };
void setStreamFault(StreamFault fault);

} // namespace platform::events::service

#pragma once

#include <cstdint>
#include <string>

/// Administration of the event service (fseventsd), and fault injection for tests. Its history holds ten million
/// events, or as many as "CORVANE_EVENT_HISTORY" says when it starts; beyond that the oldest are purged.
namespace platform::events::service {

/// Stops the machine's service, if it runs, and waits for its end. The next request starts it again.
void stop();

/// Live streams get a `userDropped` entry in the place of the changes that come next, up to the next question for them;
/// the history holds them.
void dropForStreams();
/// Records a permanent loss (`kernelDropped`) in the history.
void dropForGood();
/// Live streams get an entry with just this flag: `idsWrapped` or `rootChanged`.
void announce(std::uint32_t flag);
/// The history starts anew, under another UUID. IDs go on rising.
void renewStore();

/// The fault to inject into streams created from now on.
enum class StreamFault { none, notCreated, notStarted, hangs };
void setStreamFault(StreamFault fault);

} // namespace platform::events::service

#pragma once

#include "Platform/Threads/Executor.h"
#include "Sources/Backups/Ports/HistoryReplayer.h"
#include "Sources/Journal/Recording/EventSource.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace corvane {

/// Replays the event service's history into the journal on behalf of the indexer.
class FSEventsHistoryReplayer final : public HistoryReplayer {
public:
    /// A replay may take `timeout` seconds. Without a source each call asks the event service itself.
    FSEventsHistoryReplayer(std::shared_ptr<JournalStore> store, double timeout, platform::Quality qos,
        std::shared_ptr<const EventSource> source = nullptr)
        : store_(std::move(store)), timeout_(timeout), qos_(qos), source_(std::move(source))
    {}

    std::optional<std::uint64_t> replay(const std::string& path, std::uint64_t since) override;

    /// The oldest event that the history still holds; nothing where it can't be told.
    std::optional<std::uint64_t> oldestAvailableEventID() const;

private:
    const std::shared_ptr<JournalStore> store_;
    const double timeout_;
    const platform::Quality qos_;
    const std::shared_ptr<const EventSource> source_;
};

} // namespace corvane

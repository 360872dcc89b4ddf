/*
 * Collects what a recorder delivers, for tests to compare afterwards. The two handlers append to
 * shared lists under one lock, and the readers return copies under the same lock, so a test can
 * look while a stream still delivers. The handlers hold a pointer to this object, which must
 * therefore outlive the recorder using them.
 */
#pragma once

#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Recording/FSEventRecorder.h"

#include <mutex>
#include <string>
#include <vector>

namespace corvane {

/// What a recorder handed over, in its order: a line a delivery or notice.
class Received {
public:
    FSEventRecorder::EventsHandler onEvents()
    {
        return [this](const std::vector<ChangeEvent>& events) {
            const std::lock_guard guard(lock_);
            events_.insert(events_.end(), events.begin(), events.end());
            // The first event speaks for its whole batch, so a batch must not be empty and must
            // not mix sources.
            std::string line = events.front().source == ChangeEvent::Source::live ? "live" : "history";
            for (const ChangeEvent& event : events)
                line += platform::concat(" ", event.eventID, ":", rawValue(event.kind));
            lines_.push_back(line);
        };
    }
    FSEventRecorder::NoticeHandler onNotice()
    {
        return [this](const FSEventRecorder::Notice& notice) {
            // Indexed by the number of the notice's kind, so the order must follow that of the
            // enumeration.
            static constexpr const char* names[] = {
                "historyDone", "eventIDsWrapped", "rootChanged", "dropped", "mount", "unmount"};
            const std::lock_guard guard(lock_);
            notices_.push_back(notice);
            // A drop by the kernel reads "dropped 7 /Users kernel"; with no path the line ends in
            // a space, as in "dropped 7 ".
            lines_.push_back(platform::concat(names[static_cast<int>(notice.kind)], " ", notice.eventID, " ",
                notice.path, notice.isKernelDrop ? " kernel" : ""));
        };
    }

    std::vector<std::string> lines()
    {
        const std::lock_guard guard(lock_);
        return lines_;
    }
    std::vector<ChangeEvent> events()
    {
        const std::lock_guard guard(lock_);
        return events_;
    }
    std::vector<FSEventRecorder::Notice> notices()
    {
        const std::lock_guard guard(lock_);
        return notices_;
    }

private:
    std::mutex lock_;
    std::vector<std::string> lines_;
    std::vector<ChangeEvent> events_;
    std::vector<FSEventRecorder::Notice> notices_;
};

} // namespace corvane

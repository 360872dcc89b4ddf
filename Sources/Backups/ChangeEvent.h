#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/FSEventFlags.h"
#include "Sources/Base/OptionSet.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One recorded change of the file system.
struct ChangeEvent {
    /// What happened to the item. The two type bits, `directory` and `symlink`, only occur together with a change bit.
    /// Several changes of one item may be coalesced into one event, which then has all their bits.
    enum class Kind : std::uint32_t {
        none = 0,
        created = 0x01,
        modified = 0x02,
        removed = 0x04,
        renamed = 0x08,
        directory = 0x10,
        mustScan = 0x20, // the stream can't say what changed below this path
        metadata = 0x40,
        symlink = 0x80,
        anyChange = created | modified | removed | renamed | mustScan | metadata,
    };
    friend constexpr bool isOptionSet(Kind) { return true; }

    /// The numbers are stored.
    enum class Source { live = 0, history = 1 };

    std::uint64_t eventID = 0;
    std::string path; // normalised by `JournalPath::normalize`
    Kind kind = Kind::none;
    platform::Time observedAt; // one value for all events of a delivered batch
    std::uint32_t rawFlags = 0;
    std::optional<std::uint64_t> fileID; // `platform::files::identity` of the item
    Source source = Source::live;

    friend bool operator==(const ChangeEvent&, const ChangeEvent&) = default;

    /// The kind of change for an event's flags; `none` if they hold only type bits or stream notices.
    static Kind kindOf(FSEventFlags flags);
};

} // namespace corvane

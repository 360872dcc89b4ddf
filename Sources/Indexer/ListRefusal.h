#pragma once

#include "Platform/Foundation/Text.h"

#include <stdexcept>
#include <string>
#include <vector>

namespace corvane {

/// Why the index does not follow a backup list.
struct ListRefusal {
    std::string message;
    bool listReplaced = false; // the list has none of the indexed backups
    bool endsEarly = false;    // it ends before the newest indexed backup

    /// One refusal for several: a flag is set where all of them have it.
    static ListRefusal combined(const std::vector<ListRefusal>& refusals);

    friend bool operator==(const ListRefusal&, const ListRefusal&) = default;
};

/// The indexer's own error; `what` begins with "change index: ".
class ChangeIndexerError : public std::runtime_error {
public:
    explicit ChangeIndexerError(const std::string& problem, bool replaced = false, bool endsEarly = false)
        : std::runtime_error(platform::concat("change index: ", problem)),
          message(problem),
          listReplaced(replaced),
          listEndsEarly(endsEarly)
    {}
    explicit ChangeIndexerError(const ListRefusal& refusal)
        : ChangeIndexerError("refusing to update: " + refusal.message, refusal.listReplaced, refusal.endsEarly)
    {}

    const std::string message;
    const bool listReplaced;
    const bool listEndsEarly;
};

} // namespace corvane

#pragma once

#include "Sources/Scanner/Pairs/ScanPair.h"
#include "Sources/Scanner/ScannerContext.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvane {

/// Remembers the pair whose check keeps failing before it has a result, and reports it once.
class PairCheckFailures {
public:
    explicit PairCheckFailures(ScannerContext& context) : context_(context) {}

    struct Record {
        std::int64_t olderKey = 0;
        std::int64_t newerKey = 0;
        std::int64_t attempts = 0; // in a row
        platform::Time since;
        std::string lastError;

        /// As it is stored: "100,200,3,300,the error".
        std::string text() const;
        static std::optional<Record> parse(std::string_view text);

        friend bool operator==(const Record&, const Record&) = default;
    };

    void note(const ScanPair& pair, const LogText& error);
    /// Call it after any pair's check has produced a result.
    void clear();

private:
    ScannerContext& context_;
};

} // namespace corvane

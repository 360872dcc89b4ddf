/*
 * Gives the index tests a fixture with builders for entries and sets, and printers for failure
 * messages. Tests pass the built values to a store and can open the same file with raw() to work
 * on its tables directly. The defaults describe a complete set with an exact boundary, so a test
 * changes just the fields it is about.
 */
#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

namespace corvane {

// GoogleTest finds PrintTo() by argument-dependent lookup, so it has to stay in the namespace of
// the type it prints.
inline void PrintTo(const ChangeEntry& entry, std::ostream* out)
{
    *out << caseName(entry.change) << ' ' << entry.path;
    if (entry.movedFrom)
        *out << " from " << *entry.movedFrom;
}
inline void PrintTo(const PathMatch& match, std::ostream* out) { *out << match.path << (match.isFolder ? "/" : ""); }

/// A folder of its own for store files, and short ways to make sets and entries.
struct IndexTest : testing::Test {
    using Change = ChangeEntry::Change;
    using Evidence = ChangeEntry::Evidence;
    using Status = ChangeSetRecord::Status;

    const TestFolder folder;
    // Declared after folder, whose path it needs. raw() reads it at each call, so a test with a
    // store elsewhere must change it too.
    std::string file = folder / "change-index.sqlite";

    static ChangeEntry entry(std::string path, Change change = Change::modified, Evidence evidence = Evidence::journal)
    {
        return ChangeEntry(std::move(path), change, false, false, ItemState::file, ItemState::file, StateBasis::memory,
            StateBasis::live, std::nullopt, evidence);
    }
    static ChangeEntry folderEntry(std::string path)
    {
        ChangeEntry made = entry(std::move(path));
        made.isDirectory = true;
        return made;
    }
    static ChangeSetRecord set(std::int64_t older, std::int64_t newer, std::string scope = "/home")
    {
        ChangeSetRecord record;
        record.scope = std::move(scope);
        record.olderKey = older;
        record.newerKey = newer;
        // The names are the keys in decimal: set(1, 2) lies between the backups "1" and "2".
        record.older = std::to_string(older);
        record.newer = std::to_string(newer);
        record.boundary = ChangeSetRecord::Boundary::exact;
        record.method = ChangeSetRecord::Method::journal;
        record.status = Status::complete;
        record.builtAt = {1000.5};
        return record;
    }

    static std::vector<std::string> paths(const std::vector<ChangeEntry>& entries)
    {
        std::vector<std::string> paths;
        for (const ChangeEntry& item : entries)
            paths.push_back(item.path);
        return paths;
    }

    /// A connection beside the store's own.
    platform::Database raw() const { return {file, platform::Database::Access::readWrite, 5000}; }
};

} // namespace corvane

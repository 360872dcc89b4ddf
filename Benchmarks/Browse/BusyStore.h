#pragma once

#include "Platform/Foundation/Time.h"

#include <string>

namespace measure {

/// The store of a busy computer: 200 backups (24 hourly, the rest daily) of 5,000 changes each, nearly all of different
/// paths. Nine tenths lie in hidden folders. The journal holds the events of the last three days and 2,000 that are not
/// backed up yet.
struct BusyStore {
    static constexpr int backupCount = 200;
    static constexpr int hourlyBackups = 24;
    static constexpr int shownInBackup = 500;
    static constexpr int hiddenInBackup = 4'500;
    static constexpr int pendingEvents = 2'000;
    /// In the name of one document of every twentieth backup, and in every fiftieth of all names.
    static constexpr const char* rareWord = "quetzal";
    static constexpr const char* commonWord = "report";

    std::string file;
    std::string home; // the documents that were not deleted are really there
    platform::Time now;
    /// The daily backups hold only this share of their changes.
    int thinnedOutBy = 1;

    std::string preferencesFile() const { return file + ".plist"; }
    /// A document that every backup changed.
    std::string diary() const { return home + "/Documents/Diary.txt"; }

    void write() const;
};

} // namespace measure

/*
 * Builds a pair of backup trees on disk and times rsync on them, as a yardstick for other ways of
 * finding the differences. The constructor does all the writing; after it the trees stay as they
 * are, because runRsync only does a dry run and can be repeated. Each run passes its count to
 * check, so a time is returned only for a right answer.
 */
#pragma once

#include "Benchmarks/Measure.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"

#include <cstdlib>
#include <filesystem>
#include <string>

namespace measure {

/// Two backups, "older" and "newer", of 300,000 files of which a few hundred changed. The newer one has hard links to
/// the older one's files, in folders of its own.
class BackupPair {
public:
    static constexpr int outerFolders = 300;
    static constexpr int innerFolders = 10;
    static constexpr int filesInEach = 100;
    static constexpr double fileCount = double(outerFolders) * innerFolders * filesInEach;
    static constexpr int changedFiles = 300;

    explicit BackupPair(const std::string& folder) : older_(folder + "/older"), newer_(folder + "/newer")
    {
        namespace files = platform::files;
        for (int outer = 0; outer < outerFolders; ++outer) {
            for (int inner = 0; inner < innerFolders; ++inner) {
                // File 0 stands in for the whole folder here: its parent must exist before files
                // and links are put into it.
                files::createFolders(platform::paths::parent(filePath(older_, outer, inner, 0)));
                files::createFolders(platform::paths::parent(filePath(newer_, outer, inner, 0)));
                for (int file = 0; file < filesInEach; ++file) {
                    const std::string path = filePath(older_, outer, inner, file);
                    files::writeQuickly(path, "contents");
                    std::filesystem::create_hard_link(path, filePath(newer_, outer, inner, file));
                }
            }
        }
        // As 7 and 300 share no factor, the 300 changes fall into 300 different outer folders:
        // change 43 goes to outer folder 301 % 300 = 1, inner folder 3, file 43. From change 300
        // on the same files would come again, and check would find too few.
        for (int change = 0; change < changedFiles; ++change) {
            const std::string path =
                filePath(newer_, change * 7 % outerFolders, change % innerFolders, change % filesInEach);
            // Both names lead to one file until this removal; writing through the link would
            // change the older backup too. The new text is also longer, so rsync sees the change
            // by size even if the times are equal.
            files::remove(path);
            files::writeQuickly(path, "new contents");
        }
    }

    /// Ends the benchmark unless this is the number of changed files.
    static void check(std::size_t found)
    {
        if (found != changedFiles) {
            std::fprintf(stderr, "%zu changes were found\n", found);
            std::exit(1);
        }
    }

    /// The seconds that rsync takes to print the differences.
    double runRsync() const
    {
        return secondsFor([&] {
            // The slashes at the end make rsync compare what is in the folders, not place one
            // inside the other. In the output of -i, a file to be transferred begins with ">f";
            // lines about folders do not count.
            const auto result =
                platform::runProcess("/usr/bin/rsync", {"-a", "-n", "--delete", "-i", newer_ + "/", older_ + "/"}, 600);
            std::size_t found = 0;
            for (const std::string& line : platform::split(result.value().output, '\n'))
                found += line.starts_with(">f");
            check(found);
        });
    }

private:
    static std::string filePath(const std::string& backup, int outer, int inner, int file)
    {
        return platform::concat(backup, "/folder ", outer, "/folder ", inner, "/document number ", file, ".txt");
    }

    const std::string older_;
    const std::string newer_;
};

} // namespace measure

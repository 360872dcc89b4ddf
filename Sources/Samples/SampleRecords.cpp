/*
 * Fills the sample data with invented change records, the cloud placeholder and the sizes of
 * present files. All records go through `RecordBuilder::add`, which maps the path, computes the
 * time and assigns the backup that first contains the change. The backups must therefore be
 * complete before `addSampleRecords` runs. Names that should look random are products of fixed
 * factors and a counter, so repeated runs give equal data.
 */
#include "Sources/Samples/SampleRecords.h"

#include "Platform/Foundation/Text.h"

#include <cstdio>

namespace corvane {
namespace {

using platform::concat;

/// Eight hexadecimal digits of the product, modulo 2^32.
std::string hexProduct(std::uint32_t factor, int count, const char* format = "%08x")
{
    // Eight digits and the terminating zero.
    char digits[9];
    // The count is cast so that the multiplication is unsigned and wraps instead of overflowing.
    // For example, 40503 times 1 gives "00009e37".
    std::snprintf(digits, sizeof digits, format, factor * static_cast<std::uint32_t>(count));
    return digits;
}

/// Looks like a version-4 UUID, and is the same in every run.
std::string sampleIdentifier(int index)
{
    // One is added to the index because index 0 would make every group zero. The first digits of
    // each product are used, so index 0 gives "9e3779b1-0000-4000-a000-00001eef0000". The first
    // factor is odd, so different indexes have different first groups.
    const auto digits = [&](std::uint32_t factor, std::size_t count) {
        return hexProduct(factor, index + 1).substr(0, count);
    };
    return concat(digits(0x9E3779B1, 8), '-', digits(40503, 4), "-4", digits(97, 3), "-a", digits(31, 3), '-',
        digits(7919, 8), digits(13, 4));
}

// Keeps references to the data and the clock, so both must outlive the builder.
class RecordBuilder {
public:
    RecordBuilder(SampleData& data, const SampleClock& clock) : data_(data), clock_(clock) {}

    void addEverydayWork();
    void addBatches();
    void addDeletedAndRestored();
    void addLatestWork();
    void addHiddenFiles();
    void addLiveSizes();

private:
    using enum BrowseChange::Kind;
    using enum BrowseChange::Certainty;

    /// The reference is valid until the next record is added.
    SampleRecord& add(const std::string& relativePath, BrowseChange::Kind kind, SampleClock::DayAndTime when)
    {
        SampleRecord& record = data_.records.emplace_back();
        record.path = data_.path(relativePath);
        record.kind = kind;
        record.changedAt = clock_.at(when);
        // Backups are newest first and the loop doesn't stop at a match, so the last one found is
        // the oldest backup made after the change. In the normal scenario a change at 13:11 misses
        // the backup of 13:10 and gets that of 14:10, while a change at 14:11 gets none.
        for (const SampleBackup& backup : data_.backups) {
            if (backup.date() > record.changedAt)
                record.backupKey = backup.key;
        }
        return record;
    }

    SampleRecord& addFolder(const std::string& relativePath, BrowseChange::Kind kind, SampleClock::DayAndTime when)
    {
        SampleRecord& record = add(relativePath, kind, when);
        record.isFolder = record.isUnit = true;
        return record;
    }

    /// Each file changes `minutesApart` after the one before it.
    void addEach(const std::string& folder, std::initializer_list<const char*> files, BrowseChange::Kind kind,
        SampleClock::DayAndTime when, int minutesApart = 0)
    {
        // `folder` must end with a slash, as the names are simply joined. Minutes are not carried
        // into the hour, so a batch has to end before minute 60: six files from 12:35, 3 minutes
        // apart, end at 12:50.
        for (const char* file : files) {
            add(folder + file, kind, when);
            when.minute += minutesApart;
        }
    }

    SampleData& data_;
    const SampleClock& clock_;
};

void RecordBuilder::addEverydayWork()
{
    add("Projects/corvane/Sources/TMUtil.cpp", modified, {0, 14, 2});
    // Details beyond path, kind and time are set through the returned reference, at once, before
    // another `add` can move the records.
    add("Projects/corvane/Package.cpp", modified, {0, 13, 40}).approximate = true;
    add("Projects/corvane/Sources/BackupHealth.cpp", modified, {0, 13, 11}).certainty = nearBoundary;
    add("Documents/Taxes 2026/2026-Q3.numbers", added, {0, 12, 48});
    // In the normal scenario the backup of 11:10 falls between this addition and the deletion
    // below, so one backup holds the file.
    add("Desktop/Screenshot 2026-10-03 at 11.02.png", added, {0, 11, 2});
    add("Desktop/Screenshot 2026-10-03 at 11.02.png", deleted, {0, 11, 15});
    add("Documents/Taxes 2026/receipts.pdf", modified, {0, 10, 30});
    add("Desktop/Screenshot 2026-10-03 at 09.38.png", added, {0, 9, 38});
    addFolder("Photos/Export/Lisbon", added, {-1, 18, 20}).approximate = true;
    // A move is a pair of records with the same time: an addition that names its origin and a
    // deletion of the old path. The origin is mapped as well, so that it equals the path of the
    // second record.
    add("Documents/Letters/landlord.docx", added, {-1, 16, 5}).movedFrom = data_.path("Desktop/landlord.docx");
    add("Desktop/landlord.docx", deleted, {-1, 16, 5});
    add("Documents/notes.md", modified, {-1, 9, 5}).approximate = true;
    add("Documents/Taxes 2026/receipts.pdf", modified, {-2, 16, 0});
    add("Documents/Contracts/lease.pdf", deleted, {-3, 16, 45});
    add("Projects/web-app/package.json", modified, {-3, 11, 20}).certainty = inferred;
    add("Documents/Taxes 2026/receipts.pdf", modified, {-5, 9, 50});
    add("Documents/Taxes 2026/receipts.pdf", modified, {-9, 15, 30});
    add("Desktop/old-invoice-scan.pdf", deleted, {-11, 10, 0});
    add("Documents/Taxes 2026/receipts.pdf", modified, {-14, 14, 15});
    // This file has the longest history. Its oldest record comes last here, which is fine because
    // `recordsOf` sorts by time.
    add("Documents/Taxes 2026/receipts.pdf", added, {-20, 11, 0});
    addFolder("Photos/Export/Porto", deleted, {-18, 12, 0}).certainty = inferred;
    add("Documents/notes.md", modified, {-3, 10, 0});
    add(".zshrc", modified, {0, 10, 40});
    add("Library/Mobile Documents/com~apple~CloudDocs/Budget 2026.numbers", modified, {0, 10, 20});
    add(".ssh/config", modified, {0, 9, 15});
    add("Documents/Talks/build/slides.pdf", modified, {0, 9, 20});
}

void RecordBuilder::addBatches()
{
    const std::string library = "Pictures/Photos Library.photoslibrary/";
    addEach(library,
        {"database/Photos.sqlite-wal", "database/Photos.sqlite-shm", "database/search/psi.sqlite",
            "private/com.apple.mediaanalysisd/MediaAnalysis/MediaAnalysis.sqlite-wal",
            "private/com.apple.photoanalysisd/caches/graph/PhotosGraph/photosgraph.kgdb-wal"},
        modified, {0, 11, 30});
    // The folder and the image number rise together, from "1/IMG_4101" to "6/IMG_4106".
    for (int i = 1; i <= 6; ++i)
        add(concat(library, "resources/derivatives/", i, "/IMG_", 4100 + i, "_1_105_c.jpeg"), added, {0, 11, 31});
    addEach("Projects/corvane/build/Corvane.app/Contents/",
        {"MacOS/Corvane", "Info.plist", "PkgInfo", "_CodeSignature/CodeResources", "Resources/Assets.car",
            "Frameworks/CorvaneCore.framework/Versions/A/CorvaneCore"},
        modified, {0, 12, 30});
    // The numbers are padded to three digits, from "scan-001" to "scan-014", and the times run
    // from 11:22 to 11:48.
    for (int i = 1; i <= 14; ++i)
        add(concat("Desktop/Scans/scan-", i < 10 ? "00" : "0", i, ".jpg"), added, {0, 11, 20 + 2 * i});
    // The source paths are keys of the web app table in the marketing names. One that is renamed
    // only here would keep its original name in the pictures.
    addEach("Projects/corvane/",
        {"Sources/WatchdogStatus.cpp", "Sources/TMPreferences.cpp", "Sources/Pipeline.cpp", "Tests/TMUtilTests.cpp",
            "Tests/WatchdogStatusTests.cpp", "README.md"},
        modified, {0, 12, 35}, 3);
    addEach("Documents/Archive 2025/",
        {"invoice-0412.pdf", "invoice-0519.pdf", "invoice-0623.pdf", "contract-draft.docx"}, deleted, {-2, 15, 5}, 4);
}

void RecordBuilder::addDeletedAndRestored()
{
    // In the normal scenario the deletion and the return fall into different backups, so the
    // backups between them lack the file.
    add("Documents/Budget.xlsx", deleted, {-4, 10, 0});
    add("Documents/Budget.xlsx", added, {-1, 11, 0});
    add("Desktop/photos-2025.zip", added, {-2, 13, 0});
    add("Documents/draft-reply.txt", added, {-5, 9, 0});
    // Whether a backup ever holds this item depends on the scenario: the normal one has a backup
    // on day -22 at 17:10, while the rare one has none between the addition and the deletion.
    addFolder("Documents/Drafts/Offer Harrowel v2.pages", added, {-22, 10, 0});
    addFolder("Documents/Drafts/Offer Harrowel v2.pages", deleted, {-20, 9, 0});
    const std::string itinerary = "Library/Mobile Documents/com~apple~CloudDocs/Travel/Lisbon itinerary.pdf";
    add(itinerary, added, {-15, 9, 0});
    add(itinerary, deleted, {-13, 10, 0}).certainty = inferred;
    // Despite the deletion above, this makes the itinerary present as a placeholder. The set holds
    // mapped paths, and the assignment replaces its former content.
    data_.placeholders = {data_.path(itinerary)};
    add("Documents/Letters/quote-quembry.docx", added, {-22, 10, 0});
    add("Documents/Letters/quote-quembry.docx", modified, {-20, 9, 0});
    add("Documents/Letters/quote-quembry.docx", modified, {-10, 9, 0});
}

void RecordBuilder::addLatestWork()
{
    // The changes of this group are later than the newest backup of each scenario, 14:10 at the
    // latest, so they have no backup key. They are also before the default time of 14:22.
    add("Projects/corvane/Sources/ChangeIndex.cpp", modified, {0, 14, 11}).certainty = nearBoundary;
    add("Documents/Talks/Corvane pitch.key", modified, {0, 14, 18});
    add("Desktop/Screenshot 2026-10-03 at 14.16.png", added, {0, 14, 16});
    add("Documents/draft-reply.txt", deleted, {0, 14, 14});
    add(".zsh_history", modified, {0, 14, 20});
}

void RecordBuilder::addHiddenFiles()
{
    const std::string catalogue = ".claude/cache/model-catalog/";
    // The times run from 13:15 to 13:53 in steps of two minutes.
    for (int i = 0; i < 20; ++i) {
        add(concat(catalogue, sampleIdentifier(i), ".json.tmp.", hexProduct(48271, i + 1).substr(0, 6)), added,
            {0, 13, 15 + 2 * i});
    }
    // The number in the name grows by 600 for each step of ten minutes, so name and time advance
    // at the same pace.
    for (int i = 0; i < 3; ++i)
        add(concat(".claude/backups/.claude.json.backup.", 1791036000 + 600 * i), added, {0, 13, 20 + 10 * i});
    add(".zsh_history", modified, {0, 13, 55});
    add("Library/Preferences/com.apple.finder.plist", modified, {0, 13, 30});
    const std::string webCache = "Library/Caches/com.apple.Safari/WebKitCache/Version 16/Records/";
    for (int i = 0; i < 9; ++i)
        add(webCache + hexProduct(77777, i + 1, "%08X") + "/Resource", added, {0, 13, 12 + 4 * i});

    const std::string repository = "Projects/corvane/.git/";
    // The first object is "objects/00/000026f5000017f5": two digits for the folder, then sixteen
    // for the file.
    for (int n = 1; n <= 6; ++n) {
        const std::string object =
            concat(hexProduct(3571, n).substr(0, 2), '/', hexProduct(9973, n), hexProduct(6133, n));
        add(repository + "objects/" + object, added, {0, 13, 41});
    }
    addEach(repository, {"index", "logs/HEAD"}, modified, {0, 13, 41});
    // The marketing names recognise these files by this exact folder and the ending ".cpp.o", so
    // both must agree with `webAppPath`.
    for (const char* source :
        {"TMUtil", "BackupHealth", "Package", "Pipeline", "JournalStore", "IndexRunner", "BrowseSearch",
            "FixtureBrowser", "ChangeIndexStore", "PresenceTimeline", "WatchdogStatus", "TMPreferences"}) {
        add(concat("Projects/corvane/.build/arm64-apple-macosx/debug/CorvaneCore.build/", source, ".cpp.o"), modified,
            {0, 14, 3});
    }

    add("Documents/Taxes 2026/.DS_Store", modified, {0, 11, 50});
    add("Desktop/.DS_Store", modified, {0, 11, 52});
    addEach("Library/Application Support/Code/User/workspaceStorage/",
        {"state.vscdb", "state.vscdb.backup", "workspace.json", "a1", "b2", "c3", "d4", "e5", "f6"}, modified,
        {0, 8, 40});
    // Indexes from 100 up keep these identifiers apart from those of the temporary files above,
    // which use 0 to 19.
    for (int i = 100; i <= 108; ++i)
        add(catalogue + sampleIdentifier(i) + ".json", deleted, {-1, 16, 30});

    // Each number is the package's total of files, including its package.json, so the inner loop
    // makes one less: "left-pad" gets package.json, part1 and part2. Together the packages give 27
    // deletions.
    const std::pair<const char*, int> packages[] = {
        {"left-pad", 3}, {"lodash", 9}, {"react", 6}, {"react-dom", 7}, {"scheduler", 2}};
    for (const auto& [package, files] : packages) {
        const std::string folder = concat(".Trash/web-app-old/node_modules/", package, '/');
        add(folder + "package.json", deleted, {-3, 11, 21});
        for (int part = 1; part < files; ++part)
            add(concat(folder, "lib/part", part, ".ts"), deleted, {-3, 11, 21});
    }
}

void RecordBuilder::addLiveSizes()
{
    // The keys are mapped like the record paths, because `sampleLookup` searches with a mapped
    // path. A size alone doesn't make a file present: it also needs a record that is not a
    // deletion.
    data_.liveSizes = {
        {data_.path("Projects/corvane/Sources/TMUtil.cpp"), 9'412},
        {data_.path("Projects/corvane/Package.cpp"), 1'046},
        {data_.path("Projects/corvane/Sources/BackupHealth.cpp"), 6'870},
        {data_.path("Documents/Taxes 2026/2026-Q3.numbers"), 412'000},
        {data_.path("Documents/Taxes 2026/receipts.pdf"), 1'640'000},
        {data_.path("Desktop/Screenshot 2026-10-03 at 09.38.png"), 2'210'000},
        {data_.path("Documents/Letters/landlord.docx"), 38'400},
        {data_.path("Documents/notes.md"), 6'120},
        {data_.path("Projects/web-app/package.json"), 1'890},
        {data_.path("Documents/Talks/Corvane pitch.key"), 2'480'000},
        {data_.path("Documents/Letters/quote-quembry.docx"), 48'200},
    };
}

} // namespace

// Records are appended and not replaced, so a second call on the same data would double them.
void addSampleRecords(SampleData& data, const SampleClock& clock)
{
    RecordBuilder builder(data, clock);
    builder.addEverydayWork();
    builder.addBatches();
    builder.addDeletedAndRestored();
    builder.addLatestWork();
    builder.addHiddenFiles();
    builder.addLiveSizes();
}

} // namespace corvane

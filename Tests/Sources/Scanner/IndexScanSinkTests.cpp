/*
 * Checks how finished scans are written into the change index, using a real index file that the
 * test and the sink both open. The sink pulls the entries of each set in chunks through a callback
 * and returns the number saved for each scope. The test then reads the records back through its
 * own connection.
 */
#include "Sources/Base/StoreLocation.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Scanner/Pairs/IndexScanSink.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

using namespace corvane;
using testing::ElementsAre;
using testing::Pair;

namespace {

class IndexScanSinkTest : public testing::Test {
protected:
    // Makes a complete set that delivers its entries in chunks of the given sizes. The number in
    // the name runs on across chunks, so no two paths of a set are equal.
    static ScanSetSave set(const std::string& scope, std::vector<std::size_t> chunks)
    {
        ScanSetSave save;
        save.record.scope = scope;
        save.record.olderKey = 10;
        save.record.newerKey = 20;
        save.record.method = ChangeSetRecord::Method::scan;
        save.record.status = ChangeSetRecord::Status::complete;
        save.entries = [chunks = std::move(chunks)](const ScanSetSave::Consumer& consumer) {
            std::size_t name = 0;
            for (const std::size_t size : chunks) {
                std::vector<ChangeEntry> entries(size);
                for (ChangeEntry& entry : entries)
                    entry.path = "/a/" + std::to_string(name++);
                consumer(std::move(entries));
            }
        };
        return save;
    }

    TestFolder folder;
    const std::string file = folder / "change-index.sqlite";
    // Declared before the sink, so that the index is opened first.
    ChangeIndexStore index{file};
    IndexScanSink sink{file};
};

TEST_F(IndexScanSinkTest, SavesSetsOfAnySize)
{
    BackupPoint older;
    older.date = platform::Time{10.5};
    older.lastEventID = 77;
    index.upsertBackups(10, older);
    // The chunks of 4000 and 6001 add up to 10'001 entries in one set. An empty set is saved as
    // well, with 0.
    EXPECT_THAT(*sink.save({set("/a", {4000, 6001}), set("/b", {}), set("/c", {10'000})}),
        ElementsAre(Pair("/a", 10'001), Pair("/b", 0), Pair("/c", 10'000)));
    const std::optional<ChangeSetRecord> saved = index.changeSetByNewerKey("/a", 20);
    EXPECT_EQ(saved->entryCount, 10'001);
    // The lower event comes from the older backup stored above. The newer one, key 20, is not in
    // the index, so there is no upper one.
    EXPECT_EQ(saved->lowerID, 77u);
    EXPECT_EQ(saved->upperID, std::nullopt);
    EXPECT_THAT(*sink.save({set("/a", {1}), set("/d", {1})}), ElementsAre(Pair("/d", 1))) << "a complete set stays";
}

TEST_F(IndexScanSinkTest, LeavesAnUnfinishedSetPending)
{
    ScanSetSave broken = set("/b", {});
    broken.entries = [](const ScanSetSave::Consumer&) { throw std::runtime_error("unreadable"); };
    // The first set is complete before the second one throws, and it stays so. The broken set
    // remains pending, which lets a later save fill it.
    EXPECT_THROW(sink.save({set("/a", {1}), broken}), std::runtime_error);
    EXPECT_EQ(index.changeSetByNewerKey("/a", 20)->status, ChangeSetRecord::Status::complete);
    EXPECT_EQ(index.changeSetByNewerKey("/b", 20)->status, ChangeSetRecord::Status::pending);
    EXPECT_THAT(*sink.save({set("/b", {1})}), ElementsAre(Pair("/b", 1)));
    EXPECT_TRUE(FileLock(StoreLocation::indexLockURL(file)).lock()) << "others may go on";
}

} // namespace

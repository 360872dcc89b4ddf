/*
 * Tests paths stored as a tree in an SQLite table, where a row holds one name and the ID of its
 * parent row. makeNode() inserts the rows that are missing, nodeID() only looks them up, and
 * path() joins the names from a row up to the top. The tests also undo or delete rows that the
 * tree has already used, since an ID it still remembered would then point to a wrong folder.
 */
#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using platform::Database;

namespace {

struct PathTreeTest : testing::Test {
    Database database{":memory:", Database::Access::readWrite, 100};
    PathTreeTest()
    {
        // This body runs after all members are built, so constructing a PathTree must not need its
        // tables. No foreign key guards parent, which lets a test insert damaged rows.
        database.execute("CREATE TABLE meta(value TEXT);"
                         "CREATE TABLE nodes(id INTEGER PRIMARY KEY, parent INTEGER NOT NULL, name TEXT NOT NULL,"
                         " UNIQUE(parent, name))");
    }
    PathTree tree{database, "nodes", "SELECT value FROM meta"};

    std::int64_t count() { return *database.integer("SELECT count(*) FROM nodes"); }
};

TEST_F(PathTreeTest, EveryPathComesBackAsItsBytes)
{
    // A path must come before those below it, as making /a/b would insert /a too and the lookup of
    // /a would no longer find nothing.
    for (const std::string path :
        {"", "/", "/a", "/a/b", "/a//b", "abc", "abc/d", "/A", "/\xC3\xA9", "/e\xCC\x81", "/\xFF\xFE/\n'\""}) {
        EXPECT_EQ(tree.nodeID(path), std::nullopt) << path;
        const PathTree::ID id = tree.makeNode(path);
        EXPECT_EQ(tree.nodeID(path), id);
        EXPECT_EQ(tree.makeNode(path), id);
        EXPECT_EQ(tree.path(id), path);
    }
    EXPECT_EQ(tree.path(0), "");
}

TEST_F(PathTreeTest, LookingForAPathInsertsNothingMakingItInsertsItsFolders)
{
    EXPECT_EQ(tree.nodeID("/a/b/c"), std::nullopt);
    EXPECT_EQ(count(), 0);
    const PathTree::ID id = tree.makeNode("/a/b/c");
    // One row for each of a, b and c, and one for the top.
    EXPECT_EQ(count(), 4);
    EXPECT_EQ(tree.entry(id).name, "c");
    EXPECT_EQ(tree.entry(id).parent, tree.nodeID("/a/b"));
}

TEST_F(PathTreeTest, RememberedFoldersAreForgottenWithTheirNodes)
{
    {
        platform::Transaction transaction(database);
        tree.checkGeneration();
        tree.makeNode("/a/b/c");
    } // rolled back
    // SQLite gives the rolled back IDs out again. The folder /a/b had ID 3, which is now /x/y, so
    // a remembered 3 would turn /a/b/d into /x/y/d.
    const PathTree::ID other = tree.makeNode("/x/y/z");
    EXPECT_EQ(tree.path(tree.makeNode("/a/b/d")), "/a/b/d");
    EXPECT_EQ(tree.path(other), "/x/y/z");

    // Another connection deletes the folder and its ID is used again.
    tree.checkGeneration();
    database.execute("DELETE FROM nodes WHERE name IN ('y', 'z'); INSERT INTO meta VALUES ('1')");
    tree.checkGeneration();
    EXPECT_EQ(tree.nodeID("/x/y/z"), std::nullopt);
    EXPECT_EQ(tree.path(tree.makeNode("/x/y/z")), "/x/y/z");
}

TEST_F(PathTreeTest, MoreFoldersThanItRemembers)
{
    platform::Transaction transaction(database);
    std::vector<PathTree::ID> ids;
    for (int folder = 0; folder < 20'100; ++folder)
        ids.push_back(tree.makeNode("/" + std::to_string(folder) + "/file"));
    // Should folder 0 have dropped out of memory by now, it must be found in the table.
    EXPECT_EQ(tree.nodeID("/0/file"), ids.front());
    EXPECT_EQ(tree.nodeID("/20099/file"), ids.back());
}

TEST_F(PathTreeTest, DamageIsNamed)
{
    const auto failure = [this](PathTree::ID id) {
        try {
            return tree.path(id);
        } catch (const platform::DatabaseError& error) {
            return std::string(error.what());
        }
    };
    EXPECT_EQ(failure(42), "nodes row 42 missing");
    // Each row is the other's parent, so a walk to the top would never end by itself.
    database.execute("INSERT INTO nodes VALUES (7, 8, 'a'), (8, 7, 'b')");
    EXPECT_THAT(failure(7), testing::EndsWith("has no top"));
    EXPECT_NO_THROW(database.execute("VACUUM")); // no statement was left in use
}

TEST_F(PathTreeTest, TextsMayStayBelowOneFolder)
{
    const PathTree::ID inside = tree.makeNode("/home/ann/a");
    const PathTree::ID outside = tree.makeNode("/home/bob/b");
    PathTree::Texts all(tree);
    EXPECT_EQ(all.directory(inside), "/home/ann/a");
    EXPECT_EQ(all.directory(outside), "/home/bob/b");
    EXPECT_EQ(all.directory(0), std::nullopt);

    // A seeded scope answers only for what lies below a seed, and the seed's text replaces the
    // path so far: /home/ann/a becomes ~/a. Folders above the seed get no answer either.
    PathTree::Texts below(tree, PathTree::Texts::Scope::seeded);
    below.seed(*tree.nodeID("/home/ann"), "~");
    EXPECT_EQ(below.directory(inside), "~/a");
    EXPECT_EQ(below.directory(outside), std::nullopt);
    EXPECT_EQ(below.directory(*tree.nodeID("/home")), std::nullopt);
}

TEST(SortByPath, IsTheOrderOfTheBytes)
{
    // The hyphen (0x2D) sorts before the slash (0x2F) and that before letters. Bytes from 0x80 up
    // come last, so they must be compared as unsigned.
    const std::vector<std::string> sorted{"", "/B", "/a", "/a-b", "/a/b", "/ab", "/z", "/\xC3\xA9", "/\xFF"};
    std::vector<std::string> rows(sorted.rbegin(), sorted.rend());
    sortByPath(rows, std::identity());
    EXPECT_EQ(rows, sorted);
}

} // namespace

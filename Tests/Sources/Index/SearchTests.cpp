/*
 * Checks that searching paths by a part of their name gives the same answer whichever way the
 * store finds it. The large test builds random paths, works out the expected matches with a plain
 * loop over them, and compares these with the store under several limits, with and without a name
 * index and in pages of different sizes. The smaller tests cover answers after later writes and
 * the rule for packages.
 */
#include "Sources/Base/FileExtension.h"
#include "Tests/Sources/Index/IndexTest.h"

#include <random>

namespace corvane {

using testing::ElementsAre;

namespace {

/// The ways to answer a search, forced by what the others may cost.
struct Way {
    const char* name;
    bool hasNameIndex;
    // Put into the store's searchLimits. With both numbers at 0 a search must still be answered in
    // full.
    PathSearch::Limits limits;
};
const Way ways[] = {
    {"name index", true, {100'000, 0}},
    {"walk", true, {0, 100'000}},
    {"name index without a limit", true, {0, 0}},
    {"walk without a name index", false, {100'000, 100'000}},
    {"every name", false, {100'000, 0}},
};

} // namespace

struct SearchTest : IndexTest {
    std::vector<PathMatch> findAll(ChangeIndexStore& store, const std::vector<std::string>& forms, std::int64_t page)
    {
        std::vector<PathMatch> found;
        std::optional<std::string> after;
        // Pages on from the last path until a page is empty; a short page doesn't end it. A search
        // that returned its starting path again would never finish.
        while (true) {
            const std::vector<PathMatch> matches = store.searchPaths(forms, after, page);
            if (matches.empty())
                return found;
            found.insert(found.end(), matches.begin(), matches.end());
            after = matches.back().path;
        }
    }
};

TEST_F(SearchTest, EveryWayFindsTheSameInTheSamePages)
{
    // The fixed seed and the plain remainder give the same paths on each run and platform; the
    // standard's distributions may differ between libraries.
    std::mt19937 random(11);
    const std::vector<std::string> names = {"abc", "ABC-x", "xabcx", "ab", "100% abc", "a_bc", "say \"abc\"", "\\abc",
        "Caf\xc3\xa9 abc", "Cafe\xcc\x81", "\xe6\x97\xa5\xe6\x9c\xac\xe8\xaa\x9e",
        "raw\xff"
        "abc",
        "Pack.app", "abc.pages"};
    struct Found {
        bool isFolder;
        bool isChanged;
    };
    // The map's byte order is also the order in which the matches are expected.
    std::map<std::string, Found> everything; // every path of the sets
    std::vector<ChangeEntry> entries;
    for (int index = 0; index < 400; ++index) {
        std::string path;
        for (std::size_t depth = random() % 4 + 1; depth > 0; --depth)
            path += "/" + names[random() % names.size()];
        if (everything.contains(path))
            continue;
        ChangeEntry made = random() % 3 == 0 ? folderEntry(path) : entry(path);
        everything[path] = {made.isDirectory, true};
        entries.push_back(made);
    }
    // Folders that no set names: only packages are found, by what changed inside.
    for (const ChangeEntry& item : entries) {
        // Goes up to the top folder: "/Pack.app/ab/abc" adds "/Pack.app/ab" and "/Pack.app".
        // try_emplace leaves a folder alone that has an entry of its own.
        for (std::string path = item.path; path.rfind('/') != 0;) {
            path.resize(path.rfind('/'));
            everything.try_emplace(path, Found{true, isPackageExtension(path.substr(path.rfind('/') + 1))});
        }
    }

    const std::vector<std::vector<std::string>> searches = {{"abc"}, {"ABC"}, {"ab"}, {"caf\xc3\xa9", "cafe\xcc\x81"},
        {"0% a"}, {"_b"}, {"a_bc"}, {"\"abc\""}, {"\\abc"}, {"\xe6\x9c\xac\xe8\xaa\x9e"},
        {"\xe6\x97\xa5\xe6\x9c\xac\xe8\xaa\x9e"}, {"pack", ""}, {"none such"}, {""}, {"abcabc"}};
    for (const Way& way : ways) {
        file = folder / way.name;
        ChangeIndexStore store(file, {.nameIndex = way.hasNameIndex});
        store.collectsPathsAfterWrites = false;
        store.searchLimits = way.limits;
        // The entries of a failed set are not in everything, so a search that returned them would
        // fail the comparison.
        ChangeSetRecord failed = set(2, 3);
        failed.status = Status::failed;
        store.replaceSet(failed, {entry("/abc/failed abc")});
        store.replaceSet(set(1, 2), entries);
        // Makes sure that there are enough matches for pages of 1 and 7 to be put together from
        // many parts.
        ASSERT_GT(findAll(store, {"abc"}, 2000).size(), 100u);
        for (const std::vector<std::string>& forms : searches) {
            std::vector<PathMatch> expected;
            for (const auto& [path, found] : everything) {
                // Only A to Z are lowered; accented letters keep their bytes. That is why the
                // search for the word with an accent passes both its composed and its decomposed
                // form.
                const auto lowered = [](std::string text) {
                    for (char& letter : text)
                        letter = letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter;
                    return text;
                };
                const std::string name = lowered(path.substr(path.rfind('/') + 1));
                // An empty form is left out, since find would see it in each name. So {"pack", ""}
                // finds what "pack" finds, and {""} finds nothing.
                const bool matches = std::ranges::any_of(forms,
                    [&](const std::string& form) { return !form.empty() && name.find(lowered(form)) != name.npos; });
                if (matches && found.isChanged)
                    expected.push_back({path, found.isFolder});
            }
            for (const std::int64_t page : {1, 7, 2000})
                EXPECT_EQ(findAll(store, forms, page), expected) << way.name << ": " << forms[0];
            EXPECT_THAT(store.searchPaths(forms, std::nullopt, 0), ElementsAre());
        }
    }
}

TEST_F(SearchTest, AnAnswerLastsUntilAnyoneWrites)
{
    ChangeIndexStore store(file);
    ChangeIndexStore other(file);
    store.replaceSet(set(1, 2), {entry("/one needle")});
    EXPECT_THAT(store.searchPathStrings("needle", 10), ElementsAre("/one needle"));
    // The write comes from another store, so the first can't rely on its own writes alone to know
    // that an answer is out of date.
    other.replaceSet(set(2, 3), {entry("/two needles")});
    EXPECT_THAT(store.searchPathStrings("needle", 10), ElementsAre("/one needle", "/two needles"));
    store.deleteSets("/home", {3});
    EXPECT_THAT(store.searchPathStrings("needle", 10), ElementsAre("/two needles"));
    EXPECT_THAT(store.searchPathStrings("", 10), ElementsAre());
}

TEST_F(SearchTest, PackagesCountByWhatChangedInside)
{
    ChangeIndexStore store(file);
    // Only the first package counts: the second has just a metadata change inside, the third is
    // known from unitContents alone, and the last folder has no package extension although its
    // name matches.
    store.replaceSet(
        set(1, 2), {entry("/x/Changed.app/a"), entry("/x/Touched.app/a", Change::metadata),
                       entry("/x/Listed.app/a", Change::added, Evidence::unitContents), entry("/x/app/a")});
    EXPECT_THAT(store.searchPaths({"app"}, std::nullopt, 10), ElementsAre(PathMatch{"/x/Changed.app", true}));
}

} // namespace corvane

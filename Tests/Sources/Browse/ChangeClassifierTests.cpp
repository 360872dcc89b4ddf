/*
 * Checks what decides whether a change is hidden. FinderVisibility judges by dots in names, hidden
 * flags and packages, here on a made-up file system; ChangeClassifier lets the choices in
 * FolderOverrides go before that. The tests compare each Placement as a text from told(), which
 * names the reason and the path it comes from. The last tests store the choices as text and read
 * them back, with paths that are not valid UTF-8 among them.
 */
#include "Sources/Browse/Visibility/ChangeClassifier.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

using namespace corvane;
using testing::ElementsAre;
using Kind = HiddenReason::Kind;

namespace {

const std::string home = "/Users/a";

/// Folders and files that a test names, some with the hidden flag or taken for packages; it counts the questions.
class NamedItems final : public FileSystemProbe {
public:
    // A path without an entry answers with nothing, as if it were not there.
    std::map<std::string, FinderFlags> items;
    std::set<std::string> packages;
    // Counts the calls of finderFlags() alone, enough to tell whether an answer came from memory.
    int questions = 0;

    std::optional<FileStat> stat(const std::string&) override { return std::nullopt; }
    std::optional<std::vector<std::string>> contentsOfDirectory(const std::string&) override { return std::nullopt; }
    std::optional<FinderFlags> finderFlags(const std::string& path) override
    {
        ++questions;
        const auto found = items.find(path);
        return found == items.end() ? std::nullopt : std::optional(found->second);
    }
    bool isPackage(const std::string& path) override { return packages.contains(path); }
};

std::string told(const Placement& placement)
{
    // The kind is used as an index, so these texts have to stand in the order of
    // HiddenReason::Kind, and a new kind needs a text here.
    const char* kinds[] = {"dot ", "flag ", "choice "};
    std::string text;
    if (placement.hidden)
        text += kinds[static_cast<int>(placement.hidden->kind)] + placement.hidden->path;
    // The parts are simply joined, so an expected text that begins with a space belongs to a
    // placement that is not hidden.
    if (placement.package)
        text += " in " + *placement.package;
    if (placement.shownByChoice)
        text += " shown by " + *placement.shownByChoice;
    return text;
}

} // namespace

TEST(FinderVisibility, HidesByNameAndFlagFromTheOutermostFolderOn)
{
    const auto files = std::make_shared<NamedItems>();
    // The first flag is true for the folders in these samples, the second is isHidden. Gone itself
    // has no entry, only the file in it.
    files->items = {{home + "/Library", {true, true}}, {home + "/Documents", {true, false}},
        {home + "/Documents/flagged.txt", {false, true}}, {home + "/Documents/Odd", {true, false}},
        {home + "/Gone/flagged.txt", {false, true}}};
    files->packages = {home + "/Documents/Odd"};
    FinderVisibility finder(home, files);
    // The outermost reason is the one told: a file deep in .config names .config, one in
    // Library/Caches names Library. Library/Mobile Documents stays in view although Library is
    // flagged. The flag of the file in Gone has no effect, as its folder is not found. Tool.app
    // counts as a package by its name alone, and the package inside it is not mentioned.
    const struct {
        std::string path;
        bool isFolder;
        std::string told;
    } cases[] = {
        {"/", true, ""},
        {home, true, ""},
        {"plain", false, ""},
        {home + "/.config/a/b.txt", false, "dot " + home + "/.config"},
        {home + "/Documents/.DS_Store", false, "dot " + home + "/Documents/.DS_Store"},
        {home + "/Documents/flagged.txt", false, "flag " + home + "/Documents/flagged.txt"},
        {home + "/Documents/a.txt", false, ""},
        {home + "/Documents/Odd/a.txt", false, " in " + home + "/Documents/Odd"},
        {home + "/Gone/flagged.txt", false, ""},
        {home + "/Library/Caches/x", false, "flag " + home + "/Library"},
        {home + "/Library/Mobile Documents/a.txt", false, ""},
        {home + "/Library/Mobile Documents", true, ""},
        {home + "/Apps/Tool.app/In.app/x", false, " in " + home + "/Apps/Tool.app"},
        {"/Applications/Tool.app/Contents/Info.plist", false, " in /Applications/Tool.app"},
    };
    // The binding hides the function of the same name, hence the leading colons.
    for (const auto& [path, isFolder, told] : cases)
        EXPECT_EQ(::told(finder.placement(path, isFolder)), told) << path;
}

TEST(FinderVisibility, LooksAtAFolderOnceUntilItChanges)
{
    const auto files = std::make_shared<NamedItems>();
    files->items = {{home + "/D", {true, false}}};
    FinderVisibility finder(home, files);
    finder.placement(home + "/D", true);
    // The second question is answered from memory, so the count stays at 1.
    finder.placement(home + "/D", true);
    EXPECT_EQ(files->questions, 1);
    EXPECT_FALSE(finder.revalidate());
    // The new flag has no effect until revalidate() looks again; it returns true when something
    // differs, and only then does the placement change.
    files->items[home + "/D"].isHidden = true;
    EXPECT_EQ(told(finder.placement(home + "/D", true)), "");
    EXPECT_TRUE(finder.revalidate());
    EXPECT_EQ(told(finder.placement(home + "/D", true)), "flag " + home + "/D");

    // With 0 as the last argument, asking about a second folder makes the next revalidate() return
    // true although no item changed in between; the one after it is quiet again.
    FinderVisibility forgetful(home, files, 0);
    forgetful.placement(home + "/D", true);
    EXPECT_FALSE(forgetful.revalidate());
    forgetful.placement(home + "/E", true);
    EXPECT_TRUE(forgetful.revalidate());
    EXPECT_FALSE(forgetful.revalidate());
}

TEST(ChangeClassifier, TheNearestChoiceHoldsAndAFilesOwnAlways)
{
    FolderOverrides overrides;
    overrides.setFolderSetting("/A", ChangeVisibility::hidden);
    overrides.setFolderSetting("/A/B", ChangeVisibility::shown);
    overrides.setFileSetting("/A/b", ChangeVisibility::shown);
    overrides.setFolderSetting("/C", ChangeVisibility::shown);
    const ChangeClassifier classifier(home, overrides);
    // Folders match by whole names, so /Ad is not in /A. The choice for /A/B is nearer to /A/B/c
    // than that for /A. The one for the file /A/b holds for that path alone, so /A/b/c falls back
    // to /A. "shown by" appears only where a choice brings back something otherwise hidden, as in
    // /C/.b/c but not /C/a.
    const std::pair<const char*, const char*> cases[] = {
        {"/A", "choice /A"},
        {"/A/d", "choice /A"},
        {"/Ad", ""},
        {"/A/B/c", ""},
        {"/A/b", ""},
        {"/A/b/c", "choice /A"},
        {"/C/a", ""},
        {"/C/.b/c", " shown by /C"},
        {"/.x", "dot /.x"},
    };
    for (const auto& [path, told] : cases)
        EXPECT_EQ(::told(classifier.placement(path, false)), told) << path;

    // Setting nothing removes the choice, so /A/d falls through to the one for the root.
    overrides.setFolderSetting("/A", std::nullopt);
    overrides.setFolderSetting("/", ChangeVisibility::hidden);
    EXPECT_EQ(overrides.matchingFolder("/A/d"), FolderOverrides::Choice("/", ChangeVisibility::hidden));
    // A path can have a choice as a folder and another as a file; both are kept, and the folder is
    // listed first.
    overrides.setFolderSetting("/A/b", ChangeVisibility::hidden);
    std::vector<std::string> listed;
    for (const FolderOverrides::Entry& entry : overrides.entries())
        listed.push_back(entry.path + (entry.isFile ? " file" : ""));
    EXPECT_THAT(listed, ElementsAre("/", "/A/B", "/A/b", "/A/b file", "/C"));
    EXPECT_FALSE(FolderOverrides::isOverridableFolder(home, home));
    EXPECT_TRUE(FolderOverrides::isOverridableFolder(home + "/x", home));
}

TEST(ChangeClassifier, WhatMovesOutOfSightStaysInView)
{
    // A change that moved is judged by where it came from. The path in .Trash is hidden by its
    // dot, but a file from Documents stays in view there, while one from a hidden place stays
    // hidden.
    FolderOverrides overrides;
    overrides.setFolderSetting(home + "/Private", ChangeVisibility::hidden);
    const ChangeClassifier classifier(home, overrides);
    const struct {
        std::string from;
        bool isHidden;
    } cases[] = {
        {home + "/Documents/a.txt", false},
        {home + "/.cache/a.txt", true},
        {home + "/Private/a.txt", true},
    };
    for (const auto& [from, isHidden] : cases) {
        BrowseChange change;
        change.path = home + "/.Trash/a.txt";
        change.kind = BrowseChange::Kind::added;
        change.movedFrom = from;
        EXPECT_EQ(classifier.apply(change).isHidden(), isHidden) << from;
        EXPECT_TRUE(classifier.isHidden(change.path, false));
    }
}

TEST(FolderOverrides, HoldForAnyBytesAndForEitherSpellingOfAnAccent)
{
    FolderOverrides overrides;
    // The byte FC alone is not valid UTF-8, and the literal %41 must not come back as "A"; both
    // have to survive the trip through text.
    overrides.setFolderSetting("/M\xFCnze 100%41", ChangeVisibility::hidden);
    overrides.setFolderSetting("/Caf\u00E9", ChangeVisibility::hidden);
    overrides = FolderOverrides::decoded(overrides.encoded());
    using Choice = FolderOverrides::Choice;
    EXPECT_EQ(overrides.choice("/M\xFCnze 100%41/a"), Choice("/M\xFCnze 100%41", ChangeVisibility::hidden));
    // Another invalid byte is another path, so such bytes may not be merged into one replacement
    // character.
    EXPECT_EQ(overrides.choice("/M\xF6nze 100%41/a"), std::nullopt);
    // Stored with one accented letter, asked for with a letter and a combining accent: the choice
    // is found and names the path in the spelling of the question. Below, the other spelling also
    // removes it.
    EXPECT_EQ(overrides.choice("/Cafe\u0301/\xFF"), Choice("/Cafe\u0301", ChangeVisibility::hidden));

    overrides.setFolderSetting("/Cafe\u0301", std::nullopt);
    EXPECT_EQ(overrides.choice("/Caf\u00E9/a"), std::nullopt);
}

TEST(FolderOverrides, AreStoredAsTextAndReadBackWhole)
{
    FolderOverrides overrides;
    overrides.setFolderSetting("/A \"b\"", ChangeVisibility::hidden);
    overrides.setFileSetting("/é", ChangeVisibility::shown);
    // In the text, shown is written as "mine" and hidden as "background". Stored choices depend on
    // these words, so "shown" is refused below.
    EXPECT_EQ(overrides.encoded(), R"({"files":{"/é":"mine"},"folders":{"/A \"b\"":"background"}})");
    EXPECT_EQ(FolderOverrides::decoded(overrides.encoded()), overrides);
    // "files" may be left out, "folders" may not: {} is among the texts that throw.
    EXPECT_EQ(FolderOverrides::decoded(R"({"folders":{}})"), FolderOverrides());
    for (const char* text : {"", "[]", "{}", R"({"folders":[]})", R"({"folders":{"/a":"shown"}})",
             R"({"folders":{"/a":1}})", R"({"folders":{},"files":{"/a":"x"}})"})
        EXPECT_THROW(FolderOverrides::decoded(text), FolderOverrides::DecodingError) << text;
}

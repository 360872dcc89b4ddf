/*
 * Drives the list of changes in a sample window with keys, clicks, scrolling and screen reader
 * actions, and checks both what the window shows and the state of its model. ListWindow opens the
 * section with all changes and puts the focus in the list, which the key presses rely on.
 * NamedFilesBrowser replaces the sample data with names that a test picks. Selections are compared
 * by row ID, such as "pending:" and a path for a change, or "pending|hidden" for the row that
 * holds hidden changes.
 */
#include "Corvane/Browser/Changes/ChangeInspector.h"
#include "Corvane/Browser/Changes/ChangeRow.h"
#include "Corvane/Browser/Changes/FolderRows.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Corvane/Browser/Window/SampleWindow.h"

#include <cstdlib>
#include <mutex>

namespace corvane::samples {
namespace {

using namespace platform::ui;
using testing::Contains;
using testing::HasSubstr;

/// Lists one backup with the files that the test names, all in the home folder.
class NamedFilesBrowser final : public FixtureBrowser {
public:
    explicit NamedFilesBrowser(std::vector<std::string> names) : names_(std::move(names)) {}

    void prepend(const std::string& name)
    {
        // Guards the names against a load that reads them while a test adds one.
        const std::lock_guard guard(lock_);
        names_.insert(names_.begin(), name);
    }

    // Answers whatever the query asks with the same single group, its changes in the order of the
    // names.
    ChangeListing changes(const ChangeQuery&) override
    {
        const BrowseBackup backup = BrowseBackup::forKey(1'791'000'000, BackupTrust::exact);
        const std::lock_guard guard(lock_);
        std::vector<BrowseChange> changes;
        for (const std::string& name : names_)
            changes.push_back({.path = home + name, .backupID = backup.id});
        // The one hidden addition gives the group a hidden row; expanding it leads to hiddenLevel,
        // which fails. The 7 appears in the title of the link to older backups.
        return {{ChangeGroup(backup, backup.trust, std::move(changes), {}, HiddenSection({.added = 1}))}, false, 7};
    }

    ChangeLevel hiddenLevel(
        const ChangeGroup::Header&, const ChangeQuery&, const std::optional<std::string>&, std::int64_t) override
    {
        throw std::runtime_error("disk I/O error");
    }

private:
    std::mutex lock_;
    std::vector<std::string> names_;
};

struct ListWindow : SampleWindow {
    explicit ListWindow(std::shared_ptr<FixtureBrowser> browsing = std::make_shared<FixtureBrowser>())
        : SampleWindow(std::move(browsing))
    {
        show(allChanges);
        shown.click(listCorner); // on the first header, for the focus
    }

    // Needs a selection: value() throws if there is none.
    const std::string& selection() const { return model->selection->value(); }

    static constexpr Point listCorner{500, 60};
};

TEST(ChangeList, IsWorkedWithTheKeyboardAlone)
{
    SampleWindow window;
    window.shown.type({Key::tab});
    window.shown.type({Key::down});
    ASSERT_EQ(*window.model->section, allChanges);
    window.settle();
    window.shown.type({.key = {"f"}, .command = true});
    window.shown.type({Key::tab}); // from the search field to the main menu's button
    window.shown.type({Key::tab});
    // The assertion also ends the loop: if Down is no longer handled before a hidden row is
    // reached, the test fails instead of running forever.
    while (!window.model->selection->value().ends_with("|hidden"))
        ASSERT_TRUE(window.shown.type({Key::down}));

    window.shown.type({Key::right});
    EXPECT_THAT(window.shown.spoken(), HasSubstr("expanded"));
    // The rows of the level arrive after the row has expanded, so Down has to wait for them to
    // land on the first one.
    window.waitFor([&] { return !window.isLoadingLevel(); });
    window.shown.type({Key::down});
    EXPECT_EQ(*window.model->selection, "pending:" + home + ".zsh_history");

    window.shown.type({Key::enter});
    EXPECT_EQ(window.model->windowTitle(), ".zsh_history");
    window.shown.size();
    window.shown.type({.key = Key::left, .option = true});
    ASSERT_TRUE(window.model->mode->isList());

    window.shown.type({Key::left}); // the list has the focus again
    // Left on a row inside the level goes to the row that holds it, and Space then collapses that
    // row.
    EXPECT_EQ(*window.model->selection, "pending|hidden");
    window.shown.type({Key::space});
    EXPECT_TRUE(window.model->expanded->empty());
}

TEST(ChangeList, ShowsEveryNameAsPlainTextAndOpensItsHistory)
{
    // Names that could be taken for something else: the bar also used in row IDs, markup, format
    // specifiers, a line break, right-to-left text and bytes that are not valid UTF-8.
    const std::vector<std::string> names{"plan|more", "plan|note", "<img src=x> &amp; &b", "%@ %lld %n", "two\nlines",
        std::string(255, 'W'), "تقرير 2026.pdf", "caf\xE9\xFF.txt"};
    ListWindow window(std::make_shared<NamedFilesBrowser>(names));
    for (const std::string& name : names) {
        SCOPED_TRACE(name);
        window.select(name);
        EXPECT_EQ(window.shown.only<ChangeInspector>().change.name(), name);
        EXPECT_THAT(window.shown.texts(), Contains(name));
        // Puts the focus back in the list without changing the selection, so that Enter opens the
        // history of the name just selected.
        window.shown.click(ListWindow::listCorner);
        window.shown.type({Key::enter});
        EXPECT_EQ(window.model->mode->path, home + name);
        window.model->leaveFileHistory();
    }
    if (const char* folder = std::getenv("CORVANE_PICTURES"))
        window.shown.save(platform::concat(folder, "/odd-names.png"));
    // The name of 255 wide letters must not stretch the window.
    EXPECT_EQ(window.shown.size(), (Size{1120, 720}));
}

TEST(ChangeList, ALevelThatCannotBeReadSaysSoAndCannotBeSelected)
{
    ListWindow window(std::make_shared<NamedFilesBrowser>(std::vector<std::string>{"a"}));
    window.shown.type({Key::down});
    window.shown.type({Key::right});
    window.waitFor([&] { return window.shown.hasText("Can’t be read: disk I/O error"); });
    // The error message is not a stop for the keys, so Down goes from the hidden row straight to
    // the link below it.
    window.shown.type({Key::down});
    EXPECT_EQ(window.selection(), ChangeRows::olderBackupsID);
}

TEST(ChangeList, EachUseOfTheOlderBackupsLinkCountsOnce)
{
    ListWindow window(std::make_shared<NamedFilesBrowser>(std::vector<std::string>{"a"}));
    const Rect link = window.shown.frameOf("Show Older Backups (7 more)");
    const Point title{link.x + 30, link.center().y};
    // Each use adds 50. The first click leads to 100, the double click to 150 because its two
    // clicks count as one use, and Space and Enter bring it to 250.
    window.shown.click(title);
    EXPECT_EQ(*window.model->backupLimit, 100);
    window.shown.doubleClick(title);
    EXPECT_EQ(*window.model->backupLimit, 150);
    window.shown.type({Key::end});
    window.shown.type({Key::space});
    window.shown.type({Key::enter});
    EXPECT_EQ(*window.model->backupLimit, 250);
}

TEST(ChangeList, ARefreshKeepsThePlaceAndTheSelection)
{
    std::vector<std::string> names;
    for (int index = 0; index < 300; ++index)
        names.push_back(platform::concat("folder ", index, "/file ", index));
    const auto source = std::make_shared<NamedFilesBrowser>(names);
    ListWindow window(source);
    const std::string selected = window.selection();
    window.shown.scroll({500, 300}, 4000);
    const std::vector<ChangeRow> before = window.shown.all<ChangeRow>();
    // The row is found by its spoken name, made of the file name, the folder as displayed and the
    // kind of change. The menu is opened before the refresh so that its actions date from the old
    // rows.
    const MenuItems openMenu = window.shown.menu(platform::concat(before[3].change.name(), ", ",
        before[3].text.pathDisplay(before[3].change.path.substr(0, before[3].change.path.rfind('/'))), ", Changed"));

    source->prepend("new/file");
    window.model->refreshQuietly();
    window.waitFor([&] { return (*window.model->listing)->shownCount() == 301; });
    // These are the rows in sight, not all 300. The new file goes in above them, so equality means
    // the list made up for the added row instead of moving down by one.
    EXPECT_EQ(window.shown.all<ChangeRow>(), before);
    EXPECT_EQ(window.selection(), selected);

    openMenu.front().action(); // a menu that opened before the refresh still acts on its own row
    EXPECT_EQ(window.model->overrides->fileSetting(before[3].change.path), ChangeVisibility::hidden);
}

TEST(ChangeList, AnotherSectionOpensWithItsSelectionInSight)
{
    ListWindow window;
    // Scrolls far past the end, so that a position carried over to the next section could leave
    // its selection out of sight.
    window.shown.scroll({500, 300}, 1e6);
    window.show(BrowserSection::location(home + "Documents"));
    const BrowseChange selected = window.model->resolvedSelection->value().change;
    EXPECT_THAT(window.shown.all<ChangeRow>(), Contains(testing::Field(&ChangeRow::change, selected)));
    window.shown.type({Key::down}); // the list still has the focus
    EXPECT_NE(window.selection(), selected.id());
}

TEST(ChangeList, FolderRowsOpenByTheirChevronAndByAScreenReader)
{
    ListWindow window;
    window.model->revealBackup((*window.model->listing)->groups[3].changes().front().backupID.value());
    const std::string name = "Desktop › Scans, 14 added, 14 changes";
    const Rect row = window.shown.frameOf(name);
    // The chevron sits 12 from the left edge and 14 above the middle of the row.
    window.shown.click({row.x + 12, row.center().y - 14});
    EXPECT_TRUE(window.shown.hasText("scan-014.jpg"));
    window.shown.perform(name, "Collapse");
    EXPECT_FALSE(window.shown.hasText("scan-014.jpg"));
}

} // namespace
} // namespace corvane::samples

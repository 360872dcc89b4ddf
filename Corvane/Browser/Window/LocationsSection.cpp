/*
 * Turns the model's locations, pinned folders and sidebar error into the rows of one list section,
 * and builds the menus that go with it. `locationsSection` adds the rows in that order and puts
 * `AddFolderMenu` into the header, whose items come from `addFolderItems`. `locationMenu` serves
 * both kinds of row and works out from the path what applies. Rows and menus take their content
 * from the model when they are built, and actions that change the pins go back to the model or to
 * the folder dialog.
 */
#include "Corvane/Browser/Window/LocationsSection.h"

#include "Corvane/Browser/Changes/PinFolderDialog.h"
#include "Corvane/Browser/Changes/ShowChanges.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/SidebarLabel.h"
#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {
namespace {

// Matches whole paths only: with the home "/Users/ada", "/Users/ada/Music" gives "music.note", but
// "/Users/ada/Music/Live" gives "folder". `home` must come without a trailing slash.
const char* suggestionSymbol(const std::string& path, const std::string& home)
{
    constexpr std::pair<const char*, const char*> symbols[] = {
        {"Desktop", "menubar.dock.rectangle"},
        {"Documents", "doc"},
        {"Downloads", "arrow.down.circle"},
        {"Pictures", "photo"},
        {"Movies", "film"},
        {"Music", "music.note"},
        {"Library/Mobile Documents/com~apple~CloudDocs", "icloud"},
    };
    for (const auto& [folder, symbol] : symbols) {
        if (path == home + "/" + folder)
            return symbol;
    }
    return "folder";
}

// At the pin limit the suggestions and the dialog item stay in the menu but are disabled, below a
// note about the limit.
MenuItems addFolderItems(const std::shared_ptr<BrowserModel>& model)
{
    const bool isFull = model->pinned->isFull();
    MenuItems items;
    if (isFull)
        items = {menuText(pinLimitNote()), separator()};
    const BrowserText text = model->text();
    for (const std::string& path : model->pinStates->suggestions) {
        // The action holds its own copy of `path`, because it runs after this loop, when the
        // suggestions may have changed.
        items.push_back({.title = text.locationName(path),
            .action = [model, path] { model->pinFolder(path); },
            .symbol = suggestionSymbol(path, model->home),
            .isEnabled = !isFull});
    }
    if (!model->pinStates->suggestions.empty())
        items.push_back(separator());
    // tr: Item of the sidebar's + menu that opens a folder dialog.
    items.push_back({.title = UILanguage::localized("Other Folder…"),
        .action = [model] { PinFolderDialog::present(model); },
        .symbol = "folder",
        .isEnabled = !isFull});
    return items;
}

struct AddFolderMenu {
    std::shared_ptr<BrowserModel> model;
    bool isShown = false; // it also shows while it has the keyboard focus

    Element body() const
    {
        const auto hasFocus = state(false);
        // tr: Tooltip and screen reader name of the + beside Locations in the sidebar.
        const std::string name = UILanguage::localized("Add Folder");
        // The button is faded rather than left out, so that the keyboard focus can still reach it
        // and make it visible.
        return Menu(Symbol("plus") | font(11, Weight::semibold) | foreground(Color::secondary) | frame(16, 14),
                   [this] { return addFolderItems(model); }) |
               plainButtons() | onFocusWithin([hasFocus](bool isFocused) { hasFocus = isFocused; }) | tooltip(name) |
               speech({.label = name}) | opacity(isShown || hasFocus ? 1 : 0, 0.15);
    }
};

struct PinnedLocationRow {
    PinnedFolders::Row row;
    bool gone = false;
    std::string path; // in its short form: "~/Documents"

    Element body() const
    {
        std::string help = path;
        std::string spoken = row.name + (row.parent ? ", " + *row.parent : "");
        // A folder that is present is spoken with its parent, as in "Invoices, Documents". For a
        // missing one the note takes the parent's place, and the tooltip still tells the path.
        if (gone) {
            // tr: Tooltip of a pinned folder in the sidebar that is no longer on this Mac. %@: its path, such as
            // “~/Documents/Invoices 2024”.
            help = UILanguage::localized({"Not on this Mac · %@", path});
            // tr: VoiceOver label of a pinned folder in the sidebar that is no longer on this Mac. %@: its name.
            spoken = UILanguage::localized({"%@, not on this Mac", row.name});
        }
        const Element title = HStack({.spacing = 5},
            {
                Text(row.name) | layoutPriority(1),
                when(row.parent,
                    [](const std::string& parent) { return Text(parent) | font(12) | foreground(Color::tertiary); }),
            });
        return sidebarLabel(title, "folder") | opacity(gone ? 0.45 : 1) | tooltip(help) |
               speech({.label = spoken, .children = Speech::Children::combined});
    }
};

// With the home "/Users/ada", "/Users/ada/Documents" loses its first 10 characters and becomes
// "~/Documents". A home of "/" is excluded, as cutting one character would turn "/Documents" into
// "~Documents".
std::string abbreviatingHome(const std::string& path, const std::string& home)
{
    return home != "/" && JournalPath::isDescendant(path, home) ? "~" + path.substr(home.size()) : path;
}

} // namespace

std::optional<ListSection> locationsSection(const std::shared_ptr<BrowserModel>& model, bool showsAddButton)
{
    const BrowserText text = model->text();
    std::vector<std::pair<std::string, Element>> rows;
    for (const BrowseLocation& location : *model->locations) {
        rows.emplace_back(
            location.path, sidebarLabel(Text(location.name), location.path == text.homeDirectory ? "house" : "folder") |
                               tooltip(text.pathDisplay(location.path)));
    }
    for (const PinnedFolders::Row& row :
        model->pinned->rows([&](const std::string& path) { return text.locationName(path); })) {
        // A folder that became a location after it was pinned is listed once.
        if (std::ranges::count(*model->locations, row.path, &BrowseLocation::path) == 0)
            rows.emplace_back(row.path, PinnedLocationRow{row, model->pinStates->gone.contains(row.path),
                                            abbreviatingHome(row.path, text.homeDirectory)});
    }
    // The error is added below the rows instead of replacing them, and before the check for no
    // rows, so the section also appears when an error is all there is to show.
    if (const std::optional<std::string>& error = model->sidebarError) {
        rows.emplace_back("",
            sidebarLabel(Text(UILanguage::localized("Can’t be read")), "exclamationmark.triangle", Color::secondary) |
                foreground(Color::secondary) | tooltip(*error) | speech({.hint = *error}));
    }
    // Without a section there is no header either, and so no + menu.
    if (rows.empty())
        return std::nullopt;
    const Element header = HStack(
        // tr: Header of the sidebar's section with folders.
        {.spacing = 4}, {Text(UILanguage::localized("Locations")), Spacer(4), AddFolderMenu{model, showsAddButton}});
    return ListSection{"locations", header, fixedRows(std::move(rows))};
}

MenuItems locationMenu(const std::shared_ptr<BrowserModel>& model, const std::string& path)
{
    MenuItems items;
    // This group is assigned, not appended, so it has to stay the first. Each optional group
    // brings its own trailing separator; since "Add Folder…" always follows, the menu never ends
    // in one.
    if (!model->pinStates->gone.contains(path))
        items = {
            {.title = UILanguage::localized("Show in Finder"), .action = [path] { revealFile(path); }}, separator()};
    if (model->pinned->contains(path))
        append(items, {{.title = UILanguage::localized("Remove from Sidebar"),
                           .action = [model, path] { model->unpinFolder(path); }},
                          separator()});
    // tr: Item of a location's context menu that opens a folder dialog.
    items.push_back({.title = UILanguage::localized("Add Folder…"),
        .action = [model] { PinFolderDialog::present(model); },
        .isEnabled = !model->pinned->isFull()});
    return items;
}

} // namespace corvane

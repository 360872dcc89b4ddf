/*
 * Shows a sample window for browsing backups, filled with invented changes instead of real ones.
 * browser() makes one Model and presets it, and Browser hands the same pointer to the sidebar, the
 * inspector and the find sheet. The views don't call each other: controls are bound to the model's
 * observed fields, and what one writes another reads. The search text thus filters the list, the
 * selection decides what the inspector shows, and two flags open the inspector and the sheet.
 */
#include "Examples/Showpiece/Samples.h"
#include "Platform/Interface/Desktop/MainMenu.h"
#include "Platform/Interface/Views.h"

#include <algorithm>

using namespace platform::ui;

namespace showpiece {
namespace {

struct Change {
    // Backup and position, as in "1:2". It has to be unique across all backups, because one
    // selection serves the whole list.
    std::string id;
    std::string name;
    std::string folder;
    std::string kind;
    // Ready-made text, not a point in time; nothing sorts by it.
    std::string time;
    std::string symbol;
};

struct Backup {
    std::string id;
    std::string title;
    std::vector<Change> changes;
};

// Uses no chance and no clock, so each call gives the same data. The five backups hold 4, 11, 18,
// 25 and 32 changes, 90 in all, which shows both short and long sections.
std::vector<Backup> invent()
{
    const char* const names[] = {"Rental agreement.pdf", "Budget 2024.xlsx", "Letter to the landlord.docx",
        "IMG_2041.heic", "Garden plan.pages", "Notes on the trip through the Alps and back again by train.md",
        "Invoice 1043.pdf"};
    const char* const folders[] = {"~/Documents/Flat", "~/Documents/Money/2024", "~/Desktop", "~/Pictures/Summer"};
    const char* const kinds[] = {"Added", "Changed", "Deleted", "Moved"};
    const char* const titles[] = {
        "Not backed up yet", "Today, 14:10", "Today, 13:09", "Yesterday, 22:41", "Monday, 9:30"};
    std::vector<Backup> backups;
    // The count has to match the titles above, and the window's subtitle states it as fixed text.
    for (int backup = 0; backup < 5; ++backup) {
        backups.push_back({"b" + std::to_string(backup), titles[backup], {}});
        for (int index = 0; index < 4 + backup * 7; ++index) {
            // One number picks all the fields. For backup 1 and index 2 it is 13: name 13 % 7 = 6,
            // "Invoice 1043.pdf"; folder and kind 13 % 4 = 1, "~/Documents/Money/2024" and
            // "Changed"; time 9 + 0 and 10 + 13, "9:23". Hours run from 9 to 21 and minutes from
            // 10 to 59, so no minute needs a leading zero. Names go through all seven before one
            // comes again, while a folder goes with the same kind throughout.
            const int mix = index * 5 + backup * 3;
            const std::string name = names[mix % 7];
            backups.back().changes.push_back({std::to_string(backup) + ":" + std::to_string(index), name,
                folders[mix % 4], kinds[mix % 4], std::to_string(9 + mix % 13) + ":" + std::to_string(10 + mix % 50),
                name.find("IMG") == 0 ? "photo" : "doc.text"});
        }
    }
    return backups;
}

// The state that all views share. They bind to its fields by member pointer and hold it by shared
// pointer, so it lives as long as any of them.
struct Model {
    // Has to be the ID of a row in Sidebar for that row to be selected at the start.
    platform::Observed<std::optional<std::string>> section{std::optional<std::string>("all")};
    platform::Observed<std::optional<std::string>> selection;
    platform::Observed<std::string> query;
    platform::Observed<bool> showsInspector{false};
    platform::Observed<bool> showsSheet{false};
    platform::Observed<std::string> folder{std::string("~/Documents/Flat")};
    platform::Observed<std::string> name;
    // A position in the choices of the sheet's picker; 0 is "Recently".
    platform::Observed<std::size_t> when{0};
    // A fixed time, so that the date field looks the same whenever the sample is shown.
    platform::Observed<platform::Time> day{platform::Time{1790000000}};
    // Constant, so the pointers that selected() gives out stay valid as long as the model.
    const std::vector<Backup> backups = invent();

    // Searches all backups, not just the rows that the search text leaves, so a selected change is
    // found even while its row is filtered out. An empty selection equals no ID and gives null, as
    // does an ID that no change has.
    const Change* selected() const
    {
        for (const Backup& backup : backups)
            for (const Change& change : backup.changes)
                if (selection.get() == change.id)
                    return &change;
        return nullptr;
    }
};
using ModelPointer = std::shared_ptr<Model>;

struct ChangeRow {
    // A copy, because the list that the row is made from is gone once Browser::body() returns.
    Change change;

    Element body() const
    {
        // Where space is short, the name loses its middle and keeps its extension, and the folder
        // loses its beginning and keeps the innermost part. The row is spoken as one item, without
        // the symbol. Digits of equal width and a fixed frame keep the times aligned from row to
        // row.
        return HStack({.spacing = 10},
                   {
                       Symbol(change.symbol) | font(18) | foreground(Color::accent) | frame(24, 24) | unspoken(),
                       VStack({.alignment = Horizontal::leading, .spacing = 1},
                           {
                               Text(change.name) | truncated(Truncation::middle),
                               Text(change.folder) | font(11) | foreground(Color::secondary) |
                                   truncated(Truncation::head),
                           }),
                       Spacer(12),
                       Text(change.kind) | foreground(Color::secondary),
                       Text(change.time) | foreground(Color::secondary) | equalDigits() |
                           frame({.width = 60, .alignment = Alignment::trailing}),
                   }) |
               padding({.vertical = 3}) | speech({.children = Speech::Children::combined});
    }
};

struct Sidebar {
    ModelPointer model;

    Element body() const
    {
        // Pairs the ID that ends up in Model::section with the label that is shown for it.
        const auto row = [](std::string id, const char* title, const char* symbol) {
            return std::pair(std::move(id), Element(Label(title, symbol)));
        };
        return List({model, &Model::section}, {.kind = List::Kind::sidebar, .label = "Views"},
                   {
                       {"changes", Text("Changes"),
                           fixedRows({
                               row("glance", "At a Glance", "eyeglasses"),
                               row("all", "All Changes", "clock.arrow.circlepath"),
                               row("deleted", "Deleted", "trash"),
                           })},
                       {"locations", Text("Locations"),
                           fixedRows({row("home", "Home", "house"), row("documents", "Documents", "folder")})},
                   }) |
               bottomInset(HStack({.alignment = Vertical::top, .spacing = 6},
                               {
                                   Symbol("externaldrive") | frame({.width = 20}),
                                   VStack({.alignment = Horizontal::leading, .spacing = 1},
                                       {
                                           Text("Backed up") | font(12, Weight::medium) | foreground(Color::primary),
                                           Text("Studio NAS, 12 min ago") | font(11),
                                       }),
                                   Spacer(0),
                               }) |
                           foreground(Color::secondary) | padding({.horizontal = 16, .vertical = 12}));
    }
};

struct Inspector {
    ModelPointer model;

    Element body() const
    {
        const Change* const change = model->selected();
        // With nothing selected the inspector is an empty element, though its pane may be open.
        if (!change)
            return {};
        // One line of the grid; the columns below align labels to the right and values to the
        // left, so they meet at the gap.
        const auto fact = [](const char* label, const std::string& value) {
            return GridRow({Text(label) | foreground(Color::secondary), Text(value)});
        };
        return ScrollView(
            VStack({.alignment = Horizontal::leading, .spacing = 14},
                {
                    Text(change->name) | font(15, Weight::semibold) | selectable(),
                    Grid({.columns = {Horizontal::trailing, Horizontal::leading}, .columnSpacing = 12, .rowSpacing = 6},
                        {fact("Change", change->kind), fact("Folder", change->folder), fact("Time", change->time)}) |
                        font(12),
                    Button("Restore…", nullptr) | prominentButtons(),
                }) |
            padding(16) | fillWidth(Horizontal::leading));
    }
};

struct FindSheet {
    ModelPointer model;

    Element body() const
    {
        // Cancel and Find share this one action. What was entered is bound straight to the model,
        // so it is still there when the sheet opens again, and Cancel takes nothing back.
        const auto dismiss = environment().dismiss;
        return VStack({.alignment = Horizontal::leading, .spacing = 14},
                   {
                       VStack({.alignment = Horizontal::leading, .spacing = 4},
                           {
                               Text("Find in Backups") | font(Font::headline),
                               Text("If you know which folder a file was in, every copy in your backups is found.") |
                                   foreground(Color::secondary) | idealHeight(),
                           }),
                       Grid({.columns = {Horizontal::trailing, Horizontal::leading},
                                .columnSpacing = 12,
                                .rowSpacing = 12},
                           {
                               GridRow({Text("Folder:"), TextField("Folder:", {model, &Model::folder})}),
                               GridRow({Text("Name:"), TextField("Name:", {model, &Model::name}, "Any name")}),
                               GridRow(
                                   {Text("Last had it:"), Picker("Last had it:", {"Recently", "Yesterday", "Last week"},
                                                              {model, &Model::when})}),
                               GridRow({Text("Day:"), DateField("Day:", {model, &Model::day})}),
                           }),
                       HStack({Spacer(), Button("Cancel", dismiss) | cancelAction(),
                           Button("Find", dismiss) | defaultAction()}),
                   }) |
               padding(20) | frame({.width = 460});
    }
};

struct Browser {
    ModelPointer model;

    Element body() const
    {
        // Built anew from the model each time the body is made, so the filter needs no state of
        // its own.
        std::vector<ListSection> sections;
        for (const Backup& backup : model->backups) {
            std::vector<Change> shown;
            // Looks at the file name alone and minds upper and lower case: "IMG" finds
            // "IMG_2041.heic", "img" finds nothing. An empty search text is found in every name
            // and so keeps all changes.
            std::copy_if(backup.changes.begin(), backup.changes.end(), std::back_inserter(shown),
                [&](const Change& change) { return change.name.find(*model->query) != std::string::npos; });
            // A backup without a match loses its title too. When none is left, the page for no
            // results takes the place of the list.
            if (!shown.empty())
                sections.push_back({backup.id, Text(backup.title),
                    rowsOf(std::move(shown), &Change::id, [](const Change& change) { return ChangeRow{change}; })});
        }
        // Both branches are wrapped in Element because the conditional operator needs one common
        // type. Opening a row switches the inspector on or off, while the menu only switches it
        // on. The actions reach the model through `this`, so this Browser has to live as long as
        // they can be called.
        const Element list =
            sections.empty()
                ? Element(EmptyPage("No results", "magnifyingglass", "No file name contains “" + *model->query + "”."))
                : Element(List({model, &Model::selection},
                      {.open = [this](const std::string&) { model->showsInspector = !model->showsInspector; },
                          .menu =
                              [this](const std::string&) {
                                  // The row's ID is not used here: what the inspector shows
                                  // follows from Model::selection.
                                  return MenuItems{
                                      {.title = "Show Details", .action = [this] { model->showsInspector = true; }},
                                      separator(),
                                      {.title = "Find in Backups…", .action = [this] { model->showsSheet = true; }}};
                              },
                          .label = "Changes"},
                      sections));
        // The inspector and the sheet are passed as functions that build them, next to the flag
        // that shows them. Closing either one through its binding therefore also changes the
        // model.
        return SplitView({200, 216, 300}, Sidebar{model},
                   VStack({.spacing = 0},
                       {
                           WindowBar({.title = "All Changes",
                               .subtitle = "5 backups",
                               .trailing = {MainMenuButton{},
                                   Button("Find in Backups…", [this] { model->showsSheet = true; }),
                                   SearchField("Search", {model, &Model::query}, "Find a file, even if it’s gone") |
                                       frame({.width = 230})}}),
                           list | inspector({model, &Model::showsInspector}, {220, 250, 500},
                                      [this] { return Inspector{model}; }),
                       })) |
               sheet({model, &Model::showsSheet}, [this] { return FindSheet{model}; });
    }
};

} // namespace

Element browser(bool withInspector, bool withSheet)
{
    const auto model = std::make_shared<Model>();
    // "Invoice 1043.pdf" under "Today, 14:10". The ID depends on how invent() numbers its changes;
    // if it matched none, the inspector would be empty.
    model->selection = std::optional<std::string>("1:2");
    model->showsInspector = withInspector;
    model->showsSheet = withSheet;
    // The view holds the shared pointer, which keeps the model alive after this function returns.
    return Browser{model};
}

} // namespace showpiece

/*
 * Builds the browser window's sidebar: a list of change filters and locations with a health line
 * fixed beneath it. Rows are known by string ids, and a pair of functions turns a section into its
 * id and back, so the list's selection is read from the model's current section and written back
 * through `setSection`. The outer view keeps the hover and scroll state and passes the list only
 * what it needs to decide on the add button.
 */
#include "Corvane/Browser/Window/BrowserSidebar.h"

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/HealthLine.h"
#include "Corvane/Browser/Window/LocationsSection.h"
#include "Corvane/Browser/Window/SidebarLabel.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

// A row's id is "glance", the name of a filter, or the absolute path of a location.
constexpr const char* glanceRowID = "glance";

/// Backup Health has no row: the health line stands for it.
std::optional<std::string> sidebarRowID(const BrowserSection& section)
{
    switch (section.kind) {
    case BrowserSection::Kind::glance: return glanceRowID;
    case BrowserSection::Kind::filter: return std::string(caseName(section.changeFilter));
    case BrowserSection::Kind::location: return section.path;
    case BrowserSection::Kind::health: break;
    }
    return std::nullopt;
}

// Inverse of `sidebarRowID`. Filter names are tried first, then "glance"; whatever is left counts
// as a path, so "/Volumes/Data" becomes a location, and so would a misspelt filter name.
BrowserSection sectionOfSidebarRow(const std::string& id)
{
    if (const auto filter = caseNamed<ChangeFilter>(id))
        return BrowserSection::filter(*filter);
    return id == glanceRowID ? BrowserSection::glance() : BrowserSection::location(id);
}

ListSection changesSection(const BrowserModel& model)
{
    std::vector<std::pair<std::string, Element>> rows;
    const auto add = [&](const BrowserSection& section, const char* symbol, Color color = Color::accent) {
        // The id is dereferenced unchecked, so `add` must not be given the health section, which
        // has none.
        rows.emplace_back(*sidebarRowID(section), sidebarLabel(Text(model.sectionTitle(section)), symbol, color));
    };
    add(BrowserSection::glance(), "eyeglasses");
    add(BrowserSection::filter(ChangeFilter::all), "clock.arrow.circlepath");
    add(BrowserSection::filter(ChangeFilter::deleted), "trash");
    if (model.hasRiskItems)
        add(BrowserSection::filter(ChangeFilter::lastCopyAtRisk), "exclamationmark.triangle", CorvaneAttention);
    // tr: Header of the sidebar's section with At a Glance, All Changes and Deleted.
    return {"changes", Text(UILanguage::localized("Changes")), fixedRows(std::move(rows))};
}

struct SidebarList {
    std::shared_ptr<BrowserModel> model;
    bool showsAddButton = false;

    Element body() const
    {
        std::vector<ListSection> sections{changesSection(*model)};
        if (auto locations = locationsSection(model, showsAddButton))
            sections.push_back(std::move(*locations));

        const Binding<std::optional<std::string>> selection([this] { return sidebarRowID(model->section); },
            [this](const std::optional<std::string>& id) {
                // A cleared selection leaves the model's section as it is. While Backup Health is
                // shown the getter yields no id, so no row is selected.
                if (id)
                    model->setSection(sectionOfSidebarRow(*id));
            });
        const auto menu = [this](const std::string& id) {
            // Paths are absolute, so the leading slash tells locations from the other rows, which
            // get an empty menu.
            return id.starts_with('/') ? locationMenu(model, id) : MenuItems();
        };
        const auto unpin = [this] {
            model->unpinSelectedLocation();
            return true;
        };
        // Pinning and unpinning select a row, which may lie out of sight in a long sidebar.
        const auto scroll = state(std::optional<ScrollTarget>());
        const auto revealSelection = [this, scroll](std::size_t) {
            // The number goes up with each request, 1, then 2, so revealing the same row twice
            // still gives two different targets.
            scroll = std::optional(ScrollTarget{.id = sidebarRowID(model->section).value_or(""),
                .anchor = 0.5,
                .number = *scroll ? (*scroll)->number + 1 : 1,
                .onlyIfOutOfSight = true});
        };
        // tr: VoiceOver label of the window's sidebar.
        const std::string name = UILanguage::localized("Sidebar");
        // Only the number of pinned paths is watched: a change that keeps the count doesn't
        // scroll.
        return List(selection, {.kind = List::Kind::sidebar, .menu = menu, .scrollTarget = scroll, .label = name},
                   std::move(sections)) |
               onChange(model->pinned->paths().size(), revealSelection) | onKey(Key::deleteBackward, unpin) |
               onKey(Key::deleteForward, unpin);
    }

    // Compares the model by pointer, not by content, along with the flag.
    friend bool operator==(const SidebarList&, const SidebarList&) = default;
};

} // namespace

Element BrowserSidebar::body() const
{
    // Shows the divider above the footer only while more rows follow below the visible ones.
    const auto rowsUnderFoot = state(false);
    const auto pointerOver = state(false);
    const Element footer =
        VStack({.spacing = 0}, {
                                   Divider() | hidden(!rowsUnderFoot),
                                   HealthLine{status, tracking, backupsNote, model->section->isHealth(),
                                       [this] { model->setSection(BrowserSection::health()); }},
                               });
    return SidebarList{model, pointerOver || model->showsAddButton} |
           onScroll([rowsUnderFoot](const ScrollPosition& position) { rowsUnderFoot = position.hasMoreAfter(); }) |
           bottomInset(footer) | onHover([pointerOver](bool isOver) { pointerOver = isOver; });
}

} // namespace corvane

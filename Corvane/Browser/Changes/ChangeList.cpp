/*
 * Shows the grouped changes as a list and turns clicks and keys into calls on the model. The outer
 * body lays out the rows once and hands them to an inner view, which alone holds the scroll and
 * width state, so a change of either does not lay the rows out again. Selection and open rows are
 * read from the model and written back to it. Each key tries its actions in turn: an action
 * returns false if it did not apply, and the next one gets its chance.
 */
#include "Corvane/Browser/Changes/ChangeList.h"

#include "Corvane/Browser/Changes/ChangeListContent.h"
#include "Corvane/Browser/Changes/ChangeRow.h"
#include "Corvane/Browser/Changes/TreatmentMenu.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {
namespace {

using ScrollState = State<std::optional<ScrollTarget>>;

void scrollListTo(const ScrollState& scroll, ScrollTarget target)
{
    // The number grows with every request, 1, then 2 and so on, so a repeated request for the same
    // row still differs from the one before.
    target.number = *scroll ? (*scroll)->number + 1 : 1;
    scroll = std::optional(std::move(target));
}

/// The list around rows that are laid out already: scrolling and resizing rebuild only this view.
struct LaidOutChangeList {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<const ChangeListing> listing;
    std::shared_ptr<const ChangeListContent> content;
    std::vector<ListSection> sections;

    Element body() const
    {
        const auto scroll = state(std::optional<ScrollTarget>());
        const auto isNarrow = state(false);
        const auto takeScrollTarget = [this, scroll](const std::optional<ChangeRows::ScrollTarget>& target) {
            if (!target)
                return;
            // A target below a header is anchored a little lower, at 0.1 instead of 0, which
            // leaves room above the row.
            scrollListTo(scroll, {.id = target->id, .anchor = target->belowHeader ? 0.1 : 0});
            // The target is used up once taken. Clearing it is itself a change of the watched
            // value, which the check for an empty target above ends.
            model->scrollTarget = std::nullopt;
        };
        const Binding<std::optional<std::string>> selection([this] { return *model->selection; },
            [this](std::optional<std::string> id) { model->setSelection(std::move(id)); });
        const List::Style style{
            .open = [this](const std::string& id) { open(id); },
            .menu =
                [this](const std::string& id) { return treatmentMenu(model, ChangeRows::target(id, listing->groups)); },
            .scrollTarget = scroll,
            .label = model->sectionTitle(model->section),
        };
        return List(selection, style, sections) | environment(narrowChangeRows, isNarrow) |
               onSize([isNarrow](Size size) { isNarrow = size.width < narrowChangeRowsBelow; }) |
               onKey(Key::right, [this] { return stepPreview(1) || setSelectedRowOpen(true); }) |
               onKey(Key::left,
                   [this, scroll] { return stepPreview(-1) || setSelectedRowOpen(false) || selectParent(scroll); }) |
               onKey(Key::space,
                   [this] {
                       // Activation comes first: on a folder Space opens or closes the row, and
                       // only a row that activate declines gets Quick Look.
                       return *model->selection && (activate(**model->selection) || model->quickLook.toggle());
                   }) |
               onKey(Key::escape, [this] { return model->quickLook.hidePanel(); }) |
               onChange(*model->scrollTarget, takeScrollTarget, First::included);
    }

    /// Opens or closes a folder, or follows a link. False for every other row.
    bool activate(std::string id) const
    {
        // The link to older backups belongs to no group, so the lookup gives null for it; that is
        // why its id is compared before the row is used.
        const ChangeRows::Row* row = content->row(id);
        if (id == ChangeRows::olderBackupsID)
            model->showMoreBackups();
        else if (row && row->isExpandable())
            model->setExpanded(id, !model->expanded->contains(id));
        else if (row && row->kind == ChangeRows::Row::Kind::more)
            model->showMoreInLevel(row->level);
        else
            return false;
        return true;
    }

    void open(const std::string& id) const
    {
        // A row that carries a change opens its history. The others, such as folders and links,
        // are activated as with Space.
        if (const ChangeRows::Row* row = content->row(id); row && row->change)
            model->openHistory(row->change->path);
        else
            activate(id);
    }

    bool stepPreview(int offset) const { return *model->resolvedSelection && model->quickLook.step(offset); }

    bool setSelectedRowOpen(bool isOpen) const
    {
        const ChangeRows::Row* row = *model->selection ? content->row(**model->selection) : nullptr;
        // A row already in the wanted state returns false. So Left closes an open folder, and
        // pressed again on the closed one it moves on to selecting the parent.
        if (!row || !row->isExpandable() || model->expanded->contains(row->id) == isOpen)
            return false;
        model->setExpanded(row->id, isOpen);
        return true;
    }

    bool selectParent(const ScrollState& scroll) const
    {
        if (!*model->selection)
            return false;
        // Groups that do not know the selected row, or have it at their top level, are passed
        // over. The last ancestor key is selected, which is the nearest parent as long as the keys
        // run from the outermost inwards.
        for (const ChangeGroup& group : listing->groups) {
            if (const auto ancestors = ChangeRows::ancestorKeys(**model->selection, group);
                ancestors && !ancestors->empty()) {
                model->setSelection(ancestors->back());
                revealSelection(scroll);
                return true;
            }
        }
        return false;
    }

    void revealSelection(const ScrollState& scroll) const
    {
        // The parent may lie far above its child, so the list moves only if the parent is out of
        // sight, and then places it about a third of the way down.
        if (*model->selection)
            scrollListTo(scroll, {.id = **model->selection, .anchor = 0.3, .onlyIfOutOfSight = true});
    }
};

} // namespace

Element ChangeList::body() const
{
    // Shared because the key handlers and the sections' row builders must work on the same rows
    // and keep them alive.
    const auto content = std::make_shared<const ChangeListContent>(*this);
    return LaidOutChangeList{model, listing, content, ChangeListContent::sections(content)};
}

} // namespace corvane

/*
 * Builds the page as a list of sections: an introduction, the items, a line for items not shown if
 * there are some, and a closing note. Rows are made by index from the shared listing. The
 * selection is read from and written to the model through the binding, and an opened row's id is
 * looked up in the listing to find the path for its history.
 */
#include "Corvane/Browser/Risk/RiskView.h"

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Model/SelectionBinding.h"
#include "Corvane/Browser/Risk/RiskRow.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

namespace {

ListSection riskNoteSection(std::string id, Element note)
{
    return {.id = std::move(id), .rows = fixedRows({{"", std::move(note) | idealHeight()}})};
}

} // namespace

Element RiskView::body() const
{
    const BrowserText text = model->text();
    // The width is worked out once, when the row function is created, and not again for each row.
    const ListRows items{risk->items.size(), [this](std::size_t index) { return ListRow{risk->items[index].id()}; },
        [this, text, whenWidth = RiskRow::whenWidthFor(*risk, text)](std::size_t index) {
            // The row's pointer refers to one item but shares ownership of the whole listing, so
            // nothing is copied and the item lives as long as the row.
            return RiskRow{{risk, &risk->items[index]}, text, whenWidth};
        }};

    std::vector<ListSection> sections{
        riskNoteSection("introduction", Text(BrowserText::riskIntroduction()) | font(12) |
                                            foreground(Color::secondary) | padding({.top = 8, .bottom = 6})),
        {.id = "items", .rows = items},
    };
    if (risk->more > 0)
        sections.push_back(riskNoteSection(
            "more", Text(BrowserText::moreNotShown(risk->more)) | font(12) | foreground(Color::secondary)));
    sections.push_back(riskNoteSection("note", Text(BrowserText::riskListNote(risk->isPartial)) | font(11) |
                                                   foreground(Color::tertiary) | padding({.top = 6})));

    const auto openHistory = [this](const std::string& id) {
        // An id that the listing does not hold opens nothing.
        if (const RiskItem* item = risk->item(id))
            model->openHistory(item->change.path);
    };
    return List(selectionBinding(model),
               {.open = openHistory,
                   .label = model->sectionTitle(BrowserSection::filter(ChangeFilter::lastCopyAtRisk))},
               std::move(sections)) |
           onKey(Key::space, [this] { return model->quickLook.toggle(); }) |
           onKey(Key::escape, [this] { return model->quickLook.hidePanel(); });
}

} // namespace corvane

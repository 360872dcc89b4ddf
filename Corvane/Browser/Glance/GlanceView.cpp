#include "Corvane/Browser/Glance/GlanceView.h"

#include "Corvane/Browser/Glance/GlanceEmptyState.h"
#include "Corvane/Browser/Glance/GlanceListActions.h"
#include "Corvane/Browser/Glance/GlanceRow.h"
#include "Corvane/Browser/Glance/GlanceTop.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Model/SelectionBinding.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Views.h"

#include <algorithm>
#include <span>

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

constexpr std::size_t mostMemberRows = 100;

/// A note with a link after it or, where the line is too short for both, below it.
Element noteWithLink(const std::string& note, const Element& button)
{
    const Element words = Text(note) | foreground(Color::secondary) | idealHeight();
    const Element link = button | linkButtons() | idealSize();
    return ViewThatFits(Axis::horizontal,
               {HStack({words, link}), VStack({.alignment = Horizontal::leading, .spacing = 4}, {words, link})}) |
           font(12);
}

/// Makes the sections of the page's list.
class GlanceSections {
public:
    explicit GlanceSections(const GlanceView& page) : page_(page), glance_(*page.glance), text_(page.model->text())
    {
        for (const GlanceSection* section : {&glance_.deleted(), &glance_.changed()}) {
            for (const GlanceItem& item : section->items) {
                timeWidth_ = std::max(timeWidth_, GlanceRow::timeWidthOf(item, text_));
                for (const GlanceItem& member : shownMembers(item))
                    timeWidth_ = std::max(timeWidth_, GlanceRow::timeWidthOf(member, text_));
            }
        }
    }

    std::vector<ListSection> all() const
    {
        std::vector<ListSection> sections{top()};
        if (glance_.deleted().total > 0) {
            // tr: At a Glance: a section's header.
            const GlanceSectionHeader header{localized({"Recently Deleted"}), "trash"};
            // tr: At a Glance: link under a section that is cut short, to the page Deleted.
            sections.push_back(
                documents(glance_.deleted(), header, localized({"Show All in Deleted"}), ChangeFilter::deleted));
        }
        if (glance_.changed().total > 0) {
            // tr: At a Glance: a section's header.
            const GlanceSectionHeader header{localized({"Recently Changed Documents"}), "doc.text"};
            // tr: At a Glance: link under a section that is cut short, to the page All Changes.
            sections.push_back(
                documents(glance_.changed(), header, localized({"Show All in All Changes"}), ChangeFilter::all));
        }
        sections.push_back(footer());
        return sections;
    }

private:
    using Rows = std::vector<std::pair<std::string, Element>>; // a row without an id can't be selected

    bool isOpen(const GlanceItem& item) const { return item.folder && page_.model->expanded.get().contains(item.id); }

    std::span<const GlanceItem> shownMembers(const GlanceItem& item) const
    {
        return std::span(item.members).first(isOpen(item) ? std::min(item.members.size(), mostMemberRows) : 0);
    }

    GlanceRow rowOf(const GlanceItem& item) const
    {
        return {.item = {page_.glance, &item}, .text = text_, .timeWidth = timeWidth_};
    }

    ListSection top() const
    {
        const Element block = GlanceTop{page_.model, page_.glance, page_.status} | padding({.top = 14, .bottom = 4});
        return {.id = "top", .rows = fixedRows({{"", block}})};
    }

    void addRows(const GlanceItem& item, Rows& rows) const
    {
        GlanceRow row = rowOf(item);
        if (item.folder) {
            row.expanded = isOpen(item);
            row.toggle = [actions = GlanceListActions{page_.model, page_.glance}, &item] {
                actions.toggleFolder(item);
            };
        }
        rows.emplace_back(item.id, std::move(row));

        for (const GlanceItem& member : shownMembers(item)) {
            GlanceRow memberRow = rowOf(member);
            memberRow.parent = item.folder;
            rows.emplace_back(member.id, std::move(memberRow));
        }
        if (isOpen(item) && item.members.size() > mostMemberRows) {
            const std::string more =
                BrowserText::moreDocuments(static_cast<std::int64_t>(item.members.size() - mostMemberRows));
            rows.emplace_back(
                "", Text(more) | font(11) | foreground(Color::secondary) | padding({.vertical = 2, .leading = 38}));
        }
    }

    /// `linkTitle` and `filter`: the link to the page that lists what the section's limit left out.
    ListSection documents(const GlanceSection& section, const GlanceSectionHeader& header, const std::string& linkTitle,
        ChangeFilter filter) const
    {
        Rows rows;
        for (const GlanceItem& item : section.items)
            addRows(item, rows);
        if (section.hasMore()) {
            const Button link(
                linkTitle, [model = page_.model, filter] { model->setSection(BrowserSection::filter(filter)); });
            rows.emplace_back(
                "", noteWithLink(BrowserText::moreNotShown(section.total - std::ssize(section.items)), link) |
                        padding({.vertical = 2}));
        }
        return {.id = header.icon, .header = header, .rows = fixedRows(std::move(rows))};
    }

    ListSection footer() const
    {
        const Element lines = VStack({.alignment = Horizontal::leading, .spacing = 4},
            {noteWithLink(BrowserText::glanceFooter(glance_), showAllChangesButton(page_.model)),
                glanceCoverageNote(glance_)});
        return {.id = "footer", .rows = fixedRows({{"", lines | padding({.top = 10, .bottom = 4})}})};
    }

    const GlanceView& page_;
    const Glance& glance_;
    const BrowserText text_;
    double timeWidth_ = 0;
};

Element documentList(const GlanceView& page)
{
    const GlanceListActions actions{page.model, page.glance};
    const List::Style style{
        .open = [actions](const std::string& id) { actions.openRow(id); },
        .menu = [actions](const std::string& id) { return actions.rowMenu(id); },
        .label = page.model->sectionTitle(BrowserSection::glance()),
    };
    return List(selectionBinding(page.model), style, GlanceSections(page).all()) |
           onKey([actions](const KeyPress& press) { return actions.handleKey(press); });
}

/// A layout for the content of a scroll view: it stretches its one element to `height` where that needs less.
struct StretchedToHeight {
    double height = 0;

    Size sizeThatFits(Proposal proposal, const Subviews& subviews) const
    {
        const Size needed = subviews.front().size({.width = proposal.width});
        return {needed.width, std::max(needed.height, height)};
    }
    void place(Size size, const Subviews& subviews) const
    {
        subviews.front().place({}, {size.width, size.height > height ? std::nullopt : std::optional(height)});
    }
};

/// The top stands where it does in the list; the reason is centred in the room below it.
Element pageWithoutDocuments(const GlanceView& page)
{
    const Element content = VStack({.spacing = 0},
        {
            GlanceTop{page.model, page.glance, page.status} | padding({.horizontal = 16, .top = 16}) | idealHeight(),
            GlanceEmptyState{page.model, page.glance},
            glanceCoverageNote(*page.glance) | textAlignment(Horizontal::center) |
                padding({.horizontal = 16, .bottom = 14}),
        });
    // Escape clears the strip's selection wherever the focus is.
    const Element escape = when(page.model->selectedStripBackup().has_value(), [&] {
        return Button(Element(), [model = page.model] { model->setGlanceStripSelection(std::nullopt); }) |
               cancelAction() | plainButtons() | unspoken();
    });
    return GeometryReader([content](Size size) {
        return ScrollView(Arranged(StretchedToHeight{size.height}, {content}));
    }) | background(escape);
}

} // namespace

Element GlanceView::body() const { return glance->isEmpty() ? pageWithoutDocuments(*this) : documentList(*this); }

} // namespace corvane

/*
 * Lays out the rows of every group once, then builds list sections that make the views from those
 * rows on request. The constructor fills one vector of rows per group, in the order of the
 * listing, so one index leads to both a group and its rows. Nothing changes the rows afterwards,
 * which keeps the pointers into them valid while the content lives. The sections hold shared
 * pointers to the content and the listing for that reason. A last section, which belongs to no
 * group, holds the link to older backups and the note on a cut-off list.
 */
#include "Corvane/Browser/Changes/ChangeListContent.h"

#include "Corvane/Browser/Changes/ChangeRow.h"
#include "Corvane/Browser/Changes/FolderRows.h"
#include "Corvane/Browser/Changes/GroupHeader.h"
#include "Corvane/Browser/Changes/InnerBackupLine.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {
namespace {

using ChangeRows::Row;

// A folder at depth 2 starts at 44. A change at the same depth starts at 60, as the chevron's
// column is added, so its icon lines up with those of folders.
constexpr double levelIndent = 22;
constexpr double chevronColumn = 16; // rows without a chevron leave its place free

bool isListedWithLaterBackup(const ChangeGroup& group)
{
    // Both conditions must hold. A group without a newest backup never qualifies, and sections()
    // gives each group that does a single line in place of its rows.
    const BrowseBackup* backup = newestBackup(group.header);
    return group.trust == BackupTrust::unknown && backup && backup->listedWith;
}

/// A folder named "plan|more" has the id of its sibling "plan"'s link. No path contains a NUL.
void separateLinksFromFolders(std::vector<Row>& rows)
{
    for (Row& link : rows) {
        // The link itself is counted, so only a count above 1 means a clash. The folder keeps its
        // id and the link's gets longer, so lookup, selection and open state can tell them apart.
        if (link.kind == Row::Kind::more && std::ranges::count(rows, link.id, &Row::id) > 1)
            link.id += '\0';
    }
}

std::string folderTitle(const Row& row, const BrowserText& text)
{
    const std::string& path = row.folder->path;
    if (row.folder->isPackage)
        return text.packageRowTitle(path, row.parent ? std::optional(row.parent->path) : std::nullopt);
    // Below another folder only the rest of the path is shown: "/Data/Work/app/src" under
    // "/Data/Work" becomes the breadcrumb of "app/src". The added slash keeps "/Data/Workshop"
    // from counting as inside "/Data/Work". Directly below the home folder the usual path display
    // is used.
    if (row.parent && row.parent->path != text.homeDirectory && path.starts_with(row.parent->path + "/"))
        return BrowserText::breadcrumb(path.substr(row.parent->path.size() + 1));
    return text.pathDisplay(path);
}

std::string levelNoteText(const Row& note)
{
    if (note.error) {
        // tr: A row in an open folder or Hidden section whose changes couldn't be read. %@: the error (English,
        // technical).
        return UILanguage::localized({"Can’t be read: %@", *note.error});
    }
    // tr: A row in an open folder or Hidden section while its changes load.
    return UILanguage::localized("Loading…");
}

/// No button: the keyboard reaches it as a row, and the second click of a double click must not load a second time.
Element linkRow(std::string title, const Handler<>& action)
{
    // The empty double-tap handler takes the second click, and speech gets the button role and the
    // press action that plain text lacks.
    return Text(std::move(title)) | font(12) | foreground(Color::accent) | onDoubleTap(nullptr) | onTap(action) |
           speech({.isButton = true, .press = action});
}

} // namespace

ChangeListContent::ChangeListContent(ChangeList list)
    : list_(std::move(list)), text_(list_.model->text()), expanded_(list_.model->expanded)
{
    // In the list of a pinned folder, paths are worded relative to that folder. The root must be
    // set before any view copies the text.
    if (const auto folder = list_.model->selectedPinnedFolder())
        text_.listRoot = BrowserText::ListRoot{*folder, text_.locationName(*folder)};
    for (const ChangeGroup& group : list_.listing->groups) {
        rows_.push_back(ChangeRows::rows(group, expanded_, list_.model->levelErrors));
        // Ids can clash only within the rows compared here, those of one group.
        separateLinksFromFolders(rows_.back());
    }
}

const Row* ChangeListContent::row(const std::string& id) const
{
    for (const std::vector<Row>& rows : rows_) {
        // Notes are skipped because they cannot be selected or activated. The pointer returned
        // leads into the content and is valid only as long as that is.
        const auto found =
            std::ranges::find_if(rows, [&](const Row& each) { return each.id == id && each.kind != Row::Kind::note; });
        if (found != rows.end())
            return &*found;
    }
    return nullptr;
}

std::vector<ListSection> ChangeListContent::sections(const std::shared_ptr<const ChangeListContent>& content)
{
    const ChangeList& list = content->list_;
    std::vector<ListSection> sections;
    for (std::size_t index = 0; index < content->rows_.size(); ++index) {
        // Points to one group but shares ownership of the whole listing, so the group stays valid
        // without being copied. The rows below are tied to the content in the same way.
        const std::shared_ptr<const ChangeGroup> group(list.listing, &list.listing->groups[index]);
        if (isListedWithLaterBackup(*group)) {
            const InnerBackupLine line{group->header, content->text_,
                [model = list.model](std::int64_t backup) { model->revealBackup(backup); }};
            // The group's laid out rows stay unused, but they keep their place so that the indices
            // still match.
            sections.push_back({group->id(), {}, fixedRows({{BrowserSelection::innerID(*group), line}})});
            continue;
        }
        const std::shared_ptr<const std::vector<Row>> rows(content, &content->rows_[index]);
        const auto identify = [rows](std::size_t place) {
            const Row& row = (*rows)[place];
            // An empty id marks a row that is no target for selection; the closing note on the
            // list's limit has one too.
            return ListRow{row.kind == Row::Kind::note ? "" : row.id};
        };
        sections.push_back({group->id(), GroupHeader{group, content->text_, list.attention, list.backingUp},
            {rows->size(), identify,
                [content, rows, group](std::size_t place) { return content->rowView((*rows)[place], *group); }}});
    }
    // Added even if it has no rows, so there is always one section more than there are groups.
    sections.push_back({"end", {}, content->closingRows()});
    return sections;
}

Element ChangeListContent::rowView(const Row& row, const ChangeGroup& group) const
{
    const double indent = row.depth * levelIndent;
    // Reads the open rows at the time of the click, not those captured at layout, so the toggle
    // acts on the current state.
    const auto toggle = [model = list_.model, id = row.id] { model->setExpanded(id, !model->expanded->contains(id)); };
    switch (row.kind) {
    case Row::Kind::change: {
        const BrowseBackup* backup = newestBackup(group.header);
        return ChangeRow{*row.change, text_, backup ? std::optional(backup->date) : std::nullopt} |
               padding({.leading = indent + chevronColumn});
    }
    case Row::Kind::folder:
        return FolderRowView{{list_.listing, row.folder}, folderTitle(row, text_), expanded_.contains(row.id),
                   row.atLeast, toggle} |
               padding({.leading = indent});
    case Row::Kind::hidden: return HiddenHeaderRow{group.hidden.counts, expanded_.contains(row.id), toggle};
    case Row::Kind::note:
        return footnote(levelNoteText(row)) | padding({.vertical = 2, .leading = indent + chevronColumn});
    case Row::Kind::more: break;
    }
    // Only links leave the switch; the other kinds have returned their views by now.
    return linkRow(BrowserText::showNextLink(row.count), [model = list_.model, level = row.level] {
        model->showMoreInLevel(level);
    }) | padding({.vertical = 2, .leading = indent + chevronColumn});
}

ListRows ChangeListContent::closingRows() const
{
    const ChangeListing& listing = *list_.listing;
    std::vector<std::pair<std::string, Element>> rows;
    if (listing.olderBackups > 0) {
        // This id is the one that the list's activate compares, so the keyboard reaches the same
        // action as a tap.
        rows.emplace_back(ChangeRows::olderBackupsID, linkRow(BrowserText::showOlderBackupsLink(listing.olderBackups),
                                                          [model = list_.model] { model->showMoreBackups(); }) |
                                                          padding({.vertical = 4}));
    }
    if (listing.isTruncated)
        rows.emplace_back("", footnote(text_.listLimitNote(listing)) | padding({.vertical = 4}));
    return fixedRows(std::move(rows));
}

} // namespace corvane

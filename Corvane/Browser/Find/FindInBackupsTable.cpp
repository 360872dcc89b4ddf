/*
 * Turns the entries that the sheet's model shows into a table of four columns. `body()` takes the
 * entries once and hands them to the row, cell and open closures, so the row count, the row
 * indexes and the names all refer to the same list. Rows are identified by entry name, which is
 * what the open action looks up again.
 */
#include "Corvane/Browser/Find/FindInBackupsTable.h"

#include "Corvane/Browser/Changes/FileIcon.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Browse/Visibility/ContentKind.h"

#include <algorithm>

namespace corvane {

using namespace platform::ui;

namespace {

// A package is a kind of its own and doesn't count here, so it gets no chevron and opens its
// history instead of its contents.
bool isPlainFolder(const BackupFolderEntry& entry) { return entry.kind == BackupFolderEntry::Kind::folder; }

Element entryNameCell(const BackupFolderEntry& entry, const std::string& path)
{
    return HStack({.spacing = 6},
        {
            FileIcon{path, isPlainFolder(entry), 16},
            Text(entry.name) | truncated(Truncation::middle),
            when(isPlainFolder(entry),
                [] { return Symbol("chevron.forward") | font(10) | foreground(Color::tertiary) | unspoken(); }),
        });
}

std::string entryKindText(const BackupFolderEntry& entry, const std::string& path)
{
    // Tested first, so that a folder or link held only in the cloud gets the cloud caption instead
    // of its kind.
    if (entry.isOnlyInCloud)
        return BrowserText::cloudOnlyCaption(path);
    if (entry.kind == BackupFolderEntry::Kind::symlink)
        // tr: Find in Backups, column Kind: a symbolic link.
        return UILanguage::localized("Alias");
    return BrowserText::kindName(
        contentKind(path, isPlainFolder(entry) || entry.kind == BackupFolderEntry::Kind::package));
}

std::string entrySizeText(const BackupFolderEntry& entry)
{
    // The count wins where both are known; an entry with neither leaves the cell empty.
    if (entry.itemCount)
        return BrowserText::itemCount(*entry.itemCount);
    return entry.size ? ByteSize::string(*entry.size, UILanguage::currentLocale()) : "";
}

Element entryCell(
    const BackupFolderEntry& entry, const std::string& folder, std::size_t column, const BrowserText& text)
{
    const std::string path = entry.path(folder);
    const auto detail = [](std::string words) { return Text(std::move(words)) | foreground(Color::secondary); };
    // The numbers follow the order of `columns` in `body()`; a column moved there must move here
    // too.
    switch (column) {
    case 0: return entryNameCell(entry, path);
    case 1: return detail(entryKindText(entry, path));
    case 2: return detail(entrySizeText(entry)) | equalDigits();
    default: return detail(text.dateAndTime(entry.modified, BrowserText::DateForm::standalone));
    }
}

} // namespace

Element FindInBackupsTable::body() const
{
    const std::shared_ptr<const FindInBackupsModel::Entries> entries = sheet->shownEntries();
    // A name that isn't found does nothing. A plain folder opens even when it is only in the
    // cloud, while any other cloud-only entry is ignored.
    const auto open = [this, entries](const std::string& name) {
        const BackupFolderEntry* const entry = entries->named(name);
        if (entry && isPlainFolder(*entry))
            sheet->open(*entry);
        else if (entry && !entry->isOnlyInCloud)
            sheet->openHistory(*entry);
    };
    const std::vector<Table::Column> columns{
        // tr: Find in Backups: column title.
        {UILanguage::localized("Name"), 180, 250},
        // tr: Find in Backups: column title.
        {UILanguage::localized("Kind"), 70, 100},
        // tr: Find in Backups: column title.
        {UILanguage::localized("Size"), 60, 70},
        // tr: Find in Backups: column title.
        {UILanguage::localized("Date Modified"), 110, 130},
    };
    const Table::Rows rows{entries->all.size(), [entries](std::size_t row) { return ListRow{entries->all[row]->name}; },
        [this, entries](std::size_t row, std::size_t column) {
            return entryCell(*entries->all[row], entries->listing->folder, column, text);
        }};

    // 24 a row plus 32, held at 240: 3 rows give 104, 8 give 224, and 9 would give 248 but get
    // 240.
    const auto heightOf = [](std::size_t count) { return std::min(24 * static_cast<double>(count) + 32, 240.); };
    const double height = heightOf(rows.count);
    return Table(Binding<std::optional<std::string>>(sheet, &FindInBackupsModel::selection),
               {.kind = List::Kind::bordered, .open = open}, columns, rows) |
           font(12) | lineLimit(1) | frame({.minHeight = heightOf(1), .idealHeight = height, .maxHeight = height});
}

} // namespace corvane

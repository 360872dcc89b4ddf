#include "Corvane/Browser/Find/FindInBackupsSheet.h"

#include "Corvane/Browser/Find/FindInBackupsForm.h"
#include "Corvane/Browser/Find/FindInBackupsResult.h"
#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

Element sheetHeader()
{
    return VStack({.alignment = Horizontal::leading, .spacing = 4},
        {
            // tr: Title of the sheet that looks for a file in the backups themselves.
            Text(UILanguage::localized("Find in Backups")) | font(Font::headline) | speech({.isHeader = true}),
            // tr: Under the title Find in Backups.
            Text(UILanguage::localized(
                "If you know which folder a file was in, Quillmere finds every copy in your backups.")) |
                foreground(Color::secondary) | idealHeight(),
        });
}

Element backupDiskNote()
{
    return HStack({.alignment = Vertical::firstTextBaseline},
        {
            Symbol("externaldrive") | font(11) | foreground(Color::secondary) | unspoken(),
            // tr: Find in Backups: note under the form.
            footnote(UILanguage::localized("Older backups are read from your backup disk while it’s connected. "
                                           "Quillmere only reads; nothing on it is changed.")),
        });
}

std::string primaryTitle(FindInBackupsModel::Primary primary)
{
    if (primary == FindInBackupsModel::Primary::showHistory)
        // tr: Find in Backups: default button while a file is selected.
        return UILanguage::localized("Show History");
    if (primary == FindInBackupsModel::Primary::openFolder)
        // tr: Find in Backups: default button while a folder is selected.
        return UILanguage::localized("Open Folder");
    // tr: Find in Backups: default button that looks the folder up.
    return UILanguage::localized("Find");
}

/// A view of its own, so that moving the selection builds nothing else of the sheet.
struct FindInBackupsButtons {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<FindInBackupsModel> sheet;

    Element body() const
    {
        const FindInBackupsModel::Primary primary = sheet->primary();
        const auto close = [this] {
            sheet->cancel();
            model->showsFindInBackups = false;
        };
        return HStack({
            Spacer(),
            Button(HistoryTexts::cancel(), close) | cancelAction(),
            Button(primaryTitle(primary), [this] { sheet->performPrimary(); }) | defaultAction() |
                disabled(primary == FindInBackupsModel::Primary::find && !sheet->canFind()),
        });
    }
};

} // namespace

Element FindInBackupsSheet::body() const
{
    const BrowserText text = model->text();
    return VStack({.alignment = Horizontal::leading, .spacing = 14},
               {
                   sheetHeader(),
                   FindInBackupsForm{sheet, text},
                   std::holds_alternative<FindForm>(sheet->state()) ? backupDiskNote()
                                                                    : FindInBackupsResult{sheet, text},
                   FindInBackupsButtons{model, sheet},
               }) |
           padding(20) | frame({.width = 600}) | onDisappear([this] { sheet->cancel(); });
}

} // namespace corvane

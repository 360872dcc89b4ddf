#include "Corvane/Browser/Find/FindInBackupsForm.h"

#include "Corvane/Browser/Find/FindInBackupsFolder.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

/// Its label is spoken by the field.
Element formRow(const std::string& label, const Element& field, const std::string& hint = {})
{
    return GridRow({
        Text(label) | unspoken(),
        VStack({.alignment = Horizontal::leading, .spacing = 4},
            {field, when(!hint.empty(), [&] { return footnote(hint); })}),
    });
}

Element folderFormRow(const FindInBackupsForm& form)
{
    // tr: Find in Backups: label of the field with the folder to look in.
    const std::string label = UILanguage::localized("Folder:");
    const std::optional<std::string>& folder = form.sheet->folder();
    // tr: Find in Backups: the Folder field before a folder is chosen.
    const std::string shown = folder ? form.text.pathDisplay(*folder) : UILanguage::localized("No folder chosen");
    const Shape shape = Shape::roundedRectangle(6);
    const Element field =
        HStack({.spacing = 6},
            {
                Symbol("folder.fill") | foreground(Color::accent),
                Text(shown) | truncated(Truncation::head) | foreground(folder ? Color::primary : Color::secondary),
            }) |
        fillWidth(Horizontal::leading) | padding({.horizontal = 8, .vertical = 4}) |
        background(Color::textBackground, shape) | border(Color::primary.opacity(0.15), shape) |
        speech({.label = label + " " + shown, .children = Speech::Children::ignored});
    const auto choose = [sheet = form.sheet] {
        if (std::optional<std::string> chosen = chooseFindInBackupsFolder(sheet->folder()))
            sheet->setFolder(std::move(chosen));
    };
    // tr: Find in Backups: the button that opens the folder dialog for the Folder field.
    return formRow(label, HStack({field, Button(UILanguage::localized("Choose…"), choose) | idealSize()}),
        // tr: Find in Backups: under the Folder field.
        UILanguage::localized("Folder gone? Choose the folder it was in."));
}

Element nameFormRow(const FindInBackupsForm& form)
{
    // tr: Find in Backups: label of the field with part of the file's name.
    const std::string label = UILanguage::localized("Name:");
    const Binding<std::string> name(form.sheet, &FindInBackupsModel::name);
    // tr: Find in Backups: stands in the empty Name field.
    return formRow(label, TextField(label, name, UILanguage::localized("Any name")),
        // tr: Find in Backups: under the Name field.
        UILanguage::localized("Part of the name is enough. Leave it empty to see everything the folder held."));
}

Element lastHadItFormRow(const FindInBackupsForm& form)
{
    using LastHadIt = FindInBackupsModel::LastHadIt;
    // tr: Find in Backups: label of the menu that says when the file was last there.
    const std::string label = UILanguage::localized("Last had it:");
    // tr: Find in Backups: item of the menu Last had it, and VoiceOver label of the date field that it shows.
    const std::string onADate = UILanguage::localized("On a Date…");
    const std::vector<std::pair<LastHadIt, std::string>> choices{
        // tr: Find in Backups: item of the menu Last had it.
        {LastHadIt::recently, UILanguage::localized("Recently")},
        // tr: Find in Backups: item of the menu Last had it.
        {LastHadIt::yesterday, UILanguage::localized("Yesterday")},
        // tr: Find in Backups: item of the menu Last had it.
        {LastHadIt::lastWeek, UILanguage::localized("Last week")},
        // tr: Find in Backups: item of the menu Last had it.
        {LastHadIt::lastMonth, UILanguage::localized("Last month")},
        {LastHadIt::onDate, onADate},
    };
    const auto dateField = [&] {
        return DateField(onADate, Binding<platform::Time>(form.sheet, &FindInBackupsModel::onDate), form.sheet->now());
    };
    return formRow(label,
        HStack({.spacing = 10},
            {
                Picker(label, Binding<LastHadIt>(form.sheet, &FindInBackupsModel::lastHadIt), choices) | idealSize(),
                when(*form.sheet->lastHadIt == LastHadIt::onDate, dateField),
            }));
}

} // namespace

Element FindInBackupsForm::body() const
{
    return Grid({.columns = {Horizontal::trailing, Horizontal::leading}, .columnSpacing = 12, .rowSpacing = 12},
        {folderFormRow(*this), nameFormRow(*this), lastHadItFormRow(*this)});
}

} // namespace corvane

/*
 * Builds the restore strip from an offer and the state that the model's Restores holds; the footer
 * keeps no progress or result of its own. body() goes through the offer's choices twice, once for
 * the restore to report on and once for the version the button would restore, and derives the
 * status box, buttons and note from the two. A click goes to askWhereToRestore(), and what follows
 * is read back from restoreStates(). Source lookups, started for the offer on show, decide which
 * choices count as thinned and so can move the button to another version.
 */
#include "Corvane/Browser/History/RestoreFooter.h"

#include "Corvane/Browser/History/RestoreErrorText.h"
#include "Corvane/Browser/History/RestoreNotes.h"
#include "Corvane/Browser/History/RestoreStatusBox.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

namespace corvane {

using namespace platform::ui;

namespace {

bool isRunning(const RestoreState& restore) { return std::holds_alternative<RestoreRunning>(restore); }

/// Of the offer's restores the running one, else the first that has a result.
std::optional<RestoreStatusBox> currentRestore(const RestoreFooter& footer)
{
    const RestoreStates& states = footer.model->restores.restoreStates();
    std::optional<RestoreStatusBox> current;
    for (const RestoreChoice& choice : footer.offer.choices()) {
        const auto found = states.find(versionKey(choice));
        // The first match is kept and only a running restore displaces it: with choices A done, B
        // failed and C running, A is taken, B passed over and C returned.
        if (found != states.end() && (!current || isRunning(found->second)))
            current = RestoreStatusBox{footer.model, found->first, found->second};
    }
    return current;
}

/// A choice whose source isn't looked up yet counts as restorable.
std::optional<RestoreChoice> restorableChoice(const RestoreFooter& footer)
{
    for (const RestoreChoice& choice : footer.offer.choices()) {
        if (!footer.model->restores.isThinned(choice))
            return choice;
    }
    return std::nullopt;
}

Element versionMenu(const RestoreFooter& footer)
{
    // Thinned versions stay listed but disabled. The action holds its own copies of the model
    // pointer and the choice.
    const auto items = [&footer] {
        MenuItems all;
        for (const RestoreChoice& choice : footer.offer.choices())
            all.push_back({.title = RestoreNotes::menuTitle(choice, footer.model->text()),
                .action = [model = footer.model, choice] { model->restores.askWhereToRestore(choice); },
                .isEnabled = !footer.model->restores.isThinned(choice)});
        return all;
    };
    return Menu(Symbol("chevron.down"), items) | idealSize() |
           // tr: Help of the menu beside the Restore button.
           tooltip(UILanguage::localized("Choose which version to restore")) |
           // tr: VoiceOver label of the menu beside the Restore button.
           speech({.label = UILanguage::localized("Other Versions")});
}

Element restoreButtons(const RestoreFooter& footer, const std::optional<RestoreChoice>& chosen)
{
    // tr: Button that asks where to put a copy of the version.
    const Button restore(Text(UILanguage::localized("Restore to…")) | fillWidth(), [&footer, chosen] {
        if (chosen)
            footer.model->restores.askWhereToRestore(*chosen);
    });
    // isRestoring() covers restores of every version, not just this offer's, so one started
    // elsewhere disables both the button and the menu.
    return HStack({.spacing = 6},
               {
                   restore | prominentButtons() | disabled(!chosen) |
                       tooltip(chosen ? RestoreNotes::helpText(*chosen) : ""),
                   when(!footer.offer.others.empty(), [&] { return versionMenu(footer); }),
               }) |
           controlSize(ControlSize::large) | disabled(footer.model->restores.isRestoring());
}

// The order matters: an offer with nothing restorable says so even while another restore runs.
// body() asks for a note only when none of this offer's restores is running, so isRestoring() here
// means one outside the offer.
std::string restoreNote(const RestoreFooter& footer, const std::optional<RestoreChoice>& chosen)
{
    const Restores& restores = footer.model->restores;
    if (!chosen)
        return RestoreNotes::unavailableText(footer.offer, footer.model->text());
    if (restores.isRestoring())
        return anotherRestoreText();
    return RestoreNotes::noteText(
        *chosen, footer.span, restores.readsBackupDisk(versionKey(*chosen)), footer.model->text());
}

/// At least four lines high, so that the button stays in its place when one note replaces another.
Element noteLine(const std::string& note)
{
    // The hidden text has three line breaks and so reserves four lines. A note longer than five
    // lines is cut, and the tooltip carries it in full.
    return ZStack(Alignment::topLeading, {footnote(" \n \n \n ") | hidden(), footnote(note) | lineLimit(5)}) |
           fillWidth(Horizontal::leading) | tooltip(note);
}

} // namespace

Element RestoreFooter::body() const
{
    const std::optional<RestoreStatusBox> current = currentRestore(*this);
    const std::optional<RestoreChoice> chosen = restorableChoice(*this);
    const bool isIdle = !current || !isRunning(current->restore);
    const auto lookUpSources = [this](
                                   const RestoreOffer& shown) { model->restores.loadRestoreSources(shown.choices()); };
    // A finished or failed result takes the note's place while a version can still be restored; if
    // none can, the note appears below the result to say why. First::included runs the lookup for
    // the initial offer too, not only after a change.
    return VStack({.alignment = Horizontal::leading},
               {
                   when(current, std::identity()),
                   when(isIdle, [&] { return restoreButtons(*this, chosen); }),
                   when(isIdle && (!current || !chosen), [&] { return noteLine(restoreNote(*this, chosen)); }),
               }) |
           fillWidth(Horizontal::leading) | padding(14) | onChange(offer, lookUpSources, First::included);
}

} // namespace corvane

/*
 * Puts together the block above the documents: headline, week strip, the line on how far back the
 * backups reach, and the scan panel. GlanceTop::body reads the model and passes the pieces down to
 * the helpers; parts with nothing to show are left out. User actions go back through the model,
 * which holds the strip's selection and opens other pages. The coverage note is built apart from
 * the block, so a page can place it elsewhere.
 */
#include "Corvane/Browser/Glance/GlanceTop.h"

#include "Corvane/Browser/Glance/GlanceHeadline.h"
#include "Corvane/Browser/Glance/GlanceScanPanel.h"
#include "Corvane/Browser/Glance/GlanceStrip.h"
#include "Corvane/Browser/Glance/HealthLink.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/TextPieces.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

using namespace wording;

namespace {

Element stripCaption(const Glance& glance, const BrowserText& text)
{
    // The caption gets the stronger colour where the strip reaches further back than usual, as the
    // days shown are then not the ones a user expects.
    return Text(text.glanceStripCaption(glance)) | font(11, Weight::medium) |
           foreground(glance.isExtended ? Color::primary : Color::secondary) | lineLimit(1) |
           tooltip(BrowserText::glanceStripCaptionHelp());
}

// Needs strip data in the model, which body() checks before it calls this.
Element weekStrip(const GlanceTop& top, const BrowserText& text)
{
    const Glance& glance = *top.glance;
    const std::shared_ptr<BrowserModel>& model = top.model;
    // The handlers below hold copies of the shared pointer, so the model lives as long as the
    // strip can call them. Selection makes a round trip: `select` writes it to the model, and
    // `selected` reads it from there. Where the model can't tell whether All Changes covers a
    // backup, `listed` says no.
    return GlanceStrip{
        .data = model->glanceStrip.get(),
        .newest = glance.newestBackup ? std::optional(glance.newestBackup->date) : std::nullopt,
        .days = glance.days,
        .pending = glance.pending,
        .tone = glanceTone(top.status.attention, top.status.backingUp),
        .selected = model->selectedStripBackup(),
        .listed = [model](std::int64_t backup) { return model->allChangesCovers(backup).value_or(false); },
        .text = text,
        .select = [model](std::optional<std::int64_t> backup) { model->setGlanceStripSelection(backup); },
        .show = [model](std::int64_t backup) { model->showBackup(backup); },
    };
}

/// "43 backups on Archive · back to 3 Sep (61 days)"; without the disk's name where that is too long.
Element spanLine(const BackupSpan::GlanceLine& line, const Handler<>& openHealth)
{
    // The full wording comes first and the one without the disk's name second, if there is one.
    std::vector<std::string> wordings{line.text()};
    if (const std::optional<BackupSpan::GlanceLine> shorter = line.withoutName())
        wordings.push_back(shorter->text());
    return HealthLink{std::move(wordings), 2, line.plainText(), line.help, openHealth};
}

std::string earlierBackupsHelp(const Glance& glance, const BrowserText& text)
{
    // An extended strip names the day it starts from, since a fixed number of days describes only
    // the usual one.
    if (glance.isExtended)
        // tr: Tooltip of “Show Earlier Backups in All Changes”. %@: “16 Nov”.
        return localized({"Opens All Changes at the backups before %@.", text.shortDay(glance.since)});
    // tr: Tooltip of “Show Earlier Backups in All Changes”. %lld: 7.
    return localized({"Opens All Changes at the backups before the last %lld days.", glance.days});
}

// Gives the line on the backups' reach, with the link to earlier ones where the model has older
// changes.
Element spanRow(const GlanceTop& top, const BrowserText& text, const Handler<>& openHealth)
{
    // Without a span the link is left out too, even if there are older changes.
    if (!top.status.span)
        return {};
    const Element line = spanLine(*top.status.span, openHealth);
    if (!top.model->olderChanges.get())
        return line;

    // tr: Link under At a Glance's week strip.
    const Element link =
        Button(localized({"Show Earlier Backups in All Changes"}), [model = top.model] { model->showOlderBackups(); }) |
        linkButtons() | font(11) | idealSize() | tooltip(earlierBackupsHelp(*top.glance, text));
    // The first arrangement that fits is taken. In the row the line is held to its ideal size, so
    // that a narrow window moves the link below instead of squeezing the line; in the column the
    // line may adapt to the width.
    return ViewThatFits(Axis::horizontal, {
                                              HStack({.spacing = 12}, {line | idealSize(), link}),
                                              VStack({.alignment = Horizontal::leading, .spacing = 4}, {line, link}),
                                          });
}

} // namespace

Element GlanceTop::body() const
{
    const BrowserText text = model->text();
    // Shared by the line on the backups' reach and the scan panel, so both lead to the same page.
    const Handler<> openHealth = [this] { model->setSection(BrowserSection::health()); };

    // Made first because it stays even when there is no strip; otherwise it becomes the last row
    // of the stack below.
    Element backups = spanRow(*this, text, openHealth);
    // Both checks are needed: a result without tallies has no bars to show, and weekStrip uses the
    // model's strip data without checking it.
    if (!glance->tallies.empty() && model->glanceStrip.get()) {
        backups = VStack({.alignment = Horizontal::leading, .spacing = 6},
            {stripCaption(*glance, text), weekStrip(*this, text), backups});
    }
    return VStack({.alignment = Horizontal::leading, .spacing = 14},
               {
                   when(GlanceHeadline::make(*glance, status, text),
                       [](const GlanceHeadline& headline) { return headline; }),
                   backups,
                   when(status.scan,
                       [&](const GlanceScanControl& scan) {
                           return GlanceScanPanel{scan, openHealth};
                       }),
               }) |
           fillWidth(Horizontal::leading);
}

Element glanceCoverageNote(const Glance& glance)
{
    // Without a coverage line this gives an empty element, so callers can place the note without
    // asking first whether there is one.
    return when(BrowserText::glanceCoverageLine(glance), [&](const std::string& line) {
        return Text(line) | font(11) | foreground(Color::tertiary) | idealHeight() |
               tooltip(BrowserText::glanceCoverageHelp(glance));
    });
}

} // namespace corvane

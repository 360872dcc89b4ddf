#include "Corvane/Browser/History/RestoreStatusBox.h"

#include "Corvane/Browser/History/HistoryTexts.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Corvane/Browser/Text/Footnote.h"
#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/ByteSize.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>

namespace corvane {

using namespace platform::ui;
using platform::counted;
namespace paths = platform::paths;

namespace {

struct RestoreProgress {
    std::string text;
    std::optional<double> fraction = std::nullopt;
    bool canCancel = true;
};

RestoreProgress restoreProgress(const RestoreStatusBox& box, const Restorer::Stage& stage)
{
    using Kind = Restorer::Stage::Kind;
    const std::string name = paths::lastComponent(box.key.path);
    const bool readsBackupDisk = box.model->restores.readsBackupDisk(box.key);
    if (stage.kind == Kind::reading && stage.reading == VersionReader::Stage::opening)
        return {HistoryTexts::opening(box.key.backup, readsBackupDisk, box.model->text())};
    if (stage.kind == Kind::copying && stage.total > 0) {
        const platform::Locale locale = UILanguage::currentLocale();
        // tr: Restore progress. First %@: the item's name; then the size copied and the whole size, “1.2 GB”.
        return {UILanguage::localized({"Restoring “%@”… %@ of %@", name, ByteSize::string(stage.done, locale),
                    ByteSize::string(stage.total, locale)}),
            static_cast<double>(std::min(stage.done, stage.total)) / static_cast<double>(stage.total)};
    }
    if (stage.kind == Kind::measuring)
        // tr: Restore progress, while a folder's size is worked out. %@: the folder's name.
        return {UILanguage::localized({"Measuring “%@”…", name})};
    if (stage.kind == Kind::finishing && readsBackupDisk)
        // tr: Restore progress, last step.
        return {UILanguage::localized("Finishing: closing the backup…"), 1, false};
    if (stage.kind == Kind::finishing)
        // tr: Restore progress, last step.
        return {UILanguage::localized("Finishing…"), 1, false};
    // tr: Restore progress. %@: the item's name.
    return {UILanguage::localized({"Restoring “%@”…", name})};
}

Element statusLines(const RestoreStatusBox& box, const RestoreRunning& running)
{
    const RestoreProgress progress = restoreProgress(box, running.stage.value_or(Restorer::Stage()));
    const Button cancel(HistoryTexts::cancel(), [&box] { box.model->restores.cancelRestore(box.key); });
    return VStack({.alignment = Horizontal::leading, .spacing = 6},
        {
            ProgressBar(progress.fraction),
            footnote(progress.text) | equalDigits(),
            when(progress.canCancel, [&] { return cancel | controlSize(ControlSize::small); }),
        });
}

Element statusLines(const RestoreStatusBox& box, const RestoreDone& done)
{
    const auto nameLine = [](std::string line) { return footnote(std::move(line)) | truncated(Truncation::middle); };
    const auto cloudLine = [&] {
        return footnote(UILanguage::localized(
            // tr: Under Restored to, for a folder or package. %lld: the items inside it that the backup doesn't hold
            // because they were only in iCloud then.
            {counted("%lld item was only in iCloud and isn’t in the backup.",
                 "%lld items were only in iCloud and aren’t in the backup."),
                done.onlyInCloud}));
    };
    const VStack lines({.alignment = Horizontal::leading, .spacing = 2},
        {
            // tr: Title of a finished restore. %@: the folder, “Documents › Offers”.
            Text(UILanguage::localized({"Restored to %@", box.model->text().pathDisplay(paths::parent(done.url))})) |
                font(12, Weight::semibold) | idealHeight(),
            // tr: Under Restored to. %@: the name that the restored item has.
            nameLine(UILanguage::localized({"As “%@”", paths::lastComponent(done.url)})),
            when(done.renamed,
                // tr: Under Restored to, when the name was taken. %@: the name of the item that was there already.
                [&] {
                    return nameLine(UILanguage::localized({"“%@” there is unchanged.", done.requested}));
                }),
            when(done.onlyInCloud > 0, cloudLine),
            // tr: Button that shows the restored item in the file manager.
            Button(UILanguage::localized("Show in Finder"), [url = done.url] { revealFile(url); }) |
                controlSize(ControlSize::small) | padding({.top = 4}),
        });
    return HStack(
        {.alignment = Vertical::top}, {Symbol("checkmark.circle.fill") | foreground(Color::green) | unspoken(), lines});
}

Element statusLines(const RestoreStatusBox&, const RestoreFailed& failure)
{
    const VStack lines({.alignment = Horizontal::leading, .spacing = 2},
        {
            // tr: Title over a restore's error.
            Text(UILanguage::localized("Restore failed")) | font(12, Weight::semibold),
            footnote(failure.text) | lineLimit(7),
        });
    return HStack({.alignment = Vertical::top}, {Symbol("exclamationmark.triangle") | unspoken(), lines}) |
           foreground(CorvaneAttention) | fillWidth(Horizontal::leading) | padding(10) |
           background(CorvaneAttentionFill, Shape::roundedRectangle(8)) |
           speech({.children = Speech::Children::combined});
}

} // namespace

Element RestoreStatusBox::body() const
{
    return std::visit([this](const auto& kind) { return statusLines(*this, kind); }, restore);
}

} // namespace corvane

#include "Corvane/Browser/Changes/GroupHeader.h"

#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

/// One of the remarks that follow a header's title.
struct HeaderRemark {
    std::string words;
    std::string help;
};

const SpanningSet* stretchOfGroup(const ChangeGroup& group)
{
    const BrowseBackup* backup = newestBackup(group.header);
    return backup && backup->span ? &*backup->span : nullptr;
}

std::string estimateHelp(const ChangeGroup& group, const BrowserText& text)
{
    if (std::holds_alternative<NotBackedUpYet>(group.header)) {
        // tr: Help on the ≈ after “Not backed up yet”.
        return UILanguage::localized("Quillmere estimated where the last backup ends. A change made within a minute or "
                                     "two of it may already be in it (such changes are marked).");
    }
    if (const SpanningSet* stretch = stretchOfGroup(group))
        return text.wholeStretchHelp(*stretch);
    // tr: Help on the ≈ after a backup group's header.
    return UILanguage::localized(
        "Not exact: Quillmere estimated where this backup’s changes begin and end, or its check for files held open "
        "was cut short. A change made within a minute or two of a backup may belong to the one before or after (such "
        "changes are marked), and a file held open across the backup may be missing.");
}

std::vector<HeaderRemark> headerRemarks(const ChangeGroup& group, const BrowserText& text, bool backingUp)
{
    const bool isPending = std::holds_alternative<NotBackedUpYet>(group.header);
    const bool isUnknown = group.trust == BackupTrust::unknown;
    std::vector<HeaderRemark> remarks;
    if (const SpanningSet* stretch = stretchOfGroup(group))
        remarks.push_back({text.wholeStretchSince(*stretch), text.wholeStretchHelp(*stretch)});
    if (isPending && backingUp) {
        // tr: After the “Not backed up yet” header (“ · backing up now”), and At a Glance's protection line after “Last
        // backup … · ”.
        std::string words = UILanguage::localized("backing up now");
        // tr: Help on “backing up now” after “Not backed up yet”.
        std::string help =
            UILanguage::localized("Time Machine is backing up now: changes made before it started will be in that "
                                  "backup. They stay listed here until it finishes and Quillmere has indexed it.");
        remarks.push_back({std::move(words), std::move(help)});
    }
    if (const auto note = BrowserText::groupNote(group)) {
        remarks.push_back({*note, isPending   ? BrowserText::pendingNoteHelp(group)
                                  : isUnknown ? BrowserText::notIndexedHelp(group.unknownReasons)
                                              : BrowserText::groupNoteHelp(group.trust)});
    }
    if (const auto cause = BrowserText::unknownCause(group.unknownReasons); cause && isUnknown && !isPending)
        remarks.push_back({*cause, BrowserText::notIndexedHelp(group.unknownReasons)});
    if (group.isCut) {
        // tr: After the header of the backup group the list limit cut short.
        remarks.push_back({UILanguage::localized("More changes than shown"), BrowserText::moreThanShownHelp()});
    }
    return remarks;
}

/// The remarks follow the title on its line. Where that is too narrow, they stand below it instead of being cut.
Element withRemarks(const Element& title, const std::vector<HeaderRemark>& remarks)
{
    if (remarks.empty())
        return title;
    const auto remarkViews = [&](const char* prefix) {
        return eachIndexed(remarks, [&](const HeaderRemark& remark, std::size_t) {
            return Text(prefix + remark.words) | weight(Weight::regular) | foreground(Color::tertiary) | idealHeight() |
                   tooltip(remark.help) | speech({.label = remark.words});
        });
    };
    return ViewThatFits(
        Axis::horizontal, {HStack({.spacing = 6}, {title, remarkViews("· ")}),
                              VStack({.alignment = Horizontal::leading, .spacing = 1}, {title, remarkViews("")})});
}

} // namespace

Element GroupHeader::body() const
{
    const bool isPending = std::holds_alternative<NotBackedUpYet>(group->header);
    const auto estimateMark = [&] {
        return Text("≈") | foreground(Color::tertiary) | tooltip(estimateHelp(*group, text)) |
               // tr: What a screen reader says for the ≈ after a group's header.
               speech({.label = UILanguage::localized("estimated")});
    };
    const Element title = HStack({.spacing = 6},
                              {
                                  when(isPending, [] { return Symbol("clock") | unspoken(); }),
                                  Text(text.groupTitle(group->header)) | layoutPriority(1),
                                  when(group->trust == BackupTrust::estimated, estimateMark),
                              }) |
                          lineLimit(1);
    return withRemarks(title, headerRemarks(*group, text, backingUp)) | font(11, Weight::semibold) |
           foreground(isPending && attention ? CorvaneAttention : Color::secondary) |
           speech({.children = Speech::Children::combined});
}

} // namespace corvane

#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"
#include "Sources/Browse/ChangeGroup.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform::ui {
class StyledText;
}

namespace corvane {

class FileLookup;
class Glance;
enum class ChangeVisibility;
struct ChangeListing;
struct CopyRisk;
struct Fact;
struct FindInBackupsHint;
struct GlanceBackupTally;
struct GlanceFolderTally;
struct GlanceItem;
struct SearchResult;

/// The browser's wording: a small value that every view of the window asks for the dates, paths, counts, notes and
/// tooltips that it shows. The words are in the interface's language. No operation fails or touches a file, and all may
/// be used from any thread. Each group of operations has a source file of its own.
///
/// Dates are in no-break form (U+00A0 for every space), so that they never wrap inside, unless an operation says
/// otherwise. `isLowerBound` words a count as "at least".
struct BrowserText {
    /// A folder below which paths are shown relative to it.
    struct ListRoot {
        std::string path;
        std::string name;

        friend bool operator==(const ListRoot&, const ListRoot&) = default;
    };

    platform::Time now; // decides what is today, yesterday and the current year
    platform::Calendar calendar;
    platform::Locale locale;
    std::string homeDirectory;
    std::optional<ListRoot> listRoot = {};

    friend bool operator==(const BrowserText&, const BrowserText&) = default;

    // Dates and times (DateTexts.cpp)

    enum class DayOffset { today, yesterday, other };
    enum class DateForm { standalone, inSentence };

    /// The date's `fields` as `platform::dateText` writes them ("jmm", "dMMM"); not in no-break form.
    std::string formatted(platform::Time date, std::string_view fields) const;
    /// A day after `now` is `other`.
    DayOffset dayOffset(platform::Time date) const;
    /// "Thu 1 Oct", in another year "1 Oct 2025"
    std::string dayDate(platform::Time date) const;
    /// "1 Oct", in another year "1 Oct 2025"
    std::string shortDay(platform::Time date) const;
    /// "Today", "Yesterday" or `dayDate`
    std::string dayName(platform::Time date) const;
    /// "14:10"
    std::string timeOfDay(platform::Time date) const;
    /// "14:10" inside a sentence, where a language may add an article.
    std::string time(platform::Time date) const;
    /// "Today, 14:10" or "today, 14:10"; "Thu 1 Oct, 14:10"
    std::string dateAndTime(platform::Time date, DateForm form) const;
    /// `dateAndTime` inside a sentence, where a language may add an article to a day other than today and yesterday.
    std::string dateInSentence(platform::Time date) const;
    /// Always with weekday and year, never "today".
    std::string fullDateAndTime(platform::Time date) const;
    /// A backup named on its own: "Today, 14:10". The line may break after "Today," and "Yesterday,".
    std::string backupName(platform::Time date) const;
    /// `backupName` with its marks: "Today, 14:10 ≈ · since thinned".
    std::string removedSince(platform::Time date, bool isApproximate, bool isThinned) const;
    /// "13:40" on the day of `reference` (without one: of `now`), else "Fri 23:50".
    std::string approximateTime(platform::Time date, std::optional<platform::Time> reference = {}) const;
    /// A change's time for a screen reader: "about 13:40". Empty where the change has none.
    std::string aboutTime(const BrowseChange& change, std::optional<platform::Time> reference = {}) const;

    // Paths and locations (PathTexts.cpp)

    /// A location's name in the sidebar and in titles.
    std::string locationName(const std::string& path) const;
    /// "Documents › Offers › Plan": from the list's root, iCloud Drive or the home folder on, packages without their
    /// extensions.
    std::string pathDisplay(const std::string& path) const;
    /// The components of a relative path, joined by " › ".
    static std::string breadcrumb(std::string_view relativePath);
    static std::string breadcrumbFromRoot(std::string_view path) { return breadcrumb(path); }
    /// The item's folder, as seen from `root`, followed by its name without the extension.
    std::string packageRowTitle(const std::string& path, const std::optional<std::string>& root = {}) const;
    bool isInTrash(std::string_view path) const;

    // The change list (ChangeListTexts.cpp)

    /// One part of a folder row's breakdown.
    enum class Kind { added, moved, changed, deleted };

    std::string groupTitle(const ChangeGroup::Header& header) const;
    /// What follows a group's header where its list is not complete.
    static std::optional<std::string> groupNote(const ChangeGroup& group);
    /// Empty for `exact`.
    static std::string groupNoteHelp(BackupTrust trust);
    /// What follows "Changes not known"; nothing where no reason has a short form.
    static std::optional<std::string> unknownCause(const std::vector<UnknownReason>& reasons);
    static std::string unknownReasonHelp(UnknownReason reason);
    static std::string notIndexedHelp(const std::vector<UnknownReason>& reasons);
    /// The tooltip of `groupNote` for the changes that are not backed up yet.
    static std::string pendingNoteHelp(const ChangeGroup& group);
    static std::string keptPathsHelp();
    static std::string folderRowHelp(const FolderRow& row, bool groupIsCut);
    static std::string changeCount(std::int64_t count, bool isLowerBound);
    static std::string kindCount(Kind kind, std::int64_t count, bool isLowerBound);
    /// "2 moved · 1 deleted"; empty where all counts are 0.
    static std::string breakdown(const ChangeCounts& counts, bool isLowerBound);
    static std::string changeKind(const BrowseChange& change);
    /// For a screen reader: the state of a row that opens, and the action that changes the state.
    static std::string disclosureValue(bool isOpen);
    static std::string disclosureAction(bool isOpen);
    /// The menu item that gives the file or folder `name` this visibility.
    static std::string treatmentMenuTitle(ChangeVisibility visibility, const std::string& name);
    static std::string treatmentName(ChangeVisibility visibility);

    // Limits of lists, and the search (LimitTexts.cpp)

    std::string listLimitNote(const ChangeListing& listing) const;
    static std::string moreThanShownHelp();
    static std::string showNextLink(std::int64_t changesLeft);
    static std::string showOlderBackupsLink(std::int64_t backupsLeft);
    /// Nothing where the results are complete. `isPartial`: only some of the names were looked at.
    static std::optional<std::string> searchLimitNote(
        const std::vector<SearchResult>& results, bool isTruncated, bool isPartial);
    static std::string hiddenMatchesRow(std::int64_t count, bool isLowerBound);
    /// "Inside “Photos Library”"
    static std::string packageSuffix(const std::string& package);
    static std::string itemCount(std::int64_t count);

    // Inspectors and the file history (InspectorTexts.cpp)

    static std::string visibility(const HiddenReason& reason);
    static std::string visibilityHelp(const HiddenReason& reason);
    static std::string shownByChoice(const std::string& path);
    static std::string insidePackage(const std::string& package);
    static std::string kindName(ContentKind kind);
    /// Nothing for `certain`.
    static std::optional<std::string> certaintyHelp(BrowseChange::Certainty certainty);
    Fact onThisMac(const FileLookup& lookup, const std::string& path) const;
    /// The path tells iCloud from other cloud providers.
    static std::string onThisMacCloud(const std::string& path);
    static std::string cloudOnlyCaption(const std::string& path);
    /// `wasNotDeleted`: nothing since says that the file was deleted.
    static std::string cloudOnlyHelp(BrowseChange::Certainty certainty, bool wasNotDeleted);
    static std::string versionCount(std::int64_t count, bool isLowerBound);

    // At a Glance (GlanceTexts.cpp)

    /// What happened to a document: "Moved to the Trash", "Changed in 3 backups".
    std::string glanceNote(const GlanceItem& item) const;
    static std::optional<std::string> glanceRowNote(const GlanceItem& item);
    /// Of a change that was found by comparing the backups of these two dates.
    std::string scanSpanHelp(platform::Time start, platform::Time end) const;
    /// A row's tooltip: `glanceRowNote` and `scanSpanHelp`, as far as they apply.
    std::optional<std::string> glanceRowHelp(const GlanceItem& item) const;
    /// "3 documents"
    static std::string glanceFolderLine(std::int64_t documents);
    static std::string moreDocuments(std::int64_t count);
    static std::string moreNotShown(std::int64_t count);
    std::string glanceStripCaption(const Glance& glance) const;
    static std::string glanceStripCaptionHelp();
    /// Nothing where the changes of all backups are known.
    static std::optional<std::string> glanceCoverageLine(const Glance& glance);
    static std::string glanceCoverageHelp(const Glance& glance);
    static std::string glanceFooter(const Glance& glance);

    // The week strip (StripTexts.cpp)

    /// `since` and `note` are told only where the bar's changes are known.
    std::string stripBarTooltip(const GlanceBackupTally& tally, std::optional<platform::Time> since = {},
        const std::optional<std::string>& note = {}) const;
    static std::string stripRunTooltip(std::int64_t backups, const std::string& days);
    /// "Projects › web-app (2,140 files changed)"
    std::string stripFolderEntry(const GlanceFolderTally& folder) const;
    std::string stripFolderName(const std::string& path) const;
    /// "3 documents and 1 project"; nothing where both are 0.
    static std::optional<std::string> pendingCount(std::int64_t documents, std::int64_t projects, bool isLowerBound);

    // Stretches of backups that are known only as a whole (StretchTexts.cpp)

    /// For the later backup, which carries the stretch's changes.
    std::string wholeStretchSince(const SpanningSet& stretch) const;
    std::string wholeStretchHelp(const SpanningSet& stretch) const;
    std::string wholeStretchSource(const SpanningSet& stretch) const;
    std::string wholeStretchSourceHelp(const SpanningSet& stretch) const;
    std::string lastCopyMaybeLater(const SpanningSet& stretch) const;
    std::string lastCopyMaybeLaterHelp(const SpanningSet& stretch) const;
    /// Empty without inner backups.
    std::string stretchInBetween(const SpanningSet& stretch) const;
    static std::string stretchIncludesNote(const SpanningSet& stretch);
    /// For the backups inside a stretch.
    std::string innerBackupHelp(const SpanningSet& stretch) const;
    std::string innerGroupTitle(const ChangeGroup::Header& header) const;
    /// "Listed with the backup of today, 14:10". With `isLinked` the date is a link to that backup (BackupLink.h).
    platform::ui::StyledText listedWithLine(const BackupMention& later, bool isLinked) const;
    /// `stripBarTooltip` for a backup that lies in no stretch.
    std::string innerBackupTooltip(const GlanceBackupTally& tally) const;
    static std::string coverageInnerNote(std::int64_t count);
    static std::string innerBackupsSummary(std::int64_t count);
    /// Empty without backups.
    std::string innerBackupsSentence(const std::vector<BrowseBackup>& backups) const;

    // Last Copy at Risk (RiskTexts.cpp)

    /// The lines above and below the page's list.
    static std::string riskIntroduction();
    static std::string riskListNote(bool isPartial);
    /// "around 12 Oct"
    std::string riskWhen(const CopyRisk& risk) const;
    std::string riskNoteTitle(const CopyRisk& risk) const;
    std::string riskNote(const CopyRisk& risk, const std::string& path) const;
    std::string lastCopyUntil(const CopyRisk& risk) const;
    /// `date`: when thinning removes a version's last backup.
    std::string lastCopyGoes(platform::Time date) const;

    // The banner that offers Find in Backups above search results (FindOfferTexts.cpp)

    static std::string findBannerTitle(const FindInBackupsHint& hint, bool hasResults);
    std::string findBannerDetail(const FindInBackupsHint& hint) const;
};

/// The path's last component without its extension; the whole component where nothing else would be left.
std::string nameWithoutExtension(std::string_view path);

} // namespace corvane

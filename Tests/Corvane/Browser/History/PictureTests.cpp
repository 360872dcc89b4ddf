/*
 * Draws the browser's history, search, health, preview, restore and find views in many states and
 * compares them with stored pictures, for each language and colour scheme. A Gallery method puts
 * fake browsers into the wanted states and returns one view for each. `contactSheet` lays these
 * out as a grid, and the test shows the grid, lets it load and checks it under a name made of
 * group, language and scheme. The fakes' gates hold some reads back, so that views which are still
 * loading can be drawn too.
 */
#include "Corvane/Browser/Compare/VersionPreview.h"
#include "Corvane/Browser/Find/FindInBackupsSheet.h"
#include "Corvane/Browser/Health/BackupHealthView.h"
#include "Corvane/Browser/History/FileHistoryView.h"
#include "Corvane/Browser/History/FullHistoryBar.h"
#include "Corvane/Browser/History/RestoreFooter.h"
#include "Corvane/Browser/History/RestoreStatusBox.h"
#include "Corvane/Browser/History/SearchResultsView.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Tests/Corvane/Browser/History/FakeBrowser.h"
#include "Tests/Corvane/Popover/SamplePopovers.h"
#include "Tests/Support/PictureCheck.h"

#include <gtest/gtest.h>

#include <list>

using namespace corvane;
using namespace platform::ui;
using fakes::backup;

namespace {

/// Makes the states to draw, each with a model of its own.
class Gallery {
public:
    // Opens each gate before `browsers_` is destroyed, which happens right after this body.
    // Otherwise a read held at a gate would still be waiting while its browser goes away.
    ~Gallery()
    {
        for (fakes::Browser& browser : browsers_)
            browser.versions->reads.isClosed = browser.stats->gate.isClosed = browser.lister->gate.isClosed = false;
    }

    Elements historyPages()
    {
        Elements pages;
        // Callers finish their changes to the model and the history before this call, since it
        // shows the history and builds the view from it.
        const auto add = [&](fakes::Browser& browser, BrowserMode::Origin origin = BrowserMode::Origin::list) {
            browser.showHistory(origin);
            pages.push_back(FileHistoryView{browser.model, browser.history.path, true});
        };
        fakes::Browser& compared = withLongText();
        compared.model->selectedVersion = backup(5).id;
        compared.history.changedSinceLastBackup = true;
        add(compared);

        fakes::Browser& doubtful = withEveryCard();
        doubtful.model->selectedVersion = backup(20).id;
        add(doubtful);

        // The name contains markup characters, so a view that took it for markup would draw
        // something else than the plain name.
        fakes::Browser& deleted = next("Logo <b>&.png");
        // Missing on disk while its last version has an end with no backup before it: the deletion
        // is newer than the backups, and its time is only approximate.
        deleted.history.onThisMac = FileLookup::missing();
        deleted.history.versions[2].end = FileVersion::Deleted{std::nullopt, fakes::now - 300};
        deleted.history.pendingDeletionIsApproximate = true;
        add(deleted, BrowserMode::Origin::lookup);

        fakes::Browser& unread = withUnreadBackups();
        unread.model->fileHistoryError = "disk I/O error";
        add(unread);
        return pages;
    }

    Elements previews()
    {
        Elements all;
        const auto add = [&](fakes::Browser& browser, const VersionPreview::Subject& subject) {
            all.push_back(VersionPreview{browser.model, subject, browser.path, false, browser.history} | padding(14));
        };
        // Puts the given version into backup(50) and previews it. The browser is returned so that
        // a caller can still change it before the view is shown.
        const auto addVersion = [&](const fakes::Versions::Version& version) -> fakes::Browser& {
            fakes::Browser& browser = next();
            browser.versions->set(backup(50), version);
            add(browser, VersionPreview::Subject::version(backup(50)));
            return browser;
        };
        fakes::Browser& change = next();
        // The newer side of the change gets a source of its own; backup(5) keeps what the fake
        // holds by default.
        change.versions->set(backup(4), {VersionSource::backup("newer")});
        add(change, VersionPreview::Subject::change(backup(5), backup(4)));
        add(next(), VersionPreview::Subject::lastCopy(backup(20)));
        // The read never gets past the gate while the picture is taken, so the preview is caught
        // loading.
        addVersion({}).versions->reads.isClosed = true;
        addVersion({.failures = {ReadError::needsClick(1'200'000'000)}});
        addVersion({.failures = {ReadError::otherDiskNotConnected("Studio NAS", true)}});
        addVersion({VersionSource::unavailable(VersionSource::Unavailable::thinned)});
        addVersion({.contents = "one\ntwo\nthree\nfour"});
        // A single line without any break, so neither splitting into lines nor scrolling down
        // makes it shorter.
        addVersion({.contents = std::string(1'000'001, 'x')});
        return all;
    }

    Elements restoreControls()
    {
        using Stage = Restorer::Stage;
        // One browser is enough for all six controls: the footers and boxes get their offer or
        // state as an argument, and no restore has to run.
        fakes::Browser& browser = next("Offer for the town hall, final version.pages");
        const RestoreChoice folder{browser.path, backup(20), true, RestoreChoice::Role::before, true};
        const auto box = [&](const RestoreState& restore) {
            return RestoreStatusBox{browser.model, versionKey(folder), restore} | fillWidth(Horizontal::leading) |
                   padding(14);
        };
        return {
            RestoreFooter{browser.model, {folder, {{browser.path, backup(5)}}}},
            RestoreFooter{browser.model, RestoreOffer::unavailable(RestoreUnavailable::thinned)},
            box(RestoreRunning{Stage{.kind = Stage::Kind::copying, .done = 400'000'000, .total = 1'200'000'000}}),
            box(RestoreRunning{Stage{.kind = Stage::Kind::finishing}}),
            box(RestoreDone{"/Users/jorin/Documents/Offer (restored 2026-10-02 18.10).pages", true, "Offer.pages", 2}),
            box(RestoreFailed{UILanguage::localized("Quillmere can’t write to that folder. Choose another one.")}),
        };
    }

    Elements fullHistoryBars()
    {
        Elements bars;
        // The read is started here, so a failure or a closed gate has to be set before the call.
        // The bar gets its own copy of the history.
        const auto add = [&](fakes::Browser& browser, bool isFromFindInBackups = false) {
            browser.showHistory();
            browser.model->fullHistory.readFullHistory(FullHistoryReader::Mode::full);
            bars.push_back(
                FullHistoryBar{browser.model, std::make_shared<FileHistory>(browser.history), isFromFindInBackups} |
                padding({.top = 10}));
        };
        for (const ReadError& error : {ReadError::destinationNotConnected(), ReadError(ReadError::Kind::notPermitted),
                 ReadError::otherDiskNotConnected("Studio NAS", true), ReadError::failed("Input/output error")}) {
            // Unread backups are needed in each of these, as a full history has nothing to read
            // without them.
            fakes::Browser& failing = withUnreadBackups();
            failing.stats->failure.setValue(error);
            add(failing);
        }
        // Reads run one after the other, so these come last.
        for (const bool isFromFindInBackups : {false, true}) {
            fakes::Browser& reading = withUnreadBackups();
            // This read stays unfinished until the Gallery is destroyed, and would hold up any
            // that were queued behind it.
            reading.stats->gate.isClosed = true;
            add(reading, isFromFindInBackups);
        }
        return bars;
    }

    Elements searchAndHealthPages()
    {
        Elements pages;
        for (const char* query : {"re", "no such name"}) {
            fakes::Browser& browser = next();
            browser.model->setQuery(query);
            pages.push_back(SearchResultsView{browser.model});
        }
        TimeMachineReading reading = samples::backedUp(600);
        // Goes to the front, ahead of the dates already there, and is the same date that the jump
        // below names as one of its ends.
        reading.destinations->front().backupDates.insert(
            reading.destinations->front().backupDates.begin(), backup(700).date);
        reading.destinations->push_back({.id = "B", .volumeName = "Travel SSD", .backupDates = {backup(70).date}});
        // Listed below with an interrupted folder of the same disk "A", so that the page shows
        // both kinds of leftovers under one heading.
        const BackupLeftovers::Folder stuck{"2026-09-02-141000.previous", backup(744).date};
        pages.push_back(BackupHealthView{.status = samples::popover(reading).status,
            .text = fakes::text(),
            .jump = BackupSpan::Jump{"A", backup(2000).date, backup(700).date, backup(3).date, 8},
            .leftovers = {{"A", {stuck, {"2026-09-09-141000.interrupted", backup(576).date}}, backup(3).date}},
            .leftoverDatesShown = true});
        // The opposite case: the reading has an error and no disks, and tracking reports a
        // failure. Times count from `fakes::now` rather than the clock, so the text is the same on
        // any day.
        pages.push_back(BackupHealthView{.status = samples::popover({.errors = {"Preferences: damaged"}}).status,
            .text = fakes::text(),
            .tracking = TrackingStatus::make({std::nullopt, {{"database or disk is full", fakes::now}}},
                TrackingStatus::Phrases::standard(fakes::now, fakes::text().calendar, fakes::text().locale))});
        return pages;
    }

    Elements findSheets()
    {
        Elements sheets;
        // The folder's entries have to be in the fake lister before `find()` reads them.
        // `openFindInBackups` creates the model that the next line uses, so these steps can't be
        // swapped either.
        const auto add = [&](const std::string& name, const std::optional<std::string>& folder) -> fakes::Browser& {
            fakes::Browser& browser = next();
            // Three kinds of rows: a folder with a number of items and no size, a file with a name
            // too long for a narrow column, and a file that is only in the cloud.
            browser.lister->folders[offers_] = {{.name = "Archive",
                                                    .kind = BackupFolderEntry::Kind::folder,
                                                    .modified = backup(900).date,
                                                    .itemCount = 12},
                {.name = "Offer for the town hall, final version 2.pages",
                    .size = 1'234'567,
                    .modified = backup(20).date},
                {.name = "Prices.csv", .size = 312, .modified = backup(50).date, .isOnlyInCloud = true}};
            browser.model->openFindInBackups(name, folder);
            (*browser.model->findInBackups)->find();
            sheets.push_back(FindInBackupsSheet{browser.model, browser.model->findInBackups});
            return browser;
        };
        (*add("", std::nullopt).model->findInBackups)->lastHadIt = FindInBackupsModel::LastHadIt::onDate;
        add("", offers_).lister->gate.isClosed = true;
        add("", offers_);
        // "offer" fits one of the three names, whatever its case, and "invoice" fits none, so
        // these two draw a filtered list and one without a match.
        add("offer", offers_);
        add("invoice", offers_);
        add("", offers_).lister->failures.setValue({{backup(0).id, ReadError::destinationNotConnected()}});
        return sheets;
    }

private:
    // A std::list never moves its elements, so the references handed out here stay valid while
    // more browsers are added.
    fakes::Browser& next(const std::string& name = "Plan.txt") { return browsers_.emplace_back(name); }

    fakes::Browser& withLongText()
    {
        fakes::Browser& browser = next();
        std::string older, newer;
        for (int line = 0; line < 60; ++line) {
            older += platform::concat("  ", line, ". Order the tiles for the hall\n");
            newer += platform::concat(
                "  ", line, line % 25 == 9 ? ". Ask for a second offer" : ". Order the tiles for the hall", "\n");
        }
        browser.versions->set(backup(5), {.contents = older});
        // Adds one line of 300 equals signs that the backup lacks. It has no blank at which it
        // could wrap.
        platform::files::writeQuickly(browser.path, newer + std::string(300, '=') + "\n");
        return browser;
    }

    // Sets every doubt and remark at once on the first version, so that a single page shows all
    // their cards.
    fakes::Browser& withEveryCard()
    {
        fakes::Browser& browser = next();
        platform::files::writeQuickly(browser.path,
            "Plan for the hall\n\nThe tiles come in the second week of October, if the supplier keeps to the date. "
            "Until "
            "then:\n\n\t1. Take up the old floor\n\t2. Level the screed\n\t3. Ask for a second offer\n\t4. Order "
            "grout\n\t5. Call the painter\n");
        FileHistory& history = browser.history;
        history.unknownBackups = {backup(90), backup(60)};
        history.notIndexedBefore = backup(20);
        // Stays valid because `versions` gets no new elements below.
        FileVersion& first = history.versions[0];
        first.trust = BackupTrust::estimated;
        first.certainty = BrowseChange::Certainty::inferred;
        first.provenance = FileVersion::Provenance::backupRead;
        // The id is multiplied by 1'000'000'000 to fill a field in nanoseconds.
        first.signature = VersionSignature{.size = 48'000, .mtimeNs = backup(30).id * 1'000'000'000};
        first.assumedBackups = 4;
        first.disagreesWithIndex = true;
        first.end = FileVersion::OnlyInCloud{backup(6)};
        history.versions[1].isHeld = false;
        return browser;
    }

    fakes::Browser& withUnreadBackups()
    {
        fakes::Browser& browser = next();
        // Built from the readable dates with no results of reads, so what each backup holds is
        // still unknown.
        browser.history = FileHistory::fromBackupReads(browser.path, browser.model->readableBackupDates(), {});
        return browser;
    }

    const std::string offers_ = "/Users/jorin/Documents/Offers";
    std::list<fakes::Browser> browsers_;
};

// Fills rows from left to right; the last may be shorter: five views at two per row give rows of
// 2, 2 and 1. `perRow` must not be 0, or `first` would never advance. The grey ground shows where
// each view ends.
Element contactSheet(const Elements& views, std::size_t perRow, const Frame& each)
{
    Elements rows;
    for (std::size_t first = 0; first < views.size(); first += perRow) {
        Elements row;
        for (std::size_t index = first; index < std::min(views.size(), first + perRow); ++index)
            row.push_back(views[index] | frame(each) | background(Color::windowBackground) | idealSize());
        rows.push_back(HStack({.alignment = Vertical::top}, row));
    }
    return VStack({.alignment = Horizontal::leading}, rows) | padding(8) | background(Color(0.5, 0.5, 0.5));
}

TEST(HistoryPictures, EveryStateIsDrawn)
{
    // Views print local times, which would otherwise depend on where the test runs.
    const TestVariable timeZone("TZ", "Europe/Berlin");
    const Frame narrow{.width = 568, .height = 468}; // the content of the smallest window
    const Frame wide{.width = 900, .height = 668};
    const Frame inspector{.width = 280, .alignment = Alignment::leading};
    for (const std::string& language : pictures::languages()) {
        // Has to come before the Gallery is made, because some of its texts are already translated
        // while the views are built.
        UILanguage::setPinned(language);
        const auto draw = [&](const char* name, Elements (Gallery::*views)(), std::size_t perRow, const Frame& each) {
            // Declared before `shown`, so the views are gone when the Gallery opens its gates and
            // destroys the browsers.
            Gallery gallery;
            Shown shown(contactSheet((gallery.*views)(), perRow, each), {}, {.locale = language});
            const platform::Deadline answered = platform::Deadline::after(1);
            // Waits out the whole deadline. Some views are meant to stay loading, so there is no
            // common sign that all are done.
            shown.wait([&] { return answered.hasPassed(); });
            // Both schemes use the same shown views, so the states load only once per language.
            for (const ColorScheme scheme : pictures::schemes()) {
                shown.setEnvironment({.locale = language, .colorScheme = scheme, .scale = 1.5});
                // For a language `en`, the dark picture of the previews is called
                // "previews-en-dark".
                pictures::check(
                    shown, platform::concat(name, "-", language, scheme == ColorScheme::dark ? "-dark" : "-light"));
            }
        };
        draw("history-narrow", &Gallery::historyPages, 2, narrow);
        draw("history-wide", &Gallery::historyPages, 2, wide);
        draw("search-health-narrow", &Gallery::searchAndHealthPages, 2, narrow);
        draw("search-health-wide", &Gallery::searchAndHealthPages, 2, wide);
        draw("previews", &Gallery::previews, 4, inspector);
        draw("restores", &Gallery::restoreControls, 3, inspector);
        // Only the width is fixed, so a bar takes the height its text needs in each language.
        draw("full-history", &Gallery::fullHistoryBars, 2, {.width = narrow.width});
        draw("find", &Gallery::findSheets, 2, {});
    }
    // The pinned language belongs to the whole program and would carry over into later tests.
    UILanguage::setPinned(std::nullopt);
}

} // namespace

/*
 * Puts a real `BrowserModel` over sample data on show for tests. The model asks `EditedSamples`
 * for its glance, the test's edit changes the answer, and `PageOfModel` draws whichever section
 * the model has loaded. `SamplePage` owns all three layers and returns from its constructor only
 * when the glance is there. The functions at the end are ready-made edits for `Setup::edit`, and
 * each works on the glance it is given.
 */
#pragma once

#include "Corvane/Browser/Glance/GlanceView.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Risk/RiskView.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Sources/Samples/FixtureBrowser.h"

#include <functional>
#include <memory>
#include <stdexcept>

namespace samples {

/// A sample source whose At a Glance a test may change.
class EditedSamples : public corvane::FixtureBrowser {
public:
    using Edit = std::function<void(corvane::Glance&)>;

    EditedSamples(Scenario scenario, Edit edit) : FixtureBrowser(scenario), edit_(std::move(edit)) {}

    corvane::Glance glance(const corvane::GlanceQuery& query) override
    {
        corvane::Glance result = FixtureBrowser::glance(query);
        // Runs on a fresh result at every query, so edits don't pile up. Calling an empty
        // `std::function` would throw, hence the test.
        if (edit_)
            edit_(result);
        return result;
    }

private:
    Edit edit_;
};

/// At a Glance or Last Copy at Risk, whichever the model has selected and loaded.
struct PageOfModel {
    std::shared_ptr<corvane::BrowserModel> model;
    corvane::GlanceStatus status;

    platform::ui::Element body() const
    {
        using namespace platform::ui;
        // Stays empty while the selected section is still loading, and for sections other than
        // these two; just the background is drawn then.
        Element page;
        if (model->section.get().isRisk() && model->risk.get())
            page = corvane::RiskView{model, model->risk.get()};
        else if (model->section.get().isGlance() && model->glance.get())
            page = corvane::GlanceView{model, model->glance.get(), status};
        return ZStack({page}) | fill() | background(Color::windowBackground);
    }
};

/// The page over a real model of sample data, loaded and on show.
class SamplePage {
public:
    struct Setup {
        corvane::SampleScenario scenario = corvane::SampleScenario::normal;
        EditedSamples::Edit edit = {};
        corvane::GlanceStatus status = {};
        platform::ui::Size size{890, 1400};
        platform::ui::Environment environment = {};
    };

    // The members are built in the order of their declaration, not of this list: the model needs
    // the source, and `shown` needs the model.
    explicit SamplePage(const Setup& setup)
        : source(std::make_shared<EditedSamples>(setup.scenario, setup.edit)),
          model(std::make_shared<corvane::BrowserModel>(source, true)),
          shown(PageOfModel{model, setup.status}, {setup.size.width, setup.size.height}, setup.environment)
    {
        // The time is read once and kept, so the model's clock stands still at the samples' time.
        // It is set before the first refresh, which may already ask for it.
        model->now = [now = source->now()] { return now; };
        model->refreshStatus(false, true);
        // From here on `glance()` may dereference the pointer.
        waitFor([this] { return model->glance.get() != nullptr; });
    }
    ~SamplePage() { model->close(); }

    void showRisk()
    {
        model->setSection(corvane::BrowserSection::filter(corvane::ChangeFilter::lastCopyAtRisk));
        waitFor([this] { return model->risk.get() != nullptr; });
    }

    // Throws instead of returning false, so a test can't run on with data that never came.
    void waitFor(const std::function<bool()>& isDone)
    {
        if (!shown.wait(isDone))
            throw std::runtime_error("the model did not answer");
    }

    const corvane::Glance& glance() const { return *model->glance.get(); }

    const std::shared_ptr<EditedSamples> source;
    const std::shared_ptr<corvane::BrowserModel> model;
    platform::ui::Shown shown;
};

/// Makes the third and second newest backups inner ones of a stretch that the newest carries.
inline void addStretch(corvane::Glance& glance)
{
    // Needs at least four tallies. With ten, numbered 0 to 9, the stretch runs from 6 to 9 and its
    // inner backups are 7 and 8, the two that the loop changes.
    const auto newest = glance.tallies.end() - 1;
    const auto mention = [](const corvane::GlanceBackupTally& tally) {
        return corvane::BackupMention{tally.id(), tally.date(), "Travel SSD"};
    };
    const corvane::SpanningSet stretch{
        mention(newest[-3]), mention(*newest), {mention(newest[-2]), mention(newest[-1])}};
    newest->backup.span = stretch;
    for (auto inner = newest - 2; inner != newest; ++inner) {
        inner->isKnown = false;
        inner->backup.listedWith = stretch;
        inner->backup.disk = "Travel SSD";
    }
}

/// A hundred backups, a minute apart, that can't be folded into days: too many for a narrow strip.
inline void addManyBackups(corvane::Glance& glance)
{
    // A copy, since `clear` destroys the original.
    const corvane::GlanceBackupTally newest = glance.tallies.back();
    glance.tallies.clear();
    glance.dayTallies.clear();
    // Counts down so that the oldest comes first and the last keeps the ID and date of `newest`.
    // IDs are one apart and dates a minute; `changed` grows by 0 to 6, so the bars vary.
    for (int minutes = 99; minutes >= 0; --minutes) {
        corvane::GlanceBackupTally& tally = glance.tallies.emplace_back(newest);
        tally.backup.id -= minutes;
        tally.backup.date = newest.date() - minutes * platform::durations::minute;
        tally.changed += minutes % 7;
    }
}

// An ordinary name first, then markup with format specifiers, line breaks, 251 + 4 = 255 bytes,
// two right-to-left scripts, and bytes that aren't valid UTF-8.
inline std::vector<std::string> oddNames()
{
    return {"plain.txt", "<b>R&D<b> %@ %1$lld.txt", "two\nlines\r\tand\u2028more.txt", std::string(251, 'W') + ".txt",
        "תוכנית 2026.txt", "تقرير (نهائي).pdf", "Latin-1 \xE4\xFF.txt"};
}

/// Lists one changed document for each of `oddNames`, in a folder of the same name.
inline void useOddNames(corvane::Glance& glance)
{
    // Copied before `setSections` replaces the list. The samples must have a changed item that
    // isn't a folder.
    const corvane::GlanceItem pattern =
        *std::ranges::find_if(glance.changed().items, [](const corvane::GlanceItem& item) { return !item.folder; });
    std::vector<corvane::GlanceItem> items;
    for (const std::string& name : oddNames()) {
        corvane::GlanceItem& item = items.emplace_back(pattern);
        item.id = name;
        item.change.path = platform::concat(platform::paths::parent(pattern.change.path), "/", name, "/", name);
        item.change.isFolder = false;
        item.change.package = std::nullopt;
    }
    // The total equals the number listed, so the page has no further items to mention.
    glance.setSections({}, {items, std::ssize(items)});
}

} // namespace samples

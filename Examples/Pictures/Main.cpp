// pictures FOLDER: runs the application, engine and all, without a display on the practice machine that the environment
// names. It goes through the pages as a user would, prints what they tell, and saves a picture of each.

#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/BrowserWindowController.h"
#include "Corvane/Popover/WatchdogPopover.h"
#include "Corvane/Shell/AppDelegate.h"
#include "CorvaneAppModel/FindInBackupsModel.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Launch.h"
#include "Platform/Interface/Desktop/Window.h"
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"
#include "Platform/Services/Installation.h"
#include "Platform/Threads/Callback.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Browse/Risk/RiskListing.h"

#include <QPixmap>
#include <QWidget>
#include <iostream>

using namespace corvane;
using namespace platform;

namespace {

constexpr const char* document = "Letter to Ada.txt";

// Looks every 20 milliseconds and throws after two minutes. The condition is tested before the
// first sleep, so one that already holds costs no wait. The parameters are values, so the
// coroutine has its own copies while it is suspended.
Task<> until(std::string what, std::function<bool()> isSo)
{
    for (const Deadline limit = Deadline::after(120); !isSo(); co_await sleepFor(0.02)) {
        if (limit.hasPassed())
            throw std::runtime_error(concat("waited in vain for ", what));
    }
}

std::string names(const GlanceSection& section)
{
    std::vector<std::string> names;
    for (const GlanceItem& item : section.items)
        names.push_back(item.name());
    return join(names, ", ");
}

// Walks through the pages in one coroutine, on the application's own model. A step changes the
// model, waits with `until` for the result, then prints or saves what is shown. The steps share
// one window, so the history and Find in Backups steps undo what they opened.
class Tour {
public:
    Tour(AppDelegate& application, std::string folder) : application_(application), folder_(std::move(folder)) {}

    Task<> run()
    {
        co_await until("the first check", [this] { return application_.model->lastChecked->has_value(); });
        const WatchdogStatus status = application_.model->status;
        std::cout << "\n" << status.headline << " (" << status.subtitle.value_or("") << ")\n";
        application_.openBrowser(BrowserDestination::glance);
        // Taken once the browser is open; the page steps below all use it.
        model_ = BrowserWindowController::shared().model();

        co_await glance();
        co_await changes();
        co_await risk();
        co_await history();
        co_await findInBackups();
        model_->setSection(BrowserSection::health());
        co_await save("backup-health");
        savePopover();
        // This waits for another process for up to two minutes, so it goes to blocking work and
        // leaves the event loop free.
        co_await BlockingWork::run("Widget pictures", Quality::utility, [this] { saveWidgets(); });
    }

private:
    Task<> glance()
    {
        // A glance alone isn't enough: its `pending` part must be there too.
        co_await until("At a Glance", [this] { return model_->glance.get() && model_->glance.get()->pending; });
        // Holding the pointer keeps one glance for both lines, even if the model replaces its own.
        const std::shared_ptr<const Glance> glance = model_->glance;
        std::cout << "Changed in the last " << glance->days << " days: " << names(glance->changed()) << "\n"
                  << "Deleted: " << names(glance->deleted()) << "\n";
        co_await save("at-a-glance");
    }

    Task<> changes()
    {
        co_await open(ChangeFilter::all);
        std::vector<std::string> pending;
        // The first group is taken for what isn't backed up yet. `at` throws on a listing without
        // groups, which ends the tour with an error.
        for (const BrowseChange& change : model_->listing.get()->groups.at(0).changes())
            pending.push_back(change.name());
        std::cout << "Not backed up yet: " << join(pending, ", ") << "\n";
        co_await save("all-changes");
        co_await open(ChangeFilter::deleted);
        co_await save("deleted");
    }

    Task<> risk()
    {
        co_await open(ChangeFilter::lastCopyAtRisk);
        std::vector<std::string> atRisk;
        for (const RiskItem& item : model_->risk.get()->items)
            atRisk.push_back(item.fileName());
        std::cout << "Last copy at risk: " << join(atRisk, ", ") << "\n";
        co_await save("last-copy-at-risk");
    }

    Task<> history()
    {
        model_->setSection(BrowserSection::glance());
        model_->setQuery("letter");
        // Compares the query of the results, not the one just set, so results of an earlier query
        // don't pass.
        co_await until("the search", [this] { return model_->searchResultsQuery.get() == "letter"; });
        co_await save("search");
        model_->openHistory(concat(model_->home, "/Documents/", document));
        co_await until("the history", [this] { return model_->fileHistory->has_value(); });
        std::cout << "Versions of " << document << ": " << model_->fileHistory.get()->versions.size() << std::endl;
        co_await save("history");
        // Back to a plain browser, so that the query doesn't carry over to later pages.
        model_->leaveFileHistory();
        model_->setQuery("");
    }

    Task<> findInBackups()
    {
        model_->openFindInBackups(std::nullopt, paths::append(model_->home, "Documents"));
        const std::shared_ptr<FindInBackupsModel> find = model_->findInBackups;
        find->find();
        // The lambda holds its own pointer, so the model being asked stays alive and the same
        // during the wait.
        co_await until("Find in Backups", [find] { return find->listing() != nullptr; });
        co_await save("find-in-backups");
        model_->showsFindInBackups = false;
    }

    Task<> open(ChangeFilter filter)
    {
        model_->setSection(BrowserSection::filter(filter));
        // `until` looks at once, so `setSection` must already have marked the model as loading. A
        // load error throws and ends the tour.
        co_await until(std::string(caseName(filter)), [this] { return !model_->isLoading; });
        if (const std::optional<std::string>& error = model_->loadError)
            throw std::runtime_error(*error);
    }

    /// Previews and inspectors load by themselves, so this waits until the window has stayed the same for a while.
    Task<> save(std::string page)
    {
        QWidget& window = *BrowserWindowController::shared().window()->widget();
        QImage picture;
        // `exchange` stores the new picture and returns the former one, so this compares two looks
        // in a row; the first is compared with a null image and doesn't match. After 20 looks,
        // about 8 seconds, the latest is saved even if the window still changes.
        for (int looks = 0; looks < 20 && std::exchange(picture, window.grab().toImage()) != picture; ++looks)
            co_await sleepFor(0.4);
        if (!picture.save(QString::fromStdString(file(page))))
            throw std::runtime_error(concat("cannot write ", file(page)));
    }

    void savePopover() const
    {
        ui::Shown(WatchdogPopover{.model = application_.model} | ui::background(ui::Color::windowBackground))
            .save(file("popover"));
    }

    void saveWidgets() const
    {
        const auto result = runProcess(installation::program("widgethost"), {"--pictures", folder_}, 120);
        if (!result || result->exitCode != 0)
            throw std::runtime_error(concat("the widget can't be drawn: ", result ? result->errors : "timed out"));
    }

    std::string file(const std::string& page) const { return concat(folder_, "/", page, ".png"); }

    AppDelegate& application_;
    const std::string folder_;
    std::shared_ptr<BrowserModel> model_;
};

} // namespace

int main(int count, char** arguments)
{
    if (count != 2) {
        std::cerr << "usage: pictures FOLDER\n";
        return 64;
    }
    const std::string folder = arguments[1];
    // The folder is copied out before this, and the application is told of the program name only.
    count = 1;
    const std::unique_ptr<ui::Application> application = ui::launchApplication(count, arguments, {.name = "Quillmere"});
    if (!application)
        return EXIT_FAILURE;
    AppDelegate delegate(*application);
    Tour tour(delegate, folder);
    // Failure until the tour has run to its end.
    int exitCode = EXIT_FAILURE;
    OwnedTasks tasks;
    // Errors are caught inside the task, so `quit` is reached after a failed tour too and `run`
    // below can return. The captured locals live on until `_Exit`.
    tasks.start([&]() -> Task<> {
        try {
            files::createFolders(folder);
            co_await tour.run();
            exitCode = EXIT_SUCCESS;
        } catch (const std::exception& error) {
            std::cerr << error.what() << '\n';
        }
        application->quit();
    });
    application->run();
    // Needed because `_Exit` runs no destructors and flushes no streams.
    std::cout.flush();
    std::_Exit(exitCode); // like the application, it doesn't wait for blocking work
}

#include "Benchmarks/Frames.h"
#include "Benchmarks/Measure.h"
#include "Corvane/Browser/Model/BrowserModel.h"
#include "Corvane/Browser/Window/BrowserWindow.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/Samples/FixtureBrowser.h"

#include <QCoreApplication>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <sys/resource.h>

/// The real browser window over a listing of 2,000 changes with an opened folder of 5,000 more. A frame is everything
/// that the main thread does for one step of the user: the input, the model, answers that have arrived meanwhile, the
/// views, the layout and the painting.
namespace {

using namespace corvane;
using namespace frames;
using namespace platform::ui;
using platform::concat;

constexpr int backupCount = 40;
constexpr int changesPerBackup = 50;
constexpr int hiddenChanges = 5000;

/// The sample source with a large listing. The newest backup has the hidden changes, all in one folder.
class LargeBrowser final : public FixtureBrowser {
public:
    std::atomic<int> revision = 0; // a new one changes the list

    ChangeListing changes(const ChangeQuery&) override
    {
        const std::vector<BrowseBackup> all = backups(std::nullopt);
        ChangeListing listing;
        for (int number = 0; number < backupCount; ++number) {
            std::vector<BrowseChange> shown;
            for (int index = 0; index < changesPerBackup; ++index) {
                const int file = number * changesPerBackup + index + (number == 1 ? revision.load() : 0);
                shown.push_back(
                    change(concat("Documents/Invoices/Client ", index, "/Invoice ", file, " for the landlord.pdf"),
                        all[number], index));
            }
            listing.groups.emplace_back(all[number], BackupTrust::exact, std::move(shown));
        }
        listing.groups.front().hidden.counts.changed = hiddenChanges;
        return listing;
    }

    ChangeLevel hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery&,
        const std::optional<std::string>& folder, std::int64_t limit) override
    {
        std::vector<BrowseChange> hidden;
        for (int index = 0; index < hiddenChanges; ++index)
            hidden.push_back(
                change(concat(".cache/thumbnail-", 100'000 + index, ".png"), *newestBackup(header), index));
        return ChangeArrangement::level(hidden, folder, homeDirectory(), limit, ChangeArrangement::hiddenPrefix);
    }

private:
    BrowseChange change(const std::string& path, const BrowseBackup& backup, int index) const
    {
        return {.path = concat(homeDirectory(), '/', path),
            .changedAt = backup.date - 61.0 * (index % 59),
            .backupID = backup.id,
            .olderBackup = BrowseBackup::forKey(backup.id - 3600)};
    }
};

class BenchWindow {
public:
    explicit BenchWindow(int scale) : screen_(1120, 720, scale)
    {
        model->now = [time = source->now()] { return time; };
        model->restoreKept({.section = BrowserSection::filter(ChangeFilter::all)});
        model->refreshStatus(false, true);
        scene.setEnvironment({.scale = static_cast<double>(scale)});
        scene.offer({1120, 720});
        scene.show(BrowserWindow{model, WatchdogStatus::checking()});
        drawUntil([&] { return !model->locations->empty() && model->selectionHistory->has_value(); });
    }

    void drawFrame()
    {
        QCoreApplication::processEvents();
        screen_.draw(scene);
    }

    void drawUntil(const std::function<bool()>& isDone)
    {
        for (drawFrame(); !isDone(); screen_.draw(scene))
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }

    void openLargeFolder()
    {
        const auto newest = [&]() -> const ChangeGroup& { return (*model->listing)->groups.front(); };
        model->setExpanded(ChangeRows::hiddenRowID(newest()), true);
        drawUntil([&] { return newest().hidden.isLoaded; });
        model->setExpanded(ChangeRows::folderRowID(newest(), *newest().hidden.rows.front().folder()), true);
        drawUntil([&] { return newest().hidden.rows.front().folder()->rows.size() == hiddenChanges; });
    }

    /// The main thread's processor time for one reload, in milliseconds.
    double refresh()
    {
        const auto threadTime = [] {
            timespec time{};
            ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
            return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
        };
        const double start = threadTime();
        model->reload(false);
        drawUntil([&] { return !model->isLoading; });
        return threadTime() - start;
    }

    const std::shared_ptr<LargeBrowser> source = std::make_shared<LargeBrowser>();
    const std::shared_ptr<BrowserModel> model = std::make_shared<BrowserModel>(source, true);

private:
    Screen screen_;

public:
    Scene scene{&screen_};
};

/// The average frame of the slower of scrolling and moving the selection, in milliseconds.
double run(int scale)
{
    const measure::Stopwatch opening;
    BenchWindow window(scale);
    const double firstPage = opening.seconds() * 1e3;
    window.openLargeFolder();

    constexpr Point inList{500, 300};
    const Times scrolling = timeFrames(2000, [&](int frame) {
        // Slowly, fast and in leaps, down and up again.
        const double speed = frame % 1000 < 700 ? 35 : frame % 1000 < 950 ? 180 : 4000;
        window.scene.scroll(inList, {0, frame < 1000 ? speed : -speed});
        window.drawFrame();
    });
    window.scene.pointerDown(inList, 1);
    window.scene.pointerUp(inList);
    const Times selecting = timeFrames(1000, [&](int frame) {
        // Down from the top into the opened folder, then up from the end of the list.
        window.scene.keyDown({frame < 500 ? Key::down : frame == 500 ? Key::end : Key::up});
        window.drawFrame();
    });
    const double withoutNews = window.refresh();
    ++window.source->revision;
    const double withNews = window.refresh();

    std::printf("%d pixel%s a point\n", scale, scale == 1 ? "" : "s");
    std::printf("  from opening to the first full page   %7.1f ms\n", firstPage);
    std::printf("  scrolling                             %7.2f ms a frame, worst %.1f ms\n", scrolling.average,
        scrolling.worst);
    std::printf("  moving the selection by key           %7.2f ms a frame, worst %.1f ms\n", selecting.average,
        selecting.worst);
    std::printf("  applying a refresh                    %7.1f ms without news, %.1f ms with\n", withoutNews, withNews);
    return std::max(scrolling.average, selecting.average);
}

} // namespace

int main(int count, char** arguments)
{
    const Application application(count, arguments, "Quillmere");
    const double plain = run(1); // the first window also loads fonts, symbols and icons
    const double slower = std::max(plain, run(2));
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    std::printf("peak memory %ld MB\n", usage.ru_maxrss / 1024);
    std::printf("no rival: a budget of %.0f ms against the average frame of the slower job and scale\n", frameBudget);
    std::printf("window ratio %.2f\n", frameBudget / slower);
    return 0;
}

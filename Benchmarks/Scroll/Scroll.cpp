/*
 * Times three jobs on one scene: the first picture, scrolling and resizing. run builds a Screen, a
 * Scene and a List over generated Change values, then hands the jobs to timeFrames in that order,
 * since the later ones redraw the list that the first one shows. main repeats this at two scales
 * and divides the frame budget by the slower scrolling average, so a ratio above 1 means that the
 * average frame stays within the budget.
 */
#include "Benchmarks/Frames.h"
#include "Platform/Interface/Views.h"

#include <QApplication>

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

/// A list of 10,000 rows, each with an icon, two lines of text and two columns, scrolled from end to end as a window
/// would draw it: every frame moves the list, brings the views up to date and paints what has changed.
namespace {

using namespace frames;
using namespace platform::ui;

struct Change {
    std::string id;
    std::string name;
    std::string folder;
    std::string kind;
    std::string time;
};

struct ChangeRow {
    Change change;

    Element body() const
    {
        // In a narrow row the name gives up its middle, which keeps its number's end and the file
        // type, and the folder gives up its start, which keeps the innermost folders.
        return HStack({.spacing = 10},
                   {
                       Symbol("doc.text") | font(20) | frame(24, 24),
                       VStack({.alignment = Horizontal::leading, .spacing = 1},
                           {
                               Text(change.name) | truncated(Truncation::middle),
                               Text(change.folder) | font(11) | foreground(Color::secondary) |
                                   truncated(Truncation::head),
                           }),
                       Spacer(12),
                       Text(change.kind) | foreground(Color::secondary),
                       Text(change.time) | foreground(Color::secondary) | equalDigits() |
                           frame({.width = 84, .alignment = Alignment::trailing}),
                   }) |
               padding({.vertical = 3}) | speech({.children = Speech::Children::combined});
    }
};

// Derives every field from the index, so each run gets the same list. Row 60 is "Added", in
// Quarter 1, at 18:21. Hours run from 10 to 22 and minutes from 10 to 58, so both have two digits
// without padding.
std::vector<Change> changes(int count)
{
    const char* const kinds[] = {"Added", "Changed", "Moved", "Deleted"};
    std::vector<Change> all;
    for (int index = 0; index < count; ++index) {
        const std::string number = std::to_string(index);
        all.push_back({number, "Invoice " + number + " for the landlord.pdf",
            "~/Documents/Invoices 2024/Quarter " + std::to_string(index % 4 + 1) + "/Letters " + number,
            kinds[index % 4], std::to_string(10 + index % 13) + ":" + std::to_string(10 + index % 49)});
    }
    return all;
}

/// The average frame of scrolling, in ms.
double run(int scale)
{
    constexpr int width = 800;
    constexpr int height = 700;
    Screen screen(width, height, scale);
    Scene scene(&screen);
    Environment environment;
    environment.scale = scale;
    scene.setEnvironment(environment);
    scene.offer({width, height});
    std::optional<std::string> selected = "12";
    // Both functions refer to the local variable, which starts at the id of the thirteenth row.
    const Binding<std::optional<std::string>> selection(
        [&] { return selected; }, [&](std::optional<std::string> id) { selected = std::move(id); });
    const Element list = List(selection, {},
        {{.id = "all", .header = Text("Today"), .rows = rowsOf(changes(10000), &Change::id, [](const Change& change) {
              return ChangeRow{change};
          })}});

    const Times first = timeFrames(1, [&](int) {
        scene.show(list);
        screen.draw(scene);
    });
    const Times scrolling = timeFrames(4000, [&](int frame) {
        // Slowly, fast and in leaps, down and up again.
        const double speed = frame % 1000 < 700 ? 35 : frame % 1000 < 950 ? 180 : 4000;
        // Every 1,000 frames ask for 700 × 35 + 250 × 180 + 50 × 4000 = 269,500 points, and the
        // second half asks for the same distance back.
        scene.scroll({400, 300}, {0, frame < 2000 ? speed : -speed});
        screen.draw(scene);
    });
    const Times resizing = timeFrames(200, [&](int frame) {
        // The width shrinks by 3 a frame from 800 to 503 and jumps back to 800 at frame 100.
        scene.offer({width - frame % 100 * 3.0, height});
        screen.draw(scene);
    });
    std::printf(
        "%d pixel%s a point: first picture %.1f ms; scrolling %.2f ms a frame, worst %.1f ms; resizing %.2f ms, "
        "worst %.1f ms\n",
        scale, scale == 1 ? "" : "s", first.average, scrolling.average, scrolling.worst, resizing.average,
        resizing.worst);
    return scrolling.average;
}

} // namespace

int main(int count, char** arguments)
{
    QApplication application(count, arguments);
    run(1); // fonts and symbols are made once
    const double plain = run(1);
    const double dense = run(2);
    std::printf("no rival: a budget of %.0f ms against the average frame of the slower scale\n", frameBudget);
    std::printf("scroll ratio %.2f\n", frameBudget / std::max(plain, dense));
    return 0;
}

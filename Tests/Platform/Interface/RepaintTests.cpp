/*
 * Presses keys on a scene and, after each press, compares two pictures of it: one kept from press
 * to press and patched only where the scene asked for it, and one drawn from nothing. The scene
 * reports rectangles through repaint(), which only gathers them; isUpToDate() then refreshes the
 * scene, paints what was gathered over the kept picture and compares. A pixel that changed outside
 * the reported rectangles keeps its old colour and makes the pictures differ. Because the kept
 * picture carries over, such a pixel can also fail the presses after it.
 */
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/Toolkit.h"
#include "Platform/Interface/Views.h"

#include <QImage>
#include <QPainter>

#include <cmath>
#include <gtest/gtest.h>

namespace {

using namespace platform::ui;

/// A window that draws anew only what the scene asks for, beside a picture of the whole.
class Canvas final : public SceneHost {
public:
    explicit Canvas(Element content)
    {
        needToolkit();
        Environment environment;
        // The clock stands still, so the two pictures can't differ merely because time passed
        // between them.
        environment.now = [] { return 0.0; };
        scene.setEnvironment(std::move(environment));
        scene.offer({size.width, size.height});
        scene.show(std::move(content));
        // The first picture is whole, so it already holds whatever was reported while the scene
        // was set up, and those reports can be dropped.
        paint(image_, {0, 0, size.width, size.height});
        damage_.clear();
    }

    void repaint(Rect rect) override
    {
        // Rounds outwards to whole pixels and cuts to the window: x 10.4 with width 20 becomes 10
        // to 31. What lies wholly outside ends up with x >= right or y >= bottom and is dropped.
        const double x = std::floor(std::max(0.0, rect.x));
        const double y = std::floor(std::max(0.0, rect.y));
        const double right = std::ceil(std::min(size.width, rect.maxX()));
        const double bottom = std::ceil(std::min(size.height, rect.maxY()));
        if (x < right && y < bottom)
            damage_.push_back({x, y, right - x, bottom - y});
    }

    bool isUpToDate()
    {
        scene.refresh();
        // The list is emptied before painting starts, so a rectangle reported while painting waits
        // for the next comparison.
        for (const Rect& rect : std::exchange(damage_, {}))
            paint(image_, rect);
        QImage whole = emptyImage();
        paint(whole, {0, 0, size.width, size.height});
        return image_ == whole;
    }

    Scene scene{this};

private:
    static constexpr Size size{300, 200};

    static QImage emptyImage()
    {
        return {static_cast<int>(size.width), static_cast<int>(size.height), QImage::Format_ARGB32_Premultiplied};
    }

    void paint(QImage& image, Rect exposed)
    {
        QPainter painter(&image);
        // Without the clip, the scene could paint past the reported rectangle and hide that the
        // report was too small.
        painter.setClipRect(toQt(exposed));
        // Covers the old pixels, which would otherwise show through, and gives a new QImage its
        // first defined ones.
        painter.fillRect(toQt(exposed), Qt::white);
        scene.paint(painter, exposed);
    }

    QImage image_ = emptyImage();
    std::vector<Rect> damage_;
};

struct Controls {
    Element body() const
    {
        auto isLong = state(false);
        return VStack({
                   Button(isLong ? "A long title" : "Short", [=] { isLong = !isLong; }),
                   Toggle("Switch", isLong),
                   Text("A " + linked("link", "https://quillmere.example")),
               }) |
               padding(20);
    }
};

/// Opening a row asks something.
struct Rows {
    Element body() const
    {
        auto selection = state(std::optional<std::string>());
        auto isAsking = state(false);
        std::vector<std::string> names;
        for (int number = 0; number < 30; ++number)
            names.push_back("Row " + std::to_string(number));
        const auto asIs = [](const std::string& name) { return name; };
        const auto row = [](const std::string& name) { return Text(name) | frame({.height = 24}); };
        return List(selection, {.open = [=](const std::string&) { isAsking = true; }},
                   {{"a", Text("Header"), rowsOf(names, asIs, row)}}) |
               sheet(isAsking, [] {
                   const auto dismiss = environment().dismiss;
                   return VStack({Text("Sure?"), Button("Yes", dismiss) | defaultAction()}) | padding(20);
               });
    }
};

TEST(Repaint, WhatChangesIsDrawnAnewWithAllThatReachesOutOfIt)
{
    const std::pair<Element, std::vector<Key>> trials[] = {
        {Controls{}, {Key::tab, Key::space, Key::space, Key::tab, Key::space, Key::tab, Key::tab, Key::space}},
        {Rows{}, {Key::tab, Key::down, Key::down, Key::enter, Key::tab, Key::enter, Key::pageDown, Key::end, Key::enter,
                     Key::escape, Key::up, Key::pageUp, Key::home}},
    };
    for (const auto& [content, keys] : trials) {
        Canvas canvas(content);
        int count = 0;
        for (const Key& key : keys) {
            canvas.scene.keyDown({key});
            EXPECT_TRUE(canvas.isUpToDate()) << "after key " << ++count << ", " << key.name;
        }
    }
}

} // namespace

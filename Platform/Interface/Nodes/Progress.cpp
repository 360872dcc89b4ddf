/*
 * Draws a progress bar and a spinner. Moving parts keep no position of their own: the scene's
 * animation ticks only ask for a repaint, and drawing works out the current phase from the scene's
 * clock. A late or missed tick therefore skips ahead and does not slow the motion.
 */
#include "Platform/Interface/Progress.h"

#include "Platform/Interface/Environment.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Stacks.h"

#include <cmath>

namespace platform::ui {
namespace {

constexpr Color track{{0, 0, 0, 0.10}, {1, 1, 1, 0.14}};

struct BarValues {
    // Without a value the progress is unknown and the bar shows a moving piece instead.
    std::optional<double> fraction;
};

class BarNode final : public NodeWith<BarNode, Node, BarValues> {
public:
    SpeechItems speech() override
    {
        SpeechItem item;
        item.role = SpeechItem::Role::progress;
        // Unknown progress leaves the spoken value unset. A fraction of 0.426 is spoken as "43%".
        if (values().fraction)
            item.value = std::to_string(std::lround(*values().fraction * 100)) + "%";
        item.frame = frameInScene();
        item.node = this;
        return {std::move(item)};
    }

protected:
    void update(const Recipe* previous) override
    {
        // Started on the first update or when a known fraction has gone, not while the animation
        // already runs. The step returns false once there is a fraction, which ends the animation
        // by itself. An interval of 0 means at each tick.
        if (!values().fraction && (!previous || valuesOf(*previous).fraction))
            scene().animate(*this, 0, [this](double) {
                repaint();
                return !values().fraction;
            });
        repaint();
    }
    Measured measureFor(const Proposal& proposal) override
    {
        constexpr double height = 6;
        return {{proposal.width.value_or(120), height}, height, height};
    }
    void draw(Painting& painting, Point origin) override
    {
        const Rect all = snapped(Rect{origin.x, origin.y, frame().width, frame().height}, painting.scale);
        const ColorScheme scheme = environment().colorScheme;
        Rect part = all;
        if (const auto fraction = values().fraction) {
            // Never narrower than the bar is high, so that the rounded ends keep their shape: at
            // width 200 and height 6, a fraction of 0.01 fills 6 and not 2.
            part.width = std::max(all.height, all.width * std::clamp(*fraction, 0.0, 1.0));
        } else {
            const double phase = std::fmod(scene().now(), 1.6) / 1.6;
            part.width = all.width * 0.3;
            // Runs from just outside the left end to just outside the right one. At width 200 the
            // piece is 60 wide and its offset goes from -60 to 200, so the jump back to the start
            // is not seen.
            part.x = all.x - part.width + (all.width + part.width) * phase;
        }
        QPainter& painter = painting.painter;
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        const QPainterPath outline = toQt(Path().addRoundedRect(all, all.height / 2));
        painter.fillPath(outline, toQt(track.in(scheme)));
        const QPainterPath filled = toQt(Path().addRoundedRect(part, all.height / 2));
        // At zero nothing is filled, although the least width above would leave a dot. The moving
        // piece is cut to the track's outline because it slides past both ends; a known part stays
        // inside and needs no cutting.
        if (!values().fraction || *values().fraction > 0)
            painter.fillPath(
                values().fraction ? filled : filled.intersected(outline), toQt(environment().tint.in(scheme)));
        painter.restore();
    }
};

struct WheelValues {};

// Eight blades, of which the darkest moves on by one every 0.12 seconds. The animation never ends
// by its own answer, so it is started once and lasts until the scene forgets the node.
class WheelNode final : public NodeWith<WheelNode, Node, WheelValues> {
protected:
    void update(const Recipe* previous) override
    {
        if (!previous)
            scene().animate(*this, 1.0 / 12, [this](double) {
                repaint();
                return true;
            });
    }
    Measured measureFor(const Proposal&) override
    {
        const double side = environment().controlSize == ControlSize::small ? 16 : 32;
        return {{side, side}};
    }
    void draw(Painting& painting, Point origin) override
    {
        constexpr int blades = 8;
        const int first = static_cast<int>(std::fmod(scene().now(), 0.96) / 0.12);
        const double side = frame().width;
        QPainter& painter = painting.painter;
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        painter.translate(origin.x + side / 2, origin.y + side / 2);
        for (int blade = 0; blade < blades; ++blade) {
            // The remainder is taken twice because the difference can be negative: first 2 and
            // blade 5 give -3, then 5. Age 0 has opacity 0.75 and age 7 has 0.19.
            const double age = ((first - blade) % blades + blades) % blades;
            const Color ink = Color::primary.opacity(0.75 - 0.08 * age);
            // Drawn upwards from the centre, to which the painter has been moved. Each rotation by
            // 45 degrees then lets the same shape serve for the next blade.
            const Rect shape{-side * 0.05, -side * 0.45, side * 0.1, side * 0.25};
            painter.fillPath(toQt(Path().addRoundedRect(shape, side * 0.05)), toQt(ink.in(environment().colorScheme)));
            painter.rotate(360.0 / blades);
        }
        painter.restore();
    }
};

} // namespace

ProgressBar::ProgressBar(std::optional<double> fraction) : Element(makeElement<BarNode>({fraction})) {}
Spinner::Spinner() : Element(makeElement<WheelNode>({})) {}
Spinner::Spinner(Element label) : Element(VStack({.spacing = 8}, {Spinner(), std::move(label)})) {}

} // namespace platform::ui

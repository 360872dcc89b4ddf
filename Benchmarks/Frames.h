#pragma once

#include "Platform/Interface/Nodes/Scene.h"

#include <QImage>
#include <QPainter>

#include <algorithm>
#include <chrono>
#include <utility>

/// What the benchmarks of views share: frames drawn as a window would draw them, without a display.
namespace frames {

inline constexpr double frameBudget = 16; // ms, at 60 frames a second

/// The backing store of a window.
class Screen final : public platform::ui::SceneHost {
public:
    Screen(int width, int height, int scale)
        : image_(width * scale, height * scale, QImage::Format_ARGB32_Premultiplied)
    {
        image_.setDevicePixelRatio(scale);
    }
    void repaint(platform::ui::Rect rect) override { damaged_ = damaged_.isEmpty() ? rect : damaged_.united(rect); }

    void draw(platform::ui::Scene& scene)
    {
        scene.refresh();
        const QSizeF size = image_.deviceIndependentSize();
        const platform::ui::Rect exposed = std::exchange(damaged_, {}).intersected({0, 0, size.width(), size.height()});
        if (exposed.isEmpty())
            return;
        QPainter painter(&image_);
        const QRectF area(exposed.x, exposed.y, exposed.width, exposed.height);
        painter.setClipRect(area);
        painter.fillRect(area, Qt::white);
        scene.paint(painter, exposed);
    }
    const QImage& image() const { return image_; }

private:
    QImage image_;
    platform::ui::Rect damaged_;
};

/// Of one frame, in milliseconds.
struct Times {
    double average;
    double worst;
};

template <class Step>
Times timeFrames(int frames, Step step)
{
    double all = 0;
    double worst = 0;
    for (int frame = 0; frame < frames; ++frame) {
        const auto start = std::chrono::steady_clock::now();
        step(frame);
        const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
        all += taken.count();
        worst = std::max(worst, taken.count());
    }
    return {all / frames, worst};
}

} // namespace frames

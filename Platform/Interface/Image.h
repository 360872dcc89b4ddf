#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

#include <memory>

class QImage;

namespace platform::ui {

/// A picture in memory; copies share it.
class ImageData {
public:
    ImageData() = default;
    explicit ImageData(QImage image);

    bool isEmpty() const { return !image_; }
    Size size() const; // points
    const QImage& image() const;

    friend bool operator==(const ImageData&, const ImageData&) = default;

private:
    std::shared_ptr<const QImage> image_;
};

/// Shows a picture, scaled to fit the room offered with its proportions kept; its own size where the room is open.
class Image : public Element {
public:
    explicit Image(ImageData image);
};

} // namespace platform::ui

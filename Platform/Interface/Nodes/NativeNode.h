#pragma once

#include "Platform/Interface/Nodes/Node.h"

#include <QPointer>
#include <QWidget>

#include <functional>
#include <memory>

namespace platform::ui {

/// A native Qt input widget among the views. On screen it is a child widget above them, so it must be moved, clipped
/// and hidden with its surroundings. In pictures, and below a sheet, it is painted like any node.
class NativeNode : public Node {
public:
    NativeNode();
    ~NativeNode() override;

    bool takesPointer() const override { return true; }
    Pointer pointer(Point) const override { return Pointer::text; }
    bool pointerDown(const PointerEvent& event) override;
    bool takesFocus() const override { return environment().isEnabled; }
    bool wantsFirstFocus() const override { return true; }
    void focusChanged(bool hasFocus) override;

    /// Puts the field where the node is now.
    void followPlace() override;

protected:
    /// Makes the field; called once, before anything else.
    virtual std::unique_ptr<QWidget> makeField() = 0;
    void prepareField();
    QWidget& field() const { return *field_; }
    /// Null in a picture.
    QWidget* fieldOnScreen() const { return isOnScreen_ ? field_.get() : nullptr; }
    virtual void fieldFocused(bool /*hasFocus*/) {}
    /// What a screen reader gets: it sets the text only while the field is enabled.
    SpeechItems fieldSpeech(std::string label, std::string value, Handler<void(const std::string&)> setText);
    Measured measureFor(const Proposal& proposal) override;
    void draw(Painting& painting, Point origin) override;

private:
    class Filter;

    std::unique_ptr<QWidget> field_;
    std::unique_ptr<Filter> filter_;
    bool isOnScreen_ = false;
};

} // namespace platform::ui

#pragma once

#include "Platform/Interface/Nodes/Node.h"

namespace platform::ui {

struct PresentationValues {
    Element content;
    Handler<> dismiss;
};

/// A card over the whole scene. Its frame counts from the scene's corner, and the scene draws it and hands events to
/// it.
class PresentationNode final : public NodeWith<PresentationNode, WrapperNode, PresentationValues> {
public:
    ~PresentationNode() override;

    bool isPresentation() const override { return true; }
    bool takesPointer() const override { return true; }
    std::optional<Axis> stackAxis() const override { return std::nullopt; }
    void dismiss() { Handler<>(values().dismiss)(); }

protected:
    void update(const Recipe* previous) override;
    Measured measureFor(const Proposal& proposal) override;
    void arrange(Size size, const Proposal& proposal) override;
    void drawChildren(Painting& painting, Point origin) override;
    Rect reach() const override { return {-20, -20, frame().width + 40, frame().height + 40}; }
};

} // namespace platform::ui

#pragma once

#include "Sources/Index/BoundarySample.h"

namespace corvane {

/// Where samples of the event position are kept.
class BoundarySampleSink {
public:
    virtual ~BoundarySampleSink() = default;

    /// Throws where the sample can't be stored.
    virtual void write(const BoundarySample& sample) = 0;
};

} // namespace corvane

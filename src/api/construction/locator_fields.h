// Reading and writing what a locator's record holds.
#pragma once
#include <initializer_list>
#include <memory>

#include "api/core/guards.h"
#include "base/finite.h"
#include "base/linear/points.h"
#include "display/entities/displayables.h"

namespace api {

/// Null for a wrapper that stands for nothing.
template <class Measure>
Measure* measureOf(const VoHashable* wrapper) {
    return static_cast<Measure*>(recordOf<VO_Displayable>(wrapper));
}

/// `get(measure)` is told in `out`.
template <class Measure, class Value, class Get>
VoStatusCode tell(const VoHashable* wrapper, Value& out, Get get) {
    const Measure* measure = measureOf<Measure>(wrapper);
    if (!measure) return kInvalidWrapper;
    out = get(*measure);
    return kSuccess;
}
template <class Measure, class Get>
VoStatusCode tellVector(const VoHashable* wrapper, double& x, double& y, double& z, Get get) {
    const Measure* measure = measureOf<Measure>(wrapper);
    if (!measure) return kInvalidWrapper;
    const auto vector = get(*measure);
    x = vector[0], y = vector[1], z = vector[2];
    return kSuccess;
}
/// All who watch it hear of it.
template <class Measure, class Set>
VoStatusCode change(const VoHashable* wrapper, Set set) {
    Measure* measure = measureOf<Measure>(wrapper);
    if (!measure) return kInvalidWrapper;
    set(*measure);
    DISP_changed(measure);
    return kSuccess;
}
/// kInvalidArgument, and no change, for what is no number or infinite.
template <class Measure, class Set>
VoStatusCode changeFinite(const VoHashable* wrapper, std::initializer_list<double> numbers, Set set) {
    if (measureOf<Measure>(wrapper) && !qx::areFinite(numbers)) return kInvalidArgument;
    return change<Measure>(wrapper, set);
}

}  // namespace api

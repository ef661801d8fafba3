// One curve of a network is dragged, and the others go on crossing it and each other.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "nurbs/build.h"

class DraggedCurve {
 public:
    /// Curves that are `held`, as those on surfaces, stay. They are needed for this call alone.
    DraggedCurve(std::span<const zq_spline* const> curves, std::span<const char> held, size_t dragged,
                 double gap);
    ~DraggedCurve();

    /// False where nothing can follow.
    explicit operator bool() const { return m_follow != nullptr; }
    /// The dragged curve has new control points, as many as before. All curves as they are then; they belong to this object.
    const std::vector<ZqOwned<zq_spline>>& drag(std::span<const double> controlPoints);

 private:
    struct Follow;
    std::unique_ptr<Follow> m_follow;
    std::vector<ZqOwned<zq_spline>> m_curves;
    size_t m_dragged;
};

// What distances are measured between: a curve, a surface, or faces with their edges.
#pragma once
#include <deque>
#include <optional>

#include "base/linear/shapes.h"
#include "nurbs/build.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/trim_curve.h"

namespace nurbs {

/// It reads the arrays of the records, which have to stay as they are for as long. What isn't in space, or is damaged, is left out.
class Measured {
 public:
    explicit Measured(const zq_spline* spline);
    explicit Measured(const zq_curve* curve);
    explicit Measured(const zq_surface* surface);
    /// All of its ring.
    explicit Measured(const zq_face* faces);
    Measured(const Measured&) = delete;
    Measured& operator=(const Measured&) = delete;

    struct Sheet {
        const zq_surface* record;
        SurfaceView view;
        const Region* region = nullptr;  ///< all of the surface where there is none
        bool contains(double u, double v, double tolerance) const {
            return !region || region->contains(u, v, tolerance);
        }
    };
    /// A curve, or an edge of a sheet as drawn in space.
    struct Line {
        const zq_spline* record;
        SplineView view;
        const Sheet* sheet = nullptr;
        TrimCurve edge = {};
    };
    const std::deque<Sheet>& sheets() const { return m_sheets; }
    const std::deque<Line>& lines() const { return m_lines; }
    bool isEmpty() const { return m_sheets.empty() && m_lines.empty(); }
    double size() const;  ///< about

 private:
    void add(const zq_spline* spline);
    void addEdge(const zq_tedge& edge, const Sheet& sheet);

    std::deque<Sheet> m_sheets;
    std::deque<Line> m_lines;
    std::deque<Region> m_regions;
    std::deque<ZqOwned<zq_spline>> m_drawn;
};

/// A span of a line or sheet, and the parameters around it between which nothing has a crease.
struct MeasuredSpan {
    const Measured::Line* line = nullptr;
    const Measured::Sheet* sheet = nullptr;
    int number[2] = {};
    Window window = {};
    Window smooth = {};
    bool endsSmoothly[2][2] = {};  ///< at its first and last parameter of each direction

    int directions() const { return line ? 1 : 2; }
    qxLinear::Range3d box() const;
    /// `evaluate` from inside the smooth window.
    bool at(const double* place, int order, double* out) const;
};
std::vector<MeasuredSpan> spansOf(const Measured& shape);

}  // namespace nurbs

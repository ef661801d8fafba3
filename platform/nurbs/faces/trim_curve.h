// A trim edge as the curve in space that it draws on its face's surface.
#pragma once
#include <vector>

#include "nurbs/evaluate/evaluate.h"

namespace nurbs {

/// Distance of a point from the chord between two others, squared.
double offChord2(const double* p, const double* a, const double* b);

class TrimCurve {
 public:
    TrimCurve() = default;
    explicit TrimCurve(const zq_tedge* edge);
    TrimCurve(const zq_curve* pedge, const zq_surface* surface);

    explicit operator bool() const { return !m_pieces.empty(); }
    double start() const { return m_pieces.front().start; }
    double end() const { return m_pieces.back().end; }

    /// Parameters and point at t, with the first derivatives by t where asked for.
    bool at(double t, double* uv, double* point, double* duv = nullptr, double* derivative = nullptr,
            Side side = Side::Right) const;
    bool onSurface(const double* uv, double* point) const {
        return evaluate(m_surface, uv[0], uv[1], 0, point);
    }

    /// The parameter between `from` and `to` whose point is nearest. Starts from the best of some samples.
    double nearest(const double* point, double from, double to, double* distance = nullptr) const;
    /// The same from a good guess only.
    double nearestFrom(const double* point, double guess, double* distance) const;
    /// It ends where it begins, or so near that its ends tell nothing: those of rings that are joined may lie a little apart.
    bool isRing() const;
    /// Whether another curve of the same course runs the other way.
    bool runsAgainst(const TrimCurve& other) const;

    /// Parameters that no chord may leap: piece ends and knots.
    std::vector<double> breaks() const;
    /// Appends the parameters where the curve crosses lines of constant u (c = 0) or v (c = 1).
    void addCrossings(const std::vector<double>& lines, int c, std::vector<double>& out) const;
    const SurfaceView& surface() const { return m_surface; }

 private:
    /// One spline. Pieces whose own parameters don't follow each other are shifted until they do.
    struct Piece {
        SplineView curve;
        double start, end, shift;
    };

    double towards(const double* point, double t, double low, double high, double* distance2) const;

    std::vector<Piece> m_pieces;
    SurfaceView m_surface;
};

}  // namespace nurbs

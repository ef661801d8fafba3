// Shapes as they are drawn without shading: polylines along their edges, and along lines of constant u and v in between.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "base/fields.h"
#include "base/linear/points.h"
#include "nurbs/fwd.h"

namespace qxUtil {
class Progress;
}

namespace qxTess {

enum class LineKind : uint8_t {
    Curve,
    Edge,  ///< of a surface or a face
    // Lines of constant u or v, at knots and in between
    KnotU,
    KnotV,
    BetweenU,
    BetweenV
};

/// What runs where: a curve's or an edge's own parameters, and on a line of constant u those of v.
struct LineStretch {
    double constant = 0;  ///< the u or v that stays the same
    double from = 0, to = 0;

    double* data() { return &constant; }  ///< packets hold them in one row
    const double* data() const { return &constant; }
};

/// Polylines, one behind another. Faces follow each other in the order of their ring. In each the edges come first, one line for
/// every edge of every boundary in turn; where there is no boundary, the sides of the surface: lowest v, highest u, highest v, lowest u.
/// What can't be drawn has no points, nor has an edge that is one point, or a side that lies on the one before.
struct Lines {
    std::vector<qxLinear::Point> points;
    // For each line
    std::vector<uint32_t> ends;  ///< behind its last point; it begins where the one before it ends
    std::vector<uint8_t> kinds;  ///< LineKind
    std::vector<LineStretch> stretches;
    // For each face; surfaces have one, and curves none
    std::vector<uint32_t> faceEnds;  ///< behind its last line

    size_t size() const { return ends.size(); }
    LineKind kind(size_t line) const { return static_cast<LineKind>(kinds[line]); }
    std::span<const qxLinear::Point> operator[](size_t line) const {
        const uint32_t from = line ? ends[line - 1] : 0;
        return {points.data() + from, points.data() + ends[line]};
    }
    uint32_t firstOfFace(size_t face) const { return face ? faceEnds[face - 1] : 0; }
    size_t sizeInBytes() const;
};

template <class Io>
void fields(Io& io, Lines& lines) {
    io("points", lines.points);
    io("ends", lines.ends);
    io("kinds", lines.kinds);
    io("stretches", lines.stretches);
    io("faceEnds", lines.faceEnds);
}

/// Columns of one length, ends in order, finite numbers: what comes out of a file may be anything.
bool linesAreSound(const Lines& lines);

struct LineLimits {
    /// How far a line may lie from where it should. Parts of a ten-millionth of the span that it runs through are the finest.
    double tolerance = 0.01;
    /// Into how many parts lines of constant u, and of constant v, divide each span of a surface. 0: there are none.
    int stepsU = 1, stepsV = 1;
    bool withTrims = true;  ///< else the edges of trimmed faces have no points
    int leastParts = 1;     ///< of each span that bends, and of each edge, whatever the tolerance

    bool operator==(const LineLimits&) const = default;
};

/// A curve or one piece of it, a surface, a face with those behind it in its ring, or a shell. Empty for what can't be drawn.
Lines drawLines(const zq_ob* geometry, const LineLimits& limits);

/// A curve in the parameters of a surface, a line for each piece.
Lines drawLinesOnSurface(const zq_curve* uvCurve, const zq_surface* surface, const LineLimits& limits);

/// Many at once on all cores. After a stop by the user, which `progress` tells, those that weren't reached are empty.
struct LineRequest {
    const zq_ob* geometry;
    LineLimits limits;
};
std::vector<Lines> drawLines(std::span<const LineRequest> requests, qxUtil::Progress* progress = nullptr);

}  // namespace qxTess

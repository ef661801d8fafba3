/*
 * Turns a stretch of a curve into matrices for the copies along it. MS_path_stations measures the
 * stretch and gives the curve's parameters at even ways; MS_path_places takes these and builds a
 * matrix for each. The directions come from CopyFrames, which is made once from the curve and the
 * first station and then asked parameter by parameter. Its Rail settles beforehand which side is
 * up, so that all copies agree on it.
 */
#include "shapes/arrays/path_places.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/curves/rail_frames.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

std::vector<double> MS_path_stations(const zq_spline& path, const PathStretch& stretch) {
    constexpr int kMostBySpacing = 500;
    const auto parameterAt = [&](double share) { return std::lerp(path.start(), path.end(), share); };
    const double from = parameterAt(std::min(stretch.from, stretch.to)),
                 to = parameterAt(std::max(stretch.from, stretch.to));
    const double before = zq_crvd_fs_bs(&path, from, ZQ_tol_dist);
    const double length = zq_crvd_fs_bs(&path, to, ZQ_tol_dist) - before;
    if (!(length > ZQ_tol_dist)) return {};
    double first[4] = {}, last[4] = {};
    zq_eval_bs_0(from, &path, first);
    zq_eval_bs_0(to, &path, last);
    const bool isClosed = distance(Point(first), Point(last)) < ZQ_tol_dist;

    // A closed stretch counts one more here and drops it below, so that the gap back to the first
    // is as wide as the others: 4 copies on a length of 100 become 5 with a spacing of 25, and
    // stand at 0, 25, 50 and 75.
    int count = stretch.count + (stretch.isByCount && isClosed);
    double spacing = count > 1 ? length / (count - 1) : length;
    if (!stretch.isByCount) {
        spacing = std::max(stretch.spacing, 0.01);
        // The tiny surplus saves the last copy when a quotient was rounded to just below a whole
        // number. A length of 100 with a spacing of 30 gives 3 steps and 4 copies, the last at 90;
        // fitted, the spacing becomes 33.3.
        const double steps = std::floor(length / spacing * (1 + qx::kNothing));
        count = static_cast<int>(std::min<double>(steps + 1, kMostBySpacing));
        if (count > 1 && (stretch.isFitted || steps >= kMostBySpacing)) spacing = length / (count - 1);
    }
    if (isClosed && count > 1) --count;  // it would stand on the first, or too near to it

    struct Corner {
        double t, way;
    };
    std::vector<Corner> corners;
    for (const double t : nurbs::kinks(&path, ZQ_tol_parall))
        corners.push_back({t, zq_crvd_fs_bs(&path, t, ZQ_tol_dist)});
    std::vector<double> stations(count);  // the path keeps the lengths of its spans
    for (int i = 0; i < count; ++i) {
        const double way = before + i * spacing;
        zq_crvp_fs_bs(&path, way, ZQ_tol_dist, nullptr, &stations[i]);
        for (const Corner& corner : corners)  // there the path's direction behind it counts
            if (std::abs(corner.way - way) < ZQ_tol_dist10) stations[i] = corner.t;
    }
    return stations;
}

// ---- Frames

struct CopyFrames::Rail {
    Rail(const zq_spline& path, CopyTurn how, double start)
        : turn(how), frames(path), first(frames.at(start)) {
        if (turn != CopyTurn::Along) return;
        // Away from where the path bends first; a straight one leaves copies upright, as far as it can.
        constexpr int kSteps = 256;
        for (int i = 0; i <= kSteps && !isRolled; ++i) {
            double P[4] = {}, d1[4] = {}, d2[4] = {};
            const double t = std::lerp(path.start(), path.end(), i / double{kSteps});
            if (zq_eval_bs_2(t, &path, P, d1, d2) != 0) continue;
            // The part of the second derivative across the path. Over the squared speed it is the
            // curvature, so the test below weighs curvature times length, which doesn't change
            // with the path's size.
            const Vector along(d1), bend = Vector(d2) - dot(Vector(d2), along) / along.length2() * along;
            isRolled = bend.length() > 1e-6 * along.length2() / frames.length();
            if (isRolled) rollTo(frames.at(t), -bend);
        }
        for (const Vector& up : {Vector(0, 0, 1), Vector(1, 0, 0)})
            if (!isRolled && cross(up, first.along).length() > 1e-3) rollTo(first, up), isRolled = true;
    }
    // Keeps `up` as shares of the frame's x and y, so that it can be laid on the frame at any
    // other parameter: 3 along x and 4 along y become 0.6 and 0.8. Without a share in either, the
    // roll stays as it was.
    void rollTo(const RailFrame& frame, const Vector& up) {
        const double x = dot(up, frame.x), y = dot(up, frame.y), size = std::hypot(x, y);
        if (size > 0) roll[0] = x / size, roll[1] = y / size;
    }

    const CopyTurn turn;
    // Has to be declared before `first`, which is taken from it: members are set up in this order.
    const RailFrames frames;
    const RailFrame first;
    bool isRolled = false;
    double roll[2] = {1, 0};  ///< of z, along the frame's x and y
};

CopyFrames::CopyFrames(const zq_spline& path, CopyTurn turn, double first)
    : m_rail(std::make_unique<Rail>(path, turn, first)) {}
CopyFrames::~CopyFrames() = default;

AffineMatrix CopyFrames::at(double t, const Vector& normal) const {
    const RailFrame frame = m_rail->frames.at(t);
    const auto matrixOf = [](const RailFrame& of) {
        AffineMatrix matrix;
        matrix.setFrame({0, 0, 0}, of.along, of.x, of.y);
        return matrix;
    };
    AffineMatrix matrix;
    // At the first station both frames are the same and cancel out, so the first copy isn't
    // turned.
    if (m_rail->turn == CopyTurn::WithPath) matrix = *matrixOf(m_rail->first).inverse() * matrixOf(frame);
    if (m_rail->turn == CopyTurn::Along) {
        const Vector up =
            normal.length() > 0 ? normal : m_rail->roll[0] * frame.x + m_rail->roll[1] * frame.y;
        // z comes first, and x follows the path only as far as the plane across z allows. Where
        // the path runs along z nothing is left of it, and some vector across z takes its place.
        const Vector z = qxLinear::Normal(up), along = frame.along - dot(frame.along, z) * z;
        const Vector x = qxLinear::Normal(along.length() > 1e-9 ? along : z.orthogonalVector());
        matrix.setFrame({0, 0, 0}, x, cross(z, x), z);
    }
    matrix.setTranslation(frame.origin);
    return matrix;
}

AffineMatrix MS_turned(const double rotation[3], const double step[3], double steps) {
    const auto angle = [&](int axis) {
        return qxLinear::toRadians(rotation[axis] + (step ? steps * step[axis] : 0));
    };
    AffineMatrix turn;
    turn.rotateZ(angle(2));
    turn.rotateY(angle(1));
    turn.rotateX(angle(0));
    return turn;
}

// A reflection that turns y round. Turns about x and z then go the other way, while one about y
// stays as it is.
PathPlaces PathPlaces::mirrored() const {
    PathPlaces other = *this;
    other.offset[1] = -offset[1];
    for (const int axis : {0, 2})
        other.rotation[axis] = -rotation[axis], other.rotationStep[axis] = -rotationStep[axis];
    return other;
}

std::vector<AffineMatrix> MS_path_places(const zq_spline& path, const std::vector<double>& stations,
                                         const PathPlaces& places,
                                         const std::function<PathGround(double t)>& groundAt) {
    std::vector<AffineMatrix> found;
    if (stations.empty()) return found;
    const CopyFrames frames(path, places.turn, stations.front());
    for (size_t i = 0; i < stations.size(); ++i) {
        const PathGround ground = groundAt ? groundAt(stations[i]) : PathGround();
        const PathPlaces its = ground.isMirrored ? places.mirrored() : places;
        AffineMatrix matrix = frames.at(stations[i], ground.normal);
        // Moved before the copy's own turn is added, so the offset runs along the frame's axes and
        // not the turned ones.
        matrix.translate(Vector(its.offset));
        matrix.preMult(MS_turned(its.rotation, its.rotationStep, static_cast<double>(i)));
        // A single copy keeps its size, which also avoids dividing by 0. Of 5 copies with an
        // endScale of 2, the third gets 1.5.
        if (stations.size() > 1)
            matrix.scale(std::lerp(1, places.endScale, static_cast<double>(i) / (stations.size() - 1)));
        found.push_back(matrix);
    }
    return found;
}

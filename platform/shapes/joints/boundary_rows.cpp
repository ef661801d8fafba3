/*
 * Edits surfaces near their edges, mostly by their control points: moves an edge onto a curve,
 * carries over the rows behind an edge, spreads a change of the boundary inwards, and finds or
 * removes multiple knots. Rows are counted from the edge inwards, whichever end it is at.
 * Functions that take rows from another surface first check that both have the same make, since
 * control points are matched by index alone. Those that write control points themselves drop the
 * stored box afterwards, as it no longer fits.
 */
#include "shapes/joints/boundary_rows.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"

using nurbs::controlPoint;
using qxLinear::Point;
using qxLinear::Vector;

void MS_translate_towards(zq_surface& surface, const double* from, const double* to,
                          const double* direction) {
    Vector way = Point(to) - Point(from);
    // With a direction, only the part of the way along it is taken: a way of (3, 4, 0) and the
    // direction (0, 2, 0) give (0, 4, 0). If it can't be normalized, the whole way counts.
    if (Vector unit = direction ? Vector(direction) : Vector(); direction && unit.normalize())
        way = unit * dot(way, unit);
    zq_translate(&surface, way.data());
}

JointAlignment MS_align_edge_row_to_curve(zq_surface& surface, SurfaceEdge edge, double from, double to,
                                          const zq_spline& curve, double curveFrom, double curveTo,
                                          const JointDeviation& tolerances, bool translate,
                                          const double* direction) {
    // Both ranges turn together, so each end of the edge keeps its place on the curve: 0.8 to 0.2
    // against 0 to 1 becomes 0.2 to 0.8 against 1 to 0.
    if (from > to) std::swap(from, to), std::swap(curveFrom, curveTo);
    // Brings the start of the part onto the curve first, which leaves less for the alignment to
    // bend. If one of the two places can't be evaluated, the surface stays where it is.
    if (translate) {
        const auto& across = edge.constantV ? surface.v : surface.u;
        const double fixed = edge.atEnd ? across.end() : across.start();
        double start[3], goal[3];
        if (zq_eval_srf_0(edge.constantV ? from : fixed, edge.constantV ? fixed : from, &surface, start) ==
                0 &&
            zq_eval_bs_0(curveFrom, &curve, goal) == 0)
            MS_translate_towards(surface, start, goal, direction);
    }
    JointManner manner;
    manner.direction = direction;
    return alignEdgePart(surface, from, to,
                         {edge, jointOnCurve(curve, curveFrom, curveTo), JointOrder::Position, manner},
                         tolerances);
}

namespace {

bool haveSameMake(const zq_surface& a, const zq_surface& b) {
    // Knots aren't compared: the same degrees, spans and stride are enough for control points to
    // correspond.
    return a.u.degree == b.u.degree && a.v.degree == b.v.degree && a.u.spans == b.u.spans &&
           a.v.spans == b.v.spans && a.stride() == b.stride();
}

}  // namespace

void MS_copy_edge_rows(zq_surface& surface, SurfaceEdge edge, const zq_surface& from, JointOrder order) {
    if (!haveSameMake(surface, from)) return;
    const int count = (edge.constantV ? surface.u : surface.v).cvCount(),
              last = (edge.constantV ? surface.v : surface.u).cvCount() - 1;
    const auto cv = [&](auto& s, int row, int i) {
        // Of six rows at the end, row 1 is number 4.
        if (edge.atEnd) row = last - row;
        return edge.constantV ? s.cv(i, row) : s.cv(row, i);
    };
    // Row 0 stays, and each further row keeps the distance to its neighbour that it has in the
    // other surface. This has to go inwards, as each row builds on the one just written: with 10
    // at the edge, and 2 and 5 in the other surface, row 1 becomes 10 + 5 - 2 = 13.
    for (int row = 1; row <= std::min(static_cast<int>(order), last); ++row)
        for (int i = 0; i < count; ++i)
            for (int k = 0; k < surface.stride(); ++k)
                cv(surface, row, i)[k] =
                    cv(surface, row - 1, i)[k] + cv(from, row, i)[k] - cv(from, row - 1, i)[k];
    zq_boxdel(&surface);
}

void MS_restore_edge_rows(zq_surface& surface, const zq_surface& atV, const zq_surface& atU,
                          const JointOrder (&orders)[4]) {
    for (int i = 0; i < 4; ++i) {
        // In the order v start, u start, v end, u end. Near a corner the rows of two edges
        // overlap, and what a later edge writes there stays.
        const SurfaceEdge edge{i % 2 == 0, i >= 2};
        MS_copy_edge_rows(surface, edge, edge.constantV ? atV : atU, orders[i]);
    }
}

bool MS_blend_boundary_displacement(zq_surface& changed, const zq_surface& unchanged,
                                    const BoundaryReach (&reach)[4]) {
    const int columns = changed.u.cvCount(), rows = changed.v.cvCount();
    // The reaches come in another order than the edges above: start and end of v, then start and
    // end of u. Without a free control point between them there is nothing to spread.
    const int freeRows = rows - reach[0].fixed - reach[1].fixed,
              freeColumns = columns - reach[2].fixed - reach[3].fixed;
    if (!haveSameMake(changed, unchanged) || freeRows <= 0 || freeColumns <= 0) return false;

    // A copy, because the loop overwrites control points that are still to be read: where no row
    // is fixed, the outermost one both gives the way and is changed.
    const ZqOwned<zq_surface> before(zq_copy(&changed));
    const auto moved = [&](int i, int j) {
        return controlPoint(*before, i, j) - controlPoint(unchanged, i, j);
    };
    /// What two opposite edges do to a row or column: the innermost ones that belong to them, and their shares.
    struct Pull {
        int from[2];
        double share[2];
    };
    const auto pull = [&](int at, int count, const BoundaryReach* sides) {
        Pull result;
        for (const int end : {0, 1}) {
            const BoundaryReach& side = sides[end];
            // The joint is the innermost fixed row, or the outermost of all if none is fixed. The
            // first free row lies 1 behind it.
            const int joint = std::max(side.fixed - 1, 0),
                      behind = (end ? count - 1 - at : at) - side.fixed + 1;
            const int most = std::min(side.rows, count - sides[0].fixed - sides[1].fixed);
            result.from[end] = end ? count - 1 - joint : joint;
            // Falls from the joint to 0 just beyond the reach: three rows with exponent 1 get
            // 0.75, 0.5 and 0.25. The reach is cut to the free rows, so it ends before the
            // opposite joint.
            result.share[end] = behind > most ? 0 : std::pow(1 - behind / (most + 1.0), side.exponent);
        }
        return result;
    };
    for (int j = reach[0].fixed; j < rows - reach[1].fixed; ++j)
        for (int i = reach[2].fixed; i < columns - reach[3].fixed; ++i) {
            const Pull inV = pull(j, rows, &reach[0]), inU = pull(i, columns, &reach[2]);
            Vector way;
            for (const int a : {0, 1}) {
                way += moved(i, inV.from[a]) * inV.share[a] + moved(inU.from[a], j) * inU.share[a];
                // If both edges at a corner move by 1 and have a share of 0.5 each, the result is
                // 0.5 + 0.5 - 0.25 = 0.75.
                for (const int b : {0, 1})  // both edges of a corner have brought its own way along
                    way -= moved(inU.from[b], inV.from[a]) * (inV.share[a] * inU.share[b]);
            }
            // Starts from the unchanged surface, so what the free control points of the changed
            // one had before is lost; only their weights remain.
            const qxLinear::Point now = controlPoint(unchanged, i, j) + way;
            double* cv = changed.cv(i, j);
            for (int k = 0; k < 3; ++k) cv[k] = now[k] * changed.weightOf(cv);
        }
    zq_boxdel(&changed);
    return true;
}

namespace {

std::vector<double> multipleKnots(const zq_surface::Direction& d, double tolerance) {
    std::vector<double> found;
    for (size_t i = 0; i + 1 < d.knots.size(); ++i) {
        const double t = d.knots[i];
        // At degree 1 a single knot already makes a crease. Otherwise the next knot has to be
        // closer than the tolerance, and a threefold one is still listed once.
        const bool isMultiple = d.degree == 1 || d.knots[i + 1] - t < tolerance;
        if (t > d.start() && t < d.end() && isMultiple && (found.empty() || t - found.back() >= tolerance))
            found.push_back(t);
    }
    return found;
}

/// They go on across the seam of a periodic direction.
std::vector<double> creases(const zq_surface::Direction& d, double tolerance) {
    std::vector<double> found = multipleKnots(d, tolerance);
    const auto isAtSeam = [&](double knot) { return std::abs(knot - d.start()) < tolerance; };
    // The ends of the domain are left out above, but a periodic surface goes on there. The start
    // goes in front, which keeps the list ascending.
    if (d.form == ZQ_FORM_PERIODIC && (d.degree == 1 || std::ranges::count_if(d.knots, isAtSeam) > 1))
        found.insert(found.begin(), d.start());
    return found;
}

}  // namespace

MultiKnots MS_multi_knots(const zq_surface& surface, double tolerance) {
    return {creases(surface.u, tolerance), creases(surface.v, tolerance)};
}

int MS_remove_multiple_knots(zq_surface& surface, int directions, bool everywhere) {
    int removed = 0;
    for (const int v : {0, 1}) {
        const auto& d = nurbs::directionOf(surface, v);
        // Bit 1 stands for u and bit 2 for v, so 3 means both. Degree 1 is passed over, as there
        // is no smoother form of it.
        if (!(directions & (1 << v)) || d.degree < 2) continue;
        // With so small a tolerance only equal knots count. The list is a copy and stays valid
        // while knots are removed from the surface.
        for (const double t : multipleKnots(d, 1e-300)) {
            // Asked for again at each knot, since a removal may have changed the shape.
            const zq_mmbox* box = zq_box(&surface);
            const double size = distance(Point(box->min), Point(box->max));
            // One knot is to remain: a threefold one has a surplus of 2.
            const int surplus = static_cast<int>(std::ranges::count(d.knots, t)) - 1;
            int i = 0;
            const zq_snode* node = zq_snd_ij(&surface, 0, 0);
            // Walks from span to span until the one that starts at this knot; the exact comparison
            // holds because t was read from these same knots.
            while (node && *(v ? node->knotv : node->knotu) != t)
                ++i, node = v ? zq_snd_ij(&surface, 0, i) : zq_snd_ij(&surface, i, 0);
            // The surface may move by a hundredth of its diagonal, 0.5 for one of 50; everywhere
            // raises that so far that it hardly limits anything.
            removed += zq_srf_rem_kn(&surface, node, v, surplus, size * (everywhere ? 1e6 : 0.01));
        }
    }
    return removed;
}

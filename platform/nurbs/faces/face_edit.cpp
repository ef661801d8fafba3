/*
 * Keeps a surface, the plane curves that trim it and the curves they draw in space in step when
 * one of them changes. Other faces of the ring may lie on the same surface, so mapping the domain
 * or cutting the surface down to what is used takes them in as well. Cleaning a face depends on
 * its order: seams go in, empty edges and boundaries go out, small gaps are closed, and then the
 * outermost boundary and the directions are settled. Tiny edges are closed separately, by leading
 * both neighbours to a common point before the edge between them goes.
 */
#include "nurbs/faces/face_edit.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/knots.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/seams.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;

namespace {

/// The faces of the ring that lie on this face's surface.
std::vector<zq_face*> facesOnSurface(zq_face* face) {
    // With a single share no other face can hold this surface, which spares the walk round the
    // ring.
    if (face->surface && face->surface->shares == 1) return {face};
    std::vector<zq_face*> faces;
    zq_for_ring(face, [&](zq_face* other) {
        if (other->surface == face->surface) faces.push_back(other);
    });
    return faces;
}

/// Moves an end of a curve's first or last piece, both clamped.
void moveEnd(zq_curve* curve, bool last, const double* uv) {
    // The ring is circular, so the last piece is the one before the first.
    zq_spline* piece = last ? curve->first->prev : curve->first;
    double* cv = piece->cv(last ? piece->cvCount() - 1 : 0);
    const double weight = piece->weightOf(cv);
    // Control points are stored multiplied by their weight, and the weight itself stays: uv (2, 3)
    // at weight 0.5 is written as (1, 1.5).
    for (int c = 0; c < 2; ++c) cv[c] = uv[c] * weight;
    zq_boxdel(curve);
}

// The flag serves as the index into the domain, 0 for its start and 1 for its end. On failure uv
// stays untouched.
bool endOf(const zq_curve* curve, bool last, double* uv) {
    double d[2], p[5];
    if (!curve || zq_domain(curve, d) != 0 || zq_eval1_0(d[last], curve, p) != 0) return false;
    std::copy_n(p, 2, uv);
    return true;
}

// Goes by the box and not by the distance between the ends, so a closed curve still has length. An
// edge without a plane curve counts as having none.
bool hasLength(const zq_tedge* edge) {
    const zq_mmbox* box = edge->pedge ? zq_box(edge->pedge) : nullptr;
    return box && std::max(box->max[0] - box->min[0], box->max[1] - box->min[1]) > ZQ_tol_knot;
}

// Answers the number of edges that failed. Unless drawn anew, an edge is passed over when it or
// its twin has a curve already, so one curve is enough for a pair.
int drawSpaceCurves(zq_face* faces, bool anew) {
    int failed = 0;
    zq_for_ring(faces, [&](zq_face* face) {
        zq_for_face_edges(face, [&](zq_tedge* edge) {
            if (!edge->pedge || (!anew && zq_edge_of_te(edge)) || zq_q_te_sing(edge)) return;
            if (anew && edge->twin && edge->twin->edge && !edge->edge)
                return;  // the twin carries it for both
            zq_curve* drawn = zq_crv_srf_xyz_uv(face->surface, edge->pedge, ZQ_tol_cfit);
            if (!drawn) {
                ++failed;
                return;
            }
            // The old curve goes only once the new one exists, so an edge that can't be drawn
            // keeps what it had.
            zq_db_crv(&edge->edge);
            edge->edge = drawn;
            // The new curve follows the plane curve, so both run the same way.
            edge->reversed = 0;
            edge->tol3d = ZQ_tol_cfit;
        });
    });
    return failed;
}

}  // namespace

int zq_face_chv_ln(zq_face* face, double a, double b, int direction) {
    double d[4];
    if (!face || zq_domain(face->surface, d) != 0 || !(a < b) || direction < 0 || direction > 1) return -1;
    // Taken before the surface changes, since the old domain is gone afterwards. Mapping [1, 3]
    // onto [10, 14] gives factor 2, and a trim point at 2.5 goes to (2.5 - 1) * 2 + 10 = 13.
    const double start = d[direction], factor = (b - a) / (d[direction + 2] - start);
    // A domain without length ends here, before anything has been changed.
    if (!std::isfinite(factor)) return -1;
    const int status = direction ? zq_srf_chv_lnv(face->surface, a, b) : zq_srf_chv_lnu(face->surface, a, b);
    if (status != 0) return -1;
    for (zq_face* other : facesOnSurface(face))
        zq_for_face_edges(other, [&](zq_tedge* edge) {
            if (!edge->pedge) return;
            zq_for_ring(edge->pedge->first, [&](zq_spline* piece) {
                for (int i = 0; i < piece->cvCount(); ++i) {
                    double* cv = piece->cv(i);
                    const double weight = piece->weightOf(cv);
                    // The offsets need the weight too, as the coordinate already contains it. With
                    // the numbers above and weight 0.5, 2.5 is stored as 1.25 and becomes (1.25 -
                    // 0.5) * 2 + 5 = 6.5, which is 13 times 0.5.
                    cv[direction] = (cv[direction] - start * weight) * factor + a * weight;
                }
            });
            zq_boxdel(edge);
            zq_box_set(edge->boundary, nullptr);
        });
    return 0;
}

int zq_srf_sub_trim(zq_surface* surface, double u0, double v0, double u1, double v1) {
    double d[4];
    if (!isSound(surface) || zq_domain(surface, d) != 0) return -1;
    // The rectangle is clipped to the domain first: asking for 2 to 12 in [0, 10] keeps 2 to 10.
    const double low[2] = {std::max(u0, d[0]), std::max(v0, d[1])},
                 high[2] = {std::min(u1, d[2]), std::min(v1, d[3])};
    // Negated so that NaN is refused along with parts that are too thin.
    if (!(high[0] - low[0] > ZQ_tol_knot) || !(high[1] - low[1] > ZQ_tol_knot)) return -1;
    for (const int c : {0, 1})
        if ((low[c] > d[c] || high[c] < d[c + 2]) && partIn(*surface, c, low[c], high[c]) != 0) return -1;
    return 0;
}

int zq_face_sub_trim(zq_face* face) {
    if (!face || !face->surface || !face->outer) return -1;
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    // Cutting to one face alone would take the surface away from under the others, so the
    // rectangle encloses the regions of them all.
    for (const zq_face* other : facesOnSurface(face)) {
        const Region region(other);
        if (region.empty()) return -1;
        for (int c = 0; c < 2; ++c)
            low[c] = std::min(low[c], region.min()[c]), high[c] = std::max(high[c], region.max()[c]);
    }
    return zq_srf_sub_trim(face->surface, low[0], low[1], high[0], high[1]);
}

int zq_crv_uv_knots_at_srf_knots(zq_curve* curve, const zq_surface* surface, int directions) {
    const TrimCurve path(curve, surface);
    if (!path || directions < 0 || directions > 2) return -1;
    std::vector<double> at;
    for (const int c : {0, 1}) {
        if (directions != 2 && directions != c) continue;
        const auto& d = c ? surface->v : surface->u;
        // The domain runs from knot degree - 1 to knot degree + spans - 1. For degree 3 and 2
        // spans these are knots 2 to 4, and the end iterator stands at 5.
        std::vector<double> lines(d.knots.begin() + d.degree - 1, d.knots.begin() + d.degree + d.spans);
        // A multiple knot is still one line.
        lines.erase(std::unique(lines.begin(), lines.end()), lines.end());
        path.addCrossings(lines, c, at);
    }
    int added = 0;
    zq_for_ring(curve->first, [&](zq_spline* piece) {
        // Each piece picks the crossings inside its own range. Close to its ends there is a knot
        // already.
        for (const double t : at)
            if (t > piece->start() + ZQ_tol_knot && t < piece->end() - ZQ_tol_knot)
                added += zq_bs_add_kn(t, 1, piece) == 0;
    });
    return added;
}

int zq_face_pedges_add_iso_kn(zq_face* face, int directions) {
    if (!face || !face->surface) return -1;
    int added = 0;
    zq_for_face_edges(face, [&](zq_tedge* edge) {
        const int here = zq_crv_uv_knots_at_srf_knots(edge->pedge, face->surface, directions);
        // Once an edge fails the sum stays at -1, though the edges after it still get their knots.
        added = here < 0 || added < 0 ? -1 : added + here;
    });
    return added;
}

zq_curve* zq_crv_srf_xyz_uv(const zq_surface* surface, const zq_curve* uvCurve, double tolerance) {
    if (!uvCurve) return nullptr;
    zq_curve* drawn = zq_bld_crv(3);
    // The search ends at the first piece that answers true, so true stands for failure here.
    // Pieces without length are skipped.
    const zq_spline* failed = zq_find_in_ring(uvCurve->first, [&](const zq_spline* piece) {
        if (!(piece->start() < piece->end())) return false;
        zq_spline* inSpace = nullptr;
        return rma_pushforward(surface, piece, tolerance, &inSpace) != 0 ||
               zq_crv_app_bs(drawn, inSpace) != 0;
    });
    if (failed || !drawn->first) zq_delete(&drawn);
    return drawn;
}

int ZQI_update3dBoundaries(zq_face* faces) {
    return drawSpaceCurves(faces, true);
}
int ZQI_updateNull3dBoundaries(zq_face* faces) {
    return drawSpaceCurves(faces, false);
}

namespace {

// Compares points along the way with the start, not just the two ends, or a closed loop would pass
// for a tiny edge.
bool staysInPlace(const zq_tedge* edge, double tolerance) {
    const TrimCurve curve(edge);
    double uv[2], first[3], p[3];
    if (!curve || !curve.at(curve.start(), uv, first)) return false;
    for (const double f : {0.25, 0.5, 0.75, 1.0})
        if (!curve.at(std::lerp(curve.start(), curve.end(), f), uv, p) || zq_v_dist(p, first, 3) > tolerance)
            return false;
    return true;
}

/// False, and no change, where the edge would leave its course in space.
bool leadTo(zq_tedge* edge, bool last, const double* uv, double tolerance) {
    // Tried on a copy, which replaces the edge's curve only if all five samples stay within the
    // tolerance of the old course.
    ZqOwned<zq_curve> moved(zq_copy(edge->pedge));
    moveEnd(moved.get(), last, uv);
    const TrimCurve before(edge), after(moved.get(), edge->boundary->face->surface);
    for (const double f : {0.0, 0.25, 0.5, 0.75, 1.0}) {
        const double t = std::lerp(before.start(), before.end(), f);
        double at[2], p[3], q[3];
        if (!before.at(t, at, p) || !after.at(t, at, q) || zq_v_dist(p, q, 3) > tolerance) return false;
    }
    zq_db_crv(&edge->pedge);
    edge->pedge = moved.release();
    zq_db_crv(&edge->edge);
    return true;
}

/// Those without a neighbour, between two that have one.
std::vector<zq_tedge*> tinyEdgesOf(zq_face* face, double tolerance) {
    std::vector<zq_tedge*> tiny;
    zq_for_face_edges(face, [&](zq_tedge* edge) {
        if (!edge->twin && !zq_q_te_sing(edge) && staysInPlace(edge, tolerance)) tiny.push_back(edge);
    });
    // A copy of the list, because erase_if moves the elements about while its predicate still has
    // to know all of them.
    const std::unordered_set<const zq_tedge*> all(tiny.begin(), tiny.end());
    std::erase_if(tiny, [&](const zq_tedge* edge) {
        const zq_tedge *before = edge->prev, *behind = edge->next;
        // Stopping at the edge itself ends the walk where a whole boundary is tiny. Such an edge
        // has no twin, so the test below drops it.
        while (before != edge && all.contains(before))
            before = before->prev;  // there may be several in a row
        while (behind != edge && all.contains(behind)) behind = behind->next;
        return !before->twin || !behind->twin || before->twin == behind;
    });
    return tiny;
}

}  // namespace

bool nurbs::hasTinyEdges(zq_face* face, double tolerance) {
    return !tinyEdgesOf(face, tolerance).empty();
}

void nurbs::closeTinyEdges(zq_face* face, double tolerance) {
    for (zq_tedge* edge : tinyEdgesOf(face, tolerance)) {
        double from[2], to[2];
        if (!endOf(edge->pedge, false, from) || !endOf(edge->pedge, true, to)) continue;
        // Both neighbours give way by half: ends at 0.2 and 0.4 meet at 0.3.
        const double middle[2] = {0.5 * (from[0] + to[0]), 0.5 * (from[1] + to[1])};
        if (!leadTo(edge->prev, true, middle, tolerance)) continue;
        // If the second neighbour can't follow, the first is led back to where the tiny edge
        // starts, and that edge remains.
        if (leadTo(edge->next, false, middle, tolerance))
            delete edge;
        else
            leadTo(edge->prev, true, from, tolerance);
    }
}

int qxZQ::zqCleanupFace(zq_face* face) {
    double d[4];
    if (!face || zq_domain(face->surface, d) != 0) return -1;
    zq_face_add_seams(face);
    for (zq_boundary* boundary : zq_ring_members(face->outer)) {
        // Members are deleted inside both loops, so neither may step on through the links of the
        // current one.
        for (zq_tedge* edge : zq_ring_members(boundary->first))
            if (!hasLength(edge)) delete edge;
        if (!boundary->first || zq_get_bnd_dir(boundary) == 0) {
            delete boundary;
            continue;
        }
        // Gaps that fitting leaves, not those that are a mistake: there both ends stay where they are.
        constexpr double kFitted = 1e-4;  // of the domain
        zq_for_ring(boundary->first, [&](zq_tedge* edge) {
            double end[2], next[2];
            if (!edge->next || !endOf(edge->pedge, true, end) || !endOf(edge->next->pedge, false, next))
                return;
            // Measured in shares of the domain. In one of 100 by 1, a gap of 0.005 in u counts as
            // 0.00005 and is closed, while the same gap in v counts as 0.005 and stays.
            const double gap =
                std::hypot((end[0] - next[0]) / (d[2] - d[0]), (end[1] - next[1]) / (d[3] - d[1]));
            if (gap == 0 || gap > kFitted) return;
            const double middle[2] = {0.5 * (end[0] + next[0]), 0.5 * (end[1] + next[1])};
            moveEnd(edge->pedge, true, middle), moveEnd(edge->next->pedge, false, middle);
        });
    }
    zq_boundary* outer = zq_outermost(face);
    // Has to be settled before the holes are listed, because the walk below starts here and counts
    // along with that list.
    if (outer) face->outer = outer;
    const std::vector<bool> holes = holesAmong(FaceLoops(face));
    size_t i = 0;
    zq_for_ring(face->outer, [&](zq_boundary* boundary) {
        if (zq_get_bnd_dir(boundary) != (holes[i++] ? -1 : 1)) zq_bnd_rev_dir(boundary);
    });
    return 0;
}

int qxZQ::zqCleanupShell(zq_shell* shell) {
    if (!shell) return -1;
    int status = 0;
    // The lowest status wins, so one unusable face gives -1 while the others are still cleaned.
    zq_for_ring(shell->first, [&](zq_face* face) { status = std::min(status, zqCleanupFace(face)); });
    return status;
}

#include "shapes/surfaces.h"

#include <algorithm>
#include <cmath>

#include "nurbs/fit.h"
#include "nurbs/polygon.h"
#include "nurbs/surface_forms.h"
#include "nurbs/surfaces.h"
#include "nurbs/tolerances.h"

using nurbs::directionOf;

zq_snode* MS_find_snode_less_or_equal(zq_surface* surface, bool alongV, double t) {
    if (!nurbs::isMesh(surface)) return nullptr;
    const zq_surface::Direction& d = directionOf(*surface, alongV);
    const auto end = d.knots.begin() + d.degree + d.spans;
    const int at = static_cast<int>(std::upper_bound(d.knots.begin(), end, t) - d.knots.begin()) - d.degree;
    return at < 0 || !(t >= d.start()) ? nullptr : zq_cv_node(surface, alongV ? 0 : at, alongV ? at : 0);
}

int MS_set_formuv(zq_surface* surface, double tolerance) {
    int u, v;
    if (zq_q_srfp(surface, ZQ_tol_knot, tolerance, &u, &v) != 0) return -1;
    surface->u.form = static_cast<ZqForm>(u);
    surface->v.form = static_cast<ZqForm>(v);
    return 0;
}

namespace {

constexpr int kLeaveAsIs = -2;

int open(zq_surface* surface, bool v) {
    if (!surface) return -1;
    if (directionOf(*surface, v).form != ZQ_FORM_PERIODIC) return 0;
    return zq_srf_mek(surface, v ? kLeaveAsIs : 0, v ? 0 : kLeaveAsIs);
}

int raise(zq_surface* surface, bool v, int degree) {
    if (!surface) return -1;
    const int degreeU = v ? surface->u.degree : std::max(degree, surface->u.degree);
    const int degreeV = v ? std::max(degree, surface->v.degree) : surface->v.degree;
    return zq_srf_up_mu_mv(surface, degreeU, degreeV);
}

}  // namespace

int MS_periodic_convert_to_open_U(zq_surface* surface) {
    return open(surface, false);
}
int MS_periodic_convert_to_open_V(zq_surface* surface) {
    return open(surface, true);
}
int MS_raise_degree_U(zq_surface* surface, int degree) {
    return raise(surface, false, degree);
}
int MS_raise_degree_V(zq_surface* surface, int degree) {
    return raise(surface, true, degree);
}

int MS_rebuild_surface(zq_surface* surface, double tolerance, int degreeU, int degreeV, int spansU,
                       int spansV, int directions) {
    if (!nurbs::isSound(surface) || directions < 1 || directions > 3) return -1;
    constexpr int kMostSpans = 256;
    const bool u = directions & 1, v = directions & 2;
    if ((u && degreeU < 1) || (v && degreeV < 1)) return -1;
    const bool grows = (u && spansU < 1) || (v && spansV < 1);
    for (int spans = 1; spans <= kMostSpans; spans += (spans + 2) / 3) {
        const auto evenly = [spans](bool wanted, int degree, int given) {
            return wanted ? nurbs::EvenSpans{degree, given > 0 ? given : spans} : nurbs::EvenSpans{};
        };
        double deviation = 0;
        zq_surface* rebuilt =
            nurbs::rebuilt(*surface, evenly(u, degreeU, spansU), evenly(v, degreeV, spansV), &deviation);
        if (rebuilt && (!grows || deviation <= tolerance)) return zq_srf_transfer(&rebuilt, surface);
        zq_delete(&rebuilt);
        if (!grows) break;
    }
    return -1;
}

// Repairs

namespace {

void mirrorFallenKnots(std::vector<double>& knots) {
    for (size_t i = 1; i < knots.size(); ++i) {
        const double fallen = knots[i], mirrored = 2 * knots[i - 1] - fallen;
        if (!(fallen < knots[i - 1])) continue;
        // Copies of a knot move together.
        for (size_t j = i; j < knots.size() && knots[j] == fallen; ++j) knots[j] = mirrored;
    }
}

/// How many knots at the start have its value, beyond those that clamp it.
int surplusAtStart(const zq_surface::Direction& d) {
    const auto other =
        std::find_if(d.knots.begin(), d.knots.end(), [&](double k) { return k != d.knots.front(); });
    return std::min(static_cast<int>(other - d.knots.begin()) - d.degree, d.spans - 1);
}

void dropRowsAtStart(zq_surface& surface, bool v) {
    zq_surface::Direction& d = directionOf(surface, v);
    const int surplus = surplusAtStart(d);
    if (surplus <= 0) return;
    nurbs::Polygon p = nurbs::polygonOf(surface, v);
    p.cvs.erase(p.cvs.begin(), p.cvs.begin() + static_cast<std::ptrdiff_t>(surplus) * p.size);
    p.knots.erase(p.knots.begin(), p.knots.begin() + surplus);
    p.spans -= surplus;
    nurbs::setPolygon(surface, v, std::move(p));
    nurbs::rowsRemoved(surface, v, 0, surplus);
}

bool hasRoom(const zq_surface* s) {
    return s && s->u.degree >= 1 && s->v.degree >= 1 && s->u.spans >= 1 && s->v.spans >= 1 &&
           s->u.knots.size() == static_cast<size_t>(s->u.knotCount()) &&
           s->v.knots.size() == static_cast<size_t>(s->v.knotCount()) &&
           s->cvs.size() == static_cast<size_t>(s->u.cvCount()) * s->v.cvCount() * s->stride();
}

}  // namespace

void MS_verify_surface(zq_surface* surface) {
    if (!hasRoom(surface)) return;
    for (const bool v : {false, true}) {
        dropRowsAtStart(*surface, v);
        mirrorFallenKnots(directionOf(*surface, v).knots);
    }
    zq_boxdel(surface);
}

int MS_subdivide_spans(zq_surface* surface) {
    if (!nurbs::isSound(surface)) return -1;
    int added = 0;
    for (const int direction : {0, 1}) {
        const zq_surface::Direction& d = directionOf(*surface, direction);
        const std::vector<double> knots(d.knots.begin() + d.degree - 1, d.knots.end() - d.degree + 1);
        for (size_t i = 1; i < knots.size(); ++i) {
            const double middle = knots[i - 1] + (knots[i] - knots[i - 1]) / 2;
            if (middle <= knots[i - 1] || middle >= knots[i]) continue;
            const int count = zq_srf_add_kn(middle, 1, direction, surface, ZQ_tol_knot);
            if (count < 0) return -1;
            added += count;
        }
    }
    return added;
}

#include "api/surfaces/arrays.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "api/core/guards.h"
#include "api/curves/numbers.h"
#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using api::SurfaceArrays;

namespace {

/// One direction of the arrays, as the checks look at it.
struct Side {
    Side(const SurfaceArrays& all, bool isV)
        : arrays(all),
          v(isV),
          d(v ? all.v : all.u),
          whole(all.allKnots),
          spans(!whole && d.form == kPeriodic ? d.CVs : d.CVs - d.degree) {}

    const double* point(int row, int i) const {
        const size_t perRow = arrays.v.CVs;
        return arrays.points[v ? i * perRow + row : row * perRow + i];
    }
    /// Whether two rows across this direction have different points.
    bool differ(int a, int b) const {
        const int count = (v ? arrays.u : arrays.v).CVs;
        for (int i = 0; i < count; ++i)
            if (!api::equivalentPoint4(point(a, i), point(b, i))) return true;
        return false;
    }

    const SurfaceArrays& arrays;
    const bool v;
    const SurfaceArrays::Direction& d;
    const bool whole;  ///< all knots, not only those that bound the spans
    const int spans;
};

// ---- What can be wrong with a direction

bool hasNoSpans(const Side& s) {
    return s.spans < 1;
}
bool hasOtherKnotCount(const Side& s) {
    return s.d.knotCount != s.spans + 1;
}
bool descends(const Side& s) {
    const int count = s.whole ? s.d.CVs + s.d.degree + 1 : s.spans + 1;
    for (int i = 1; i < count; ++i)
        if (!(s.d.knots[i - 1] <= s.d.knots[i])) return true;
    return !std::isfinite(s.d.knots[0]) || !std::isfinite(s.d.knots[count - 1]);
}
bool hasEmptyEndSpan(const Side& s) {
    const double *T = s.d.knots, *end = T + s.spans;
    return T[1] - T[0] <= ZQ_tol_knot || end[0] - end[-1] <= ZQ_tol_knot;
}
bool isNotClamped(const Side& s) {
    if (s.d.form != kOpen && s.d.form != kClosed) return false;
    const double *T = s.d.knots, *last = T + s.d.CVs + s.d.degree;
    for (int i = 0; i < s.d.degree; ++i)
        if (T[i + 1] - T[i] > ZQ_tol_knot || last[-i] - last[-i - 1] > ZQ_tol_knot) return true;
    return false;
}
bool knotsDontRepeat(const Side& s) {
    if (s.d.form != kPeriodic) return false;
    const double *T = s.d.knots, *next = T + s.spans;
    for (int i = 0; i < 2 * s.d.degree; ++i)
        if (std::abs((next[i + 1] - next[i]) - (T[i + 1] - T[i])) > ZQ_tol_knot) return true;
    return false;
}
bool hasNoForm(const Side& s) {
    return s.d.form != kOpen && s.d.form != kClosed && s.d.form != kPeriodic;
}
bool doesntClose(const Side& s) {
    return s.d.form == kClosed && s.differ(0, s.d.CVs - 1);
}
bool isTooShortForPeriod(const Side& s) {
    return s.d.form == kPeriodic && s.spans < 3;
}
bool hasTooHighDegreeForPeriod(const Side& s) {
    return s.d.form == kPeriodic && s.d.degree > s.spans;
}
bool rowsDontRepeat(const Side& s) {
    for (int row = 0; s.d.form == kPeriodic && row < s.d.degree; ++row)
        if (s.differ(row, row + s.spans)) return true;
    return false;
}

/// A check and its errors in u and in v. Those of one step are all made for u before any of them is for v.
struct Check {
    int step;
    bool (*fails)(const Side& side);
    int errorU, errorV;
};
constexpr Check kAllKnots[] = {
    {0, hasNoSpans, 47020, 47021},          {1, descends, 47022, 47023},
    {2, isNotClamped, 47024, 47027},        {2, knotsDontRepeat, 47025, 47028},
    {2, hasNoForm, 47026, 47029},           {3, doesntClose, 47030, 47035},
    {3, isTooShortForPeriod, 47031, 47036}, {3, hasTooHighDegreeForPeriod, 47032, 47037},
    {3, rowsDontRepeat, 47033, 47038},
};
constexpr Check kKnotsOfSpans[] = {
    {0, hasNoSpans, 47000, 47001},
    {1, hasOtherKnotCount, 47002, 47003},
    {2, descends, 47004, 47005},
    {3, hasEmptyEndSpan, 47006, 47007},
    {4, doesntClose, 47008, 47012},
    {4, isTooShortForPeriod, 47009, 47013},
    {4, hasTooHighDegreeForPeriod, 47010, 47014},
    {4, hasNoForm, 47011, 47015},
};

/// The first error there is; 0 for none.
int errorIn(std::span<const Check> checks, const Side& u, const Side& v) {
    for (auto from = checks.begin(); from != checks.end();) {
        const auto end =
            std::find_if(from, checks.end(), [from](const Check& c) { return c.step != from->step; });
        for (const Side* side : {&u, &v})
            for (auto check = from; check != end; ++check)
                if (check->fails(*side)) return side == &u ? check->errorU : check->errorV;
        from = end;
    }
    return 0;
}

// ---- Building

enum class Flaw { None, Memory, Weight, Points, KnotsU, KnotsV };

/// Control points as the kernel keeps them: a periodic direction repeats its first rows.
Flaw setPoints(zq_surface& surface, const SurfaceArrays& arrays) {
    for (int i = 0; i < surface.u.cvCount(); ++i)
        for (int j = 0; j < surface.v.cvCount(); ++j) {
            const double* point =
                arrays.points[static_cast<size_t>(i % arrays.u.CVs) * arrays.v.CVs + j % arrays.v.CVs];
            if (!(point[3] > ZQ_tol_dist)) return Flaw::Weight;
            if (!qx::areFinite(point, 4)) return Flaw::Points;
            std::copy_n(point, 4, surface.cv(i, j));
        }
    return Flaw::None;
}

/// Knots that the kernel takes for one become one. False when one occurs more often than the degree allows.
bool setKnots(zq_surface::Direction& to, const Side& side) {
    const double* T = side.d.knots;
    to.knots = side.whole ? std::vector(T + 1, T + side.d.CVs + side.d.degree)
                          : api::allKnots(T, side.d.degree, side.spans, side.d.form == kPeriodic);
    int copies = 1;
    for (size_t i = 1; i < to.knots.size(); ++i) {
        const bool again = to.knots[i] - to.knots[i - 1] <= ZQ_tol_knot;
        if (again) to.knots[i] = to.knots[i - 1];
        copies = again ? copies + 1 : 1;
        if (copies > side.d.degree) return false;
    }
    return true;
}

/// Null, and the flaw, when it can't be built.
zq_surface* build(const SurfaceArrays& arrays, const Side& u, const Side& v, Flaw& flaw) {
    zq_surface* surface = zq_bld_srf(3, u.d.degree, v.d.degree, u.spans, v.spans, 1,
                                     api::kernelForm(u.d.form), api::kernelForm(v.d.form));
    flaw = surface ? setPoints(*surface, arrays) : Flaw::Memory;
    if (flaw == Flaw::None)
        flaw = !setKnots(surface->u, u) ? Flaw::KnotsU : !setKnots(surface->v, v) ? Flaw::KnotsV : flaw;
    if (flaw != Flaw::None) {
        zq_delete(&surface);
        return nullptr;
    }
    zq_set_poleuv(surface);
    zq_set_formuv(surface);
    return surface;
}

bool hasDegrees(const SurfaceArrays& arrays) {
    const auto isDegree = [](int degree) { return degree >= 1 && degree <= nurbs::kMaxDegree; };
    return isDegree(arrays.u.degree) && isDegree(arrays.v.degree);
}

}  // namespace

zq_surface* api::makeSurface(const SurfaceArrays& arrays, VoStatusCode& status) {
    const auto reject = [&status](int error) {
        status = error ? fail(error, kInvalidArgument) : kInvalidArgument;
        return nullptr;
    };
    if (!arrays.u.knots || !arrays.v.knots || !arrays.points) return reject(47019);
    if (!hasDegrees(arrays)) return reject(0);
    const Side u(arrays, false), v(arrays, true);
    if (const int error = arrays.allKnots ? errorIn(kAllKnots, u, v) : errorIn(kKnotsOfSpans, u, v))
        return reject(error);

    Flaw flaw;
    zq_surface* surface = build(arrays, u, v, flaw);
    switch (flaw) {
        case Flaw::None:
            status = kSuccess;
            return surface;
        case Flaw::Memory:
            status = kNotCreated;
            return nullptr;
        case Flaw::Points:
            return reject(0);
        case Flaw::KnotsU:
            status = kFailure;
            return nullptr;
        case Flaw::KnotsV:
            return reject(arrays.allKnots ? 47041 : 47017);
        case Flaw::Weight:
            return reject(arrays.allKnots ? 47040 : 47016);
    }
    return nullptr;
}

zq_surface* api::makeSurfaceUnchecked(const SurfaceArrays& arrays) {
    if (!arrays.u.knots || !arrays.v.knots || !arrays.points || !hasDegrees(arrays)) return nullptr;
    const Side u(arrays, false), v(arrays, true);
    for (const Side* side : {&u, &v})
        if (hasNoSpans(*side) || descends(*side)) return nullptr;
    Flaw flaw;
    return build(arrays, u, v, flaw);
}

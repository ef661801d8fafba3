// Curves thrown along a direction that come no farther than they may.
#include <cmath>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "shapes/regions/project.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How far the curve has come to a place on its image.
class Distance {
 public:
    // The shadow is the curve pressed flat along `way` onto the plane through the origin. This
    // needs `way` to have length 1, which the caller sees to. Weights stay untouched: the shift is
    // linear in the control points, so it holds for rational curves too.
    Distance(const zq_spline& curve, const zq_surface& surface, const Vector& way)
        : m_curve(curve), m_surface(surface), m_way(way), m_shadow(zq_bs_copy(&curve)) {
        for (int i = 0; i < m_shadow->cvCount(); ++i) {
            double* cv = m_shadow->cv(i);
            const double height = dot(Vector(cv), way);
            for (int axis = 0; axis < 3; ++axis) cv[axis] -= height * way[axis];
        }
        zq_boxdel(m_shadow.get());
    }
    // Drops the surface's place onto the shadow's plane and looks for the nearest t there, which
    // serves for the curve as well since both share their parameters. With way (0, 0, 1), a place
    // at height 7 over a curve point at height 4 gives 3; below the curve the result is negative.
    // Without a nearest point it is 0, which counts as within reach.
    double at(const double* uv) const {
        double place[4], t;
        zq_eval_srf_0(uv[0], uv[1], &m_surface, place);
        const double height = dot(Vector(place), m_way);
        const Point below = Point(place) - m_way * height;
        if (!zq_cls_pt_bs(m_shadow.get(), below.data(), &t)) return 0;
        return height - dot(nurbs::pointAt(m_curve, t) - Point(), m_way);
    }

 private:
    // Curve and surface are only referred to, so both have to outlive this object.
    const zq_spline& m_curve;
    const zq_surface& m_surface;
    const Vector m_way;
    const ZqOwned<zq_spline> m_shadow;
};

}  // namespace

UvCurves MO_within_reach(UvCurves images, const zq_spline& curve, const zq_surface& surface,
                         const Vector& direction, ProjectionReach reach) {
    Vector way = direction;
    // A negative reach sets no limit, so with two of them nothing is cut. The same goes for a
    // direction without length.
    if ((reach.along < 0 && reach.against < 0) || !way.normalize()) return images;
    const Distance distance(curve, surface, way);
    UvCurves within;
    for (UvCurve& image : images) {
        const zq_spline& its = *image.spline;
        const auto isWithin = [&](double t) {
            double uv[4];
            zq_eval_bs_0(t, &its, uv);
            const double far = distance.at(uv);
            return far >= 0 ? reach.along < 0 || far <= reach.along
                            : reach.against < 0 || -far <= reach.against;
        };
        // Halves the step 40 times, keeping `from` on the old side of the change and `to` on the
        // new one.
        const auto change = [&](double from, double to) {
            const bool before = isWithin(from);
            for (int i = 0; i < 40; ++i) {
                const double middle = (from + to) / 2;
                (isWithin(middle) == before ? from : to) = middle;
            }
            return to;
        };
        const int steps = 16 * its.spans;
        double from = its.start(), start = from;
        bool wasWithin = isWithin(from);
        const auto end = [&](double t) {
            if (start == its.start() && t == its.end())
                within.push_back({ZqOwned<zq_spline>(zq_bs_copy(&its)), image.sides});
            else if (zq_spline* part = zq_bs_trim(start, t, &its))
                within.push_back({ZqOwned<zq_spline>(part), image.sides});
        };
        for (int i = 1; i <= steps; ++i) {
            // The last step takes the end itself and no rounded value, since `end` compares with
            // it exactly to keep an uncut image whole.
            const double to = i == steps ? its.end() : std::lerp(its.start(), its.end(), double(i) / steps);
            if (isWithin(to) != wasWithin) {
                const double at = change(from, to);
                if (wasWithin) end(at);
                start = at, wasWithin = !wasWithin;
            }
            from = to;
        }
        if (wasWithin) end(its.end());
    }
    return within;
}

#include "commands/fillets/way_out.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/bezier.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"

using qxLinear::Point;
using qxLinear::Vector;

bool MO_is_inside(const zq_face& face, const double* uv) {
    const auto &u = face.surface->u, &v = face.surface->v;
    return uv[0] > u.start() && uv[0] < u.end() && uv[1] > v.start() && uv[1] < v.end() &&
           ZQI_isParameterValueActive(&face, uv[0], uv[1]) == 1;
}

WayOut MO_way_out(const zq_face& face, const double* from, const std::array<double, 2>& way, double reach,
                  double tolerance, const std::array<double, 2>& bend) {
    Point P;
    Vector along[2];
    if (zq_eval2_1(from[0], from[1], face.surface, P.data(), along[0].data(), along[1].data()) != 0)
        return {};
    const Vector ahead = way[0] * along[0] + way[1] * along[1],
                 turning = bend[0] * along[0] + bend[1] * along[1];
    const double speed = ahead.length();
    if (!(speed > 0)) return {};
    // However fast the line was drawn there: it may come to a stop where its ball nearly fills a bend.
    const double hastens = dot(turning, ahead) / ahead.length2();
    const std::array aside{bend[0] - hastens * way[0], bend[1] - hastens * way[1]};
    // Farther than the radius of its bend it would turn back.
    const double radius = ahead.length2() / (turning - hastens * ahead).length();
    const double farthest = std::min(reach, radius);
    const auto at = [&](double far) {
        const double t = far / speed;
        return std::array{from[0] + t * (way[0] + t / 2 * aside[0]),
                          from[1] + t * (way[1] + t / 2 * aside[1])};
    };
    const auto isInside = [&](double far) { return MO_is_inside(face, at(far).data()); };
    constexpr int kSteps = 32, kHalves = 40;
    double inside = 0, outside = 0;
    for (int i = 1; i <= kSteps && outside == 0; ++i)
        (isInside(farthest * i / kSteps) ? inside : outside) = farthest * i / kSteps;
    if (outside == 0) return {};
    for (int i = 0; i < kHalves; ++i) {
        const double middle = std::midpoint(inside, outside);
        (isInside(middle) ? inside : outside) = middle;
    }
    if (inside < tolerance) return {true};
    const auto to = at(outside);
    ZqOwned<zq_spline> line(zq_bs_line_2pt(from, to.data(), 2));
    if (bend != std::array{0., 0.}) {
        line.reset(zq_bld_bs_Bez(2, 2, 0));
        const double half = outside / speed / 2,
                     middle[] = {from[0] + half * way[0], from[1] + half * way[1]};
        for (int i = 0; const double* point : {from, middle, to.data()}) std::copy_n(point, 2, line->cv(i++));
    }
    return {true, inside, std::move(line)};
}

std::optional<FaceUv> MO_inside_towards(const zq_face& face, const double* from, const double* wanted,
                                        double room, double least) {
    const zq_surface& ground = *face.surface;
    const Point start = nurbs::pointAt(ground, from[0], from[1]);
    for (double share = 1;; share /= 2) {
        double uv[2];
        for (const int c : {0, 1}) {
            const auto& way = c ? ground.v : ground.u;
            const double period = way.end() - way.start();
            uv[c] = std::lerp(from[c], wanted[c], share);
            if (way.form > ZQ_FORM_OPEN) uv[c] -= period * std::floor((uv[c] - way.start()) / period);
        }
        const double away = distance(start, nurbs::pointAt(ground, uv[0], uv[1]));
        if (away < room && MO_is_inside(face, uv)) return std::pair(uv[0], uv[1]);
        if (away < least) return std::nullopt;
    }
}

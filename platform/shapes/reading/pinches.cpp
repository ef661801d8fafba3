#include "shapes/reading/pinches.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Place {
    double u, v;
    Point at;
    Vector normal;  ///< 0 where there is none

    Place(const zq_surface& surface, double atU, double atV) : u(atU), v(atV) {
        double P[4];
        Vector alongU, alongV;
        if (zq_eval2_1(u, v, &surface, P, alongU.data(), alongV.data()) != 0) return;
        at = Point(P), normal = cross(alongU, alongV);
        normal.normalize();
    }
    bool turnsTo(const Place& other) const {
        constexpr double kSharp = 0.5;  // the cosine of 60 degrees
        return normal.length2() > 0 && other.normal.length2() > 0 && dot(normal, other.normal) < kSharp;
    }
};

/// Between four places in the order of u and v. What bends shows that from nearer by, until the places are next to each other.
bool turnsOver(const zq_surface& surface, const Place& a, const Place& b, const Place& c, const Place& d,
               double near, int halvings = 20) {
    if (!a.turnsTo(b) && !a.turnsTo(c) && !a.turnsTo(d) && !b.turnsTo(c) && !b.turnsTo(d) && !c.turnsTo(d))
        return false;
    const double wide = std::max(distance(a.at, b.at), distance(c.at, d.at)),
                 high = std::max(distance(a.at, c.at), distance(b.at, d.at));
    if (halvings == 0 || std::max(wide, high) < near) return true;
    if (wide > high) {
        const double u = std::midpoint(a.u, b.u);
        const Place low(surface, u, a.v), top(surface, u, c.v);
        return turnsOver(surface, a, low, c, top, near, halvings - 1) ||
               turnsOver(surface, low, b, top, d, near, halvings - 1);
    }
    const double v = std::midpoint(a.v, c.v);
    const Place left(surface, a.u, v), right(surface, b.u, v);
    return turnsOver(surface, a, b, left, right, near, halvings - 1) ||
           turnsOver(surface, left, right, c, d, near, halvings - 1);
}

/// Where to look within a span.
std::vector<double> placesIn(const zq_surface::Direction& direction, int span) {
    constexpr int kLooks = 24;
    constexpr double kInside = 1e-4;  // of a span: there may be corners at its ends
    constexpr double kAside = 0.01;  // of even places: where something symmetric turns over, it has no normal
    const int count = std::clamp(kLooks / direction.spans, 3, kLooks);
    const double* const knots = direction.knots.data() + direction.degree - 1 + span;
    std::vector<double> places;
    for (int k = 0; k <= count && knots[0] < knots[1]; ++k)
        places.push_back(std::lerp(knots[0], knots[1],
                                   std::clamp((k + (k > 0 ? kAside : 0)) / count, kInside, 1 - kInside)));
    return places;
}

/// All rows of a patch have the same weights, but for a factor each: then lines along u lead on from control point to control point.
bool areWeighedAlike(const zq_surface& s, int spanU, int spanV) {
    constexpr double kSame = 1e-12;
    for (int j = spanV + 1; j <= spanV + s.v.degree; ++j)
        for (int i = spanU + 1; i <= spanU + s.u.degree; ++i) {
            const double its = s.weight(i, j) * s.weight(spanU, spanV);
            if (std::abs(its - s.weight(i, spanV) * s.weight(spanU, j)) > kSame * its) return false;
        }
    return true;
}

/// Two directions between which all ways lie, seen along a normal of their sum. Nothing where one turns away from that.
std::optional<std::array<Vector, 2>> spreadOf(const std::vector<Vector>& ways, const Vector& sum,
                                              const Vector& normal) {
    const Vector aside = cross(normal, sum);
    double least = 0, most = 0;
    for (const Vector& way : ways) {
        const double on = dot(way, sum), off = dot(way, aside);
        if (on == 0 && off == 0) continue;
        if (!(on > 0)) return std::nullopt;
        least = std::min(least, off / on), most = std::max(most, off / on);
    }
    const Vector step = aside / normal.length2();
    return std::array{sum + step * least, sum + step * most};
}

/// Whether the control points alone tell that all normals of a patch lie on one side. Most need no closer look.
bool keepsItsSide(const zq_surface& s, int spanU, int spanV) {
    if (s.rational < 0 || (s.rational > 0 && !areWeighedAlike(s, spanU, spanV))) return false;
    const int countU = s.u.degree + 1, countV = s.v.degree + 1;
    std::vector<Point> points;
    points.reserve(countU * countV);
    for (int i = 0; i < countU; ++i)
        for (int j = 0; j < countV; ++j) points.push_back(nurbs::controlPoint(s, spanU + i, spanV + j));
    std::vector<Vector> across, along;
    across.reserve(points.size()), along.reserve(points.size());
    Vector allAcross, allAlong;
    for (int i = 0; i < countU; ++i)
        for (int j = 0; j < countV; ++j) {
            const Point* const at = &points[i * countV + j];
            if (i + 1 < countU) allAcross += across.emplace_back(at[countV] - at[0]);
            if (j + 1 < countV) allAlong += along.emplace_back(at[1] - at[0]);
        }
    const Vector normal = cross(allAcross, allAlong);
    if (!(normal.length2() > 0)) return false;
    const auto ways = spreadOf(across, allAcross, normal), others = spreadOf(along, allAlong, normal);
    return ways && others && std::ranges::all_of(*others, [&](const Vector& other) {
               const Vector side = cross(other, normal);
               return dot((*ways)[0], side) >= 0 && dot((*ways)[1], side) >= 0;
           });
}

bool isPinchedIn(const zq_surface& surface, int spanU, int spanV) {
    constexpr double kNear = 0.005;  // of its width
    const std::vector<double> us = placesIn(surface.u, spanU);
    std::vector<Place> before, row;
    double widthBefore = 0;
    for (const double v : placesIn(surface.v, spanV)) {
        const double width =
            distance(Place(surface, surface.u.start(), v).at, Place(surface, surface.u.end(), v).at);
        row.clear();
        for (const double u : us) row.emplace_back(surface, u, v);
        for (size_t i = 1; i < row.size() && !before.empty(); ++i)
            if (turnsOver(surface, before[i - 1], before[i], row[i - 1], row[i],
                          kNear * std::min(width, widthBefore)))
                return true;
        std::swap(before, row), widthBefore = width;
    }
    return false;
}

/// Where the surface goes from there, of length 1.
struct SectionFrame {
    Vector ahead, normal;

    SectionFrame(const zq_surface& surface, double u, double v) {
        double P[4];
        Vector along;
        if (zq_eval2_1(u, v, &surface, P, ahead.data(), along.data()) != 0) return;
        normal = cross(ahead, along);
        ahead.normalize(), normal.normalize();
    }
    /// By how much the surface has turned about the section, which may bend as it likes.
    double twistSince(const SectionFrame& before) const {
        const Vector both = before.ahead + ahead,
                     carried =
                         before.normal - dot(before.normal, ahead) / (1 + dot(before.ahead, ahead)) * both;
        return std::atan2(dot(cross(carried, normal), ahead), dot(carried, normal));
    }
};

bool twistsOverAt(const zq_surface& surface, double v) {
    constexpr int kSteps = 40;
    std::vector<SectionFrame> frames;
    for (int i = 0; i <= kSteps; ++i)
        frames.emplace_back(surface, std::lerp(surface.u.start(), surface.u.end(), double(i) / kSteps), v);
    // It may do so at any place of a step.
    for (int i = 2; i <= kSteps; ++i)
        if (std::abs(frames[i - 1].twistSince(frames[i - 2]) + frames[i].twistSince(frames[i - 1])) >
            M_PI / 2)
            return true;
    return false;
}

}  // namespace

bool MS_twists_over(const zq_surface& surface) {
    const auto keepsSide = [&](int spanV) {
        for (int spanU = 0; spanU < surface.u.spans; ++spanU)
            if (!keepsItsSide(surface, spanU, spanV)) return false;
        return true;
    };
    for (int spanV = 0; spanV < surface.v.spans; ++spanV)
        if (!keepsSide(spanV) && std::ranges::any_of(placesIn(surface.v, spanV),
                                                     [&](double v) { return twistsOverAt(surface, v); }))
            return true;
    return false;
}

bool MS_is_pinched(const zq_surface& surface) {
    for (int spanV = 0; spanV < surface.v.spans; ++spanV)
        for (int spanU = 0; spanU < surface.u.spans; ++spanU)
            if (!keepsItsSide(surface, spanU, spanV) && isPinchedIn(surface, spanU, spanV)) return true;
    return false;
}

bool MS_ends_cross(const zq_surface& surface, double gap) {
    constexpr int kLooks = 256;
    Vector before;
    for (int i = 0; i <= kLooks; ++i) {
        const double v = std::lerp(surface.v.start(), surface.v.end(), double(i) / kLooks);
        const Vector way = Place(surface, surface.u.end(), v).at - Place(surface, surface.u.start(), v).at;
        if (way.length() <= gap) continue;
        if (dot(way, before) < 0) return true;
        before = way;
    }
    return false;
}

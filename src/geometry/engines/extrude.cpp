// The sections of a tube stand where the path's control points are, and turn as its polygon does, never about themselves: each
// takes the shortest way from the direction of the one before. At a corner the section lies in the plane that halves the angle,
// and is as much wider there as the cut through a bar is.
#include "geometry/engines/extrude.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/curves/forms.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point pointOf(const zq_spline& spline, int i) {
    const double* cv = spline.cv(i);
    const double weight = spline.rational ? cv[spline.dim] : 1;
    return Point(cv[0] / weight, cv[1] / weight, cv[2] / weight);
}
double weightOf(const zq_spline& spline, int i) {
    return spline.rational ? spline.cv(i)[spline.dim] : 1;
}

/// The part of a turn that takes one direction to another.
struct Turn {
    Normal axis;
    double angle = 0;

    Turn(const Normal& axis, double angle) : axis(axis), angle(angle) {}
    Turn(const Vector& from, const Vector& to) : angle(qxLinear::angle(from, to)) {
        Vector about = cross(from, to);
        axis = Normal(about.normalize() ? about : from.orthogonalVector());
    }
    Vector operator()(const Vector& v) const { return angle == 0 ? v : rotate(v, axis, angle); }
};

/// Where a section stands: its own axes seen from the first one, and how it is widened.
struct Section {
    Point place;
    Vector x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
    Vector wide;  ///< the direction in which it is, and
    double by = 1;

    void turn(const Turn& turn) { x = turn(x), y = turn(y), z = turn(z); }
    Vector carry(const Vector& v) const {
        const Vector turned = x * v.x() + y * v.y() + z * v.z();
        return turned + wide * (dot(turned, wide) * (by - 1));
    }
};

/// The direction of the polygon before and behind each control point. Points on one place have the same.
std::vector<std::pair<Vector, Vector>> legsOf(const zq_spline& path, bool isClosed) {
    const int count = path.cvCount();
    std::vector<std::pair<Vector, Vector>> legs(count);
    const auto leg = [&](int i) {
        Vector way = pointOf(path, i + 1) - pointOf(path, i);
        return way.normalize() ? way : Vector();
    };
    Vector last;
    for (int i = 0; i < count; ++i) {
        if (i > 0 && leg(i - 1).length2() > 0) last = leg(i - 1);
        legs[i].first = last;
    }
    Vector next;
    for (int i = count - 1; i >= 0; --i) {
        if (i + 1 < count && leg(i).length2() > 0) next = leg(i);
        legs[i].second = next;
    }
    const Vector first = legs.front().second;
    for (auto& [before, behind] : legs) {
        if (before.length2() == 0) before = isClosed ? last : first;
        if (behind.length2() == 0) behind = isClosed ? first : last;
    }
    return legs;
}

/// The path has a corner at the control point: it lies on the curve, and another knot goes with each degree.
bool isCorner(const zq_spline& path, int i) {
    if (path.degree == 1) return true;
    const auto first = path.knots.begin() + i;
    return i > 0 && i + 1 < path.cvCount() &&
           std::all_of(first, first + path.degree, [&](double knot) { return knot == *first; });
}

std::vector<Section> sectionsOf(const zq_spline& path) {
    const bool isClosed = zq_q_bs_clsd(&path) == 1;
    const auto legs = legsOf(path, isClosed);
    const int count = path.cvCount();
    std::vector<Vector> ways(count);
    for (int i = 0; i < count; ++i) {
        ways[i] = legs[i].first + legs[i].second;
        if (!ways[i].normalize()) ways[i] = legs[i].second;  // it turns right back
    }
    std::vector<Section> sections(count);
    Section section;
    section.turn(Turn(legs.front().second, ways.front()));
    for (int i = 0; i < count; ++i) {
        if (i > 0) section.turn(Turn(ways[i - 1], ways[i]));
        section.place = pointOf(path, i);
        section.by = 1;
        const bool isEnd = i == 0 || i + 1 == count;
        const double half = qxLinear::angle(legs[i].first, legs[i].second) / 2;
        Vector fold = cross(legs[i].first, legs[i].second);
        if ((isEnd ? isClosed : isCorner(path, i)) && half < 1.5 && fold.normalize()) {
            section.wide = cross(fold, ways[i]);
            section.by = 1 / std::cos(half);
        }
        sections[i] = section;
    }
    if (!isClosed) return sections;

    // Once round, it may have turned about itself: every section takes its share of that back.
    const Vector side = ways.front().orthogonalVector();
    const auto seen = [&](const Section& s) {
        Section plain = s;
        plain.by = 1;
        return plain.carry(side);
    };
    const Vector start = seen(sections.front());
    const Vector end = seen(sections.back());
    const double twist = std::atan2(dot(cross(end, start), ways.front()), dot(end, start));
    for (int i = 0; i < count; ++i) sections[i].turn(Turn(Normal(ways[i]), twist * i / (count - 1)));
    return sections;
}

Extruded flat(const zq_spline& profile, const zq_spline& path) {
    const Point start = pointOf(path, 0);
    const double back[3] = {-start.x(), -start.y(), -start.z()};
    Extruded made;
    made.surface.reset(zq_srf_aff(&profile, &path, zq_fn_srf_sum, back));
    made.end.translate(pointOf(path, path.cvCount() - 1) - start);
    return made;
}

}  // namespace

Extruded MO_extrude_surface(const zq_spline& profile, const zq_spline& path, ExtrudeForm form,
                            const Point& centre) {
    if (profile.spans < 1 || path.spans < 1 || profile.dim != 3 || path.dim != 3) return {};
    if (form == ExtrudeForm::Flat) return flat(profile, path);

    const std::vector<Section> sections = sectionsOf(path);
    Extruded made;
    made.surface.reset(zq_bld_srf_uv_bs(&profile, &path));
    zq_surface& surface = *made.surface;
    for (int j = 0; j < path.cvCount(); ++j)
        for (int i = 0; i < profile.cvCount(); ++i) {
            const Point place = sections[j].place + sections[j].carry(pointOf(profile, i) - centre);
            const double weight = weightOf(profile, i) * weightOf(path, j);
            double* cv = surface.cv(i, j);
            for (int axis = 0; axis < 3; ++axis) cv[axis] = place[axis] * (surface.rational ? weight : 1);
            if (surface.rational) cv[3] = weight;
        }
    const Section& last = sections.back();
    made.end.setFrame(last.place + last.carry(Point() - centre), last.carry(Vector::xAxis),
                      last.carry(Vector::yAxis), last.carry(Vector::zAxis));
    return made;
}

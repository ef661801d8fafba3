#include "warps/axis.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/value_law.h"

using qxLinear::Point, qxLinear::Vector;

namespace qxWarp {

struct Axis::Data {
    Data(ZqOwned<zq_spline> byWay, bool closed)
        : curve(std::move(byWay)), frames(*curve), search(curve.get()), isClosed(closed) {}

    double length() const { return curve->end(); }
    double inside(double way) const {
        return isClosed ? way - length() * std::floor(way / length()) : std::clamp(way, 0.0, length());
    }

    const ZqOwned<zq_spline> curve;  ///< its parameter is the way
    const RailFrames frames;
    const nurbs::CurveSearch search;
    const bool isClosed;
    ZqOwned<zq_spline> turn;  ///< of x about the axis, beyond that of the frames; null for none
};

namespace {

/// How far x is turned at each of many places, where something tells; from there on it turns evenly, or goes along.
std::vector<MO_ValueLaw::Sample> turns(const EvenSpeed& even, const RailFrames& frames, double length,
                                       int places, const Axis::Up& up) {
    std::vector<MO_ValueLaw::Sample> told;
    for (int i = 0; i <= places; ++i) {
        const double way = length * i / places;
        // Right beside a joint the next piece may tell something else.
        const std::optional<Vector> x = up(even.parameterAt(way));
        if (!x) continue;
        const RailFrame frame = frames.at(way);
        const double across = dot(*x, frame.x), aside = dot(*x, frame.y);
        if (!(across * across + aside * aside > 0)) continue;
        double angle = std::atan2(aside, across);
        if (!told.empty()) angle = told.back().value + std::remainder(angle - told.back().value, 2 * M_PI);
        told.push_back({way, angle});
    }
    if (told.empty()) return told;
    if (told.front().parameter > 0) told.insert(told.begin(), {0, told.front().value});
    if (told.back().parameter < length) told.push_back({length, told.back().value});
    return told;
}

}  // namespace

Axis::Axis(const zq_spline& curve, const Up& up, double near) {
    if (!nurbs::isSound(&curve) || curve.dim != 3) return;
    const EvenSpeed even(curve, near / kToBend * EvenSpeed::kAccuracy);
    constexpr int kMostSpans = 2000;
    if (!(even.length() > 0) || !std::isfinite(even.length())) return;
    std::optional<nurbs::Polygon> byWay = even.fit(5, near * even.length(), kMostSpans);
    if (!byWay) return;
    const int places = std::max(64, 8 * byWay->spans);
    ZqOwned<zq_spline> spline(nurbs::asSpline(std::move(*byWay)));
    if (!spline) return;
    const double* cvs = spline->cvs.data();
    const double gap = distance(Point(cvs), Point(cvs + spline->cvs.size() - 3));
    auto data = std::make_shared<Data>(std::move(spline), gap <= kToBend * even.length());
    if (up) {
        MO_ValueLaw law;
        law.samples = turns(even, data->frames, data->length(), places, up);
        if (!law.samples.empty()) {
            const double around = law.samples.back().value - law.samples.front().value;
            data->turn.reset(zq_bs_copy(law.buildSpline(data->isClosed && std::abs(around) < 1e-6)));
        }
    }
    m_data = std::move(data);
}

double Axis::length() const {
    return m_data ? m_data->length() : 0;
}
bool Axis::isClosed() const {
    return m_data && m_data->isClosed;
}

RailFrame Axis::at(double way) const {
    const double inside = m_data->inside(way);
    RailFrame frame = m_data->frames.at(inside);
    if (!m_data->isClosed) frame.origin += frame.along * (way - inside);
    if (m_data->turn) {
        double angle = 0;
        nurbs::evaluate(nurbs::SplineView(*m_data->turn), inside, 0, &angle);
        const Vector x = frame.x * std::cos(angle) + frame.y * std::sin(angle);
        frame.x = x, frame.y = cross(frame.along, x);
    }
    return frame;
}

double Axis::shareBeside(double way, const Vector& away) const {
    const double inside = m_data->inside(way);
    double d[9];
    if (inside != way && !m_data->isClosed) return 1;
    if (!nurbs::evaluate(nurbs::SplineView(*m_data->curve), inside, 2, d)) return 0;
    return 1 - dot(away, Vector(d + 6));
}

double Axis::wayOf(const Point& point) const {
    nurbs::CurvePoint nearest;
    if (!m_data->search.closest(point.data(), nearest)) return 0;
    const RailFrame frame = m_data->frames.at(nearest.t);
    const double beyond = dot(point - frame.origin, frame.along);
    if (m_data->isClosed || (nearest.t > 0 && nearest.t < length())) return nearest.t;
    return nearest.t + beyond;
}

nurbs::Warp bendWarp(const Axis& from, const Axis& to, const Placement& placement, bool scaleToLength) {
    const double scale = scaleToLength ? to.length() / from.length() : placement.scale;
    const double cosine = std::cos(placement.turn), sine = std::sin(placement.turn);
    return [=](std::span<Point> points) {
        for (Point& point : points) {
            const double way = from.wayOf(point);
            const RailFrame source = from.at(way);
            const Vector away = point - source.origin;
            const double x = placement.scaleUp * dot(away, source.x),
                         y = placement.scaleUp * dot(away, source.y);
            const double there = placement.along + scale * way;
            const RailFrame goal = to.at(there);
            const Vector beside = goal.x * (cosine * x - sine * y + placement.up) +
                                  goal.y * (sine * x + cosine * y + placement.across);
            if (!(to.shareBeside(there, beside) > 0)) return false;
            point = goal.origin + beside;
        }
        return true;
    };
}

nurbs::Warp twistWarp(const Axis& axis, std::function<double(double share)> angle) {
    return [axis, angle = std::move(angle)](std::span<Point> points) {
        for (Point& point : points) {
            const double way = axis.wayOf(point);
            const RailFrame frame = axis.at(way);
            const double turn = angle(std::clamp(way / axis.length(), 0.0, 1.0));
            const Vector away = point - frame.origin;
            const double x = dot(away, frame.x), y = dot(away, frame.y);
            point += frame.x * (std::cos(turn) * x - std::sin(turn) * y - x) +
                     frame.y * (std::sin(turn) * x + std::cos(turn) * y - y);
        }
        return true;
    };
}

}  // namespace qxWarp

#include "shapes/fillets/framed_line.h"

#include <algorithm>
#include <cmath>


using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kStep = 1e-6;

std::optional<Vector> directionAt(const Joint& line, double t) {
    const bool isInside = t > kStep && t < 1 - kStep;
    const double step = t < 0.5 ? kStep : -kStep;  // at the ends, away from them
    const double places[] = {isInside ? t - step : t, t + step, t + 2 * step};
    Point at[3];
    for (int i = 0; i < (isInside ? 2 : 3); ++i) {
        const auto ground = line.at(places[i], JointOrder::Position);
        if (!ground) return std::nullopt;
        at[i] = ground->place;
    }
    Vector way = isInside ? at[1] - at[0] : 4 * (at[1] - at[0]) - (at[2] - at[0]);
    if (step < 0) way = -way;
    return way.normalize() ? std::optional(way) : std::nullopt;
}

}  // namespace

/// In corners a surface ends on two sides: the middle tells for all.
double FramedLine::sideOf() const {
    if (m_side != 0) return m_side;
    m_side = 1;
    const auto middle = m_line.at(0.5, JointOrder::Tangent);
    const auto along = middle ? directionAt(m_line, 0.5) : std::nullopt;
    if (along && dot(cross(*along, middle->normal), middle->beyond) < 0) m_side = -1;
    return m_side;
}

std::optional<LineFrame> FramedLine::atParameter(double t) const {
    const auto ground = m_line.at(t, JointOrder::Tangent);
    const auto way = ground ? directionAt(m_line, t) : std::nullopt;
    if (!way) return std::nullopt;
    LineFrame frame{ground->place, ground->normal, *way, {}};
    frame.along -= dot(frame.along, frame.normal) * frame.normal;
    if (!frame.along.normalize()) return std::nullopt;
    frame.outwards = sideOf() * cross(frame.along, frame.normal);
    return frame;
}

bool FramedLine::measure() {
    if (!m_line) return false;
    const auto speedAt = [&](double t) {
        const double from = std::clamp(t - kStep, 0., 1 - 2 * kStep);
        const auto a = m_line.at(from, JointOrder::Position), b = m_line.at(from + 2 * kStep, JointOrder::Position);
        return a && b ? distance(a->place, b->place) / (2 * kStep) : NAN;
    };
    const auto speed = [&](double t, nurbs::Side side, double* change) {
        const double here = speedAt(t);
        if (change) {
            const double step = side == nurbs::Side::Left ? -1e-3 : 1e-3;
            *change = (4 * speedAt(t + step) - speedAt(t + 2 * step) - 3 * here) / (2 * step);
        }
        return here;
    };
    std::vector<double> knots{0};
    constexpr double kApart = 1e-2;
    m_joints.clear();
    for (const Crossing& crossing : m_line.breaks)
        if (crossing.share > knots.back() + kApart && crossing.share < 1 - kApart)
            knots.push_back(crossing.share), m_joints.push_back(crossing);
    knots.push_back(1);
    m_passage.emplace(speed, knots);
    if (!(length() > 0) || m_passage->joints().size() != m_joints.size()) return false;
    for (size_t i = 0; i < m_joints.size(); ++i) m_joints[i].share = m_passage->joints()[i] / length();
    return true;
}

ZqOwned<zq_spline> FramedLine::knots(double from, double to) const {
    constexpr int kDegree = 5;
    std::vector<double> knots(kDegree, from);
    for (const Crossing& joint : m_joints)
        if (joint.share > from && joint.share < to)
            knots.insert(knots.end(), std::clamp(kDegree - joint.smooth, 1, kDegree - 1), joint.share);
    knots.insert(knots.end(), kDegree, to);
    const int spans = static_cast<int>(knots.size()) - 2 * kDegree + 1;
    ZqOwned<zq_spline> rail(zq_bld_bs(1, nullptr, nullptr, 0, kDegree, spans, 0, ZQ_FORM_OPEN));
    if (rail) rail->knots = std::move(knots);
    return rail;
}

std::optional<LineFrame> FramedLine::at(double share) const {
    const double inside = std::clamp(share, 0., 1.);
    auto frame = atParameter(std::clamp(m_passage->parameterAt(inside * length()), 0., 1.));
    if (frame && share != inside) frame->at += (share - inside) * length() * frame->along;
    return frame;
}

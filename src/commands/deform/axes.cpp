// Rigs that are led by a curve.
#include <algorithm>
#include <cmath>

#include "commands/deform/axis.h"
#include "commands/deform/deform.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/arrays/path_places.h"
#include "shapes/curves/value_law.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

ZqOwned<zq_spline> lineBetween(const Point& from, const Point& to) {
    ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 1, 1, 1, 0, ZQ_FORM_OPEN, 1));
    std::copy_n(from.data(), 3, line->cv(0)), std::copy_n(to.data(), 3, line->cv(1));
    return line;
}

}  // namespace

/// Of the surface that the chain lies on there, on the side that users see.
static std::optional<Vector> normalAt(const MoMultiContact& chain, double t) {
    const auto frame = chain.evaluateFrame(t);
    if (!frame || !(frame->normal.length2() > 0)) return std::nullopt;
    return chain[frame->index].instance().isFlipped() ? -frame->normal : frame->normal;
}

qxWarp::Axis deformAxis(const MoMultiContact& chain, bool followsSurfaces) {
    const ZqOwned<zq_spline> curve = chain.spaceCurve();
    if (!curve) return qxWarp::Axis();
    if (!followsSurfaces) return qxWarp::Axis(*curve);
    return qxWarp::Axis(*curve, [&](double t) { return normalAt(chain, t); });
}

qxWarp::Axis deformStands(const MoMultiContact& chain) {
    const ZqOwned<zq_spline> curve = chain.spaceCurve();
    if (!curve) return qxWarp::Axis();
    if (std::ranges::any_of(chain, &MoContact::isOnSurface)) return deformAxis(chain, true);
    const CopyFrames frames(*curve, CopyTurn::Along, curve->start());
    return qxWarp::Axis(*curve, [&](double t) -> std::optional<Vector> { return frames.at(t, {}).axis(2); });
}

/// By how much the frames of one axis have to turn about it, so that nothing turns about the other one where both start.
static double turnBetween(const qxWarp::Axis& from, const qxWarp::Axis& to) {
    constexpr double kRightBack = 1e-6;
    const RailFrame source = from.at(0), goal = to.at(0);
    const Vector middle = source.along + goal.along;
    const double cosine = 1 + dot(source.along, goal.along);
    const Vector x =
        cosine < kRightBack ? source.x : source.x - middle * (dot(goal.along, source.x) / cosine);
    return std::atan2(dot(x, goal.y), dot(x, goal.x));
}

std::vector<DeformMove> Deform::bent(std::string&) {
    if (!findRestPlane()) return {};
    if (!restAxis) {
        const qxWarp::RestBox box = *restBox();
        const int longest = box.size.x() >= box.size.y() ? 0 : 1;
        const Vector half = box.frame.axis(longest) * (box.size[longest] / 2);
        const Point middle(box.frame.translation());
        restAxis = lineBetween(middle - half, middle + half);
    }
    // What stands on surfaces there stands across its flat side here.
    const auto up = [this](double) -> std::optional<Vector> { return restPlane.axis(2); };
    const qxWarp::Axis from(*restAxis, followsSurfaces ? qxWarp::Axis::Up(up) : nullptr),
        to = deformAxis(MoMultiContact(axis), followsSurfaces);
    if (!from.isValid() || !to.isValid()) return {};
    qxWarp::Placement there = placement;
    if (!followsSurfaces) there.turn += turnBetween(from, to);
    return {{bendWarp(from, to, there, scalesToLength)}};
}

std::vector<DeformMove> Deform::twisted(std::string&) {
    const qxWarp::Axis about = deformAxis(MoMultiContact(axis), false);
    if (!about.isValid()) return {};
    MO_ValueLaw law;
    for (const DeformTurn& turn : twist) law.add(turn.share, turn.angle);
    if (twist.size() < 2) {
        const double all = twist.empty() ? 0 : twist[0].angle;
        return {{twistWarp(about, [all](double) { return all; })}};
    }
    const std::shared_ptr<const zq_spline> angles(zq_bs_copy(law.buildSpline(false)), ZqDelete());
    return {{twistWarp(about, [angles](double share) {
        double angle = 0;
        nurbs::evaluate(nurbs::SplineView(*angles), std::clamp(share, angles->start(), angles->end()), 0,
                        &angle);
        return angle;
    })}};
}

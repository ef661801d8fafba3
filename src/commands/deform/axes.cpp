// Rigs that are led by a curve.
#include <algorithm>
#include <cmath>

#include "commands/deform/axis.h"
#include "commands/deform/deform.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/value_law.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

ZqOwned<zq_spline> lineBetween(const Point& from, const Point& to) {
    ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 1, 1, 1, 0, ZQ_FORM_OPEN, 1));
    std::copy_n(from.data(), 3, line->cv(0)), std::copy_n(to.data(), 3, line->cv(1));
    return line;
}

}  // namespace

qxWarp::Axis deformAxis(const MoMultiContact& chain, bool followsSurfaces) {
    const ZqOwned<zq_spline> curve = chain.spaceCurve();
    if (!curve) return qxWarp::Axis();
    if (!followsSurfaces) return qxWarp::Axis(*curve);
    return qxWarp::Axis(*curve, [&](double share) -> std::optional<Vector> {
        const auto frame = chain.evaluateFrame(share);
        if (!frame || !(frame->normal.length2() > 0)) return std::nullopt;
        return chain[frame->index].instance().isFlipped() ? -frame->normal : frame->normal;
    });
}

std::vector<DeformMove> Deform::bent(std::string&) {
    if (!restAxis) {
        const qxLinear::Range3d box = reach();
        if (box.isEmpty()) return {};
        const Vector size = box.max() - box.min();
        const int longest = size.x() >= size.y() && size.x() >= size.z() ? 0 : size.y() >= size.z() ? 1 : 2;
        Point from = box.mid(), to = box.mid();
        from[longest] = box.min()[longest], to[longest] = box.max()[longest];
        restAxis = lineBetween(from, to);
    }
    const qxWarp::Axis from(*restAxis), to = deformAxis(MoMultiContact(axis), followsSurfaces);
    if (!from.isValid() || !to.isValid()) return {};
    return {{bendWarp(from, to, placement, scalesToLength)}};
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

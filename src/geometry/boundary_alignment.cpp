#include "geometry/boundary_alignment.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "application/tolerances.h"
#include "base/linear.h"
#include "base/report.h"
#include "construction/contacts/contact.h"
#include "construction/contacts/edge_samples.h"
#include "geometry/edits/reshape.h"
#include "geometry/joint_neighbours.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/picked_places.h"
#include "shapes/joints/boundary_rows.h"
#include "shapes/rebuild/refit.h"

using qxLinear::Point;
using qxLinear::Vector;

int MS_contact_edge_end(const MoContact& contact) {
    const auto& place = contact.contact();
    const zq_surface* surface = DAG_get_zq_surface(contact.node());
    if (!surface || (place.type != MO_CmdContact::AtU && place.type != MO_CmdContact::AtV)) return -1;
    const auto& across = place.type == MO_CmdContact::AtU ? surface->u : surface->v;
    const auto isAt = [&](double end) { return std::abs(place.value - end) <= get_knot_tolerance(); };
    if (across.form == ZQ_FORM_PERIODIC) return 2;  // it goes round
    return isAt(across.start()) ? 0 : isAt(across.end()) ? 1 : 2;
}

BoundaryLimits::BoundaryLimits()
    : joint{std::min(get_max_continuity_gap(), get_trim_crv_fit_tolerance()),
            get_continuity_angle_tolerance(), get_curvature_tolerance()},
      touching(get_max_continuity_gap()),
      mostSpans(get_max_surf_spans()) {}

namespace {

using Spline = ZqOwned<zq_spline>;
using Surface = ZqOwned<zq_surface>;

// ---- What gives way

/// The boundary of a node, on a copy in the world. A curve is the edge of a sheet as well.
class Moving {
 public:
    /// The contact has to be usable: see `unfit`.
    explicit Moving(MoContact& contact) : m_contact(contact) {
        if (contact.isFreeCurve()) {
            loadCurve();
            return;
        }
        const auto& place = contact.contact();
        m_surface = MO_copy_world_surface(contact.node(), contact.instance().path());
        m_edge = {place.type == MO_CmdContact::AtV, MS_contact_edge_end(contact) == 1};
        const int c = m_edge.constantV ? 0 : 1;
        const zq_spline& line = *contact.uvCurve();
        m_from = nurbs::pointAt(line, line.start())[c], m_to = nurbs::pointAt(line, line.end())[c];
        m_backwards = m_from > m_to;
        if (m_backwards) std::swap(m_from, m_to);
        zq_srf_mek(m_surface.get(), m_edge.constantV ? -2 : 0, m_edge.constantV ? 0 : -2);
    }

    /// As it is now.
    JointDeviation measure(const Joint& target) const {
        const Surface part(MS_trim_to_edge_range(m_surface.get(), m_edge, m_from, m_to));
        return measureJoint(part ? *part : *m_surface, m_edge, seenFromHere(target));
    }

    /// As a whole, by the way that its start has to go.
    void translate(const Joint& target, const double* direction) {
        const auto to = target.at(0, JointOrder::Position);
        if (!to) return;
        const zq_spline& curve = *m_contact.xyzCurve(true);
        MS_translate_towards(*m_surface, nurbs::pointAt(curve, curve.start()).data(), to->place.data(),
                             direction);
        m_rows = kAll;
    }

    bool stretch(JointOrder order, double atStart, double atEnd) {
        if (m_backwards) std::swap(atStart, atEnd);
        m_rows = static_cast<int>(order) + 1;
        return stretchEdge(*m_surface, m_edge, m_from, m_to, order, atStart, atEnd);
    }

    JointAlignment follow(const Joint& target, JointOrder order, const BoundaryLimits& limits,
                          const JointManner& manner = {}, bool mayAddKnots = true) {
        m_rows = manner.takesAllRows ? kAll : std::max(m_rows, static_cast<int>(order) + 1);
        return alignEdgePart(*m_surface, m_from, m_to, {m_edge, seenFromHere(target), order, manner},
                             limits.joint, mayAddKnots ? limits.mostSpans : 0);
    }

    /// The row next to the boundary, as a curve that runs like the contact.
    Spline innerRow() const {
        const int last = (m_edge.constantV ? m_surface->v : m_surface->u).cvCount() - 1;
        Spline row(
            MC_srf_row_spline(m_surface.get(), !m_edge.constantV, m_edge.atEnd ? last - 1 : 1, m_from, m_to));
        if (m_backwards) zq_bs_dir_rev(row.get());
        return row;
    }

    /// The mean square of the legs beside the boundary: so far the next row goes for a curvature.
    double legs2() const {
        const Spline row = innerRow();
        const zq_spline& edge = *m_contact.xyzCurve(true);
        constexpr int kPlaces = 16;
        double sum = 0;
        for (int i = 0; i <= kPlaces; ++i) {
            const double share = static_cast<double>(i) / kPlaces;
            sum += (nurbs::pointAt(*row, MC_param_at_share(*row, share)) -
                    nurbs::pointAt(edge, MC_param_at_share(edge, share)))
                       .length2();
        }
        return sum / (kPlaces + 1);
    }

    /// Only so much of the way from an earlier shape to this one.
    void goOnly(double share, const Moving& earlier) {
        const Surface from(zq_srf_copy(earlier.m_surface.get()));
        for (const bool v : {false, true}) nurbs::makeCompatible(*from, *m_surface, v);
        for (size_t i = 0; i < from->cvs.size(); ++i)
            m_surface->cvs[i] = std::lerp(from->cvs[i], m_surface->cvs[i], share);
        zq_boxdel(m_surface.get());
    }

    /// Gives the node its new shape. Answers whether it has other control vertices.
    bool store() {
        Dag_node* node = m_contact.node();
        double matrix[4][4];
        m_contact.instance().inverseWorldMatrixArray(matrix);
        bool hasNewVertices = false;
        if (m_contact.isFreeCurve()) {
            const Spline curve(zq_bs_srf_e(m_surface.get(), 0));
            MO_transform_zq_spline(matrix, curve.get());
            hasNewVertices = MO_reshape_curve(node, m_contact.contact().curveNumber, *curve);
        } else {
            MO_transform_zq_surface(matrix, m_surface.get());
            keepOtherRows(*DAG_get_zq_surface(node));
            zq_set_formuv(m_surface.get());
            zq_set_poleuv(m_surface.get());
            hasNewVertices = MO_reshape_surface(node, *m_surface);
        }
        m_contact.clearCurves();
        return hasNewVertices;
    }

 private:
    void loadCurve() {
        Spline whole(zq_copy(DAG_get_spline_n(m_contact.node(), m_contact.contact().curveNumber)));
        double matrix[4][4];
        m_contact.instance().worldMatrixArray(matrix);
        MO_transform_zq_spline(matrix, whole.get());
        const double up[] = {0, 0, 1};
        m_surface.reset(zq_srf_extr_bs(whole.get(), up, 1, 0, 1));
        m_edge = {true, false};
        m_backwards = m_contact.isReversed();
        m_from = whole->start(), m_to = whole->end();
        const zq_spline& part = *m_contact.xyzCurve(true);
        if (part.knots.size() == whole->knots.size()) return;
        zq_cls_pt_bs(whole.get(), nurbs::pointAt(part, part.start()).data(), &m_from);
        zq_cls_pt_bs(whole.get(), nurbs::pointAt(part, part.end()).data(), &m_to);
        if (m_backwards) std::swap(m_from, m_to);
    }
    Joint seenFromHere(const Joint& target) const { return m_backwards ? reversedJoint(target) : target; }

    /// On the way to the world and back, numbers are rounded.
    void keepOtherRows(const zq_surface& own) {
        if (own.u.knots != m_surface->u.knots || own.v.knots != m_surface->v.knots ||
            own.cvs.size() != m_surface->cvs.size())
            return;
        const int columns = own.u.cvCount(), rows = own.v.cvCount();
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const int row = m_edge.constantV ? j : i, last = (m_edge.constantV ? rows : columns) - 1;
                if ((m_edge.atEnd ? last - row : row) >= m_rows)
                    std::copy_n(own.cv(i, j), own.stride(), m_surface->cv(i, j));
            }
    }

    static constexpr int kAll = 1 << 30;
    MoContact& m_contact;
    Surface m_surface;
    SurfaceEdge m_edge;
    double m_from = 0, m_to = 0;
    bool m_backwards = false;
    int m_rows = 0;  ///< that have moved
};

/// Why contacts can't be aligned. Bits of `moving` tell which of them have to give way.
int unfit(const MoContact& first, const MoContact& second, int moving, bool areSurfaces) {
    const MoContact* const contacts[] = {&first, &second};
    for (const MoContact* contact : contacts)
        if (!contact->isValid() || !contact->hasPlace() || !contact->xyzCurve(true) ||
            (areSurfaces && !contact->isOnSurface()))
            return ALIGN_NO_CURVE;
    for (const int i : {0, 1}) {
        const auto type = contacts[i]->contact().type;
        if (!(moving & (1 << i)) || type == MO_CmdContact::FreeCurve) continue;
        if (type != MO_CmdContact::AtU && type != MO_CmdContact::AtV)
            return i == 0 ? ALIGN_FIRST_NO_EDGE : ALIGN_SECOND_NO_EDGE;
        if (MS_contact_edge_end(*contacts[i]) == 2) return ALIGN_NOT_AT_END;
    }
    for (const int i : {0, 1}) {
        if (moving & (1 << i) && !contacts[i]->instance().worldMatrix().inverse()) return ALIGN_NO_DIRECTION;
        const zq_spline& curve = *contacts[i]->xyzCurve(true);
        double length = 0;
        for (int k = 1; k <= 8; ++k)
            length = std::max(length, distance(nurbs::pointAt(curve, curve.start()),
                                               nurbs::pointAt(curve, MC_param_at_share(curve, k / 8.0))));
        if (!(length > get_point_coincident_tol())) return ALIGN_IS_POINT;
    }
    return ALIGN_DONE;
}

JointAlignment gapBetween(const MoContact& a, const MoContact& b, double gap) {
    const EdgeSampler own(a), other(b);
    JointAlignment joint;
    const int places = 20 * a.xyzCurve(true)->spans;
    for (int i = 0; i <= places; ++i) {
        const Point place = own.at(std::lerp(own.start(), own.end(), static_cast<double>(i) / places)).point;
        joint.left.gap = std::max(joint.left.gap, distance(place, other.at(other.nearest(place)).point));
    }
    joint.reached = joint.left.gap <= gap;
    return joint;
}

/// All of the line that the contact is a part of.
Spline wholeLine(const MoContact& contact) {
    const auto& place = contact.contact();
    if (place.type == MO_CmdContact::AtU) return Spline(zq_bs_srf_u(place.value, contact.surface(true)));
    if (place.type == MO_CmdContact::AtV) return Spline(zq_bs_srf_v(place.value, contact.surface(true)));
    return Spline(zq_copy(contact.xyzCurve(true)));
}

}  // namespace

BoundaryAlignment MS_align_boundary_C0(MoContact& first, MoContact& second, int option,
                                       const BoundaryMove& move, const BoundaryLimits& limits) {
    BoundaryAlignment result;
    if (option == ALIGN_NONE) return result;
    if (option < ALIGN_FIRST || option > ALIGN_MOVE_BOTH) {
        rptError("ALIGN C0 ERROR: UNKNOWN OPTION encountered\n");
        return result;
    }
    const bool asWhole = option >= ALIGN_MOVE_FIRST;
    const int moving = asWhole ? option - ALIGN_BOTH : option;  // a bit for each
    result.status = unfit(first, second, moving, false);
    if (result.status) return result;

    result.joint = gapBetween(first, second, limits.joint.gap);
    if (result.joint.reached && gapBetween(second, first, limits.joint.gap).reached)
        return result;  // they meet already

    Joint targets[2];
    MoContact* const contacts[] = {&first, &second};
    JointManner manner;
    if (moving == ALIGN_BOTH) {
        targets[0] = targets[1] =
            between(Spline(zq_copy(first.xyzCurve(true))), Spline(zq_copy(second.xyzCurve(true))),
                    [=](double) { return 1 - move.blend; });
        manner.direction = move.direction;
    } else {
        const int i = moving == ALIGN_FIRST ? 0 : 1;
        const MoContact& other = *contacts[1 - i];
        targets[i] = move.direction ? alongLines(*contacts[i], move.direction,
                                                 move.wholeCurves ? wholeLine(other)
                                                                  : Spline(zq_copy(other.xyzCurve(true))))
                                    : contactAsNeighbour(other);
    }
    for (const int i : {0, 1}) {
        if (!(moving & (1 << i))) continue;
        Moving side(*contacts[i]);
        if (asWhole) side.translate(targets[i], move.direction);
        side.follow(targets[i], JointOrder::Position, limits, manner);
        result.newVertices[i] = side.store();
    }
    for (MoContact* contact : contacts) contact->clearCurves();
    result.joint = gapBetween(moving == ALIGN_SECOND ? second : first,
                              moving == ALIGN_SECOND ? first : second, limits.joint.gap);
    return result;
}

namespace {

/// One surface gives way, the other one stays.
void follow(MoContact& moving, MoContact& other, JointOrder order, const JointManner& manner,
            const BoundaryLimits& limits, BoundaryAlignment& result, int side) {
    const Joint target = touchedAt(moving, other, limits.touching, manner.direction);
    Moving surface(moving);
    result.joint = surface.follow(target, order, limits, manner);
    if (surface.store()) result.newVertices[side] = true;
    other.clearCurves();  // it may lie on the same node
}

/// The same shares of both are the same places.
bool runTogether(const MoContact& first, const MoContact& second, int places, double touching) {
    const zq_spline &a = *first.xyzCurve(true), &b = *second.xyzCurve(true);
    for (int i = 0; i <= places; ++i)
        if (distance(nurbs::pointAt(a, MC_param_at_share(a, static_cast<double>(i) / places)),
                     nurbs::pointAt(b, MC_param_at_share(b, static_cast<double>(i) / places))) > touching)
            return false;
    return true;
}

/// They meet from end to end, as rings don't whose seams lie apart.
bool meet(const MoContact& first, const MoContact& second, double touching) {
    return runTogether(first, second, 1, touching) && gapBetween(first, second, touching).reached &&
           gapBetween(second, first, touching).reached;
}

/// A row beside the second one, by the shares of the first: edges that meet may run at different speeds.
Spline rowBeside(const MoContact& first, const MoContact& second, Spline row, const BoundaryLimits& limits) {
    if (runTogether(first, second, 16, limits.touching)) return row;
    const EdgeSampler places(second);
    const zq_spline& edge = *first.xyzCurve(true);
    nurbs::FittedFunction function;
    function.value = [&](double share, double* out) {
        const double t = places.nearest(nurbs::pointAt(edge, MC_param_at_share(edge, share))),
                     facing = (t - places.start()) / (places.end() - places.start());
        const Point place = nurbs::pointAt(*row, MC_param_at_share(*row, std::clamp(facing, 0., 1.)));
        std::copy_n(place.data(), 3, out);
        return true;
    };
    std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(function, limits.joint.gap);
    return fitted ? Spline(nurbs::asSpline(std::move(*fitted))) : std::move(row);
}

/// Each goes a share of its way to the other's curvature, and the rows of both equally far: short legs give way to long ones.
void bendBoth(MoContact& first, MoContact& second, const JointManner& manner, const BoundaryLimits& limits,
              BoundaryAlignment& result) {
    MoContact* const contacts[] = {&first, &second};
    const Joint targets[] = {touchedAt(first, second, limits.touching, manner.direction),
                             touchedAt(second, first, limits.touching, manner.direction)};
    const double legs2[] = {Moving(first).legs2(), Moving(second).legs2()}, both = legs2[0] + legs2[1];
    for (const int i : {0, 1}) {
        Moving surface(*contacts[i]);
        surface.follow(targets[i], JointOrder::Curvature, limits, manner);
        surface.goOnly(both > 0 ? legs2[1 - i] / both : 0.5, Moving(*contacts[i]));
        if (surface.store()) result.newVertices[i] = true;
    }
}

}  // namespace

BoundaryAlignment MS_align_boundary_G1(MoContact& first, MoContact& second, int option,
                                       const JointManner& manner, const BoundaryLimits& limits) {
    BoundaryAlignment result;
    const bool areBoth = option == ALIGN_NEIGHBOURS || option == ALIGN_JOINT;
    if (option != ALIGN_FIRST && option != ALIGN_SECOND && !areBoth) return result;
    result.status = unfit(first, second, areBoth ? ALIGN_BOTH : option, true);
    if (result.status) return result;
    if (!areBoth || !meet(first, second, limits.touching)) {
        const bool isSecond = option == ALIGN_SECOND;
        follow(isSecond ? second : first, isSecond ? first : second, JointOrder::Tangent, manner, limits,
               result, isSecond);
        return result;
    }

    // Lines from row to row: the joint belongs on them, and both surfaces along them.
    Moving side(first);
    const std::shared_ptr<const zq_spline> joint(zq_copy(first.xyzCurve(true)), ZqDelete()),
        own(side.innerRow().release(), ZqDelete()),
        others(rowBeside(first, second, Moving(second).innerRow(), limits).release(), ZqDelete());
    const Joint lines = between(Spline(zq_copy(own.get())), Spline(zq_copy(others.get())), [=](double share) {
        const Point place = nurbs::pointAt(*joint, MC_param_at_share(*joint, share));
        const double a = distance(place, nurbs::pointAt(*own, MC_param_at_share(*own, share))),
                     b = distance(place, nurbs::pointAt(*others, MC_param_at_share(*others, share)));
        return a + b > 0 ? a / (a + b) : 0.5;
    });
    if (option == ALIGN_NEIGHBOURS) {
        JointManner turning = manner;
        turning.keepsEdge = true;
        side.follow(lines, JointOrder::Tangent, limits, turning, false);
        result.newVertices[0] = side.store();
        follow(second, first, JointOrder::Tangent, manner, limits, result, 1);
        return result;
    }
    side.follow(lines, JointOrder::Position, limits);
    result.newVertices[0] = side.store();
    Moving other(second);
    other.follow(contactAsNeighbour(first), JointOrder::Position, limits);
    result.newVertices[1] = other.store();
    first.clearCurves();
    result.joint.left = Moving(first).measure(touchedAt(first, second, limits.touching));
    const JointDeviation& asked = limits.joint;
    result.joint.reached = result.joint.left.gap <= asked.gap && result.joint.left.angle <= asked.angle;
    return result;
}

BoundaryAlignment MS_align_boundary_G2(MoContact& first, MoContact& second, int option,
                                       const JointManner& manner, const BoundaryLimits& limits) {
    BoundaryAlignment result;
    if (option == ALIGN_NONE) return result;
    const bool isSecond = option == ALIGN_SECOND;
    result.status = unfit(first, second,
                          option == ALIGN_BOTH ? ALIGN_BOTH
                          : isSecond           ? ALIGN_SECOND
                                               : ALIGN_FIRST,
                          true);
    if (result.status) return result;
    if (option == ALIGN_BOTH && meet(first, second, limits.touching))
        bendBoth(first, second, manner, limits, result);
    else if (!isSecond)
        follow(first, second, JointOrder::Curvature, manner, limits, result, 0);
    if (isSecond || option == ALIGN_BOTH)
        follow(second, first, JointOrder::Curvature, manner, limits, result, 1);
    return result;
}

// ---- Nearest places

namespace {

/// The curve as near to another one as its knots allow, from end to end.
Spline laidOnto(const zq_spline& curve, const zq_spline& target, double tolerance, const double* direction) {
    Spline laid(zq_copy(&curve));
    Vector unit = direction ? Vector(direction) : Vector();
    const bool isBound = direction && unit.normalize();
    Vector ways[2];
    for (const int end : {0, 1}) {
        ways[end] = nurbs::pointAt(target, MC_param_at_share(target, end)) -
                    nurbs::pointAt(curve, MC_param_at_share(curve, end));
        if (isBound) ways[end] = unit * dot(ways[end], unit);
    }
    const int last = laid->cvCount() - 1;
    for (int i = 0; i <= last; ++i)
        for (int c = 0; c < 3; ++c)
            laid->cv(i)[c] +=
                laid->weight(i) * std::lerp(ways[0][c], ways[1][c], static_cast<double>(i) / last);
    zq_boxdel(laid.get());
    MC_mvls_align_to_curve(laid.get(), &target, tolerance, direction);
    return laid;
}

}  // namespace

BoundaryAlignment MS_align_boundary_closest(MoContact& first, MoContact& second, int option, double tolerance,
                                            const double* direction, const BoundaryLimits& limits) {
    BoundaryAlignment result;
    if (option < ALIGN_FIRST || option > ALIGN_MOVE_BOTH) return result;
    JointManner manner;
    manner.takesAllRows = option >= ALIGN_MOVE_FIRST;
    const int moving = manner.takesAllRows ? option - ALIGN_BOTH : option;
    result.status = unfit(first, second, moving, false);
    if (result.status) return result;

    MoContact* const contacts[] = {&first, &second};
    const int leading = moving == ALIGN_SECOND ? 1 : 0;
    const auto lay = [&](int side, const zq_spline& target) {
        const Spline laid = laidOnto(*contacts[side]->xyzCurve(true), target, tolerance, direction);
        Moving boundary(*contacts[side]);
        boundary.follow(jointOnCurve(*laid, laid->start(), laid->end()), JointOrder::Position, limits, manner,
                        false);
        if (boundary.store()) result.newVertices[side] = true;
    };
    Spline target(zq_copy(contacts[1 - leading]->xyzCurve(true)));
    if (moving == ALIGN_BOTH) {  // they meet half way
        const zq_spline& own = *first.xyzCurve(true);
        Spline middle = laidOnto(own, *target, tolerance, direction);
        for (size_t i = 0; i < own.cvs.size(); ++i) middle->cvs[i] = (middle->cvs[i] + own.cvs[i]) / 2;
        zq_boxdel(middle.get());
        lay(1, *middle);
        target = std::move(middle);
    }
    lay(leading, *target);
    for (MoContact* contact : contacts) contact->clearCurves();
    result.joint = gapBetween(*contacts[leading], *contacts[1 - leading], limits.joint.gap);
    return result;
}

BoundaryAlignment MS_align_boundary_weighted(MoContact& contact, JointOrder order, double atStart,
                                             double atEnd) {
    BoundaryAlignment result;
    result.status = unfit(contact, contact, ALIGN_FIRST, true);
    if (result.status) return result;
    Moving boundary(contact);
    if (boundary.stretch(order, atStart, atEnd))
        result.newVertices[0] = boundary.store();
    else
        result.status = ALIGN_TOO_FEW_POINTS;
    return result;
}

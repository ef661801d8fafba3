/*
 * Builds a surface between four sides, given as curves with straight lines in place of missing
 * ones. Outline intersects each curve with the next, cuts them from corner to corner and lets them
 * run head to tail. run then turns the ends of free curves beside sides that lie on a surface,
 * collects a joint for each side, has the patch built and reports how well it fits. The turning
 * has to come first, since joints and patch read the parts it replaces. measureAngles uses the
 * same Outline to take the angles that a later run keeps.
 */
#include "commands/surfaces/square.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <optional>

#include "commands/new_parameters.h"
#include "commands/plain_surfaces.h"
#include "commands/registry.h"
#include "commands/surfaces/leaning.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/blends/align.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/seams.h"
#include "shapes/curves/segments.h"
#include "shapes/curves/smooth_joints.h"
#include "shapes/joints/joint_shares.h"
#include "shapes/splines.h"
#include "system/user_messages.h"

namespace {

const CommandRow square(Square::kNumber, kPlainCommand, makeCommand<Square>);

using qxLinear::Point;
using qxLinear::Vector;

/// The straight sides, from the last curve round to the first one.
std::vector<ZqOwned<zq_spline>> straightSides(
    const std::vector<const zq_spline*>& curves,
    const std::vector<Input<qx::Reference<qxDMD::Point>>>& corners) {
    const auto nearest = [](const zq_spline& curve, const Point& point) {
        double t;
        Point at = point;
        if (zq_cls_pt_bs(&curve, point.data(), &t) == 1) zq_eval_bs_0(t, &curve, at.data());
        return at;
    };
    std::vector<Point> places;
    for (const auto& corner : corners) places.push_back((*corner)->position());
    // One curve with corners A and B gives four places, near A, A, B, near B, and so three lines.
    // Two curves with one corner give three places and two lines. Three curves need just the line
    // between their two corners.
    if (curves.size() == 1 || curves.size() == 2) {  // they begin and end on these
        places.insert(places.begin(), nearest(*curves.back(), places.front()));
        places.push_back(nearest(*curves.front(), places.back()));
    } else if (curves.empty()) {
        places.push_back(places.front());
    }
    std::vector<ZqOwned<zq_spline>> sides;
    for (size_t i = 1; i < places.size(); ++i)
        sides.emplace_back(zq_bs_line_2pt(places[i - 1].data(), places[i].data()));
    return sides;
}

constexpr double kDegrees = 180 / std::numbers::pi;

/// What the sides enclose.
class Outline {
 public:
    explicit Outline(const Square& square) : m_square(square), m_status(find()) {}

    int status() const { return m_status; }  ///< as a run answers it
    const zq_spline* operator[](int side) const { return m_parts[side].get(); }

    /// Between what the side lies on and the curve beside it, in the plane across the side.
    std::optional<double> angleAt(int side, bool atEnd) const {
        // A curve that leaves straight outwards has 0 degrees; one with out 1 and up -1 has 45, so
        // angles grow away from the normal.
        const auto corner = cornerAt(side, atEnd);
        return corner ? std::optional(std::atan2(-corner->up, corner->out) * kDegrees) : std::nullopt;
    }
    void bend(int side, bool atEnd, double degrees) {
        const auto corner = cornerAt(side, atEnd);
        const int next = (side + (atEnd ? 1 : 3)) % 4;
        if (!corner || hasGround(next)) return;
        ZqOwned<zq_spline>& curve = m_parts[next];
        // The inverse of angleAt: the share along the side and the length across it stay, only the
        // direction across turns to the angle.
        const double angle = degrees / kDegrees, far = std::hypot(corner->out, corner->up);
        const Vector way = corner->aside * corner->along + far * std::cos(angle) * corner->outwards -
                           far * std::sin(angle) * corner->normal;
        constexpr int kLeast = 3;  // or the other end moves, too
        while (curve->degree < kLeast) curve.reset(zq_bs_deg_up(curve.get()));
        // At its end the side meets the start of the next curve; at its start, the end of the one
        // before, which runs towards the corner and so needs the reversed way.
        zq_bs_set_end_der(curve.get(), !atEnd, (atEnd ? way : -way).data());
    }

    /// By which angle the next curve leaves the plane of a side at its corner. No surface can be smooth there.
    double slant(int side, bool atEnd) const {
        // In radians, unlike angleAt: with up 1, out 1 and aside 0 it is a quarter of pi.
        const auto corner = cornerAt(side, atEnd);
        return corner ? std::atan2(std::abs(corner->up), std::hypot(corner->out, corner->aside)) : 0;
    }

    /// What the next sides lie on leans over so far that a surface which follows the curvature beside such a corner may fold.
    bool isAmongLeaning(int side) const {
        // In radians, a little under 3 degrees.
        constexpr double kFar = 0.05;
        const auto leansAway = [&](bool atEnd) {
            return hasGround((side + (atEnd ? 1 : 3)) % 4) && slant(side, atEnd) > kFar;
        };
        return leansAway(false) || leansAway(true);
    }

    /// The free curve beside a corner leaves what the side lies on smoothly.
    void smoothen(int side, bool atEnd, JointOrder order) {
        const int next = (side + (atEnd ? 1 : 3)) % 4;
        if (!m_parts[next] || hasGround(next)) return;
        const MoContact& contact = m_square.sides[side];
        const MO_SurfaceContact ground{contact.surface(true), contact.uvCurve(),
                                       MO_SurfaceContact::AS_IT_DOES};
        // In a single span, degree 3 has four points, two for each end; degree 5 has six, three
        // for each end, as curvature needs.
        const int least = order > JointOrder::Tangent ? 5 : 3;  // or the other end moves, too
        // Work goes on in a copy, so that an order which can't be reached leaves the side as it
        // was.
        ZqOwned<zq_spline> curve(zq_bs_copy(m_parts[next].get()));
        while (curve && curve->degree < least) curve.reset(zq_bs_deg_up(curve.get()));
        if (!curve) return;
        for (int k = 1; k <= static_cast<int>(order); ++k)
            if (MO_align_crv_to_contact(curve.get(), !atEnd, ground, k) != ALIGN_DONE) return;
        m_parts[next] = std::move(curve);
    }
    /// How far a side has left the curve that was picked.
    double leftBehind(int side) const {
        // This makes 31 places between the ends; the ends themselves aren't measured.
        constexpr int kPlaces = 32;
        double most = 0;
        if (!m_parts[side] || hasGround(side)) return most;
        for (int i = 1; i < kPlaces; ++i) {
            Point place, nearest;
            double t;
            zq_eval_bs_0(MC_param_at_share(*m_parts[side], double(i) / kPlaces), m_parts[side].get(),
                         place.data());
            if (zq_cls_pt_bs(m_curves[side], place.data(), &t) == 1 &&
                zq_eval_bs_0(t, m_curves[side], nearest.data()) == 0)
                most = std::max(most, distance(place, nearest));
        }
        return most;
    }

    Joint jointOf(int side) const {
        if (!m_parts[side]) return {};
        if (!hasGround(side))
            return jointOnCurve(*m_parts[side], m_parts[side]->start(), m_parts[side]->end());
        const zq_spline& curve = *m_curves[side];
        // Shares of the whole picked curve may lie outside 0 to 1: over a range from 0 to 10, an
        // arc from 8 onwards by 4 runs from 0.8 to 1.2, across the seam.
        const auto share = [&](double t) { return (t - curve.start()) / (curve.end() - curve.start()); };
        Joint joint =
            jointPart(contactAsNeighbour(m_square.sides[side]), share(m_from[side]), share(m_to[side]));
        // The ground is known by the parameters of m_given, while the patch goes by those of
        // m_parts, so the joint is passed from one to the other.
        joint = jointWithRealBreaks(jointPassedAs(std::move(joint), *m_given[side], *m_parts[side]));
        if (leans(side)) return leaning(std::move(joint), side);
        const double doubts[] = {slant(side, false), slant(side, true)};
        if (doubts[0] > 0 || doubts[1] > 0)
            joint.at = [at = std::move(joint.at), doubts](double share, JointOrder order) {
                std::optional<JointGround> ground = at(share, order);
                constexpr double kFades = 0.3;  // of the side
                // The slant counts in full at its corner and fades with the square: at a share of
                // 0.15 `near` is 0.5, so a quarter of it is added, and from 0.3 on nothing.
                for (const int end : {0, 1})
                    if (const double near = 1 - (end ? 1 - share : share) / kFades; ground && near > 0)
                        ground->doubt.angle += near * near * doubts[end];
                return ground;
            };
        return joint;
    }
    // Straight sides are numbered after the picked ones and have no entry in `sides`, so the
    // number has to be compared first.
    bool hasGround(int side) const {
        return side < static_cast<int>(m_square.sides.size()) && m_square.sides[side]->isOnSurface();
    }

    /// The surface leaves what the side lies on at an angle that runs evenly from its start to its end.
    bool leans(int side) const {
        const double* angles = &m_square.angles[2 * side];
        const auto isStraight = [](double angle) { return std::abs(std::sin(angle / kDegrees)) < 1e-6; };
        return hasGround(side) && m_square.keepsAngles[side] &&
               !(isStraight(angles[0]) && isStraight(angles[1]));
    }

 private:
    // A mirrored instance and sides taken as seen cancel out: the second value is true where just
    // one of them holds.
    GroundSide groundSide(int side) const {
        const MoContact& contact = m_square.sides[side];
        return {m_square.turnedGrounds.has(contact.node()),
                contact.instance().isMirrored() != m_square.areSidesAsSeen()};
    }

    Joint leaning(Joint joint, int side) const {
        // This refers to the part and doesn't copy it, so the part has to stay in place while the
        // function is in use. It answers nothing where the curve has no direction.
        const auto along = [&part = *m_parts[side]](double share) {
            double place[4];
            Vector way;
            const bool hasWay = zq_eval_bs_1(MC_param_at_share(part, share), &part, place, way.data()) == 0 &&
                                way.normalize();
            return hasWay ? std::optional(way) : std::nullopt;
        };
        const double* angles = &m_square.angles[2 * side];
        return MO_leaning_joint(std::move(joint), along, groundSide(side), {angles[0], angles[1]});
    }

    int find() {
        for (const MoContact& side : m_square.sides) {
            m_curves.push_back(side.xyzCurve(true));
            if (m_curves.back()) continue;
            api_prompt_printf("Square: Couldn't calculate curve %zu", m_curves.size());
            return Square::HasNoCurve;
        }
        // Appended after the picked ones, these complete the four curves that the loops below take
        // for granted; m_straight keeps them alive.
        m_straight = straightSides(m_curves, m_square.corners);
        for (const auto& line : m_straight) {
            if (!line) return Square::SidesDontMeet;
            m_curves.push_back(line.get());
        }
        const double near = std::max(m_square.tolerances.crossing, m_square.tolerances.gap);
        for (int i = 0; i < 4; ++i) {
            const int next = (i + 1) % 4;
            const MO_CurveMeeting meeting = MO_intersect_curves_scaled(m_curves[i], m_curves[next], near);
            if (meeting.hits.empty()) {
                api_prompt_printf("Square: Curves don't intersect");
                return Square::SidesDontMeet;
            }
            // A hit is where curve i ends and the next one begins, so after four rounds each side
            // has both. Of several hits the first one counts.
            m_to[i] = meeting.hits.front().t1, m_from[next] = meeting.hits.front().t2;
        }
        int points = 0;
        // Sides are cut in order, as runsAgainst looks at the part two before. One may shrink to a
        // point, which leaves three sides; with two there is no surface.
        for (int i = 0; i < 4; ++i) {
            cut(i);
            points += !m_parts[i];
        }
        return points > 1 ? Square::SidesDontMeet : 0;
    }

    /// All round: opposite sides run past each other.
    bool runsAgainst(int side) const {
        const zq_spline* other = side < 2 ? nullptr : m_parts[side - 2].get();
        double P[4];
        Vector way, its;
        // The start of this side is compared with the end of the opposite one. All round, these
        // should run opposite ways, so a positive product means that this curve has to go
        // backwards.
        return other && zq_eval_bs_1(m_from[side], m_curves[side], P, way.data()) == 0 &&
               zq_eval_bs_1(other->end(), other, P, its.data()) == 0 && dot(way, its) > 0;
    }

    /// The way on a closed curve: through the place that was picked, or else the shorter one.
    double wayRound(int side, const zq_spline& curve) const {
        // Over a period of 10, the shorter way from 8 to 1 is 3, across the seam.
        const double period = curve.end() - curve.start(),
                     way = std::remainder(m_to[side] - m_from[side], period), pick = m_square.picked[side];
        if (pick < 0) return way;
        const double there = std::lerp(curve.start(), curve.end(), pick) - m_from[side],
                     onwards = way < 0 ? way + period : way;
        // In a range from 0 to 10, from 8 to 1: a pick at 0.5 lies at 5, which is 7 onwards from 8
        // and so beyond the 3 to the corner. The way becomes -7, back through 5.
        return there - period * std::floor(there / period) <= onwards ? onwards : onwards - period;
    }

    /// From corner to corner; null for a point. Of a closed curve, one of its arcs, or all of it.
    void cut(int side) {
        ZqOwned<zq_spline> whole(zq_bs_copy(m_curves[side]));
        zq_set_form_bs(whole.get());  // arcs drawn all round needn't know that they close
        const double from = m_from[side];
        // A reference: on closed curves m_to gets a value that may lie beyond the curve's range,
        // and jointOf needs it so to know which way the arc goes.
        double& to = m_to[side];
        bool isPoint = std::abs(to - from) < ZQ_tol_knot;
        if (whole->form != ZQ_FORM_OPEN) {
            const double period = whole->end() - whole->start();
            to = from + wayRound(side, *whole);
            // On a closed curve, corners that coincide mean all of it and not a point.
            if (isPoint || std::abs(to - from) < ZQ_tol_knot)
                to = from + (runsAgainst(side) ? -period : period), isPoint = false;
            MO_bs_open_at(whole.get(), from);  // it begins there
            // Start and end are read anew, as the curve has been opened elsewhere. A way of 3
            // takes the first 3 from there, one of -7 the last 7, which still run forwards until
            // they are reversed below.
            const double start = whole->start(), way = to - from;
            m_parts[side].reset(way > 0 ? zq_bs_trim(start, std::min(start + way, whole->end()), whole.get())
                                        : zq_bs_trim(whole->end() + way, whole->end(), whole.get()));
        } else if (!isPoint) {
            m_parts[side].reset(zq_bs_trim(std::min(from, to), std::max(from, to), whole.get()));
        }
        if (from > to) zq_bs_dir_rev(m_parts[side].get());
        // Opposite sides go together by their parameters.
        if (!m_parts[side]) return;
        m_given[side] = std::move(m_parts[side]);
        m_parts[side].reset(MC_without_rests(*m_given[side]));
        MC_join_pieces(*m_parts[side]);  // how far its ends turn goes by its spans
        if (ZqOwned<zq_spline> steady = MC_steady_curve(*m_parts[side], m_square.tolerances.gap / 2))
            m_parts[side] = std::move(steady);
    }

    /// How the next curve leaves a side there: along it, and on the axes across it.
    struct Corner {
        // along and outwards have length 1. aside, out and up are what the derivative of the next
        // curve has on each axis, in its own size, so that bend can keep its length.
        Vector along, outwards, normal;
        double aside, out, up;
    };
    std::optional<Corner> cornerAt(int side, bool atEnd) const {
        // Without a surface under the side there is no corner, which is why free sides have no
        // angle and a slant of 0.
        const zq_surface* ground = hasGround(side) ? m_square.sides[side]->surface(true) : nullptr;
        const zq_spline *own = m_parts[side].get(), *next = m_parts[(side + (atEnd ? 1 : 3)) % 4].get();
        Corner corner;
        double P[4], Q[4], uv[2], N[3], way[4];
        if (!ground || !own || !next ||
            zq_eval_bs_1(atEnd ? own->end() : own->start(), own, P, corner.along.data()) != 0 ||
            zq_eval_bs_1(atEnd ? next->start() : next->end(), next, Q, way) != 0 ||
            zq_cls_pt_srf(ground, P, uv) != 1 || zq_eval2_0normal(uv[0], uv[1], ground, Q, N) != 0)
            return std::nullopt;
        const GroundSide its = groundSide(side);
        corner.normal = its.normal(Vector(N)), corner.outwards = its.outwards(corner.along, corner.normal);
        if (!corner.along.normalize() || !corner.outwards.normalize()) return std::nullopt;
        const Vector away = atEnd ? Vector(way) : -Vector(way);
        corner.aside = dot(away, corner.along), corner.out = dot(away, corner.outwards),
        corner.up = dot(away, corner.normal);
        return corner;
    }

    const Square& m_square;
    std::vector<const zq_spline*> m_curves;
    std::vector<ZqOwned<zq_spline>> m_straight;
    // Parameters on m_curves, not on m_parts; where m_from is the greater one, the side runs
    // against its curve.
    double m_from[4], m_to[4];
    ZqOwned<zq_spline> m_parts[4];
    ZqOwned<zq_spline> m_given[4];  ///< as they were drawn: what a side lies on goes by these parameters
    // Declared last, since find() fills the members above and they have to exist by then.
    const int m_status;
};

}  // namespace

template class CommandOf<Square>;

int Square::validate() const {
    // Indexed by the number of sides: two curves need one corner. The test for more than four
    // comes first and keeps the index in range.
    constexpr size_t kCorners[] = {4, 2, 1, 2, 0};
    return sides.size() > 4 || corners.size() != kCorners[sides.size()] ? SidesDontMeet
                                                                        : CommandOf::validate();
}

/// Only where angles are kept.
bool Square::wouldChangeSides() const {
    // groundSide depends on whether the instance is mirrored, and kept angles are measured from
    // the side it tells.
    for (size_t i = 0; i < sides.size(); ++i)
        if (keepsAngles[i] && sides[i]->instance().isMirrored()) return true;
    return false;
}

void Square::measureAngles() {
    // Cleared first, so an outline that can't be found leaves zeros. The angle at the end of side
    // 1 goes to number 3.
    angles = {};
    const Outline outline(*this);
    if (outline.status() != 0) return;
    for (int i = 0; i < 4; ++i)
        for (const bool atEnd : {false, true}) angles[2 * i + atEnd] = outline.angleAt(i, atEnd).value_or(0);
}

int Square::run() {
    Outline outline(*this);
    if (outline.status() != 0) return outline.status();
    const auto orderOf = [&](int side) {
        // No curvature goes on round an edge.
        const int most = outline.leans(side) || outline.isAmongLeaning(side) ? 1 : 2;
        return static_cast<JointOrder>(std::clamp(continuity[side], 0, most));
    };
    for (int i = 0; i < 4; ++i)
        for (const bool atEnd : {false, true}) {
            const int next = (i + (atEnd ? 1 : 3)) % 4;
            // Kept angles go before smoothing. Without them a free curve is turned only if its own
            // continuity is above 0, and for tangents only where its slant is beyond the
            // tolerance; for curvature the slant doesn't matter.
            if (keepsAngles[i])
                outline.bend(i, atEnd, angles[2 * i + atEnd]);
            else if (outline.hasGround(i) && orderOf(i) > JointOrder::Position && continuity[next] > 0 &&
                     (orderOf(i) > JointOrder::Tangent || outline.slant(i, atEnd) > tolerances.angle))
                outline.smoothen(i, atEnd, orderOf(i));
        }
    PatchTask task;
    const zq_spline* curves[4];
    for (int i = 0; i < 4; ++i) {
        // Taken only now, as bending and smoothing replace the parts.
        curves[i] = outline[i];
        task.neighbours[i] = {outline.jointOf(i), outline.hasGround(i) ? orderOf(i) : JointOrder::Position};
    }
    task.tolerances = {tolerances.gap, tolerances.angle, tolerances.curvature, 0};
    // The command's own limit caps that of the tolerances. Its range in `fields` starts at 1,
    // which std::clamp needs, as its upper bound mustn't be below the lower one.
    task.mostSpans = std::clamp(tolerances.mostSpans, 1, mostSpans);
    CornerPatch patch = MS_square(curves, task, *this);
    if (!patch.surface) return SidesDontMeet;
    // Making the surface plain may change it, so each joint is measured again. `closed` can only
    // be lost by that, not won.
    if (command()->surfaces != CommandSurfaces::AsBuilt) {
        MO_make_plain(patch.surface.get(), command()->surfaces, {tolerances.gap, tolerances.angle});
        for (int i = 0; i < 4; ++i) {
            const SurfaceEdge edge = MS_patch_edge(i);
            const Joint& joint = task.neighbours[i].joint;
            if (!joint) continue;
            const JointDeviation off =
                measureJoint(*patch.surface, edge, jointBeside(joint, *patch.surface, edge, JointFit::Whole));
            const bool isSmooth =
                task.neighbours[i].order < JointOrder::Tangent || off.angle <= tolerances.angle;
            patch.closed &=
                off.gap <= tolerances.gap && isSmooth &&
                (task.neighbours[i].order < JointOrder::Curvature || off.curvature <= tolerances.curvature);
            patch.joints[i] = off;
        }
    }
    bool leavesCurves = false;
    for (int i = 0; i < 4; ++i) {
        left[i] = patch.joints[i];
        constexpr double kSeen = 0.01, kMuch = 0.1;  // of the curve: turned ends tell, but are no failure
        const double away = outline.leftBehind(i);
        left[i].gap = std::max(left[i].gap, away);
        // Of a curve 100 long, 2 away brings the message, and 15 also LeavesCurves. A side that is
        // a point has 0 away, so its length isn't asked for.
        const double share = away > 0 ? away / MC_bs_length(outline[i], tolerances.gap) : 0;
        if (share > kSeen)
            api_prompt_printf("Square: The surface leaves curve %d to be smooth beside it", i + 1);
        leavesCurves |= share > kMuch;
    }
    // Both are read before show, because release() gives the surface away.
    const bool isSmooth = patch.closed, isFolded = MS_square_folds(*patch.surface);
    if (isFolded) api_prompt_printf("Square: The surface folds back over itself");
    show(surface, patch.surface.release(), "square");
    return isFolded ? FoldsBack : !isSmooth ? IsNotSmooth : leavesCurves ? LeavesCurves : 0;
}

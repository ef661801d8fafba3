/*
 * Moves the control points at the ends of splines until they agree with another curve or a surface
 * in place, tangent, curvature and change of curvature. Side pairs a curve with a parameter and
 * counts control points from the end that takes part, so starts and ends share the same code. The
 * curvature step and both contact functions boil down to target derivatives, which
 * MO_match_crv_end_derivs turns into control points. Curves are changed in place, and each step
 * builds on what the one before has left, so the order is C0, G1, G2, change of curvature.
 */
#include "shapes/blends/align.h"

#include <algorithm>
#include <optional>

#include "application/tolerances.h"
#include "base/report.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "shapes/chains/continuity.h"
#include "shapes/curves/end_derivatives.h"
#include "shapes/curves/segments.h"
#include "shapes/joints/joints.h"
#include "shapes/splines.h"

using qxLinear::Vector;

namespace {

/// The place of a curve that takes part in a joint.
struct Side {
    // A curve that is refused here keeps end at -1, so isUsable and isAtEnd are both false.
    // Periodic curves count as inner places at every parameter. Building a Side can already
    // rewrite the knots and control points of its curve, because an unclamped end gets clamped.
    Side(zq_spline* c, double parameter) : curve(c) {
        if (!nurbs::isSound(curve) || curve->dim > 3) return;
        t = std::clamp(parameter, curve->start(), curve->end());
        end = curve->form == ZQ_FORM_PERIODIC ? 2 : MO_crv_end_at_param(curve, t);
        // Only clamped ends lie in their first or last control point.
        if (isAtEnd() && !zq_q_bs_mek(curve)) zq_bs_mek(curve, end ? 1 : -1);
    }

    bool isUsable() const { return end >= 0; }
    bool isAtEnd() const { return end == 0 || end == 1; }

    /// The control points, counted from the end.
    double* cv(int i) const { return curve->cv(end == 1 ? curve->cvCount() - 1 - i : i); }
    double& weight(int i) const { return cv(i)[curve->dim]; }
    // Rational control points are stored multiplied by their weight: (6, 4, 2) with weight 2
    // stands at (3, 2, 1).
    Vector at(int i) const {
        Vector place;
        for (int c = 0; c < curve->dim; ++c) place[c] = cv(i)[c] / (curve->rational > 0 ? weight(i) : 1);
        return place;
    }
    // The control point keeps the weight it has, and the place is multiplied by it. A new weight
    // therefore has to be set before this is called. The box of the curve no longer fits
    // afterwards and is dropped.
    void put(int i, const Vector& place) const {
        for (int c = 0; c < curve->dim; ++c) cv(i)[c] = place[c] * (curve->rational > 0 ? weight(i) : 1);
        zq_boxdel(curve);
    }

    Vector place() const {
        Vector point;
        MC_eval_snapped(t, curve, point.data());
        return point;
    }
    /// What another curve can follow: also from a standstill. Without a direction where the curvature has no end.
    MO_EndDerivatives onward() const {
        const nurbs::Onward its = nurbs::onwardAt(*curve, t);
        return its.order < 2 ? MO_EndDerivatives() : MO_EndDerivatives{its.first, its.second};
    }
    // Unlike those of onward, these are the plain derivatives by the curve's own parameter.
    MO_EndDerivatives derivatives() const {
        Vector point;
        MO_EndDerivatives result;
        MC_eval_snapped_deriv2(t, curve, point.data(), result.first.data(), result.second.data());
        return result;
    }

    zq_spline* curve;
    double t = 0;
    int end = -1;  ///< 0 and 1 as everywhere, 2 inside
};

// ALIGN_DONE is 0, so callers return at once on anything else. The dimensions count only once both
// curves have been accepted.
int unfit(const Side& a, const Side& b) {
    if (!a.isUsable() || !b.isUsable()) return ALIGN_NO_CURVE;
    return a.curve->dim == b.curve->dim ? ALIGN_DONE : ALIGN_DIMENSIONS_DIFFER;
}

// Curvature at an end takes a second derivative, which degree 1 doesn't have, and a third control
// point to set it with.
bool canBend(const zq_spline& curve) {
    return curve.degree > 1 && curve.cvCount() > 2;
}

int unknownOption(const char* step) {
    rptError("ALIGN %s ERROR: UNKNOWN OPTION encountered\n", step);
    return ALIGN_DONE;
}

}  // namespace

int MO_align_crv_C0(zq_spline* first, double t1, zq_spline* second, double t2, int option) {
    if (option == ALIGN_NONE) return ALIGN_DONE;
    const Side a(first, t1), b(second, t2);
    if (const int status = unfit(a, b)) return status;

    // Both places are read before anything moves. For places at 0 and 10 the middle is 5, and
    // ALIGN_MOVE_BOTH shifts the curves by 5 and -5.
    const Vector A = a.place(), B = b.place(), middle = (A + B) / 2;
    const auto takeOver = [](const Side& side, const Side& from, const Vector& place) {
        if (!side.isAtEnd()) return ALIGN_NOT_AT_END;
        // This has to come before put, which multiplies by the weight. Without a rational end on
        // the other side to take it from, the weight becomes 1.
        if (side.curve->rational > 0)
            side.weight(0) = from.isAtEnd() && from.curve->rational > 0 ? from.weight(0) : 1;
        side.put(0, place);
        return ALIGN_DONE;
    };
    // Moves the whole curve, so inner places and periodic curves can take part here, where
    // takeOver answers ALIGN_NOT_AT_END.
    const auto move = [](const Side& side, const Vector& way) {
        zq_tr_bs_trn(side.curve, way.data());
        return ALIGN_DONE;
    };
    switch (option) {
        case ALIGN_FIRST:
            return takeOver(a, b, B);
        case ALIGN_SECOND:
            return takeOver(b, a, A);
        case ALIGN_BOTH:
            if (!a.isAtEnd() || !b.isAtEnd()) return ALIGN_NOT_AT_END;
            a.put(0, middle), b.put(0, middle);
            return ALIGN_DONE;
        case ALIGN_MOVE_FIRST:
            return move(a, B - A);
        case ALIGN_MOVE_SECOND:
            return move(b, A - B);
        case ALIGN_MOVE_BOTH:
            return move(a, middle - A), move(b, middle - B);
        default:
            return unknownOption("C0");
    }
}

namespace {

/// The direction in which a curve leaves the joint. An inner place leaves it towards the longer part of its curve.
Vector leaving(const Side& side) {
    // This is not normalized: turn uses its length as the length of the leg.
    if (side.isAtEnd()) return side.at(1) - side.at(0);
    const Vector forward = side.derivatives().first;
    return MO_crv_longer_end(side.curve, side.t) == 0 ? forward : -forward;
}

// The direction has to have length 1. The leg starts at the side's own end, so it only lines up
// with the other curve if C0 has brought the two together.
void putLeg(const Side& side, const Vector& direction, double length) {
    side.put(1, side.at(0) + direction * length);
}

/// The end runs on straight into the other curve, also where that has two control points in one place.
int turn(const Side& side, const Side& other, double factor, double otherFactor) {
    if (!side.isAtEnd()) return ALIGN_NOT_AT_END;
    Vector direction = -leaving(other);
    // The other leg is too short to give a direction, so the curve's own one is asked for. At a
    // start that leads into the curve and has to be reversed; at an end it leads out already.
    if (!(direction.length() > get_bspline_tolerance()))
        direction = nurbs::directionAt(*other.curve, other.t) * (other.end == 0 ? -1 : 1);
    // Only the direction comes from the other curve. The length stays the side's own, times the
    // factor: a leg of 3 with factor 2 becomes 6.
    const double length = leaving(side).length();
    if (!(length > get_bspline_tolerance()) || !direction.normalize()) return ALIGN_NO_DIRECTION;
    putLeg(side, direction, factor * length);
    if (other.isAtEnd()) MO_scale_end_deriv(other.curve, other.end, otherFactor);
    return ALIGN_DONE;
}

}  // namespace

int MO_align_crv_G1(zq_spline* first, double t1, zq_spline* second, double t2, int option, double factor1,
                    double factor2) {
    if (option == ALIGN_NONE) return ALIGN_DONE;
    const Side a(first, t1), b(second, t2);
    if (const int status = unfit(a, b)) return status;
    if (option == ALIGN_NEIGHBOURS || option == ALIGN_JOINT) {
        // A curve that can't give way leaves it to the other one.
        if (!b.isAtEnd()) option = ALIGN_FIRST;
        // With two inner places this line has the last word, and turn answers ALIGN_NOT_AT_END for
        // the second curve.
        if (!a.isAtEnd()) option = ALIGN_SECOND;
    }
    if (option == ALIGN_FIRST) return turn(a, b, factor1, factor2);
    if (option == ALIGN_SECOND) return turn(b, a, factor2, factor1);
    // ALIGN_BOTH and the options that move whole curves end here too: they are reported, and no
    // leg is turned.
    if (option != ALIGN_NEIGHBOURS && option != ALIGN_JOINT) return unknownOption("G1");

    const double tolerance = get_bspline_tolerance();
    // The common tangent runs through the two points beside the joint, from the first curve's to
    // the second's.
    const Vector A = a.at(1), B = b.at(1);
    Vector across = B - A;
    if (!(across.length() > tolerance) || !across.normalize()) return ALIGN_NO_DIRECTION;
    double lengthA = leaving(a).length(), lengthB = leaving(b).length();
    // The joint stays where it is and each leg is turned about it at its own length, so both need
    // one.
    if (option == ALIGN_NEIGHBOURS) {
        if (!(lengthA > tolerance) || !(lengthB > tolerance)) return ALIGN_NO_DIRECTION;
    } else {
        // The joint divides the line between its neighbours as the legs did: legs of 1 and 3 give
        // a share of 0.25, a quarter of the way from A to B. If either leg has no length, it goes
        // to the middle.
        const bool isSplit = lengthA > tolerance && lengthB > tolerance;
        const double share = isSplit ? lengthA / (lengthA + lengthB) : 0.5;
        const Vector joint = A + share * (B - A);
        a.put(0, joint), b.put(0, joint);
        // Measured again from the new joint, so that with factors of 1 putLeg leaves both
        // neighbours where they were.
        lengthA = (A - joint).length(), lengthB = (B - joint).length();
    }
    putLeg(a, -across, factor1 * lengthA);
    putLeg(b, across, factor2 * lengthB);
    return ALIGN_DONE;
}

int MO_align_crv_G2(zq_spline* first, double t1, zq_spline* second, double t2, int option, double factor1,
                    double factor2) {
    if (option == ALIGN_NONE) return ALIGN_DONE;
    const Side a(first, t1), b(second, t2);
    if (const int status = unfit(a, b)) return status;

    // Order 2 leaves the point beside the end alone, so the tangents must agree before this is
    // called.
    const auto bend = [](const Side& side, const MO_EndDerivatives& target) -> int {
        return side.isAtEnd() ? MO_match_crv_end_derivs(side.curve, side.end, {target, {}}, 2)
                              : ALIGN_NOT_AT_END;
    };
    /// Curvature doesn't depend on how fast a curve runs, or which way.
    const auto curvature = [](const MO_EndDerivatives& d) {
        // Takes out the part of the second derivative that lies along the first. With (2, 0, 0)
        // and (1, 8, 0) the products give (0, 32, 0), and divided by 16 that is a curvature of 2;
        // the 1 along the curve drops out.
        const double speed2 = d.first.length2();
        return speed2 > 0 ? cross(cross(d.first, d.second), d.first) / (speed2 * speed2) : Vector();
    };
    /// A polyline runs on into what is straight there, and into nothing else.
    const auto follow = [&](const Side& side, const Side& other) -> int {
        constexpr double kStraight = 1e-6;
        const MO_EndDerivatives target = other.onward();
        const bool isStraight = target.first.length2() > 0 && curvature(target).length() <= kStraight;
        // An inner place must not pass as done, so it goes on to bend and gets ALIGN_NOT_AT_END. A
        // polyline beside something curved gets ALIGN_TOO_FEW_POINTS there.
        return side.isAtEnd() && !canBend(*side.curve) && isStraight ? ALIGN_DONE : bend(side, target);
    };
    int status = ALIGN_DONE;
    switch (option) {
        case ALIGN_FIRST:
        case ALIGN_NEIGHBOURS:
        case ALIGN_JOINT:
            status = follow(a, b);
            break;
        case ALIGN_SECOND:
            status = follow(b, a);
            break;
        case ALIGN_BOTH: {
            if (!a.isAtEnd() || !b.isAtEnd()) return ALIGN_NOT_AT_END;
            // If just one of them can bend, that one follows the other. Of two polylines the
            // second is asked to follow, which succeeds only where the first counts as straight.
            if (!canBend(*a.curve) || !canBend(*b.curve)) {
                status = canBend(*a.curve) ? follow(a, b) : follow(b, a);
                break;
            }
            // The curvatures are averaged as vectors: 0 and 2 become 1 for both curves, while
            // equal ones to opposite sides cancel out.
            MO_EndDerivatives mean{a.derivatives().first,
                                   (curvature(a.derivatives()) + curvature(b.derivatives())) / 2};
            // Only at speed 1 is the curvature vector itself a fitting second derivative, so the
            // first one has to be normalized before the mean can serve as a target.
            if (!mean.first.normalize()) return ALIGN_NO_DIRECTION;
            status = bend(a, mean);
            if (status == ALIGN_DONE) status = bend(b, mean);
            break;
        }
        default:
            // The status stays ALIGN_DONE, so the factors below still take effect.
            unknownOption("G2");
    }
    if (status != ALIGN_DONE) return status;
    // Both curves get their factor, also the one that didn't give way. What is added runs along
    // the tangent, so the curvature just reached isn't lost.
    if (a.isAtEnd()) MO_shift_end_deriv2(a.curve, a.end, factor1);
    if (b.isAtEnd()) MO_shift_end_deriv2(b.curve, b.end, factor2);
    return ALIGN_DONE;
}

// Single ends

int MO_match_crv_end_derivs(zq_spline* curve, int end, const MO_ContinuityTarget& target, int order) {
    if (!nurbs::isSound(curve) || curve->dim > 3 || order < 1 || order > 3) return ALIGN_NO_CURVE;
    if (order > 1 && !canBend(*curve)) return ALIGN_TOO_FEW_POINTS;
    const Side side(curve, end ? curve->end() : curve->start());
    if (!side.isAtEnd()) return ALIGN_NOT_AT_END;

    // Many derivatives join the target equally smoothly. The end's present ones go in as well, and
    // the factors choose among those that fit; compose then works out the derivatives to be
    // reached.
    const auto factors = MO_continuity_target_derivs(side.derivatives(), target, order > 1 ? 2 : 1);
    // At right angles there is no telling which way to go on.
    if (std::abs(factors.alpha) < 1e-12) return ALIGN_NO_DIRECTION;
    const MO_EndDerivatives made = MO_continuity_compose(target, factors);
    const SplineEnd knots = MO_spline_end(*curve, end);
    // Holds three coordinates and a weight, the most that dim allows. The new point is made in a
    // copy because order 2 must not move the one in the curve.
    double beside[4];
    std::copy_n(side.cv(1), curve->stride(), beside);
    if (order == 1)
        MO_cv1_from_deriv1(knots, side.cv(0), made.first.data(), beside);
    else
        MO_cv2_from_deriv2(knots, side.cv(0), made.first.data(), made.second.data(), beside, side.cv(2));
    // With order 2 only the third control point has changed, and the copy is thrown away.
    if (order != 2) std::copy_n(beside, curve->stride(), side.cv(1));
    // The control points were written directly, without put, so the box has to be dropped here.
    zq_boxdel(curve);
    return ALIGN_DONE;
}

void MO_scale_end_deriv(zq_spline* curve, int end, double factor, bool moveEnd) {
    if (!nurbs::isSound(curve)) return;
    const Side side(curve, end ? curve->end() : curve->start());
    if (!side.isAtEnd() || factor == 1) return;
    // For an end at 0, its neighbour at 2 and factor 1.5, the neighbour goes to 3. With moveEnd
    // the end goes to -1 instead, which gives up the place it had.
    const int moved = moveEnd ? 0 : 1, anchor = 1 - moved;
    side.put(moved, side.at(anchor) + factor * (side.at(moved) - side.at(anchor)));
}

void MO_shift_end_deriv2(zq_spline* curve, int end, double factor) {
    if (!nurbs::isSound(curve) || !canBend(*curve) || factor == 0) return;
    const Side side(curve, end ? curve->end() : curve->start());
    if (!side.isAtEnd()) return;
    const MO_EndDerivatives d = side.derivatives();
    // With derivatives (2, 0, 0) and (0, 4, 0), factor 3 makes the second one (6, 4, 0). The part
    // across the tangent is still 4, so the curvature stays 1.
    const Vector second = d.second + factor * d.first;
    double beside[4];
    // Only a working copy: the first derivative stays, so the point beside the end does too, and
    // the third control point alone moves.
    std::copy_n(side.cv(1), curve->stride(), beside);
    MO_cv2_from_deriv2(MO_spline_end(*curve, end), side.cv(0), d.first.data(), second.data(), beside,
                       side.cv(2));
    zq_boxdel(curve);
}

// Contacts

int MO_align_crv_to_contact(zq_spline* curve, int end, const zq_spline* contact, int order) {
    Vector place;
    double t;
    if (!nurbs::isSound(curve) || !nurbs::isSound(contact) || curve->dim != 3 || contact->dim != 3 ||
        zq_set_pt_soe_bs(curve, end, place.data()) != 0 || !zq_cls_pt_bs(contact, place.data(), &t))
        return ALIGN_NO_CURVE;
    const nurbs::Onward there = nurbs::onwardAt(*contact, std::clamp(t, contact->start(), contact->end()));
    // Order 3 asks for tangent and curvature together, not for a third derivative, so two
    // derivatives of the contact are enough.
    if (there.order < std::min(order, 2)) return ALIGN_NO_DIRECTION;
    return MO_match_crv_end_derivs(curve, end, {{there.first, there.second}, {}}, order);
}

namespace {

/// A surface's derivatives at a place, and what they are along directions of its parameters.
struct SurfaceAt {
    Vector P, u, v, uu, uv, vv;

    Vector first(const Vector& a) const { return u * a.x() + v * a.y(); }
    // The second derivative of the surface along a and b together; with a equal to b, it is that
    // along a straight line in the parameters.
    Vector second(const Vector& a, const Vector& b) const {
        return uu * (a.x() * b.x()) + uv * (a.x() * b.y() + a.y() * b.x()) + vv * (a.y() * b.y());
    }
    /// The direction of the parameters whose image comes nearest to one in space.
    std::optional<Vector> parametersOf(const Vector& way) const {
        // Solves the least squares problem for u and v, which ignores what stands off the tangent
        // plane. With u = (2, 0, 0), v = (0, 1, 0) and way = (4, 3, 5) the result is (2, 3), whose
        // image is (4, 3, 0). The determinant is compared with the lengths of u and v, so the test
        // for nearly parallel ones doesn't depend on the scale.
        const double uu2 = dot(u, u), uv2 = dot(u, v), vv2 = dot(v, v), det = uu2 * vv2 - uv2 * uv2;
        if (!(det > 1e-20 * uu2 * vv2)) return std::nullopt;
        const double a = dot(way, u), b = dot(way, v);
        return Vector((a * vv2 - b * uv2) / det, (b * uu2 - a * uv2) / det, 0);
    }
};

/// The parameter of a curve on a surface next to a place: roughly along its shape in space, then on the surface itself.
bool nearestOnCurve(const MO_SurfaceContact& contact, const Vector& place, double& t) {
    constexpr double kShareOfSize = 1e-5;
    constexpr int kSteps = 4;
    const zq_mmbox* box = zq_box(contact.surface);
    const ZqOwned<zq_spline> flat(MC_copy_to_xy(contact.uvCurve));
    const ZqOwned<zq_curve> inSpace(
        zq_crv_fit_bs_uv(flat.get(), contact.surface, kShareOfSize * zq_v_dist(box->min, box->max, 3)));
    // The fitted curve serves the search alone. Its parameter is used on the flat curve as it is,
    // and the steps below reduce what the fit got wrong.
    if (!inSpace || zq_cls_pt_crv(inSpace.get(), place.data(), &t) != 1) return false;
    for (int step = 0; step < kSteps; ++step) {
        Vector uv, along, there, u, v;
        MC_eval_snapped_deriv(t, flat.get(), uv.data(), along.data());
        if (zq_eval2_1(uv.x(), uv.y(), contact.surface, there.data(), u.data(), v.data()) != 0) return false;
        // The curve's velocity in space. Each step projects the remaining way to the place onto
        // it: 6 left along a velocity of 3 moves t by 2. In a standstill there is nothing to
        // divide by, and t stays as it is.
        const Vector onSurface = u * along.x() + v * along.y();
        if (!(onSurface.length2() > 0)) break;
        t = std::clamp(t + dot(place - there, onSurface) / onSurface.length2(), flat->start(), flat->end());
    }
    return true;
}

}  // namespace

int MO_align_crv_to_contact(zq_spline* curve, int end, const MO_SurfaceContact& contact, int order) {
    if (!nurbs::isSound(curve) || curve->dim != 3 || !contact.surface || !nurbs::isSound(contact.uvCurve))
        return ALIGN_NO_CURVE;
    const Side side(curve, end ? curve->end() : curve->start());
    double t;
    if (!nearestOnCurve(contact, side.place(), t)) return ALIGN_NO_CURVE;
    Vector uv, along, bend;
    SurfaceAt s;
    MC_eval_snapped_deriv2(t, contact.uvCurve, uv.data(), along.data(), bend.data());
    if (zq_eval2_2(uv.x(), uv.y(), contact.surface, s.P.data(), s.u.data(), s.v.data(), s.uu.data(),
                   s.uv.data(), s.vv.data()) != 0)
        return ALIGN_NO_CURVE;
    along[2] = bend[2] = 0;

    std::optional<Vector> across;
    const Vector normal = cross(s.u, s.v), onSurface = s.first(along);
    switch (contact.leave) {
        case MO_SurfaceContact::ACROSS_IN_PARAMETERS:
            // A quarter turn, from (1, 0) to (0, 1). In space this is a right angle only where the
            // parameters keep angles.
            across = Vector(-along.y(), along.x(), 0);
            break;
        case MO_SurfaceContact::AS_IT_DOES:
            across = s.parametersOf(side.derivatives().first);
            break;
        default: {
            const double degrees = contact.leave == MO_SurfaceContact::AT_ANGLE ? contact.degrees : 90;
            // Without a normal there is no axis to turn about. The direction then stays empty,
            // which ends in ALIGN_NO_DIRECTION below.
            if (normal.length2() > 0)
                across =
                    s.parametersOf(rotate(onSurface, qxLinear::Normal(normal), qxLinear::toRadians(degrees)));
        }
    }
    if (!across || !(across->length2() > 0)) return ALIGN_NO_DIRECTION;
    // The way off the curve is straight in the parameters, so its second derivative in space comes
    // from the surface alone.
    MO_ContinuityTarget target{{s.first(*across), s.second(*across, *across)}, {}};
    // The curve on the surface can itself bend in the parameter plane, hence the added
    // first(bend). The last entry is the mixed derivative along the curve and across it.
    if (contact.mayLean)
        target.across = {onSurface, s.second(along, along) + s.first(bend), s.second(along, *across)};
    return MO_match_crv_end_derivs(curve, end, target, order);
}

namespace {

/// The end's first three derivatives, and where its third one has to go.
template <class Miss>
int moveThirdDerivative(zq_spline* curve, int end, Miss miss) {
    if (!nurbs::isSound(curve) || curve->dim != 3 || curve->rational < 0) return ALIGN_NO_CURVE;
    if (curve->cvCount() < 4 || curve->degree < 3) return ALIGN_TOO_FEW_POINTS;
    const Side side(curve, end ? curve->end() : curve->start());
    if (!side.isAtEnd()) return ALIGN_NOT_AT_END;
    Vector place, own[3];
    if (zq_eval1_3(end ? curve->end() : curve->start(), curve, place.data(), own[0].data(), own[1].data(),
                   own[2].data()) != 0 ||
        !(own[0].length2() > 0))
        return ALIGN_NO_DIRECTION;
    // One row of degree + 1 values for each derivative from 0 to 3.
    double table[4 * (nurbs::kMaxDegree + 1)];
    const int m = curve->degree;
    nurbs::basisDerivatives(curve->knots.data(), m, end ? curve->spans - 1 : 0,
                            end ? curve->end() : curve->start(), 3, table);
    const double weight = curve->rational ? side.weight(3) / side.weight(0) : 1;
    // The fourth control point from a clamped end has no influence there below the third
    // derivative, so place, tangent and curvature stay. Its basis function is in column 3 at the
    // start and m - 3 at the end. For a plain cubic with one span from 0 to 1 the value at the
    // start is 6, so a miss of 12 moves the point by 2. In a rational curve the influence also
    // grows with its weight relative to the end's.
    side.put(3, side.at(3) + miss(own) / (table[3 * (m + 1) + (end ? m - 3 : 3)] * weight));
    return ALIGN_DONE;
}

}  // namespace

int MO_align_crv_change(zq_spline* curve, int end, const zq_spline* contact) {
    Vector place, there[3];
    double t;
    if (!nurbs::isSound(curve) || !nurbs::isSound(contact) || contact->dim != 3 ||
        zq_set_pt_soe_bs(curve, end, place.data()) != 0 || !zq_cls_pt_bs(contact, place.data(), &t) ||
        zq_eval1_3(t, contact, place.data(), there[0].data(), there[1].data(), there[2].data()) != 0 ||
        !(there[0].length2() > 0))
        return ALIGN_NO_CURVE;
    return moveThirdDerivative(curve, end, [&](const Vector* own) {
        // The end runs through the other curve's parameter with this speed and acceleration.
        const double square = there[0].length2(), speed = dot(own[0], there[0]) / square,
                     faster = dot(own[1] - speed * speed * there[1], there[0]) / square;
        // The chain rule for the third derivative, less what the end has now. The term with the
        // third derivative of the parameter is left out: it runs along the tangent and can be
        // anything, so that part of the miss is taken away as well.
        const Vector miss = speed * speed * speed * there[2] + 3 * speed * faster * there[1] - own[2];
        return miss - there[0] * (dot(miss, there[0]) / square);
    });
}

int MO_align_crv_change(zq_spline* curve, int end, const JointGround& ground) {
    return moveThirdDerivative(curve, end, [&](const Vector* own) {
        // The chain rule again, for the height of the ground along the end's path. Only the part
        // along the normal is corrected; the rest of the third derivative stays the curve's own.
        const double asked =
            dot(ground.height.third(own[0]), own[0]) + 3 * dot(ground.height.second(own[0]), own[1]);
        return ground.normal * (asked - dot(ground.normal, own[2]));
    });
}

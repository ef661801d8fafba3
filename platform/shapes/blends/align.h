// Brings the end of one curve to another curve, step by step: its place (C0), its direction (G1), its curvature (G2). Each
// step keeps what the ones before have reached.
//
// Parameters name the places that are to agree. Beyond a curve's range they mean its nearer end. Only a curve's ends can be
// bent; periodic curves have none.
#pragma once
#include "nurbs/fwd.h"

struct JointGround;
struct MO_ContinuityTarget;

/// Which of the curves gives way.
enum MO_AlignOption : int {
    ALIGN_NONE = 0,
    ALIGN_FIRST = 1,
    ALIGN_SECOND = 2,
    ALIGN_BOTH = 3,        ///< half way each; G2: polylines leave it to the other one
    ALIGN_MOVE_FIRST = 4,  ///< as a whole, as in the next ones: places only
    ALIGN_MOVE_SECOND = 5,
    ALIGN_MOVE_BOTH = 6,
    ALIGN_NEIGHBOURS = 7,  ///< G1: both turn about the joint. G2: as ALIGN_FIRST
    ALIGN_JOINT = 8,       ///< G1: the joint moves between its neighbours. G2: as ALIGN_FIRST
};

/// Nothing but what the earlier steps did has changed where the answer isn't ALIGN_DONE.
enum MO_AlignStatus : int {
    ALIGN_DONE = 0,  ///< also for options that a step doesn't know, which are reported
    ALIGN_NO_CURVE = 2,
    ALIGN_NO_DIRECTION = 8,  ///< the end stands still
    ALIGN_DIMENSIONS_DIFFER = 16,
    ALIGN_NOT_AT_END = 256,           ///< what has to give way does so at its ends alone
    ALIGN_TOO_FEW_POINTS = 0x2000000  ///< for a curvature, as polylines have
};

int MO_align_crv_C0(zq_spline* first, double t1, zq_spline* second, double t2, int option);
/// The factors lengthen the legs between the ends and the points beside them; 1 keeps them.
int MO_align_crv_G1(zq_spline* first, double t1, zq_spline* second, double t2, int option, double factor1,
                    double factor2);
/// The factors add shares of the first derivative to the second one, which lets a curve bulge; 0 adds nothing.
int MO_align_crv_G2(zq_spline* first, double t1, zq_spline* second, double t2, int option, double factor1,
                    double factor2);

/// Gives the start (0) or the end (1) derivatives of its own choice that run on into the target's: the tangent (order 1),
/// the curvature where the tangent agrees already (2), or both (3).
int MO_match_crv_end_derivs(zq_spline* curve, int end, const MO_ContinuityTarget& target, int order);
/// Lengthens an end's leg: the point beside it moves, or the end itself.
void MO_scale_end_deriv(zq_spline* curve, int end, double factor, bool moveEnd = false);
/// Adds a share of an end's first derivative to the second one. Place, tangent and curvature stay.
void MO_shift_end_deriv2(zq_spline* curve, int end, double factor);

// The same with the place of a contact that lies next to the end. The end stays where it is.

int MO_align_crv_to_contact(zq_spline* curve, int end, const zq_spline* contact, int order);

/// A surface, seen from a curve on it.
struct MO_SurfaceContact {
    const zq_surface* surface = nullptr;
    const zq_spline* uvCurve = nullptr;
    enum Leave : int {
        ACROSS_IN_PARAMETERS = 1,  ///< at right angles to the curve in the parameter plane
        ACROSS = 2,                ///< at right angles to it in space
        AT_ANGLE = 3,              ///< in space
        AS_IT_DOES = 4,            ///< as the curve that is aligned does, but along the surface
    } leave = ACROSS;
    double degrees = 90;
    bool mayLean = false;  ///< it may also go along the curve, where that changes it less
};
/// ALIGN_NO_DIRECTION where the surface has no such direction.
int MO_align_crv_to_contact(zq_spline* curve, int end, const MO_SurfaceContact& contact, int order);

/// The change of curvature, where place, tangent and curvature agree already: with the nearest place of a curve, or with the ground on
/// which the end stands.
int MO_align_crv_change(zq_spline* curve, int end, const zq_spline* contact);
int MO_align_crv_change(zq_spline* curve, int end, const JointGround& ground);

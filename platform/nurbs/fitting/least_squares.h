// Bending splines and surfaces so that they meet conditions: hard ones exactly, soft ones as nearly as all can be met
// together. The objects are changed in place when the model is solved, and have to live as long as it. Weights stay.
//
// First it is said which control points move, then what they have to do. Objects are numbered from 0 in the order given; on
// splines v and j are 0. Operations answer 0, or -1 for what makes no sense, with the model unchanged.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "nurbs/fwd.h"

namespace nurbs {
class BendingModel;
}

struct zq_mvls {
    std::shared_ptr<nurbs::BendingModel> model;
};

/// Null when one of the objects is neither a sound spline nor a sound surface.
std::unique_ptr<zq_mvls> zq_mvls_obs(std::span<zq_ob* const> objects);
std::unique_ptr<zq_mvls> zq_mvls_ob(zq_ob* object);
zq_ob* zq_mvls_aob(const zq_mvls* model, int object);  ///< null beyond the last

// What moves. At first every control point does.

int zq_mvls_con_mvs(zq_mvls* model, int object);                   ///< holds the whole object
int zq_mvls_con_mx(zq_mvls* model, int object, int i, int j = 0);  ///< holds one control point
int zq_mvls_var_mx(zq_mvls* model, int object, int i, int j = 0);  ///< lets it go again
/// Holds so many rows of control points along each edge of a surface: one keeps the edge, two its tangent planes, three its
/// curvature. Edges are in the order v start, u end, v end, u start.
int zq_mvls_con_srf_bnd_1(zq_mvls* model, int object, int rows0, int rows1, int rows2, int rows3);

/// Two control points of a spline move as one.
int zq_mvls_eq_mxi(zq_mvls* model, int object, int i, int other);
/// The last `count` points of a spline stay its first ones: 1 keeps it closed, its degree periodic.
int zq_mvls_eq_wrap_bnd(zq_mvls* model, int object, int count);
/// Periodic directions stay periodic; the other one also keeps closed directions closed and collapsed edges points.
int zq_mvls_eq_per(zq_mvls* model, int object);
int zq_mvls_eq_srf_form_pole(zq_mvls* model, int object);

/// Ends the choice of what moves; the first condition does it as well. -1 when nothing is left to move.
int zq_mvls_fix(zq_mvls* model);

// What it has to do

/// What a hard condition answers when earlier ones decide already what it asks for, or leave no room for it. It is then
/// left out.
constexpr int ZQ_MVLS_DEPENDENT = 3;

/// A place on an object and a derivative there, up to the third order; the point itself for (0, 0).
struct ZqPlace {
    int object = 0;
    double u = 0, v = 0;
    int du = 0, dv = 0;
};

/// The derivative is the target. The weight multiplies the square of what is missing.
int zq_mvls_sc_dp(zq_mvls* model, const ZqPlace& place, const double* target, double weight);
int zq_mvls_hc_dp(zq_mvls* model, const ZqPlace& place, const double* target);
inline int zq_mvls_at_pt_s(zq_mvls* model, const ZqPlace& place, const double* target, double weight) {
    return zq_mvls_sc_dp(model, place, target, weight);
}
inline int zq_mvls_at_pt_h(zq_mvls* model, const ZqPlace& place, const double* target) {
    return zq_mvls_hc_dp(model, place, target);
}
/// The derivative runs along a direction, this way or the other.
int zq_mvls_parallel_s(zq_mvls* model, const ZqPlace& place, const double* direction, double weight);
/// The surface lies at right angles to a direction.
int zq_mvls_srf_N_s(zq_mvls* model, const ZqPlace& place, const double* normal, double weight);
int zq_mvls_srf_N_h(zq_mvls* model, const ZqPlace& place, const double* normal);

/// The components of derivatives along vectors add up to a number: a curvature, for one.
struct ZqComponent {
    ZqPlace place;
    double along[3] = {};
};
int zq_mvls_sc_deq(zq_mvls* model, std::span<const ZqComponent> components, double sum, double weight);

/// A sum of points that has to be zero, in each coordinate: derivatives, control points, and symbols, whose values are told
/// after solving and as often as needed.
struct ZqEquation {
    struct Derivative {
        ZqPlace place;
        double weight;
    };
    struct ControlPoint {
        int object, i, j;
        double weight;
    };
    struct Symbol {
        int number;
        double weight;
    };
    std::vector<Derivative> derivatives;
    std::vector<ControlPoint> controlPoints;
    std::vector<Symbol> symbols;
};
inline void zq_mvls_peq_dPi(ZqEquation& equation, const ZqPlace& place, double weight) {
    equation.derivatives.push_back({place, weight});
}
inline void zq_mvls_peq_mxi(ZqEquation& equation, int object, int i, int j, double weight) {
    equation.controlPoints.push_back({object, i, j, weight});
}
inline void zq_mvls_peq_sym(ZqEquation& equation, int number, double weight) {
    equation.symbols.push_back({number, weight});
}
int zq_mvls_submit_hc(zq_mvls* model, const ZqEquation& equation);
int zq_mvls_submit_sc(zq_mvls* model, const ZqEquation& equation, double weight);
/// What control points add up to, each times its weight, stays what it is: all of it, or only how far it goes along a direction.
int zq_mvls_hc_stay(zq_mvls* model, std::span<const ZqEquation::ControlPoint> points,
                    const double* along = nullptr);
int zq_mvls_sc_stay(zq_mvls* model, std::span<const ZqEquation::ControlPoint> points, double weight);

// Smoothness

/// Neighbouring control points move alike: what isn't asked for keeps its shape.
int zq_mvls_haze_same(zq_mvls* model, int object, double weight);
/// Keeps the differences of this order between neighbouring control points low.
int zq_mvls_haze_pgon(zq_mvls* model, int object, int order, double weight);
/// Keeps the second derivatives low all over, on the scale of a domain of length 1.
int zq_haze_bs_smooth(zq_mvls* model, int object, double weight);
int zq_haze_srf_smooth(zq_mvls* model, int object, double weight);
/// Parameters at which terms of one's own do that: so many in each span.
std::vector<double> zq_haze_bs(const zq_spline* spline, int inSpan);

// Solving

/// Moves the objects.
int zq_mvls_solve(zq_mvls* model);

/// The solution for whatever the symbols will be. The objects stay as they are until the first symbol is set; those not
/// set yet count as what they are at present. It outlives the model, not the objects.
struct zq_mvls_mod;
struct ZqDeleteModification {
    void operator()(zq_mvls_mod* modification) const;
};
using ZqModification = std::unique_ptr<zq_mvls_mod, ZqDeleteModification>;
ZqModification zq_mvls_solve_sym(zq_mvls* model);  ///< null when there is no solution
int zq_mvls_mod_set(zq_mvls_mod* modification, int symbol, const double* value);

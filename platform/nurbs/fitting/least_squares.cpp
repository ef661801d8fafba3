/*
 * Reshapes splines and surfaces by conditions on their control points, each written as a linear
 * form that ought to be zero. A model is built over the objects; while it is open, points can be
 * held or tied to each other. The first condition, zq_mvls_fix or solving closes it, and from then
 * on holding and tying are refused with -1. Conditions are hard without a weight and soft with
 * one. Solving yields a modification that depends on the equations' symbols, and applying it with
 * values for these is the last step.
 */
#include "nurbs/fitting/least_squares.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/bending_model.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;
using Object = BendingModel::Object;

// Shares the model, so it stays usable after the zq_mvls it came from is gone. `symbols` is
// sorted, and values[i + 1] belongs to symbols[i]; the leading 1 goes with the part of the
// solution that depends on no symbol.
struct zq_mvls_mod {
    std::shared_ptr<BendingModel> model;
    std::vector<double> solution;
    std::vector<int> symbols;
    std::vector<double> values;  ///< 1, then the symbols' coordinates
};

namespace {

// Null for a missing model as well as a wrong number. pointOf takes that null and answers -1, so
// callers need just one check at the end.
const Object* objectOf(const zq_mvls* model, int object) {
    if (!model || object < 0 || object >= static_cast<int>(model->model->objects.size())) return nullptr;
    return &model->model->objects[object];
}

/// The number of a control point; -1 outside.
int pointOf(const Object* o, int i, int j) {
    return o && i >= 0 && j >= 0 && i < o->countU && j < o->countV ? j * o->countU + i : -1;
}

/// Calls `visit` with each pair of neighbours along both directions, and whether it is along v.
template <class Visit>
void forNeighbours(const Object& o, int apart, Visit visit) {
    // The second argument for `visit` is the distance between neighbours in the numbering: 1 along
    // u, countU along v. So point + k * step stays inside the grid for each k up to `apart`.
    for (int j = 0; j < o.countV; ++j)
        for (int i = 0; i < o.countU; ++i) {
            const int point = j * o.countU + i;
            if (i + apart < o.countU) visit(point, 1);
            if (j + apart < o.countV) visit(point, o.countU);
        }
}

}  // namespace

// Objects

std::unique_ptr<zq_mvls> zq_mvls_obs(std::span<zq_ob* const> objects) {
    // The kind has to be known before the cast. A single unfit object refuses them all.
    const auto fits = [](const zq_ob* object) {
        if (!object) return false;
        if (object->kind == ZqKind::Spline) return isSound(static_cast<const zq_spline*>(object));
        return object->kind == ZqKind::Surface && isSound(static_cast<const zq_surface*>(object));
    };
    if (objects.empty() || !std::all_of(objects.begin(), objects.end(), fits)) return nullptr;
    return std::make_unique<zq_mvls>(zq_mvls{std::make_shared<BendingModel>(objects)});
}

std::unique_ptr<zq_mvls> zq_mvls_ob(zq_ob* object) {
    return zq_mvls_obs({&object, 1});
}

zq_ob* zq_mvls_aob(const zq_mvls* model, int object) {
    const Object* o = objectOf(model, object);
    return o ? o->record : nullptr;
}

// What moves

namespace {

int setHeld(zq_mvls* model, int object, int i, int j, bool held) {
    const Object* o = objectOf(model, object);
    const int point = pointOf(o, i, j);
    // The point is tested first: when it is valid, so is the model, which may then be asked.
    if (point < 0 || model->model->isClosed()) return -1;
    model->model->hold(*o, point, held);
    return 0;
}

int tiePeriodic(zq_mvls* model, const Object& o) {
    // The last `degree` points of a periodic direction repeat the first ones: with 5 spans and
    // degree 3, 5, 6 and 7 are tied to 0, 1 and 2. `step` leads to the next point along the
    // direction, `across` to the next line beside it, which is why the two swap their roles
    // between u and v.
    const auto tieRows = [&](int spans, int degree, int lines, int step, int across) {
        for (int line = 0; line < lines; ++line)
            for (int k = 0; k < degree; ++k)
                model->model->tie(o, line * across + (spans + k) * step, line * across + k * step);
    };
    if (o.spline) {
        if (o.spline->form == ZQ_FORM_PERIODIC) tieRows(o.spline->spans, o.spline->degree, 1, 1, 0);
        return 0;
    }
    const auto &u = o.surface->u, &v = o.surface->v;
    if (u.form == ZQ_FORM_PERIODIC) tieRows(u.spans, u.degree, o.countV, 1, o.countU);
    if (v.form == ZQ_FORM_PERIODIC) tieRows(v.spans, v.degree, o.countU, o.countU, 1);
    return 0;
}

}  // namespace

int zq_mvls_con_mvs(zq_mvls* model, int object) {
    const Object* o = objectOf(model, object);
    if (!o || model->model->isClosed()) return -1;
    for (int point = 0; point < o->countU * o->countV; ++point) model->model->hold(*o, point, true);
    return 0;
}
int zq_mvls_con_mx(zq_mvls* model, int object, int i, int j) {
    return setHeld(model, object, i, j, true);
}
int zq_mvls_var_mx(zq_mvls* model, int object, int i, int j) {
    return setHeld(model, object, i, j, false);
}

// Holds rows along the edges, counted in the order start of v, end of u, end of v, start of u.
// With 6 points along u, rows1 = 2 holds those with i = 4 and 5. Zero leaves an edge free.
int zq_mvls_con_srf_bnd_1(zq_mvls* model, int object, int rows0, int rows1, int rows2, int rows3) {
    const Object* o = objectOf(model, object);
    if (!o || !o->surface || model->model->isClosed()) return -1;
    for (int j = 0; j < o->countV; ++j)
        for (int i = 0; i < o->countU; ++i)
            if (j < rows0 || i >= o->countU - rows1 || j >= o->countV - rows2 || i < rows3)
                model->model->hold(*o, pointOf(o, i, j), true);
    return 0;
}

int zq_mvls_eq_mxi(zq_mvls* model, int object, int i, int other) {
    const Object* o = objectOf(model, object);
    const int a = pointOf(o, i, 0), b = pointOf(o, other, 0);
    if (a < 0 || b < 0 || a == b || model->model->isClosed()) return -1;
    model->model->tie(*o, a, b);
    return 0;
}

int zq_mvls_eq_wrap_bnd(zq_mvls* model, int object, int count) {
    const Object* o = objectOf(model, object);
    // The two groups must not overlap, or a point would be tied as well as tied to. Of 8 points
    // with count 3, the points 5, 6 and 7 follow 0, 1 and 2.
    if (!o || !o->spline || count < 1 || 2 * count > o->countU || model->model->isClosed()) return -1;
    for (int i = 0; i < count; ++i) model->model->tie(*o, o->countU - count + i, i);
    return 0;
}

int zq_mvls_eq_per(zq_mvls* model, int object) {
    const Object* o = objectOf(model, object);
    return o && !model->model->isClosed() ? tiePeriodic(model, *o) : -1;
}

int zq_mvls_eq_srf_form_pole(zq_mvls* model, int object) {
    const Object* o = objectOf(model, object);
    if (!o || !o->surface || model->model->isClosed()) return -1;
    const int lastU = o->countU - 1, lastV = o->countV - 1;
    // In a closed direction the last line of points follows the first. Periodic directions are
    // left to tiePeriodic at the end, as they repeat several lines.
    if (o->surface->u.form == ZQ_FORM_CLOSED)
        for (int j = 0; j <= lastV; ++j) model->model->tie(*o, pointOf(o, lastU, j), pointOf(o, 0, j));
    if (o->surface->v.form == ZQ_FORM_CLOSED)
        for (int i = 0; i <= lastU; ++i) model->model->tie(*o, pointOf(o, i, lastV), pointOf(o, i, 0));
    for (const int edge : {0, 1, 2, 3}) {
        if (!zq_q_srf_sing(o->surface, edge)) continue;
        // Edges 0 and 2 run along u, at the start and the end of v; 1 and 3 run along v, at the
        // end and the start of u. All points of an edge that has shrunk to a pole have to move as
        // one.
        const bool alongU = edge % 2 == 0, atEnd = edge == 1 || edge == 2;
        // Backwards the last one stands for all, and isn't replaced again.
        for (int k = alongU ? lastU : lastV; k > 0; --k) {
            const int line = atEnd ? (alongU ? lastV : lastU) : 0;
            alongU ? model->model->tie(*o, pointOf(o, k, line), pointOf(o, 0, line))
                   : model->model->tie(*o, pointOf(o, line, k), pointOf(o, line, 0));
        }
    }
    return tiePeriodic(model, *o);
}

// Ends the time for holding and tying. Calling it is optional, since conditions and solving close
// the model too.
int zq_mvls_fix(zq_mvls* model) {
    return model && model->model->close() ? 0 : -1;
}

// Conditions

namespace {

/// The forms of one condition; it is hard without a weight.
int submit(zq_mvls* model, std::vector<LinearForm>&& forms, const double* weight) {
    // A model has to be closed before it takes conditions. A dependent form doesn't stop those
    // after it: all are submitted, and the status tells that at least one was dependent.
    model->model->close();
    int status = 0;
    for (LinearForm& form : forms)
        if (weight)
            model->model->prefer(std::move(form), *weight);
        else if (model->model->require(std::move(form)) == BendingModel::Met::Dependent)
            status = ZQ_MVLS_DEPENDENT;
    return status;
}

/// A derivative in each coordinate; nothing when there is none.
std::vector<LinearForm> derivative(const zq_mvls* model, const ZqPlace& at) {
    // The shares of the control points are the same for each coordinate; just the indices differ.
    // With du and dv both 0 it is the place itself. The constants stay 0, so a form submitted as
    // it is asks for zero.
    const Object* o = objectOf(model, at.object);
    if (!o) return {};
    const auto shares = model->model->shares(*o, at.u, at.v, at.du, at.dv);
    if (shares.empty()) return {};
    std::vector<LinearForm> forms(o->dim);
    for (int c = 0; c < o->dim; ++c)
        for (const auto& [point, share] : shares)
            forms[c].terms.emplace_back(model->model->coordinate(*o, point, c), share);
    return forms;
}

// Takes over the terms alone; a constant is left to the caller. An index may occur more than once
// afterwards.
void add(LinearForm& to, const LinearForm& form, double factor) {
    for (const auto& [index, share] : form.terms) to.terms.emplace_back(index, factor * share);
}

/// The sum of components along vectors.
bool component(const zq_mvls* model, const ZqPlace& at, const double* along, LinearForm& form) {
    // Adds to what `form` already has, so that several places can share one condition. On failure
    // nothing has been added.
    const auto parts = derivative(model, at);
    if (parts.empty() || !qx::areFinite(along, parts.size())) return false;
    for (size_t c = 0; c < parts.size(); ++c) add(form, parts[c], along[c]);
    return true;
}

bool isWeight(double weight) {
    return weight >= 0 && std::isfinite(weight);
}

int equalTo(zq_mvls* model, const ZqPlace& at, const double* target, const double* weight) {
    auto forms = derivative(model, at);
    if (forms.empty() || !qx::areFinite(target, forms.size())) return -1;
    // A form is met when it is zero, so a target of 5 becomes a constant of -5.
    for (size_t c = 0; c < forms.size(); ++c) forms[c].constant = -target[c];
    return submit(model, std::move(forms), weight);
}

int perpendicular(zq_mvls* model, const ZqPlace& at, const double* normal, const double* weight) {
    const Object* o = objectOf(model, at.object);
    if (!o || !o->surface || o->dim != 3) return -1;
    // The normal is perpendicular to the surface when both first derivatives have no component
    // along it. Its length isn't evened out, so a longer normal makes a soft condition count more.
    std::vector<LinearForm> forms(2);
    if (!component(model, {at.object, at.u, at.v, 1, 0}, normal, forms[0]) ||
        !component(model, {at.object, at.u, at.v, 0, 1}, normal, forms[1]))
        return -1;
    return submit(model, std::move(forms), weight);
}

int submitEquation(zq_mvls* model, const ZqEquation& equation, const double* weight) {
    if (!model) return -1;
    std::vector<LinearForm> forms;
    // Adds a part to the equation, coordinate by coordinate. All parts need the same number of
    // coordinates; the first one sets it.
    const auto join = [&](const std::vector<LinearForm>& parts, double factor) {
        if (parts.empty() || !std::isfinite(factor) || (!forms.empty() && forms.size() != parts.size()))
            return false;
        forms.resize(parts.size());
        for (size_t c = 0; c < parts.size(); ++c) add(forms[c], parts[c], factor);
        return true;
    };
    for (const auto& [place, factor] : equation.derivatives)
        if (!join(derivative(model, place), factor)) return -1;
    for (const auto& [object, i, j, factor] : equation.controlPoints) {
        const Object* o = objectOf(model, object);
        const int point = pointOf(o, i, j);
        if (point < 0) return -1;
        std::vector<LinearForm> parts(o->dim);
        for (int c = 0; c < o->dim; ++c)
            parts[c].terms.emplace_back(model->model->coordinate(*o, point, c), 1.0);
        if (!join(parts, factor)) return -1;
    }
    if (forms.empty()) return -1;
    // Symbols are all checked before the first is introduced, so a refused equation leaves nothing
    // behind in the model. A factor of zero is refused because the start value is divided by it.
    for (const auto& [number, factor] : equation.symbols)
        if (number < 0 || factor == 0 || !std::isfinite(factor)) return -1;

    for (int c = 0; c < static_cast<int>(forms.size()); ++c) {
        // While nobody sets a symbol it is what the equation makes of it now.
        double sum = 0;
        // Taken before the symbols' own terms join the form. If the other terms now make 6 and the
        // only symbol has the factor -2, it starts at 3, since 6 - 2 * 3 = 0. Several symbols
        // aren't determined by one equation and start at 0.
        for (const auto& [index, share] : forms[c].terms) sum += share * model->model->present(index);
        for (const auto& [number, factor] : equation.symbols) {
            model->model->introduce(number, c, equation.symbols.size() == 1 ? -sum / factor : 0);
            // Each symbol has a block of kSymbolSize indices from kSymbols on, one for each
            // coordinate. zq_mvls_mod_set finds them again by the same sum.
            forms[c].terms.emplace_back(BendingModel::kSymbols + number * BendingModel::kSymbolSize + c,
                                        factor);
        }
    }
    return submit(model, std::move(forms), weight);
}

}  // namespace

int zq_mvls_sc_dp(zq_mvls* model, const ZqPlace& place, const double* target, double weight) {
    return isWeight(weight) ? equalTo(model, place, target, &weight) : -1;
}
int zq_mvls_hc_dp(zq_mvls* model, const ZqPlace& place, const double* target) {
    return equalTo(model, place, target, nullptr);
}

int zq_mvls_parallel_s(zq_mvls* model, const ZqPlace& place, const double* direction, double weight) {
    const auto parts = derivative(model, place);
    const int dim = static_cast<int>(parts.size());
    if (dim == 0 || !isWeight(weight) || !qx::areFinite(direction, dim)) return -1;
    std::vector<double> unit(direction, direction + dim);
    if (zq_V_unit_eps(unit.data(), dim, 0) != 0) return -1;
    // What is left of the derivative without its part along the direction
    std::vector<LinearForm> forms = parts;
    // Subtracts the projection onto the unit vector. For the direction (1, 0, 0) the first form
    // cancels out and the other two ask y and z to vanish. The sign of the derivative is left
    // open: pointing backwards is parallel too.
    for (int c = 0; c < dim; ++c)
        for (int k = 0; k < dim; ++k) add(forms[c], parts[k], -unit[c] * unit[k]);
    return submit(model, std::move(forms), &weight);
}

int zq_mvls_srf_N_s(zq_mvls* model, const ZqPlace& place, const double* normal, double weight) {
    return isWeight(weight) ? perpendicular(model, place, normal, &weight) : -1;
}
int zq_mvls_srf_N_h(zq_mvls* model, const ZqPlace& place, const double* normal) {
    return perpendicular(model, place, normal, nullptr);
}

int zq_mvls_sc_deq(zq_mvls* model, std::span<const ZqComponent> components, double sum, double weight) {
    // A single form for all components together: their sum is asked for, and none of them by
    // itself. As each one is a plain number, objects of different dimension may be mixed.
    std::vector<LinearForm> forms(1);
    if (components.empty() || !std::isfinite(sum) || !isWeight(weight)) return -1;
    for (const ZqComponent& part : components)
        if (!component(model, part.place, part.along, forms[0])) return -1;
    forms[0].constant = -sum;
    return submit(model, std::move(forms), &weight);
}

int zq_mvls_submit_hc(zq_mvls* model, const ZqEquation& equation) {
    return submitEquation(model, equation, nullptr);
}
int zq_mvls_submit_sc(zq_mvls* model, const ZqEquation& equation, double weight) {
    return isWeight(weight) ? submitEquation(model, equation, &weight) : -1;
}

namespace {

/// A form for each coordinate, or one along a direction.
std::vector<LinearForm> changeOf(const zq_mvls* model, std::span<const ZqEquation::ControlPoint> points,
                                 const double* along) {
    std::vector<LinearForm> forms;
    for (const auto& [object, i, j, factor] : points) {
        const Object* o = objectOf(model, object);
        const int point = pointOf(o, i, j);
        if (point < 0 || !std::isfinite(factor) || (along && !qx::areFinite(along, o->dim))) return {};
        forms.resize(along ? 1 : o->dim);
        for (int c = 0; c < o->dim; ++c) {
            LinearForm& form = forms[along ? 0 : c];
            const int index = model->model->coordinate(*o, point, c);
            const double share = along ? factor * along[c] : factor;
            form.terms.emplace_back(index, share);
            // With the present value taken off, the form measures the change and is zero as long
            // as nothing moves. Several points are summed: factors 1 and -1 keep the difference of
            // two points, while both may move together.
            form.constant -= share * model->model->present(index);
        }
    }
    return forms;
}

}  // namespace

int zq_mvls_hc_stay(zq_mvls* model, std::span<const ZqEquation::ControlPoint> points, const double* along) {
    constexpr double kNearlyKept = 0.01;  // others may keep it by themselves, but for what the shape is off
    auto forms = changeOf(model, points, along);
    if (forms.empty()) return -1;
    // Like a hard submit, but each form is required with kNearlyKept, which submit doesn't pass
    // on.
    model->model->close();
    int status = 0;
    for (LinearForm& form : forms)
        if (model->model->require(std::move(form), kNearlyKept) == BendingModel::Met::Dependent)
            status = ZQ_MVLS_DEPENDENT;
    return status;
}
int zq_mvls_sc_stay(zq_mvls* model, std::span<const ZqEquation::ControlPoint> points, double weight) {
    auto forms = changeOf(model, points, nullptr);
    return forms.empty() || !isWeight(weight) ? -1 : submit(model, std::move(forms), &weight);
}

// Smoothness

int zq_mvls_haze_same(zq_mvls* model, int object, double weight) {
    const Object* o = objectOf(model, object);
    if (!o || !isWeight(weight)) return -1;
    std::vector<LinearForm> forms;
    forNeighbours(*o, 1, [&](int point, int step) {
        for (int c = 0; c < o->dim; ++c) {
            const int a = model->model->coordinate(*o, point, c),
                      b = model->model->coordinate(*o, point + step, c);
            // Compares the changes of two neighbours, not their places: a - b minus the same
            // difference now. If both move by 2 the form stays zero, so moving the whole object
            // costs nothing, and bending or stretching it does.
            forms.push_back({{{a, 1}, {b, -1}}, model->model->present(b) - model->model->present(a)});
        }
    });
    return submit(model, std::move(forms), &weight);
}

int zq_mvls_haze_pgon(zq_mvls* model, int object, int order, double weight) {
    const Object* o = objectOf(model, object);
    if (!o || order < 1 || order > 3 || !isWeight(weight)) return -1;
    // Differences of neighbouring control points by order: the first draws them together, the
    // second makes the polygon straight and even, the third evens out its bends. Points at 0, 1
    // and 2 give 0 - 2 + 2 = 0 in the second. Unlike in zq_mvls_haze_same, the present shape has
    // no part in it.
    constexpr double factors[3][4] = {{1, -1}, {1, -2, 1}, {1, -3, 3, -1}};
    std::vector<LinearForm> forms;
    forNeighbours(*o, order, [&](int point, int step) {
        for (int c = 0; c < o->dim; ++c) {
            LinearForm form;
            for (int k = 0; k <= order; ++k)
                form.terms.emplace_back(model->model->coordinate(*o, point + k * step, c),
                                        factors[order - 1][k]);
            forms.push_back(std::move(form));
        }
    });
    return submit(model, std::move(forms), &weight);
}

namespace {

/// Places to sum an integral over a direction, whose length counts as 1.
struct Station {
    double at, share;
};
// Distributes Gauss points over the spans. Empty spans between repeated knots are left out. A
// share is relative to the whole domain: a span of length 1 in a domain of 10 passes on a tenth of
// each weight. The domain starts at knot degree - 1.
std::vector<Station> stations(const std::vector<double>& knots, int degree, int spans, int inSpan) {
    const auto gauss = gaussPoints(inSpan);
    const double* knot = knots.data() + degree - 1;
    std::vector<Station> result;
    for (int i = 0; i < spans; ++i) {
        const double length = knot[i + 1] - knot[i];
        for (size_t k = 0; k < gauss.size() && length > 0; ++k)
            result.push_back(
                {knot[i] + gauss[k].at * length, gauss[k].weight * length / (knot[spans] - knot[0])});
    }
    return result;
}

// The derivative has no constant, so the weight draws it towards zero.
int keepLow(zq_mvls* model, const ZqPlace& place, double weight) {
    return submit(model, derivative(model, place), &weight);
}

}  // namespace

int zq_haze_bs_smooth(zq_mvls* model, int object, double weight) {
    const Object* o = objectOf(model, object);
    if (!o || !o->spline || !isWeight(weight)) return -1;
    const zq_spline& s = *o->spline;
    // Makes the result independent of how long the domain is. Over twice the length the second
    // derivative is a quarter and its square a sixteenth, which 2 to the power 4 makes up for.
    const double scale = std::pow(s.end() - s.start(), 4);
    for (const auto& [t, share] : stations(s.knots, s.degree, s.spans, s.degree))
        keepLow(model, {object, t, 0, 2, 0}, weight * scale * share);
    return 0;
}

int zq_haze_srf_smooth(zq_mvls* model, int object, double weight) {
    const Object* o = objectOf(model, object);
    if (!o || !o->surface || !isWeight(weight)) return -1;
    const auto &u = o->surface->u, &v = o->surface->v;
    const double lengthU = u.end() - u.start(), lengthV = v.end() - v.start();
    // At least one place in each span, as degree 1 would otherwise give none, and the mixed
    // derivative may be there even then.
    const auto alongV = stations(v.knots, v.degree, v.spans, std::max(1, v.degree - 1));
    for (const auto& [atU, shareU] : stations(u.knots, u.degree, u.spans, std::max(1, u.degree - 1)))
        for (const auto& [atV, shareV] : alongV) {
            const double here = weight * shareU * shareV;
            keepLow(model, {object, atU, atV, 2, 0}, here * std::pow(lengthU, 4));
            // The mixed derivative counts twice, since it stands for both uv and vu in the sum of
            // squares. Each of the three is scaled by the lengths of the directions it is taken
            // in, as for curves.
            keepLow(model, {object, atU, atV, 1, 1}, 2 * here * std::pow(lengthU * lengthV, 2));
            keepLow(model, {object, atU, atV, 0, 2}, here * std::pow(lengthV, 4));
        }
    return 0;
}

std::vector<double> zq_haze_bs(const zq_spline* spline, int inSpan) {
    std::vector<double> places;
    if (!isSound(spline) || inSpan < 1) return places;
    // Gives just the places where the smoothness of a curve would be summed, without their shares;
    // nothing for an unsound spline or no places in a span.
    for (const Station& station : stations(spline->knots, spline->degree, spline->spans, inSpan))
        places.push_back(station.at);
    return places;
}

// Solving

ZqModification zq_mvls_solve_sym(zq_mvls* model) {
    if (!model) return nullptr;
    model->model->close();
    // The result is owned from the start, so it is freed when solving fails and null is returned.
    ZqModification result(new zq_mvls_mod{model->model, {}, {}, {}});
    if (!model->model->solve(result->solution, result->symbols)) return nullptr;
    result->values.resize(1 + result->symbols.size());
    result->values[0] = 1;
    // Until someone sets a symbol, it has the start value that submitEquation introduced, so the
    // modification can be applied right away.
    for (size_t i = 0; i < result->symbols.size(); ++i)
        result->values[i + 1] = model->model->symbolStart(result->symbols[i]);
    return result;
}

void ZqDeleteModification::operator()(zq_mvls_mod* modification) const {
    // Has to be done here, where the type is complete; elsewhere it may be known by name alone.
    delete modification;
}

int zq_mvls_mod_set(zq_mvls_mod* modification, int symbol, const double* value) {
    if (!modification || symbol < 0) return -1;
    const int first = BendingModel::kSymbols + symbol * BendingModel::kSymbolSize;
    auto& symbols = modification->symbols;
    // Needs `symbols` to be sorted. If it holds three coordinates of symbol 0 and then three of
    // symbol 1, symbol 1 is found at 3 to 6 and fills values[4] to values[6]. A symbol that
    // doesn't occur gives an empty range and -1.
    const auto from = std::lower_bound(symbols.begin(), symbols.end(), first);
    const auto to = std::lower_bound(from, symbols.end(), first + BendingModel::kSymbolSize);
    if (from == to || !qx::areFinite(value, to - from)) return -1;
    std::copy_n(value, to - from, modification->values.data() + 1 + (from - symbols.begin()));
    // Setting a value solves nothing anew: the solution is combined with the new values, while the
    // other symbols keep theirs. So it can be called repeatedly, as when something is dragged.
    modification->model->apply(modification->solution, symbols, modification->values);
    return 0;
}

// Solves and applies in one go, with the symbols at their start values. When there is no solution,
// nothing is applied.
int zq_mvls_solve(zq_mvls* model) {
    const ZqModification solution = zq_mvls_solve_sym(model);
    if (!solution) return -1;
    solution->model->apply(solution->solution, solution->symbols, solution->values);
    return 0;
}

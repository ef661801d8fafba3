// Hard conditions are solved for one unknown each, which then leaves the system; what stays is an ordinary least squares
// problem, for a sparse factorisation.
#include "nurbs/fitting/bending_model.h"

#include <Eigen/Dense>
#include <Eigen/Sparse>
#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/binomials.h"
#include "nurbs/surfaces/surface_knots.h"

namespace nurbs {

double* BendingModel::Object::cv(int point) const {
    // Points lie stride doubles apart, so a weight stored behind the coordinates is stepped over
    // with them. The cast comes before the product, which is then formed in size_t and not in int.
    return (spline ? spline->cvs.data() : surface->cvs.data()) + static_cast<size_t>(point) * stride;
}

BendingModel::BendingModel(std::span<zq_ob* const> given) {
    for (zq_ob* record : given) {
        // countV stays 1 for a curve, so loops over countU * countV serve both kinds. The size of
        // m_present so far becomes the first number: after a lone curve of 4 points in 3
        // dimensions the next object begins at 12.
        Object o{record, nullptr, nullptr, 0, 0, 0, 1, static_cast<int>(m_present.size())};
        if (record->kind == ZqKind::Spline) {
            o.spline = static_cast<zq_spline*>(record);
            o.dim = o.spline->dim, o.stride = o.spline->stride(), o.countU = o.spline->cvCount();
        } else {
            o.surface = static_cast<zq_surface*>(record);
            o.dim = o.surface->dim, o.stride = o.surface->stride();
            o.countU = o.surface->u.cvCount(), o.countV = o.surface->v.cvCount();
        }
        for (int point = 0; point < o.countU * o.countV; ++point) {
            const double* cv = o.cv(point);
            // Rational points are stored multiplied by their weight, but the unknowns are true
            // positions. The weights stay fixed, which keeps the conditions linear.
            const double weight = o.stride > o.dim ? cv[o.dim] : 1;
            for (int c = 0; c < o.dim; ++c) m_present.push_back(cv[c] / weight);
        }
        objects.push_back(o);
    }
    m_held.resize(m_present.size());
    m_solved.assign(m_present.size(), -1);
}

// Summing each share times its point's true position gives the derivative of order du along u and
// dv along v. A curve has an answer for dv = 0 alone; a parameter that isn't finite or an order
// outside 0 to kMaxOrder gives an empty list.
std::vector<PointShare> BendingModel::shares(const Object& o, double u, double v, int du, int dv) const {
    struct Row {
        int span = 0, count = 1;
        // Left untouched, a row is one function of value 1 at span 0. A curve leaves alongV so and
        // runs through the surface code unchanged.
        double table[(kMaxOrder + 1) * (kMaxDegree + 1)] = {1};
    };
    const auto rowOf = [](const std::vector<double>& knots, int degree, int spans, double t, int order,
                          Row& row) {
        if (!std::isfinite(t) || order < 0 || order > kMaxOrder) return false;
        // The domain begins at knots[degree - 1] and covers `spans` intervals; parameters outside
        // are taken to the nearer end. With degree 3 and 2 spans it is knots[2] to knots[4].
        t = std::clamp(t, knots[degree - 1], knots[degree - 1 + spans]);
        row.span = findSpan(knots.data(), degree, spans, t);
        row.count = degree + 1;
        basisDerivatives(knots.data(), degree, row.span, t, order, row.table);
        return true;
    };
    Row alongU, alongV;
    if (o.spline) {
        if (dv != 0 || !rowOf(o.spline->knots, o.spline->degree, o.spline->spans, u, du, alongU)) return {};
    } else if (!rowOf(o.surface->u.knots, o.surface->u.degree, o.surface->u.spans, u, du, alongU) ||
               !rowOf(o.surface->v.knots, o.surface->v.degree, o.surface->v.spans, v, dv, alongV)) {
        return {};
    }

    // Weighted functions are quotients; their derivatives need all those of lower order.
    const int nu = alongU.count, nv = alongV.count, count = nu * nv;
    // One list for each pair of orders, those along u running fastest. The loops go upwards, so
    // lower orders are already divided when a higher one uses them.
    std::vector<std::vector<double>> functions((du + 1) * (dv + 1));
    std::vector<double> sums(functions.size());
    for (int l = 0; l <= dv; ++l)
        for (int k = 0; k <= du; ++k) {
            const int at = l * (du + 1) + k;
            std::vector<double>& function = functions[at];
            function.resize(count);
            for (int b = 0; b < nv; ++b)
                for (int a = 0; a < nu; ++a) {
                    const int point = (alongV.span + b) * o.countU + alongU.span + a;
                    const double weight = o.stride > o.dim ? o.cv(point)[o.dim] : 1;
                    function[b * nu + a] = weight * alongU.table[k * nu + a] * alongV.table[l * nv + b];
                    sums[at] += function[b * nu + a];
                }
            if (o.stride == o.dim) continue;
            // The product rule for share times weight sum, solved for its highest derivative. With
            // du = 1 and dv = 0 only p = 1, q = 0 remains, giving (w B' - W' R) / W, where sums[1]
            // is W' and functions[0] is R.
            for (int q = 0; q <= l; ++q)
                for (int p = 0; p <= k; ++p) {
                    if (p + q == 0) continue;
                    const double factor = binomial(k, p) * binomial(l, q) * sums[q * (du + 1) + p];
                    const std::vector<double>& lower = functions[(l - q) * (du + 1) + k - p];
                    for (int i = 0; i < count; ++i) function[i] -= factor * lower[i];
                }
            for (double& share : function) share /= sums[0];
        }
    std::vector<PointShare> result;
    for (int b = 0; b < nv; ++b)
        for (int a = 0; a < nu; ++a)
            if (const double share = functions.back()[b * nu + a]; share != 0)
                result.push_back({(alongV.span + b) * o.countU + alongU.span + a, share});
    return result;
}

// What moves

void BendingModel::hold(const Object& object, int point, bool held) {
    // Holds have to be set before conditions are required: require() turns held coordinates into
    // constants of its forms and doesn't go over those again.
    std::fill_n(m_held.begin() + coordinate(object, point, 0), object.dim, held);
}

// Ties wait until here so that they meet the holds already set. They become conditions in the
// first call only; later calls just look for a free coordinate.
bool BendingModel::close() {
    if (!m_closed) {
        m_closed = true;
        // If one point of a tie is held, the other is solved to lie on it. If both are, require()
        // answers Dependent and neither moves.
        for (const auto& [object, point, other] : m_ties)
            for (int c = 0; c < object->dim; ++c)
                require({{{coordinate(*object, point, c), 1}, {coordinate(*object, other, c), -1}}, 0});
    }
    for (size_t i = 0; i < m_held.size(); ++i)
        if (!m_held[i] && m_solved[i] < 0) return true;
    return false;
}

// Conditions

namespace {

// Terms are appended unmerged, so an index can occur twice until collect() runs.
void add(LinearForm& to, const LinearForm& form, double factor) {
    for (const auto& [index, share] : form.terms) to.terms.emplace_back(index, factor * share);
    to.constant += factor * form.constant;
}

/// One term for each unknown, in ascending order.
void collect(LinearForm& form) {
    // Terms that cancel stay with a share of 0: (5, 1), (2, 3), (5, -1) becomes (2, 3), (5, 0).
    // The binary search in require() depends on the order made here.
    auto& terms = form.terms;
    std::sort(terms.begin(), terms.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    size_t kept = 0;
    for (size_t i = 0; i < terms.size(); ++i)
        if (kept > 0 && terms[kept - 1].first == terms[i].first)
            terms[kept - 1].second += terms[i].second;
        else
            terms[kept++] = terms[i];
    terms.resize(kept);
}

// Symbols are passed over because they can't be solved for. `at` is left alone when no unknown has
// a share other than zero.
double largest(const LinearForm& form, int* at = nullptr) {
    double most = 0;
    for (const auto& [index, share] : form.terms)
        if (index < BendingModel::kSymbols && std::abs(share) > most) {
            most = std::abs(share);
            if (at) *at = index;
        }
    return most;
}

}  // namespace

// One substitution is enough, since require() keeps the stored forms free of held and solved
// coordinates.
LinearForm BendingModel::reduced(const LinearForm& form) const {
    LinearForm result;
    result.constant = form.constant;
    for (const auto& [index, share] : form.terms) {
        if (index >= kSymbols)
            result.terms.emplace_back(index, share);
        else if (m_held[index])
            result.constant += share * m_present[index];
        else if (m_solved[index] >= 0)
            add(result, m_forms[m_solved[index]].second, share);
        else
            result.terms.emplace_back(index, share);
    }
    collect(result);
    return result;
}

// Solves the form for the unknown with the largest share, so that no factor of another unknown
// exceeds 1. From 2x - 4y + 6 = 0 it takes y and stores y = 0.5x + 1.5.
BendingModel::Met BendingModel::require(LinearForm form, double least) {
    const double asked = largest(form);
    form = reduced(form);
    int pivot = -1;
    const double left = largest(form, &pivot);
    // A form without unknowns ends here too, as 0 > 0 fails, so pivot is valid below. The constant
    // isn't looked at: a condition that contradicts earlier ones is also Dependent, and is
    // dropped.
    if (!(left > least * asked)) return Met::Dependent;

    LinearForm solved;
    solved.constant = -form.constant;
    double factor = 1;
    for (const auto& [index, share] : form.terms)
        index == pivot ? void(factor = 1 / share) : void(solved.terms.emplace_back(index, -share));
    // Scaling waits until the loop is over because the pivot may stand behind other terms.
    for (auto& term : solved.terms) term.second *= factor;
    solved.constant *= factor;

    // Earlier forms may still contain the new pivot. Replacing it there is what lets reduced() and
    // apply() substitute just once, in whatever order the forms stand.
    for (auto& [index, other] : m_forms) {
        const auto at = std::lower_bound(other.terms.begin(), other.terms.end(), pivot,
                                         [](const auto& term, int i) { return term.first < i; });
        if (at == other.terms.end() || at->first != pivot) continue;
        const double share = at->second;
        other.terms.erase(at);
        add(other, solved, share);
        collect(other);
    }
    m_solved[pivot] = static_cast<int>(m_forms.size());
    m_forms.emplace_back(pivot, std::move(solved));
    return Met::Yes;
}

// The form is kept as given and reduced in solve(), so conditions required later still count.
// Weights that aren't positive are dropped, as solve() takes their root.
void BendingModel::prefer(LinearForm form, double weight) {
    if (weight > 0) m_preferences.push_back({std::move(form), weight});
}

// The first value given for a coordinate stays. c has to be below kSymbolSize, or it would run
// into the next symbol: symbol 2 with c = 1 is kSymbols + 9.
void BendingModel::introduce(int symbol, int c, double value) {
    const int index = kSymbols + symbol * kSymbolSize + c;
    for (const auto& known : m_symbols)
        if (known.first == index) return;
    m_symbols.emplace_back(index, value);
}

// Takes the full number, kSymbols included, and gives 0 for one that was not introduced.
double BendingModel::symbolStart(int index) const {
    for (const auto& [symbol, value] : m_symbols)
        if (symbol == index) return value;
    return 0;
}

// Solving

bool BendingModel::solve(std::vector<double>& found, std::vector<int>& symbols) const {
    // Free coordinates get consecutive rows in ascending order; apply() counts them off the same
    // way.
    std::vector<int> place(m_present.size(), -1);
    int free = 0;
    for (size_t i = 0; i < place.size(); ++i)
        if (!m_held[i] && m_solved[i] < 0) place[i] = free++;
    symbols.clear();
    for (const auto& [symbol, value] : m_symbols) symbols.push_back(symbol);
    std::sort(symbols.begin(), symbols.end());
    const int columns = 1 + static_cast<int>(symbols.size());
    // Eigen's default order is by columns, so the map below writes straight into `found`, one
    // column after the other.
    found.assign(static_cast<size_t>(free) * columns, 0);
    if (free == 0) return true;
    Eigen::Map<Eigen::MatrixXd> solution(found.data(), free, columns);

    std::vector<Eigen::Triplet<double>> left, right;
    int rows = 0;
    double scale = 0;
    for (const auto& [given, weight] : m_preferences) {
        const LinearForm form = reduced(given);
        // Conditions have already settled such a form, so no free coordinate can change it.
        if (largest(form) == 0) continue;
        const double root = std::sqrt(weight);
        for (const auto& [index, share] : form.terms) {
            if (index < kSymbols) {
                left.emplace_back(rows, place[index], root * share);
                // Adds up the diagonal of the normal matrix; divided by the number of free
                // coordinates it gives their mean.
                scale += weight * share * share;
            } else {
                const auto column = std::lower_bound(symbols.begin(), symbols.end(), index) - symbols.begin();
                right.emplace_back(rows, 1 + static_cast<int>(column), -root * share);
            }
        }
        // Column 0 takes the constant with its sign turned. The row number goes up only here,
        // after all terms of the form are in.
        right.emplace_back(rows++, 0, -root * form.constant);
    }
    Eigen::SparseMatrix<double> matrix(rows, free), wanted(rows, columns);
    matrix.setFromTriplets(left.begin(), left.end());
    wanted.setFromTriplets(right.begin(), right.end());
    const Eigen::SparseMatrix<double> squares = matrix.transpose() * matrix;
    Eigen::SparseMatrix<double> stay(free, free);

    // What nothing is asked of stays where it is. That hold is taken back where something is asked, by solving for what it
    // left of it.
    constexpr double kStay = 1e-10;
    stay.setIdentity();
    // The hold is relative to the mean diagonal: a scale of 300 over 3 coordinates gives 1e-8.
    // Without preferences the matrix is the identity, and everything stays.
    stay *= scale > 0 ? kStay * scale / free : 1;
    const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(squares + stay);
    if (solver.info() != Eigen::Success) return false;
    for (size_t i = 0; i < place.size(); ++i)
        if (place[i] >= 0) solution(place[i], 0) = m_present[i];
    // Corrections come from the remaining error alone, so directions that no preference touches
    // keep their start. Where a preference is as weak as the hold, each round halves the error,
    // leaving a sixteenth after four.
    for (int round = 0; round < 4; ++round) {
        const Eigen::MatrixXd missing = wanted - matrix * solution;
        solution += solver.solve(matrix.transpose() * missing);
    }
    return solution.allFinite();
}

// `symbols` has to be the sorted list from solve(), and `values` one longer, beginning with 1. No
// hold or condition may be added between the two calls, or the rows no longer match.
void BendingModel::apply(const std::vector<double>& solution, const std::vector<int>& symbols,
                         const std::vector<double>& values) const {
    // Starting from the first positions each time keeps repeated calls from adding up.
    std::vector<double> now = m_present;
    const auto columns = static_cast<Eigen::Index>(values.size());
    const Eigen::Index rows = static_cast<Eigen::Index>(solution.size()) / columns;
    const Eigen::VectorXd free = Eigen::Map<const Eigen::MatrixXd>(solution.data(), rows, columns) *
                                 Eigen::Map<const Eigen::VectorXd>(values.data(), columns);
    Eigen::Index next = 0;
    for (size_t i = 0; i < now.size(); ++i)
        if (!m_held[i] && m_solved[i] < 0) now[i] = free[next++];
    // Solved coordinates follow last, as their forms read the free ones set above.
    for (const auto& [index, form] : m_forms) {
        double value = form.constant;
        for (const auto& [term, share] : form.terms) {
            const double part =
                term < kSymbols
                    ? now[term]
                    : values[1 + (std::lower_bound(symbols.begin(), symbols.end(), term) - symbols.begin())];
            value += share * part;
        }
        now[index] = value;
    }
    for (const Object& o : objects) {
        for (int point = 0; point < o.countU * o.countV; ++point) {
            double* cv = o.cv(point);
            // The stored weight is left as it is and multiplied back in, undoing the division in
            // the constructor.
            const double weight = o.stride > o.dim ? cv[o.dim] : 1;
            for (int c = 0; c < o.dim; ++c) cv[c] = weight * now[coordinate(o, point, c)];
        }
        zq_boxdel(o.record);
    }
}

}  // namespace nurbs

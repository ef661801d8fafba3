/*
 * Cuts splines into Bezier pieces and changes single pieces between control points and
 * coefficients of powers. A whole spline is cut in place by raising its inner knots, while a
 * single span is copied out with just the knots and points that shape it. The field `type` tells
 * which of the two bases a piece is in; the conversions and the evaluation check it first and
 * return -1 for the wrong one. So a span goes through zq_bs_sp_to_pow, or the two steps it joins,
 * before zq_eval_pow can take it.
 */
#include "nurbs/curves/bezier.h"

#include <algorithm>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/binomials.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"

using namespace nurbs;

zq_spline* zq_bld_bs_Bez(int dim, int degree, int rational) {
    zq_spline* piece = zq_bld_bs_kn(dim, nullptr, nullptr, 0, degree, 1, rational, ZQ_FORM_OPEN, 1);
    for (int i = 0; piece && rational && i <= degree; ++i) piece->cv(i)[dim] = 1;
    return piece;
}

zq_spline* zq_Bez_get(int degree, int rational, int form, int dim) {
    zq_spline* piece = zq_bld_bs_Bez(dim, degree, rational);
    if (piece) piece->form = static_cast<ZqForm>(std::clamp(form, -1, 2));
    return piece;
}

void zq_Bez_ret(zq_spline** piece) {
    zq_delete(piece);
}

int zq_bs_Bez_spans(zq_spline* spline) {
    if (!isSound(spline) || zq_bs_mek(spline, 0) != 0) return -1;
    // Control nodes are told of each knot; without any, one pass over all knots does.
    if (spline->nodes || spline->form == ZQ_FORM_PERIODIC) {
        // The loop runs over a copy, since adding knots changes the spline's own vector.
        for (const double t : std::vector<double>(spline->knots))
            if (zq_bs_add_kn_eps(t, spline->degree, spline, 0) < 0) return -1;
        return 0;
    }
    Polygon p = polygonOf(*spline);
    std::vector<double> missing;
    // A knot that occurs once in degree 3 is listed twice more; one that is already m-fold adds
    // nothing.
    for (const double t : innerKnots(p, 0))
        missing.insert(missing.end(), std::max(0, p.degree - multiplicity(p, t, 0)), t);
    insertKnots(p, missing);
    setPolygon(*spline, std::move(p));
    return 0;
}

int zq_bs_sp_to_Bez(const zq_spline* spline, int span, zq_spline* piece) {
    if (!isSound(spline) || !piece || piece == spline || span < 0 || span >= spline->spans) return -1;
    const int m = spline->degree;
    const double from = spline->knots[m - 1 + span], to = spline->knots[m + span];
    if (!(from < to)) return -1;
    // Only the points and knots of this span matter.
    Polygon p{m, 1, spline->stride(), {}, {}};
    // For degree 3, span 1 lies between knots[3] and knots[4]; it takes knots 1 to 6 and points 1
    // to 4. Clamping then makes the two middle knots the ends.
    p.knots.assign(spline->knots.begin() + span, spline->knots.begin() + span + 2 * m);
    p.cvs.assign(spline->cv(span), spline->cv(span + m + 1));
    clampStart(p);
    clampEnd(p);
    piece->type = 0;
    piece->dim = spline->dim;
    piece->rational = spline->rational;
    piece->form = ZQ_FORM_OPEN;
    setPolygon(*piece, std::move(p));
    return 0;
}

int zq_bs_sp_to_pow(const zq_spline* spline, int span, zq_spline* piece) {
    return zq_bs_sp_to_Bez(spline, span, piece) == 0 ? zq_bs_Bez_to_pow(piece) : -1;
}

namespace {

bool isPiece(const zq_spline* piece, bool powers) {
    return isSound(piece) && piece->spans == 1 && (piece->type >= ZQ_POWER) == powers;
}

}  // namespace

// The k-th coefficient is the k-th difference of the points times n over k; the way back adds the differences up.
int zq_bs_Bez_to_pow(zq_spline* piece) {
    if (!isPiece(piece, false)) return -1;
    const int m = piece->degree, size = piece->stride();
    // i runs downwards so that cv(i - 1) still holds the last round's value. {1, 2, 4} becomes {1,
    // 1, 1}, and with the binomials 1, 2, 1 it is 1 + 2s + s^2.
    for (int k = 1; k <= m; ++k)
        for (int i = m; i >= k; --i)
            for (int c = 0; c < size; ++c) piece->cv(i)[c] -= piece->cv(i - 1)[c];
    for (int k = 0; k <= m; ++k)
        for (int c = 0; c < size; ++c) piece->cv(k)[c] *= binomial(m, k);
    piece->type = piece->rational ? ZQ_POWER_RATIONAL : ZQ_POWER;
    zq_boxdel(piece);
    return 0;
}

int zq_bs_pow_to_Bez(zq_spline* piece) {
    if (!isPiece(piece, true)) return -1;
    const int m = piece->degree, size = piece->stride();
    for (int k = 0; k <= m; ++k)
        for (int c = 0; c < size; ++c) piece->cv(k)[c] /= binomial(m, k);
    // The exact reverse, so k falls and i rises: {1, 1, 1} becomes {1, 1, 2}, then {1, 2, 4}.
    for (int k = m; k >= 1; --k)
        for (int i = k; i <= m; ++i)
            for (int c = 0; c < size; ++c) piece->cv(i)[c] += piece->cv(i - 1)[c];
    piece->type = 0;
    zq_boxdel(piece);
    return 0;
}

int zq_eval_pow(double s, const zq_spline* piece, int order, double* out) {
    if (!isPiece(piece, true) || !out || order < 0 || order > kMaxOrder || !std::isfinite(s)) return -1;
    const int m = piece->degree, size = piece->stride();
    // Room for four coordinates and a weight in each order.
    double sums[(kMaxOrder + 1) * 5] = {};
    for (int i = m; i >= 0; --i)
        for (int c = 0; c < size; ++c) {
            // Horner's scheme for the derivatives too: (q s + c)^(k) = q^(k) s + k q^(k-1). k
            // falls so that the lower order is still the old one. 1 + 2s + s^2 at 1 gives 4 and
            // the slope 4.
            for (int k = order; k > 0; --k)
                sums[k * size + c] = sums[k * size + c] * s + k * sums[(k - 1) * size + c];
            sums[c] = sums[c] * s + piece->cv(i)[c];
        }
    if (piece->rational > 0)
        divideByWeight(sums, order, piece->dim, out);
    else
        std::copy_n(sums, (order + 1) * size, out);
    return 0;
}

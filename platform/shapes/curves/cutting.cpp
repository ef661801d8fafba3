#include "shapes/curves/cutting.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/boxes.h"
#include "nurbs/faces/faces.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Vector;

namespace {

ZqOwned<zq_curve> curveOf(ZqOwned<zq_spline> spline) {
    return ZqOwned<zq_curve>(zq_crv_bs(spline.release()));
}

/// As it looks along a direction: onto the plane through the origin.
ZqOwned<zq_spline> flattened(const zq_spline& curve, const Vector* view) {
    ZqOwned<zq_spline> copy(zq_copy(&curve));
    Vector along = view ? *view : Vector();
    if (!along.normalize()) return copy;
    for (int i = 0; i < copy->cvCount(); ++i) {  // weighted points just as others
        double* cv = copy->cv(i);
        const Vector flat = Vector(cv) - dot(Vector(cv), along) * along;
        std::copy_n(flat.data(), 3, cv);
    }
    zq_boxdel(copy.get());
    return copy;
}

void addCutsByCurve(const zq_spline& curve, const zq_spline& other, const Vector* view, double tolerance,
                    std::vector<double>& cuts) {
    const ZqOwned<zq_curve> a = curveOf(flattened(curve, view)), b = curveOf(flattened(other, view));
    const auto header = zq_bld_ccxh_eps(a.get(), b.get(), tolerance);
    if (!header || zq_x_crv_crv_eps(header.get()) != 0) return;
    for (const zq_ccxd& hit : header->hits) {
        cuts.push_back(hit.t1);
        if (hit.overlap) cuts.push_back(hit.end1);
    }
}

void addCutsBySurface(const zq_spline& curve, const zq_surface& surface, const zq_face* faces,
                      double tolerance, std::vector<double>& cuts) {
    const ZqOwned<zq_curve> whole = curveOf(ZqOwned<zq_spline>(zq_copy(&curve)));
    const auto header = zq_bld_csxh_eps(whole.get(), &surface, tolerance);
    if (!header || zq_x_crv_srf_eps(header.get()) != 0) return;
    const auto isThere = [&](const double* uv) {
        return !faces || ZQI_isParameterValueActive(faces, uv[0], uv[1]);
    };
    for (const zq_csxd& hit : header->hits) {
        if (isThere(hit.uv)) cuts.push_back(hit.t);
        if (hit.overlap && isThere(hit.endUv)) cuts.push_back(hit.end);
    }
}

/// Ascending, each place once.
std::vector<double> cutsBy(const zq_spline& curve, const CurveCutter& cutter, const Vector* view,
                           double tolerance) {
    std::vector<double> cuts;
    if (cutter.curve) addCutsByCurve(curve, *cutter.curve, view, tolerance, cuts);
    if (cutter.surface) addCutsBySurface(curve, *cutter.surface, cutter.faces, tolerance, cuts);
    if (cutter.plane) {
        const qxLinear::Plane& plane = *cutter.plane;
        zq_mmbox box = *zq_box(&curve);
        const double margin = zq_v_dist(box.min, box.max, 3);  // straight curves have flat ones
        for (int c = 0; c < 3; ++c) box.min[c] -= margin, box.max[c] += margin;
        const ZqOwned<zq_surface> sheet(zq_srf_ipl(plane.point().data(), plane.normal().data(), &box));
        if (sheet) addCutsBySurface(curve, *sheet, nullptr, tolerance, cuts);
    }
    std::ranges::sort(cuts);
    const double least = qxLinear::epsilonTol * (curve.end() - curve.start());
    cuts.erase(std::unique(cuts.begin(), cuts.end(), [=](double a, double b) { return b - a <= least; }),
               cuts.end());
    return cuts;
}

}  // namespace

CurveCuts::CurveCuts(const zq_spline& curve, std::span<const CurveCutter> cutters, const Vector* view,
                     double tolerance)
    : m_start(curve.start()), m_end(curve.end()) {
    const double least = qxLinear::epsilonTol * (m_end - m_start);
    std::vector<std::pair<double, CurveCut>> all{{m_start, {}}};
    for (const CurveCutter& cutter : cutters) {
        m_cuts.push_back(cutsBy(curve, cutter, view, tolerance));
        for (int i = 0; i < int(m_cuts.back().size()); ++i)
            if (const double t = m_cuts.back()[i]; t > m_start + least && t < m_end - least)
                all.push_back({t, {int(m_cuts.size()) - 1, i}});
    }
    std::ranges::stable_sort(all, {}, [](const auto& each) { return each.first; });
    all.push_back({m_end, {CurveCut::kEnd}});
    for (size_t i = 1, last = 0; i < all.size(); ++i) {
        if (all[i].first - all[last].first <= least) continue;
        m_pieces.push_back({all[last].second, all[i].second});
        last = i;
    }
}

bool CurveCuts::isCut() const {
    return std::ranges::any_of(m_cuts, [](const std::vector<double>& its) { return !its.empty(); });
}

double CurveCuts::parameterOf(const CurveCut& cut) const {
    if (cut.cutter == CurveCut::kStart) return m_start;
    if (cut.cutter == CurveCut::kEnd) return m_end;
    const bool isThere = cut.cutter >= 0 && size_t(cut.cutter) < m_cuts.size() && cut.number >= 0 &&
                         size_t(cut.number) < m_cuts[cut.cutter].size();
    return isThere ? m_cuts[cut.cutter][cut.number] : NAN;
}

std::optional<CurveStretch> CurveCuts::find(const CurvePiece& piece) const {
    const CurveStretch stretch{parameterOf(piece.from), parameterOf(piece.to)};
    const double least = qxLinear::epsilonTol * (m_end - m_start);
    return stretch.to - stretch.from > least ? std::optional(stretch) : std::nullopt;
}

CurvePiece CurveCuts::pieceAt(double share) const {
    const double t = std::lerp(m_start, m_end, share);
    const auto holds = [=, this](const CurvePiece& piece) { return parameterOf(piece.to) >= t; };
    const auto found = std::ranges::find_if(m_pieces, holds);
    return found == m_pieces.end() ? m_pieces.back() : *found;
}

std::vector<std::optional<CurveStretch>> MC_without_overlaps(
    std::vector<std::optional<CurveStretch>> stretches) {
    const auto contains = [](const CurveStretch& a, const CurveStretch& b) {
        const double least = qxLinear::epsilonTol * (a.to - a.from);
        return a.from <= b.from + least && a.to >= b.to - least;
    };
    for (size_t i = 0; i < stretches.size(); ++i)
        for (size_t j = i + 1; j < stretches.size(); ++j) {
            if (!stretches[i] || !stretches[j]) continue;
            CurveStretch &a = *stretches[i], &b = *stretches[j];
            if (contains(a, b)) {
                stretches[j].reset();
            } else if (contains(b, a)) {
                stretches[i].reset();
            } else if (a.from < b.to && b.from < a.to) {
                CurveStretch &first = a.from < b.from ? a : b, &second = a.from < b.from ? b : a;
                first.to = std::exchange(second.from, first.to);
            }
        }
    return stretches;
}

#include "shapes/networks/drawn_curve.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/even_curves.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

bool isClosed(const zq_spline& curve, double tolerance) {
    double start[3], end[3];
    return zq_eval_bs_0(curve.start(), &curve, start) == 0 && zq_eval_bs_0(curve.end(), &curve, end) == 0 &&
           distance(Point(start), Point(end)) <= tolerance;
}

namespace {

bool runsOnAtItsEnd(const zq_spline& curve, double tolerance) {
    double P[3], start[3], end[3];
    constexpr double kCosine = 1 - 1e-8;
    return curve.form == ZQ_FORM_PERIODIC ||
           (isClosed(curve, tolerance) && zq_eval1_0tk(curve.start(), &curve, 1, P, start) == 0 &&
            zq_eval1_0tk(curve.end(), &curve, -1, P, end) == 0 &&
            dot(Vector(start), Vector(end)) > kCosine * Vector(start).length() * Vector(end).length());
}

/// Curves on surfaces may be off by the gap. Small faces between them would leave their neighbours at an angle: there they get closer.
class OnNeighbour {
 public:
    OnNeighbour(const Source& source, double gap) : m_gap(gap) {
        if (!source.neighbour || exactGap(gap, *source.curve) >= gap) return;
        m_neighbours = source.nextNeighbours, m_neighbours.push_back(source.neighbour);
        for (const zq_surface* its : m_neighbours) m_searches.emplace_back(its);
    }
    bool operator()(double* place) const {
        double least = m_gap;
        Point foot(place);
        for (size_t i = 0; i < m_searches.size(); ++i)
            if (nurbs::SurfacePoint nearest;
                m_searches[i].closest(place, nearest) && nearest.distance <= least) {
                least = nearest.distance;
                zq_eval_srf_0(nearest.u, nearest.v, m_neighbours[i], foot.data());
            }
        std::copy_n(foot.data(), 3, place);
        return true;
    }

 private:
    std::vector<const zq_surface*> m_neighbours;
    std::vector<nurbs::SurfaceSearch> m_searches;
    double m_gap;
};

/// As where a ring begins with a line that ends an arc.
bool bendLeapsAtItsEnd(const zq_spline& curve) {
    constexpr double kLeap = 0.3;
    Vector bends[2];
    for (const int end : {0, 1}) {
        const auto d = derivativesAt(curve, end ? curve.end() : curve.start());
        bends[end] = cross(d[1], d[2]) / std::pow(d[1].length(), 3);
    }
    return (bends[0] - bends[1]).length() > kLeap * (bends[0].length() + bends[1].length());
}
/// Of the stretches between these places from 0 to 1.
double middleOfLongest(std::vector<double> joints) {
    joints.push_back(1);
    double middle = 0, longest = 0, before = 0;
    for (const double joint : joints) {
        if (joint - before > longest) longest = joint - before, middle = (before + joint) / 2;
        before = joint;
    }
    return middle;
}

/// Curves of the scene have weights, but hardly ever different ones.
bool isPolynomial(const zq_spline& curve) {
    constexpr double kNothing = 1e-12;
    for (int i = 1; i < curve.cvCount(); ++i)
        if (std::abs(curve.weight(i) - curve.weight(0)) > kNothing * curve.weight(0)) return false;
    return true;
}

/// As where control points lie in one place.
bool stopsAtAnEnd(const zq_spline& curve, double length) {
    constexpr double kStill = 1e-6;
    return std::ranges::any_of(std::array{curve.start(), curve.end()}, [&](double end) {
        return derivativesAt(curve, end)[1].length() * (curve.end() - curve.start()) < kStill * length;
    });
}

}  // namespace

/// Third derivatives leap at a cubic's knots, and the fields with them. Fields are calmest at an even speed. But round a wing's nose a
/// curve has to be slow: then it takes far more spans, and goes as it was drawn, unless it stops at an end. A circle's speed leaps where
/// its arcs meet. A ring that is drawn with a slit, as wide as the gap at most, closes. Where its bend leaps at its beginning it is fitted
/// from elsewhere on.
DrawnCurve::DrawnCurve(const Source& source, double tolerance, double gap)
    : quintic(zq_bs_copy(source.curve)),
      m_place([curve = source.curve](double t, double* out) { return zq_eval_bs_0(t, curve, out) == 0; }) {
    const zq_spline& curve = *source.curve;
    constexpr double kEven = 1e-6;  // what is left of its waves would take knots to follow
    const EvenSpeed speed(curve, kEven);
    if (!(speed.length() > 0)) return;
    nurbs::FittedFunction function;
    function.periodic = runsOnAtItsEnd(curve, gap);
    function.isSameBackwards = !function.periodic;
    Vector slit;
    if (function.periodic && curve.form != ZQ_FORM_PERIODIC)
        slit = derivativesAt(curve, curve.start())[0] - derivativesAt(curve, curve.end())[0];
    const auto settle = std::make_shared<const OnNeighbour>(source, gap);
    function.degree = 5;
    const bool beginsElsewhere = function.periodic && bendLeapsAtItsEnd(curve);
    double first = 0;
    /// `parameterAt` tells the curve's parameter at a share of it.
    const auto placeBy = [&](std::function<double(double)> parameterAt) -> PlaceAt {
        return
            [&curve, slit, settle, first, parameterAt = std::move(parameterAt)](double share, double* out) {
                share += share + first > 1 ? first - 1 : first;
                if (zq_eval_bs_0(parameterAt(share), &curve, out) != 0) return false;
                for (int c = 0; c < 3; ++c) out[c] += (share - 0.5) * slit[c];
                return (*settle)(out);
            };
    };
    const auto fitted = [&](std::vector<double> joints, std::function<double(double)> parameterAt) {
        // Towards an end where a bend grows endlessly, fitted curves have ever shorter spans: rounding would take their joints for corners.
        const double near = 10 * gap / speed.length();
        std::erase_if(joints, [=](double at) { return std::min(at, 1 - at) < near; });
        first = beginsElsewhere ? middleOfLongest(joints) : 0;
        if (beginsElsewhere) joints.push_back(0);
        for (double& joint : joints) joint -= joint < first ? first - 1 : first;
        function.joints = std::move(joints);
        function.value = placeBy(std::move(parameterAt));
        constexpr int kMostSpans = 400;
        return nurbs::fitFunction(function, tolerance, kMostSpans);
    };
    std::vector<double> joints;
    for (const double way : speed.joints()) joints.push_back(way / speed.length());
    constexpr int kFarMore = 2, kFew = 8;
    auto found =
        fitted(std::move(joints), [&](double share) { return speed.parameterAt(share * speed.length()); });
    // Sides that were drawn alike are so only if their places are, wherever their curves begin.
    constexpr double kExact = 1e-8;
    const auto exact = std::make_shared<const EvenSpeed>(curve, kExact);
    PlaceAt place = placeBy([exact](double share) { return exact->parameterAt(share * exact->length()); });
    if (isPolynomial(curve) && !stopsAtAnEnd(curve, speed.length()) && (!found || found->spans > kFew)) {
        joints.clear();
        for (const Crossing& its : breaksOf(curve)) joints.push_back(its.share);
        auto asDrawn = fitted(std::move(joints), [&curve](double share) {
            return std::lerp(curve.start(), curve.end(), share);
        });
        if (asDrawn && (!found || kFarMore * asDrawn->spans <= found->spans))
            found = std::move(asDrawn), place = function.value;
    }
    if (!found) return;
    quintic.reset(nurbs::asSpline(std::move(*found), function.periodic));
    m_place = std::move(place);
}

std::shared_ptr<const zq_spline> lightened(ZqOwned<zq_spline> piece, double tolerance, PlaceAt place) {
    nurbs::FittedFunction function;
    function.value = std::move(place);
    if (!function.value)
        function.value = [&](double t, double* out) { return zq_eval_bs_0(t, piece.get(), out) == 0; };
    function.from = piece->start(), function.to = piece->end();
    function.degree = 5, function.isSameBackwards = true;
    for (const Crossing& its : breaksOf(*piece))
        function.joints.push_back(std::lerp(function.from, function.to, its.share));
    Vector ways[2];
    for (const bool atEnd : {false, true}) {
        const double end = atEnd ? function.to : function.from;
        double room = function.to - function.from;  // up to where derivatives may leap
        for (const double joint : function.joints) room = std::min(room, std::abs(joint - end));
        constexpr double kStep = 1e-3, kFactors[] = {-25. / 12, 4, -3, 4. / 3, -1. / 4};
        const double step = (atEnd ? -kStep : kStep) * room;
        for (int i = 0; i < 5; ++i) {
            Vector at;
            if (function.value(end + i * step, at.data())) ways[atEnd] += kFactors[i] / step * at;
        }
    }
    function.startDerivative = ways[0].data(), function.endDerivative = ways[1].data();
    if (auto light = nurbs::fitFunction(function, tolerance, 2 * piece->spans))
        piece.reset(nurbs::asSpline(std::move(*light)));
    for (int degree = 5; degree <= 7; ++degree) {
        ZqOwned<zq_spline> light;
        if (fitEvenly(*piece, degree, 1, light) <= tolerance)
            return std::shared_ptr<const zq_spline>(light.release(), ZqDelete());
    }
    return std::shared_ptr<const zq_spline>(piece.release(), ZqDelete());
}

}  // namespace curvenet

// Round edges are woven as their lines lead them. Where they end at a floor, a wall or a brim, they run out into that.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Bends a surface into the tangent planes of the calm face beside it, along a whole side.
class RunningOut {
 public:
    using NormalAt = std::function<Vector(const Point& place, const Vector& along)>;

    RunningOut(const Face& face, int edge) : m_surface(zq_srf_copy(face.woven.get())) {
        const auto side = std::ranges::find_if(face.sides, [=](const Side& its) {
            return std::ranges::any_of(its.parts, [=](const Part& part) { return part.edge == edge; });
        });
        const auto number = side - face.sides.begin();
        m_isAcrossU = number % 2 == 1, m_isAtEnd = number == 1 || number == 2;
    }

    /// The largest angle at which it leaves that face.
    double leaves(const NormalAt& normalAt) const {
        constexpr int kSteps = 16;
        double most = 0;
        for (int k = 0; k <= kSteps; ++k) {
            const Place place = placeAt(double(k) / kSteps, 0);
            most = std::max(most, std::abs(dot(unit(place.out), normalAt(place.at, place.along))));
        }
        return most;
    }
    /// What rises out of that face fades on the way on which the surface bends: a wall above that stays.
    ZqOwned<zq_surface> run(const NormalAt& normalAt) {
        constexpr int kTimes = 4;  // each leaves a tenth
        const double bends = bendsUpTo();
        std::vector<double> fading(across().cvCount());
        for (int row = 1; row < std::ssize(fading); ++row) {
            const double way = std::abs(m_isAtEnd - middleOf(across(), rowFrom(row)));
            fading[row] = row == 1 ? way : way * std::pow(std::max(0., 1 - way / bends), 2);
        }
        for (int again = 0; again < kTimes; ++again) {
            std::vector<Vector> rises;
            for (int k = 0; k < along().cvCount(); ++k) {
                const Place place = placeAt(middleOf(along(), k), 0);
                const Vector up = normalAt(place.at, place.along);
                rises.push_back(dot(place.out, up) * up);
            }
            for (int k = 0; k < std::ssize(rises); ++k)
                for (int row = 1; row < std::ssize(fading); ++row) {
                    const int at = rowFrom(row);
                    double* point = m_isAcrossU ? m_surface->cv(at, k) : m_surface->cv(k, at);
                    for (int c = 0; c < 3; ++c) point[c] -= fading[row] * rises[k][c];
                }
        }
        return std::move(m_surface);
    }

 private:
    const zq_surface::Direction& along() const { return m_isAcrossU ? m_surface->v : m_surface->u; }
    const zq_surface::Direction& across() const { return m_isAcrossU ? m_surface->u : m_surface->v; }
    int rowFrom(int row) const { return m_isAtEnd ? across().cvCount() - 1 - row : row; }
    /// Of the knots that a control point has to do with.
    static double middleOf(const zq_surface::Direction& direction, int point) {
        const auto first = direction.knots.begin() + point;
        return std::accumulate(first, first + direction.degree, 0.) / direction.degree;
    }

    struct Place {
        Point at;
        Vector along, out;  ///< the latter away from the calm face
    };
    Place placeAt(double share, double far) const {
        const double from = m_isAtEnd ? 1 - far : far;
        Place place;
        Vector u, v;
        zq_eval_srf_1(m_isAcrossU ? from : share, m_isAcrossU ? share : from, m_surface.get(),
                      place.at.data(), u.data(), v.data());
        place.along = m_isAcrossU ? v : u, place.out = (m_isAtEnd ? -1 : 1) * (m_isAcrossU ? u : v);
        return place;
    }
    /// The same seen from either end of the side, or symmetric bodies wouldn't stay so.
    double bendsUpTo() const { return std::max(bendsUpTo(0), bendsUpTo(1)); }
    double bendsUpTo(double share) const {
        constexpr int kSteps = 20;
        constexpr double kStraight = 0.05;  // radians
        const Vector last = unit(placeAt(share, 1).out);
        int step = kSteps;
        while (step > 1 && cross(unit(placeAt(share, (step - 1.) / kSteps).out), last).length() < kStraight)
            --step;
        return double(step) / kSteps;
    }

    ZqOwned<zq_surface> m_surface;
    bool m_isAcrossU, m_isAtEnd;
};

}  // namespace

void meetCalmFaces(Graph& graph) {
    for (int e = 0; e < std::ssize(graph.edges); ++e) {
        const Edge& edge = graph.edges[e];
        if (edge.faces[1] < 0) continue;
        for (const int k : {0, 1}) {
            Face& face = graph.faces[edge.faces[k]];
            const int other = edge.faces[!k];
            const Face& calm = graph.faces[other];
            const bool isCalmer = calm.isFloor || (calm.woven && other == edge.calmFace),
                       isBesideRuled = !isCalmer && calm.isRuled && !face.isRuled;
            if (!face.woven || !(isCalmer || isBesideRuled)) continue;
            const Vector up = calm.sheet || calm.woven ? Vector() : planeOf(graph, calm);
            const auto normalAt = [&](const Point& at, const Vector& along) {
                if (!calm.woven)
                    return calm.sheet ? calm.sheet->groundAt(at, along, JointOrder::Tangent).normal : up;
                double uv[2];
                zq_cls_pt_srf(calm.woven.get(), at.data(), uv);
                const auto ground = groundOn(*calm.woven, uv, JointOrder::Tangent);
                return ground ? ground->normal : Vector();
            };
            RunningOut surface(face, e);
            constexpr double kSmooth = 1e-3;  // lines that go on from a ruled face may do so only nearly
            if (isBesideRuled && surface.leaves(normalAt) < kSmooth) continue;
            face.woven = {surface.run(normalAt).release(), ZqDelete()};
        }
    }
}

}  // namespace curvenet

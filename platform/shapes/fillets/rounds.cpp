#include "shapes/fillets/rounds.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "shapes/fillets/fillet_ends.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A place of an edge on one of its faces.
struct Rim {
    Vector normal;   ///< u cross v
    Vector inwards;  ///< along the face, away from the edge
};

std::optional<Rim> rimAt(const zq_face& face, const Point& place, const Vector& along) {
    const zq_surface& s = *face.surface;
    double uv[2], P[3], Pu[3], Pv[3];
    if (zq_cls_pt_srf(&s, place.data(), uv) != 1 || zq_eval2_1(uv[0], uv[1], &s, P, Pu, Pv) != 0)
        return std::nullopt;
    Rim rim{cross(Vector(Pu), Vector(Pv)), {}};
    if (!rim.normal.normalize()) return std::nullopt;
    rim.inwards = cross(rim.normal, along);
    if (!rim.inwards.normalize()) return std::nullopt;
    // A step to either side tells where the face is.
    const Vector du(Pu), dv(Pv);
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), D = E * G - F * F;
    const double a = dot(rim.inwards, du), b = dot(rim.inwards, dv);
    const double move[] = {(G * a - F * b) / D, (E * b - F * a) / D};
    const double size[] = {s.u.end() - s.u.start(), s.v.end() - s.v.start()};
    const double step = 1e-3 / std::max(std::abs(move[0]) / size[0], std::abs(move[1]) / size[1]);
    const nurbs::Region region(&face);
    const auto isOn = [&](double sign) {
        const double u = uv[0] + sign * step * move[0], v = uv[1] + sign * step * move[1];
        const auto isIn = [](double t, const zq_surface::Direction& d) {
            return d.form > ZQ_FORM_OPEN || (t >= d.start() && t <= d.end());
        };
        return isIn(u, s.u) && isIn(v, s.v) && region.contains(u, v, 0);
    };
    const bool ahead = isOn(1), behind = isOn(-1);
    if (ahead == behind) return std::nullopt;
    if (behind) rim.inwards = -rim.inwards;
    return rim;
}

class Rounding {
 public:
    Rounding(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
             const FilletOptions& options)
        : m_faces(faces), m_tasks(edges), m_options(options) {}

    Rounds run() {
        m_rounds.edges.resize(m_tasks.size());
        m_ends.resize(m_tasks.size());
        for (size_t i = 0; i < m_tasks.size(); ++i)
            m_rounds.edges[i].status = roll(m_tasks[i], m_rounds.edges[i]);
        findCorners();
        for (Rounds::Corner& corner : m_rounds.corners) join(corner);
        for (size_t i = 0; i < m_tasks.size(); ++i) cut(m_rounds.edges[i], m_ends[i]);
        for (Rounds::Corner& corner : m_rounds.corners) fill(corner);
        return std::move(m_rounds);
    }

 private:
    struct Ends {
        std::optional<FilletEnd> start, end;
    };

    RoundStatus roll(const RoundEdge& task, Rounds::Edge& edge) const {
        const zq_spline& curve = *task.curve;
        double P[4], way[4];
        if (zq_eval_bs_1(std::midpoint(curve.start(), curve.end()), &curve, P, way) != 0)
            return RoundStatus::HasNoRoom;
        const Point middle(P);
        const auto a = rimAt(*m_faces[task.faces[0]], middle, Vector(way)),
                   b = rimAt(*m_faces[task.faces[1]], middle, Vector(way));
        if (!a || !b) return RoundStatus::HasNoRoom;
        if (cross(a->normal, b->normal).length() < std::max(m_options.angle, 1e-6))
            return RoundStatus::IsTangent;
        // The ball lies between both faces.
        edge.isInside[0] = dot(a->normal, b->inwards) < 0, edge.isInside[1] = dot(b->normal, a->inwards) < 0;
        const SideFace first{m_faces[task.faces[0]]->surface, m_faces[task.faces[0]], edge.isInside[0]},
            second{m_faces[task.faces[1]]->surface, m_faces[task.faces[1]], edge.isInside[1]};
        FilletOptions options = m_options;
        options.radius = task.radius, options.law = task.law, options.near = middle;
        auto fillets = MS_fillet_sides(FaceSide({&first, 1}), FaceSide({&second, 1}), options);
        if (fillets.empty()) return RoundStatus::HasNoRoom;
        const auto length = [](const SurfaceFillet& fillet) {
            return fillet.surface->v.end() - fillet.surface->v.start();
        };
        edge.fillet = std::move(*std::ranges::max_element(fillets, {}, length));
        return RoundStatus::Done;
    }

    Point endOf(const RoundEdge& task, bool atEnd) const {
        double P[4] = {};
        zq_eval_bs_0(atEnd ? task.curve->end() : task.curve->start(), task.curve, P);
        return Point(P);
    }

    void findCorners() {
        for (size_t i = 0; i < m_tasks.size(); ++i) {
            if (m_rounds.edges[i].status != RoundStatus::Done || m_rounds.edges[i].fillet.isClosed) continue;
            for (const bool atEnd : {false, true}) {
                const Point place = endOf(m_tasks[i], atEnd);
                const auto isHere = [&](const Rounds::Corner& corner) {
                    return distance(corner.at, place) < std::max(m_options.reach, m_options.gap);
                };
                auto corner = std::ranges::find_if(m_rounds.corners, isHere);
                if (corner == m_rounds.corners.end()) {
                    m_rounds.corners.emplace_back().at = place;
                    corner = m_rounds.corners.end() - 1;
                }
                corner->edges.push_back(static_cast<int>(i));
            }
        }
        std::erase_if(m_rounds.corners, [](const Rounds::Corner& corner) { return corner.edges.size() < 2; });
    }

    bool shareAFace(int a, int b) const {
        const int *f = m_tasks[a].faces, *g = m_tasks[b].faces;
        return f[0] == g[0] || f[0] == g[1] || f[1] == g[0] || f[1] == g[1];
    }

    void join(Rounds::Corner& corner) {
        std::vector<int>& edges = corner.edges;
        for (size_t i = 1; i + 1 < edges.size(); ++i)  // round the corner, neighbours lean on one face
            if (const auto next = std::find_if(edges.begin() + i, edges.end(),
                                               [&](int edge) { return shareAFace(edges[i - 1], edge); });
                next != edges.end())
                std::iter_swap(edges.begin() + i, next);
        std::vector<const SurfaceFillet*> fillets;
        for (const int edge : edges) fillets.push_back(&m_rounds.edges[edge].fillet);
        const std::vector<CornerEnd> ends =
            edges.size() <= 4 ? MS_corner_ends(fillets) : std::vector<CornerEnd>();
        if (ends.empty()) {
            for (const int edge : edges) m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
            edges.clear();
            return;
        }
        for (size_t i = 0; i < edges.size(); ++i)
            (ends[i].atStart ? m_ends[edges[i]].start : m_ends[edges[i]].end) = ends[i].line;
        m_atStart.resize(m_rounds.corners.size());
        for (const CornerEnd& end : ends) m_atStart[&corner - m_rounds.corners.data()].push_back(end.atStart);
    }

    void cut(Rounds::Edge& edge, const Ends& ends) const {
        if (!ends.start && !ends.end) return;
        const zq_surface& whole = *edge.fillet.surface;
        const double from = whole.v.start(), to = whole.v.end();
        const FilletEnd start = ends.start.value_or(FilletEnd::straight(whole, from, from)),
                        end = ends.end.value_or(FilletEnd::straight(whole, to, to));
        if (!MS_cut_fillet(edge.fillet, start, end, m_options)) {  // both corners take more than there is
            edge.status = RoundStatus::HasNoRoom;
            edge.fillet = {};
        }
    }

    void fill(Rounds::Corner& corner) const {
        if (corner.edges.size() < 3) return;
        const std::vector<bool>& atStart = m_atStart[&corner - m_rounds.corners.data()];
        std::vector<FilletEdge> ends;
        for (size_t i = 0; i < corner.edges.size(); ++i) {
            const SurfaceFillet& fillet = m_rounds.edges[corner.edges[i]].fillet;
            if (!fillet.surface) return;
            ends.push_back({*fillet.surface, atStart[i]});
        }
        CornerPatch patch = MS_corner_between(ends, m_options);
        corner.surface = std::move(patch.surface);
        for (size_t i = 0; i < ends.size(); ++i) {
            corner.left.gap = std::max(corner.left.gap, patch.joints[i].gap);
            corner.left.angle = std::max(corner.left.angle, patch.joints[i].angle);
            corner.left.curvature = std::max(corner.left.curvature, patch.joints[i].curvature);
        }
    }

    const std::span<const zq_face* const> m_faces;
    const std::span<const RoundEdge> m_tasks;
    const FilletOptions& m_options;
    Rounds m_rounds;
    std::vector<Ends> m_ends;                  ///< of each fillet, where others meet it
    std::vector<std::vector<bool>> m_atStart;  ///< of each corner's edges
};

}  // namespace

Rounds MS_round_edges(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
                      const FilletOptions& options) {
    return Rounding(faces, edges, options).run();
}

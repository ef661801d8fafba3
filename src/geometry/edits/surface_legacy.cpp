#include "geometry/edits/surface_legacy.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>
#include <unordered_set>
#include <utility>
#include <vector>

#include "geometry/asks.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/item_kinds.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

using Direction = zq_surface::Direction;

const Direction& directionOf(const Dag_node* node, bool v) {
    return nurbs::directionOf(*DAG_get_zq_surface(node), v);
}

/// Where the vertices of one direction are at home in its parameters.
std::vector<double> vertexPlaces(const Direction& d) {
    std::vector<double> places;
    for (int i = 0; i < d.cvCount(); ++i)
        places.push_back(std::accumulate(&d.knots[i], &d.knots[i] + d.degree, 0.0) / d.degree);
    return places;
}

/// The one next to a place of the whole surface.
int vertexNextTo(double place, const NodePiece& piece, bool v) {
    const Direction& d = directionOf(piece.node, v);
    const double share = (place - piece.from[v]) / (piece.to[v] - piece.from[v]);
    const std::vector<double> places = vertexPlaces(d);
    const auto distance = [at = std::lerp(d.start(), d.end(), share)](double t) { return std::abs(t - at); };
    return static_cast<int>(std::ranges::min_element(places, {}, distance) - places.begin());
}

// ---- Selection sets

/// What the sets hold of a surface: its vertices by their places, for they go with the cut.
class Members {
 public:
    explicit Members(Dag_node* surface) {
        const zq_surface* s = DAG_get_zq_surface(surface);
        const std::vector<double> places[2] = {vertexPlaces(s->u), vertexPlaces(s->v)};
        for (const bool v : {false, true}) {
            const Direction& d = nurbs::directionOf(*s, v);
            m_period[v] = d.form == ZQ_FORM_PERIODIC ? d.end() - d.start() : 0;
        }
        for (Set* set = ST_firstSet(); set; set = ST_nextSet(set)) {
            Found found{set, ST_itemInSet(set, ST_NODE, surface, nullptr), {}, {}};
            for (const SetItem& part : ST_partsInSet(set, surface)) {
                int i, j;
                if (part.type == ST_CURVE_ON_SURFACE)
                    found.curves.insert(static_cast<MO_Curve_on_Surface*>(part.item));
                else if (part.type == ST_SURFACE_CV && zq_cv_place(static_cast<zq_snode*>(part.item), i, j))
                    found.vertices.push_back({places[0][i], places[1][j]});
            }
            if (!found.whole && found.curves.empty() && found.vertices.empty()) continue;
            if (!found.whole) ST_removeItemUndoable(set, ST_NODE, surface, nullptr);
            m_found.push_back(std::move(found));
        }
    }

    void giveTo(std::span<const NodePiece> pieces, const CurveOrigin& originOf) const {
        for (const Found& found : m_found) {
            std::vector<SetItem> members;
            for (const NodePiece& piece : pieces) {
                if (found.whole) members.push_back({nullptr, piece.node, ST_NODE});
                if (found.curves.empty()) continue;
                for (auto* curve = DAG_get_curves_on_surface(piece.node); curve; curve = curve->next)
                    if (found.curves.contains(originOf(curve)))
                        members.push_back({piece.node, curve, ST_CURVE_ON_SURFACE});
            }
            for (const Place& place : found.vertices) addVertex(place, pieces, members);
            ST_addMembersUndoable(found.set, std::move(members));
        }
    }

 private:
    using Place = std::array<double, 2>;
    struct Found {
        Set* set;
        bool whole;
        std::unordered_set<MO_Curve_on_Surface*> curves;
        std::vector<Place> vertices;
    };

    void addVertex(const Place& place, std::span<const NodePiece> pieces,
                   std::vector<SetItem>& members) const {
        for (const NodePiece& piece : pieces) {
            int at[2];
            bool isIn = true;
            for (const bool v : {false, true}) {
                double t = place[v];
                if (m_period[v] > 0) t += std::ceil((piece.from[v] - t) / m_period[v]) * m_period[v];
                isIn = isIn && t >= piece.from[v] && t <= piece.to[v];
                if (isIn) at[v] = vertexNextTo(t, piece, v);
            }
            if (!isIn) continue;
            zq_snode* vertex = zq_cv_node(DAG_get_zq_surface(piece.node), at[0], at[1]);
            return members.push_back({piece.node, vertex, ST_SURFACE_CV});
        }
    }

    std::vector<Found> m_found;
    double m_period[2];
};

// ---- Clusters and animation

/// What moves the surface or its vertices moves the pieces as well.
class Heirs {
 public:
    explicit Heirs(Dag_node* surface) : m_ofNode(geometryAsks.legacyOf(ITEM_NODE, surface)) {
        zq_surface* s = DAG_get_zq_surface(surface);
        if (!s->nodes) return;  // nobody knows any
        for (const bool v : {false, true}) {
            const Direction& d = nurbs::directionOf(*s, v);
            m_places[v] = vertexPlaces(d);
            m_end[v] = d.end();
            m_period[v] = d.form == ZQ_FORM_PERIODIC ? d.end() - d.start() : 0;
        }
        for (int j = 0; j < s->v.cvCount(); ++j)
            for (int i = 0; i < s->u.cvCount(); ++i)
                if (auto pass = geometryAsks.legacyOf(ITEM_SURFACE_CV, zq_cv_node(s, i, j)))
                    m_vertices.emplace(std::pair(i, j),
                                       Vertex{nurbs::controlPoint(*s, i, j), std::move(pass)});
    }

    void comeInto(std::span<const NodePiece> pieces) const {
        for (const NodePiece& piece : pieces) {
            if (m_ofNode && &piece != pieces.data()) m_ofNode(piece.node, true);
            if (m_vertices.empty()) continue;
            const std::vector<int> u = formerOf(piece, false), v = formerOf(piece, true);
            for (size_t j = 0; j < v.size(); ++j)
                for (size_t i = 0; i < u.size(); ++i) {
                    const auto former = m_vertices.find({u[i], v[j]});
                    zq_surface* s = DAG_get_zq_surface(piece.node);
                    if (former == m_vertices.end() || !s) continue;
                    const int at[] = {static_cast<int>(i), static_cast<int>(j)};
                    const bool isAlike = distance(nurbs::controlPoint(*s, at[0], at[1]),
                                                  former->second.position) <= ZQ_tol_dist;
                    former->second.pass(zq_cv_node(s, at[0], at[1]), isAlike);
                }
        }
    }

 private:
    struct Vertex {
        qxLinear::Point position;
        std::function<void(void*, bool)> pass;
    };

    /// For each of the piece's rows, the whole surface's row that was nearest.
    std::vector<int> formerOf(const NodePiece& piece, bool v) const {
        const Direction& d = directionOf(piece.node, v);
        const std::vector<double>& all = m_places[v];
        std::vector<int> rows;
        for (const double place : vertexPlaces(d)) {
            const double share = (place - d.start()) / (d.end() - d.start());
            double t = std::lerp(piece.from[v], piece.to[v], share);
            if (m_period[v] > 0 && t > m_end[v]) t -= m_period[v];
            const auto distance = [=](double other) { return std::abs(t - other); };
            rows.push_back(static_cast<int>(std::ranges::min_element(all, {}, distance) - all.begin()));
        }
        return rows;
    }

    std::function<void(void*, bool)> m_ofNode;
    std::map<std::pair<int, int>, Vertex> m_vertices;
    std::vector<double> m_places[2];
    double m_period[2] = {}, m_end[2] = {};
};

}  // namespace

SurfaceLegacy MO_legacy_of_surface(Dag_node* surface) {
    Members members(surface);
    Heirs heirs(surface);
    return [members = std::move(members), heirs = std::move(heirs)](std::span<const NodePiece> pieces,
                                                                    const CurveOrigin& originOf) {
        members.giveTo(pieces, originOf);
        heirs.comeInto(pieces);
    };
}

// Outlines that lie inside a face without meeting its sides: the face ends there.
#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "base/groups.h"
#include "shapes/networks/plans.h"

using qxLinear::Point;

namespace curvenet {
namespace {

/// An end is a face where something lies in it, or it in something.
void closeUsedEnds(Graph& graph) {
    std::vector<const Face*> flat;
    std::vector<std::vector<Point>> places;
    std::vector<Plan> plans;
    const auto findFlat = [&] {
        for (const auto* loops : {&graph.faces, &graph.leftOpen})
            for (const Face& loop : *loops)
                if (planeOf(graph, loop).length() > 0) {
                    flat.push_back(&loop), places.push_back(outlineOf(graph, loop));
                    plans.emplace_back(places.back());
                }
    };
    closeEnds(graph, [&](const Face& end) {
        if (!isMouth(graph, end)) return false;
        if (flat.empty()) findFlat();
        const size_t own = std::ranges::find(flat, &end) - flat.begin();
        for (size_t i = 0; i < flat.size(); ++i)
            if (i != own && (plans[own].holdsFlat(places[i]) || plans[i].holdsFlat(places[own]))) return true;
        return false;
    });
}

/// The same outline, seen from the other side.
void turnRound(Face& face) {
    std::ranges::reverse(face.sides);
    for (Side& side : face.sides) side = side.turned();
    std::ranges::reverse(face.turns);
    std::ranges::rotate(face.turns, face.turns.begin() + 1);
}

/// Edges that hang together are one.
class Pieces {
 public:
    explicit Pieces(const Graph& graph) : m_graph(graph), m_groups(graph.vertices.size()) {
        for (const Edge& edge : graph.edges) m_groups.join(edge.vertices[0], edge.vertices[1]);
    }
    int of(const Face& face) { return m_groups.of(m_graph.edges[face.sides[0].parts[0].edge].vertices[0]); }
    bool haveAllFacesInOne() {
        return std::ranges::all_of(m_graph.faces,
                                   [&](const Face& face) { return of(face) == of(m_graph.faces[0]); });
    }

 private:
    const Graph& m_graph;
    qx::Groups<int> m_groups;
};

/// Finds the face that each outline is a hole in.
class Holes {
 public:
    Holes(Graph& graph, Pieces& pieces) : m_graph(graph), m_pieces(pieces) {
        for (const Face& face : graph.faces) m_plans.emplace_back(outlineOf(graph, face));
    }

    /// What opens into a face has no lid there.
    void openMouths(std::vector<int> mouths) {
        // The largest ones first: something may lie in a lid.
        std::ranges::sort(mouths, std::greater(), [&](int f) { return m_plans[f].area(); });
        for (const int mouth : mouths) {
            Face& lid = m_graph.faces[mouth];
            const std::vector<Point> places = outlineOf(m_graph, lid);
            const int around = faceAround([&](int f) { return f != mouth && m_plans[f].holdsFlat(places); });
            if (around < 0) continue;
            for (const Side& its : lid.sides)
                std::ranges::replace(m_graph.edges[its.parts[0].edge].faces, mouth, around);
            for (double& turn : lid.turns) turn = -turn;
            cutOut(lid, places, around);
        }
    }

    void takeRims(std::vector<Face> outlines) {
        std::vector<Rim> rims;
        for (Face& outline : outlines) {
            const std::vector<Point> places = outlineOf(m_graph, outline);
            const int around = faceAround([&](int f) { return surrounds(f, outline, places); });
            rims.push_back({std::move(outline), places, Plan(places), around});
        }
        // Of rings that lie in each other, as above the floor of a tray, only the outer one is a hole in what lies round both.
        const auto isInHole = [&](const Rim& its) {
            return std::ranges::any_of(rims, [&](const Rim& other) {
                return other.around == its.around && other.plan.area() > its.plan.area() &&
                       other.plan.mayHold(its.places[0]) && other.plan.surrounds(its.places[0]);
            });
        };
        for (Rim& rim : rims)
            if (rim.around >= 0 && !isInHole(rim)) take(rim);
    }

 private:
    struct Rim {
        Face outline;
        std::vector<Point> places;
        Plan plan;
        int around;
    };

    /// The smallest face of those that hold an outline; -1 for none.
    int faceAround(const std::function<bool(int)>& holds) const {
        int around = -1;
        for (int f = 0; f < std::ssize(m_plans); ++f) {
            const double area = m_plans[f].area();
            if (area > 0 && (around < 0 || area <= m_plans[around].area()) && holds(f)) around = f;
        }
        return around >= 0 && m_graph.faces[around].holeIn < 0 ? around : -1;
    }
    bool surrounds(int face, const Face& outline, const std::vector<Point>& places) const {
        const Plan& plan = m_plans[face];
        return m_pieces.of(m_graph.faces[face]) != m_pieces.of(outline) && plan.mayHold(places[0]) &&
               std::ranges::all_of(places, [&](const Point& place) { return plan.surrounds(place); }) &&
               plan.leadsThrough(places);
    }

    void cutOut(Face& hole, const std::vector<Point>& places, int around) const {
        if (dot(areaOf(places), m_plans[around].up()) > 0) turnRound(hole);
        hole.holeIn = around;
    }
    void take(Rim& rim) {
        cutOut(rim.outline, rim.places, rim.around);
        for (const Side& its : rim.outline.sides) {
            Edge& edge = m_graph.edges[its.parts[0].edge];
            edge.takeFace(rim.around);
            for (const int v : edge.vertices) {
                Vertex& vertex = m_graph.vertices[v];
                vertex.around = std::make_shared<WorldBend>(m_plans[rim.around].bendAt(vertex.at));
            }
        }
        m_graph.faces.push_back(std::move(rim.outline));
    }

    Graph& m_graph;
    Pieces& m_pieces;
    std::vector<Plan> m_plans;  ///< of the faces that were there
};

}  // namespace

void findHoles(Graph& graph, std::vector<Face> rims) {
    closeUsedEnds(graph);
    std::vector<int> mouths;
    for (int f = 0; f < std::ssize(graph.faces); ++f)
        if (graph.faces[f].holeIn < 0 && isMouth(graph, graph.faces[f])) mouths.push_back(f);
    Pieces pieces(graph);
    if (pieces.haveAllFacesInOne()) rims.clear();
    if (mouths.empty() && rims.empty()) return;
    Holes holes(graph, pieces);
    holes.openMouths(std::move(mouths));
    holes.takeRims(std::move(rims));
    graph.findPlanes();  // they lie as the faces around them do
}

}  // namespace curvenet

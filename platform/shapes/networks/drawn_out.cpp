// Faces that are a section drawn out straight or round an axis, as the sides of a frame between its mitres.
#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "shapes/networks/grid.h"
#include "shapes/networks/ruled.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// Drawn out, flat, or neither.
struct Form {
    std::optional<RuledFace> drawn;
    Vector up;

    bool isKnown() const { return drawn || up.length2() > 0; }
    Vector normalAt(const Vector& place) const {
        if (!drawn) return up;
        double uv[2];
        zq_cls_pt_srf(drawn->surface.get(), place.data(), uv);
        const auto ground = groundOn(*drawn->surface, uv, JointOrder::Tangent);
        return ground ? ground->normal : Vector();
    }
};

std::optional<RuledFace> drawnFace(const Graph& graph, const Face& face, double gap) {
    for (const int first : {0, 1})
        if (auto straight = ruledFace(graph, face, first, gap, Sections::Same)) return straight;
    for (const int first : {0, 1})
        if (auto round = turnedFace(graph, face, first, gap)) return round;
    return std::nullopt;
}

std::vector<Form> formsOf(const Graph& graph, double gap) {
    std::vector<char> isFree(graph.faces.size(), true), isWhole(graph.faces.size(), true);
    for (const Edge& edge : graph.edges)
        for (const int f : edge.faces)
            if (f >= 0 && edge.neighbour) isFree[f] = false;
    for (const Face& face : graph.faces)
        if (face.holeIn >= 0) isWhole[face.holeIn] = false;
    std::vector<Form> forms(graph.faces.size());
    qxUtil::parallelFor(forms.size(), 1, [&](size_t f) {
        const Face& face = graph.faces[f];
        if (!isFree[f] || face.holeIn >= 0) return;
        if (isCell(face) && isWhole[f]) forms[f].drawn = drawnFace(graph, face, gap);
        if (!forms[f].drawn) forms[f].up = planeOf(graph, face);
    });
    return forms;
}

bool runOn(const Graph& graph, const Form& one, const Form& other, int edge, double angle) {
    constexpr int kSteps = 8;
    for (int k = 0; k <= kSteps; ++k) {
        const Vector place = derivativesAt(*graph.edges[edge].curve, double(k) / kSteps)[0],
                     a = one.normalAt(place), b = other.normalAt(place);
        if (!(cross(a, b).length() <= angle * a.length() * b.length())) return false;
    }
    return true;
}

/// What lies in a hole is as the face round it.
int wholeOf(const Graph& graph, int face) {
    return graph.faces[face].holeIn >= 0 ? graph.faces[face].holeIn : face;
}

/// Edges over which known forms don't run on into each other.
std::vector<int> kinksBetween(const Graph& graph, const std::vector<Form>& forms, double angle) {
    std::vector<int> kinks;
    for (int e = 0; e < std::ssize(graph.edges); ++e) {
        const Edge& edge = graph.edges[e];
        if (edge.faces[0] < 0 || edge.faces[1] < 0) continue;
        const Form &one = forms[wholeOf(graph, edge.faces[0])], &other = forms[wholeOf(graph, edge.faces[1])];
        if (one.isKnown() && other.isKnown() && !runOn(graph, one, other, e, angle)) kinks.push_back(e);
    }
    return kinks;
}

/// Faces with a mitre at an end, but for flat ones: a crease that cuts their section aslant. Once cut, a crease is two edges of one curve.
std::vector<int> bentBesideMitres(const Graph& graph, const std::vector<Form>& forms) {
    std::map<const zq_spline*, int> uses;
    for (const Edge& edge : graph.edges) ++uses[edge.curve.get()];
    const auto isMitre = [&](const Part& part, const Vector& way) {
        constexpr double kAslant = 0.1;
        const Edge& edge = graph.edges[part.edge];
        const Vector across = derivativesAt(*edge.curve, 1)[0] - derivativesAt(*edge.curve, 0)[0];
        return uses.at(edge.curve.get()) > 1 && std::abs(dot(across, way)) > kAslant * across.length();
    };
    std::vector<int> faces;
    for (int f = 0; f < std::ssize(forms); ++f) {
        if (!forms[f].drawn || planeOf(graph, graph.faces[f]).length2() > 0) continue;
        const std::vector<Side>& sides = forms[f].drawn->sides;
        for (const int section : {1, 3}) {
            const bool isLast = section == 1;
            const Vector way = wayAt(graph, isLast ? sides[0].parts.back() : sides[0].parts.front(), isLast);
            if (std::ranges::any_of(sides[section].parts,
                                    [&](const Part& part) { return isMitre(part, way); }))
                faces.push_back(f);
        }
    }
    return faces;
}

/// What a sheet is, that is drawn out: what lies between creases, as much of that as lies up to floors and brims between mitres, or as begins at
/// one.
enum class Extent { Whole, BetweenMitres, BesideMitres };

/// Which faces lie on sheets of which all forms are known. Beside what bends otherwise, crossings know how a face goes over into that. But
/// a mitre shows the section aslant, and where it fades out, crossings only know the mean of both sides: there a sheet ends where its lines go
/// on into bends, or what lies beside it isn't drawn out.
std::vector<char> knownFaces(const Graph& graph, const std::vector<Form>& forms,
                             const std::vector<int>& kinks, Extent extent) {
    const auto hasForm = [&](int f) { return forms[wholeOf(graph, f)].isKnown(); };
    const int count = static_cast<int>(forms.size());
    const bool isWhole = extent == Extent::Whole;
    const auto isWithin = [&](const Edge& edge) {
        if (extent == Extent::BetweenMitres)
            return graph.faces[edge.faces[0]].isFloor == graph.faces[edge.faces[1]].isFloor;
        return isWhole || (!edge.isTangent && std::ranges::all_of(edge.faces, hasForm));
    };
    qx::Groups<int> sheets(forms.size());
    for (int f = 0; f < count; ++f) sheets.join(f, wholeOf(graph, f));
    for (const Edge& edge : graph.edges)
        if (edge.faces[0] >= 0 && edge.faces[1] >= 0 && isWithin(edge))
            sheets.join(edge.faces[0], edge.faces[1]);
    std::vector<char> isKnown(forms.size(), isWhole);
    if (!isWhole)
        for (const int f : bentBesideMitres(graph, forms)) isKnown[sheets.of(f)] = true;
    for (int f = 0; f < count; ++f)
        if (!hasForm(f)) isKnown[sheets.of(f)] = false;
    for (const int kink : kinks)
        for (const int f : graph.edges[kink].faces) isKnown[sheets.of(f)] = false;
    std::vector<char> known;
    for (int f = 0; f < count; ++f) known.push_back(isKnown[sheets.of(f)]);
    return known;
}

bool drawOut(Graph& graph, double gap, double angle, std::initializer_list<Extent> extents) {
    std::vector<Form> forms = formsOf(graph, gap);
    const std::vector<int> kinks = kinksBetween(graph, forms, angle);
    std::vector<std::vector<char>> known;
    for (const Extent extent : extents) known.push_back(knownFaces(graph, forms, kinks, extent));
    bool isAny = false;
    for (size_t f = 0; f < forms.size(); ++f) {
        Face& face = graph.faces[f];
        const bool isKnown = std::ranges::any_of(known, [&](const auto& its) { return its[f]; });
        if (!isKnown || face.holeIn >= 0) continue;
        std::optional<RuledFace>& drawn = forms[f].drawn;
        face.isFloor = !drawn;
        if (drawn) drawn->giveTo(face), face.isDrawnOut = isAny = true;
    }
    freeBesideFloors(graph);
    return isAny;
}

}  // namespace

void drawOutSheets(Graph& graph, double gap, double angle) {
    drawOut(graph, gap, angle, {Extent::Whole, Extent::BetweenMitres});
}
bool drawOutBesideMitres(Graph& graph, double gap, double angle) {
    return drawOut(graph, gap, angle, {Extent::BesideMitres});
}

}  // namespace curvenet

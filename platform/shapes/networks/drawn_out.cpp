// Faces that are a section drawn out straight, as the sides of a frame between its mitres.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/folds.h"
#include "shapes/networks/grid.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// From one end to the other. Nothing where it bends.
std::optional<Vector> straightWay(const zq_spline& side, double tolerance) {
    constexpr int kSteps = 8;
    const Vector start = derivativesAt(side, 0)[0];
    Vector way = derivativesAt(side, 1)[0] - start;
    if (!(way.length() > tolerance)) return std::nullopt;
    way.normalize();
    for (int k = 1; k < kSteps; ++k)
        if (cross(derivativesAt(side, double(k) / kSteps)[0] - start, way).length() > tolerance)
            return std::nullopt;
    return way;
}

/// One end of a face, passed as evenly as it goes on when it is seen along the straight sides.
class Section {
 public:
    Section(const zq_spline& side, const Vector& way) : m_side(side), m_seen(zq_bs_copy(&side)) {
        for (int i = 0; i < m_seen->cvCount(); ++i) {
            const Vector place(m_seen->cv(i)), across = place - dot(place, way) * way;
            std::copy_n(across.data(), 3, m_seen->cv(i));
        }
        m_passage.emplace(*m_seen, kEven);
    }
    double length() const { return m_passage->length(); }
    std::vector<double> joints() const {
        std::vector<double> shares;
        for (const double its : m_passage->joints()) shares.push_back(its / length());
        return shares;
    }
    Vector placeAt(double share) const { return derivativesAt(m_side, parameterAt(share))[0]; }
    /// How it goes on there. What lies behind an end does so the same way.
    Vector slopeAt(double share) const {
        const double at = parameterAt(share);
        return length() / derivativesAt(*m_seen, at)[1].length() * derivativesAt(m_side, at)[1];
    }
    Vector seenAt(double share) const { return derivativesAt(*m_seen, parameterAt(share))[0]; }

 private:
    static constexpr double kEven = 1e-6;
    double parameterAt(double share) const { return m_passage->parameterAt(share * length()); }

    const zq_spline& m_side;
    ZqOwned<zq_spline> m_seen;
    std::optional<EvenSpeed> m_passage;
};

struct DrawnOut {
    std::vector<Side> sides;  ///< the first one is straight
    std::vector<double> turns;
    std::shared_ptr<const zq_surface> surface;
    Vector way;
    Vector normals[2];  ///< along the first side and along the third one

    /// Along an edge of it, of which the direction is told.
    Vector normalBeside(int edge, const Vector& along) const {
        for (const int i : {0, 2})
            if (std::ranges::any_of(sides[i].parts, [=](const Part& part) { return part.edge == edge; }))
                return normals[i / 2];
        return cross(way, along);
    }
};

/// Between two sections that look the same, as nearly as crossings are found where a line goes on into an arc.
ZqOwned<zq_surface> surfaceBetween(const Section& from, const Section& to, double gap, double tolerance) {
    constexpr int kSteps = 32, kMostSpans = 100, kDegree = 5;
    if (std::abs(from.length() - to.length()) > gap) return {};
    for (int k = 0; k <= kSteps; ++k)
        if ((from.seenAt(double(k) / kSteps) - to.seenAt(double(k) / kSteps)).length() > gap) return {};
    using Pair = std::array<double, 6>;
    const auto pairOf = [](const Vector& one, const Vector& other) {
        return Pair{one[0], one[1], one[2], other[0], other[1], other[2]};
    };
    nurbs::FittedFunction both;
    both.size = 6, both.degree = kDegree, both.leaps = from.joints();
    both.value = [&](double t, double* out) {
        std::ranges::copy(pairOf(from.placeAt(t), to.placeAt(t)), out);
        return true;
    };
    const Pair start = pairOf(from.slopeAt(0), to.slopeAt(0)), end = pairOf(from.slopeAt(1), to.slopeAt(1));
    both.startDerivative = start.data(), both.endDerivative = end.data();
    const std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(both, tolerance, kMostSpans);
    if (!fitted) return {};
    constexpr int kAlong = 3;
    ZqOwned<zq_surface> surface(
        zq_bld_srf(3, kAlong, kDegree, 1, fitted->spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    surface->u.knots = {0, 0, 0, 1, 1, 1}, surface->v.knots = fitted->knots;
    for (int b = 0; b < fitted->cvCount(); ++b)
        for (int a = 0; a <= kAlong; ++a)
            for (int c = 0; c < 3; ++c)
                surface->cv(a, b)[c] = std::lerp(fitted->cv(b)[c], fitted->cv(b)[3 + c], double(a) / kAlong);
    constexpr double kBeside = 0.01;
    return foldsBack(*surface, kBeside, true) ? nullptr : std::move(surface);
}

std::optional<DrawnOut> drawnOut(const Graph& graph, const Face& face, int first, double gap) {
    DrawnOut its;
    ZqOwned<zq_spline> curves[4];  // the last two run backwards: then opposite ones run the same way
    for (int i = 0; i < 4; ++i) {
        its.sides.push_back(face.sides[(first + i) % 4]), its.turns.push_back(face.turns[(first + i) % 4]);
        curves[i] = graph.curveOf(i < 2 ? its.sides[i] : its.sides[i].turned());
        if (!curves[i]) return std::nullopt;
    }
    const double exact = std::min(exactGap(gap, *curves[0]), exactGap(gap, *curves[1])),
                 tolerance = exact / 10;
    const std::optional<Vector> way = straightWay(*curves[0], tolerance),
                                back = straightWay(*curves[2], tolerance);
    constexpr double kParallel = 1e-5;
    if (!way || !back || dot(*way, *back) < 0 || cross(*way, *back).length() > kParallel) return std::nullopt;
    its.way = *way;
    const Section sections[] = {{*curves[3], *way}, {*curves[1], *way}};
    if (!(std::min(sections[0].length(), sections[1].length()) > tolerance)) return std::nullopt;
    for (const int end : {0, 1}) its.normals[end] = cross(*way, derivativesAt(*curves[3], end)[1]);
    ZqOwned<zq_surface> surface = surfaceBetween(sections[0], sections[1], exact, tolerance);
    if (!surface) return std::nullopt;
    its.surface = {surface.release(), ZqDelete()};
    return its;
}

/// Drawn out, flat, or neither.
struct Form {
    std::optional<DrawnOut> drawn;
    Vector up;

    bool isKnown() const { return drawn || up.length2() > 0; }
    Vector normalBeside(int edge, const Vector& along) const {
        return drawn ? drawn->normalBeside(edge, along) : up;
    }
};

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
        for (int first = 0; isCell(face) && isWhole[f] && !forms[f].drawn && first < 2; ++first)
            forms[f].drawn = drawnOut(graph, face, first, gap);
        if (!forms[f].drawn) forms[f].up = planeOf(graph, face);
    });
    return forms;
}

bool runOn(const Form& one, const Form& other, int number, const Edge& edge, double angle) {
    constexpr int kSteps = 8;
    for (int k = 0; k <= kSteps; ++k) {
        const Vector along = derivativesAt(*edge.curve, double(k) / kSteps)[1],
                     a = one.normalBeside(number, along), b = other.normalBeside(number, along);
        if (!(cross(a, b).length() <= angle * a.length() * b.length())) return false;
    }
    return true;
}

/// Up to where else than at creases a sheet may end.
enum class Until { Creases, Bends };

/// Which faces lie on sheets of which all forms are known. Beside what bends otherwise, crossings know how a face goes over into that. But
/// where a crease fades out, they only know the mean of both sides: there a sheet ends where its lines go on into bends.
std::vector<char> knownFaces(const Graph& graph, const std::vector<Form>& forms, double angle, Until until) {
    const auto faceOf = [&](int f) { return graph.faces[f].holeIn >= 0 ? graph.faces[f].holeIn : f; };
    const int count = static_cast<int>(forms.size());
    const bool ends = until == Until::Bends;
    qx::Groups<int> sheets(forms.size());
    for (int f = 0; f < count; ++f) sheets.join(f, faceOf(f));
    for (const Edge& edge : graph.edges)
        if (edge.faces[0] >= 0 && edge.faces[1] >= 0 && !(ends && edge.isTangent))
            sheets.join(edge.faces[0], edge.faces[1]);
    std::vector<char> isKnown(forms.size(), !ends);
    for (const Vertex& vertex : graph.vertices)
        if (ends && graph.hasFadingCrease(vertex))
            for (const auto& [edge, isEnd] : vertex.ends)
                isKnown[sheets.of(graph.edges[edge].faces[0])] = true;
    for (int f = 0; f < count; ++f)
        if (!forms[faceOf(f)].isKnown()) isKnown[sheets.of(f)] = false;
    for (size_t e = 0; e < graph.edges.size(); ++e) {
        const Edge& edge = graph.edges[e];
        if (edge.faces[0] < 0 || edge.faces[1] < 0) continue;
        const Form &one = forms[faceOf(edge.faces[0])], &other = forms[faceOf(edge.faces[1])];
        if (one.isKnown() && other.isKnown() && !runOn(one, other, static_cast<int>(e), edge, angle))
            for (const int f : edge.faces) isKnown[sheets.of(f)] = false;
    }
    std::vector<char> known;
    for (int f = 0; f < count; ++f) known.push_back(isKnown[sheets.of(f)]);
    return known;
}

}  // namespace

void drawOutFaces(Graph& graph, double gap, double angle) {
    std::vector<Form> forms = formsOf(graph, gap);
    const std::vector<char> onSheets = knownFaces(graph, forms, angle, Until::Creases),
                            upToBends = knownFaces(graph, forms, angle, Until::Bends);
    for (size_t f = 0; f < forms.size(); ++f) {
        Face& face = graph.faces[f];
        if (!(onSheets[f] || upToBends[f]) || face.holeIn >= 0) continue;
        std::optional<DrawnOut>& drawn = forms[f].drawn;
        face.isFloor = !drawn;
        if (!drawn) continue;
        face.sides = std::move(drawn->sides), face.turns = std::move(drawn->turns);
        face.paired.clear(), face.woven = std::move(drawn->surface);
        face.isDrawnOut = true;
    }
    freeBesideFloors(graph);
}

}  // namespace curvenet

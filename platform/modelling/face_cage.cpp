#include "modelling/face_cage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <utility>

#include "modelling/cage_fit.h"
#include "modelling/cage_shapes.h"
#include "modelling/limit_surface.h"

namespace qxDGA {

using qxGeom::FlatPoint;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kAnyFolds = 100;

FaceCage cageWithCorners(const zq_face* faces, const FaceOutline& outline, const CageGround& ground,
                         std::vector<double> corners, const FaceCageTask& task, int mostFolds = kAnyFolds) {
    const CageBorders borders{OutlinePolygon(outline, std::move(corners))};
    const OutlinePolygon& polygon = borders[0];
    const FlatFaces flat(faces, outline, polygon);
    FlatPoint star{};
    if (task.star && flat) star = flat.nearest(*task.star);
    constexpr double kMostAside = 0.7;  // of the way to a corner
    if (const double aside = std::hypot(star[0], star[1]); aside > kMostAside)
        star = {star[0] * kMostAside / aside, star[1] * kMostAside / aside};
    FaceCage result =
        fitCage(ground, borders, flat, task, mostFolds, [&](int cells, int, std::span<const int32_t> former) {
            return CageSquares(polygon, star, cells, former);
        });
    if (polygon.count() != 4 && !result.cells.empty())
        result.star = limitPoints(result.cage, std::array<int32_t, 1>{0})[0];
    return result;
}

/// With so many edges along that length.
nurbs::MeshLimits roughLimits(double length) {
    constexpr int kAlong = 80;
    nurbs::MeshLimits limits;
    limits.maxEdge = length / kAlong;
    limits.chord = limits.maxEdge / 4, limits.turn = 0.3;
    return limits;
}

/// Other ways round them that are no windows: they stand upright there, as at the end of a tube or of a pipe on a plate, or lie inside, as
/// the flange of a spool. A body would close those. Answers a point of each.
std::vector<int32_t> farEnds(const FaceNet& net, const FaceOutline& outline) {
    const std::vector<int32_t> own = net.border(outline.pointAt(0));
    std::map<std::pair<int32_t, int32_t>, Normal> beside;
    for (const qxGeom::Triangle& t : net.triangles)
        for (int k = 0; k < 3; ++k)
            beside[{t[k], t[(k + 1) % 3]}] =
                Normal(cross(net.points[t[1]] - net.points[t[0]], net.points[t[2]] - net.points[t[0]]));
    std::vector<int32_t> ends;
    for (const std::vector<int32_t>& ring : net.borders()) {
        constexpr double kUpright = 0.5;
        if (std::ranges::count(own, ring[0]) > 0) continue;
        Vector area;
        for (size_t i = 1; i < ring.size(); ++i)
            area += cross(net.points[ring[i - 1]] - net.points[ring[0]],
                          net.points[ring[i]] - net.points[ring[0]]);
        const Normal up(area);
        double length = 0, outside = 0;
        for (size_t i = 1; i < ring.size(); ++i) {
            const double step = distance(net.points[ring[i - 1]], net.points[ring[i]]);
            length += step, outside -= step * dot(up, beside[{ring[i - 1], ring[i]}]);
        }
        if (outside < kUpright * length) ends.push_back(ring[0]);
    }
    return ends;
}

/// What all cages on the same panels are made from.
struct PanelFaces {
    const zq_face* faces;
    const FaceNet& net;
    const FaceOutline& outline;  ///< none round a closed body
    const CageGround& ground;
    std::vector<int32_t> atEnds = {};  ///< points of the net at the far ends of tubes

    PanelLayout layout(double folded) const {
        PanelLayout its(net, outline);
        if (its) its.findFolds(net, ground, folded, atEnds);
        return its;
    }
    std::ptrdiff_t folds(double folded) const {
        return std::ranges::count_if(layout(folded).lines, &PanelLayout::Line::isFolded);
    }
};

/// Panels between the places where they meet are squares of the cage already, with creases where they meet at such an angle. None
/// without any, unless they are a tube or a closed body.
FaceCage cageOnPanels(const PanelFaces& panels, const FaceCageTask& task, double folded) {
    PanelLayout layout = panels.layout(folded);
    const FaceOutline& outline = panels.outline;
    const bool isSheet = outline && layout.ends.empty();
    if (!layout || (isSheet && std::ranges::none_of(layout.lines, &PanelLayout::Line::isFolded))) {
        FaceCage none;
        none.status = FaceCageStatus::Folds;
        return none;
    }
    const FlatFaces flat(panels.net, layout);
    CageBorders borders;
    const auto addBorder = [&](const FaceOutline& its, std::vector<std::pair<double, int>> corners) {
        std::ranges::sort(corners);
        std::vector<double> places;
        std::vector<int> nodes;
        for (const auto& [at, node] : corners) places.push_back(at), nodes.push_back(node);
        borders.emplace_back(its, std::move(places), layout.flatSides(nodes));
    };
    std::vector<std::pair<double, int>> corners;
    for (const double at : layout.corners) corners.emplace_back(at, int(corners.size()));
    if (outline) addBorder(outline, std::move(corners));
    std::vector<FaceOutline> ends;
    ends.reserve(layout.ends.size());  // polygons keep references
    for (const std::vector<int>& end : layout.ends) {
        const FaceOutline& its = ends.emplace_back(panels.faces, &layout.places[end[0]]);
        std::vector<std::pair<double, int>> round;
        for (const int node : end) round.emplace_back(its.nearest(layout.places[node]), node);
        addBorder(its, std::move(round));
    }
    const size_t before = layout.nodes.size();
    layout.makeFourSided();
    const int parts = layout.nodes.size() > before ? 2 : 1;  // of a panel's side
    // Nothing else follows both ends of a tube, or closes; but a body that folds in so many sizes does in finer ones, too.
    constexpr int kSoonClear = 3, kNeverClear = 5;
    const int mostFolds = isSheet ? kSoonClear : outline ? kAnyFolds : kNeverClear;
    return fitCage(panels.ground, borders, flat, task, mostFolds,
                   [&](int cells, int halved, std::span<const int32_t> former) {
                       return CageSquares(layout, cells / parts, halved, former);
                   });
}

/// With a corner wherever the outline turns, or the four where it turns most.
FaceCage cageBetweenTurns(const zq_face* faces, const FaceOutline& outline, const CageGround& ground,
                          std::vector<double> corners, const FaceCageTask& task) {
    constexpr size_t kPlain = 4;
    if (corners.size() <= kPlain) return cageWithCorners(faces, outline, ground, std::move(corners), task);
    // Where a line crosses the faces along which they are bent, their outline turns as well, and four corners are meant.
    constexpr int kSoonClear = 2;
    FaceCage result = cageWithCorners(faces, outline, ground, corners, task, kSoonClear);
    if (result.status != FaceCageStatus::Folds) return result;
    FaceCage plain = cageWithCorners(faces, outline, ground, cageCorners(outline, {}, kPlain), task);
    if (plain.status == FaceCageStatus::Done) return plain;
    result = cageWithCorners(faces, outline, ground, std::move(corners), task);
    return result.status == FaceCageStatus::Folds ? plain : result;
}

/// One after the other, until a cage is near enough; else the nearest one counts.
using Ways = std::vector<std::function<FaceCage()>>;
FaceCage firstNear(const Ways& ways) {
    FaceCage best = ways[0]();
    for (size_t i = 1; i < ways.size() && best.status != FaceCageStatus::Done; ++i) {
        FaceCage other = ways[i]();
        if (best.cells.empty() || (!other.cells.empty() && other.deviation < best.deviation))
            best = std::move(other);
    }
    return best;
}

/// Where panels meet at a slight angle they may be meant to be smooth: that is so if squares of a usual size can follow them.
/// `asOne` doesn't look at panels.
Ways alongFolds(const PanelFaces& panels, const FaceCageTask& task,
                const std::function<FaceCage(const FaceCageTask&)>& asOne = {}) {
    constexpr int kUsual = 16;
    const auto onPanels = [&panels](const FaceCageTask& its, double folded) {
        return [&panels, its, folded] { return cageOnPanels(panels, its, folded); };
    };
    Ways ways;
    const auto folds = panels.folds(kFolded);
    const bool areSome = panels.folds(kSlightly) > folds;  // at a slight angle
    if (areSome && task.former.empty()) {
        FaceCageTask usual = task;
        usual.mostCells = std::min(task.mostCells, kUsual);
        ways.push_back(onPanels(usual, kFolded));
        if (folds == 0 && asOne) ways.push_back([=] { return asOne(usual); });
        ways.push_back(onPanels(usual, kSlightly));
    }
    ways.push_back(onPanels(task, kFolded));
    if (asOne) ways.push_back([=] { return asOne(task); });
    if (areSome) ways.push_back(onPanels(task, kSlightly));
    return ways;
}

/// Panels that close a body, whose outside is outside whatever sides they show.
FaceCage cageOnBody(const zq_face* faces, const FaceCageTask& task) {
    const CageGround ground(faces);
    const qx::Box box = ground.box();
    const Vector size = box.max() - box.min();
    const FaceNet net(faces, roughLimits(size[0] + size[1] + size[2]));
    const FaceOutline none(nullptr);
    const PanelFaces panels{faces, net, none, ground};
    FaceCage made = firstNear(alongFolds(panels, task));
    if (made.cells.empty()) made.status = FaceCageStatus::NoOutline;
    double volume = 0;
    for (const auto& [a, b, c] : net.triangles) {
        const Point& from = net.points[0];
        volume += dot(net.points[a] - from, cross(net.points[b] - from, net.points[c] - from));
    }
    if (volume < 0) qxDGD::turnCageRound(made.cage);
    return made;
}

}  // namespace

FaceCage cageOnFaces(const zq_face* faces, const FaceCageTask& task) {
    const FaceOutline outline(faces);
    FaceCage result;
    result.status = FaceCageStatus::NoOutline;
    if (!(task.tolerance > 0)) return result;
    if (!outline || outline.isWindow()) {
        result = cageOnBody(faces, task);
        if (!outline || !result.cells.empty()) return result;
    }
    const std::vector<double> corners = cageCorners(outline, task.corners);
    result.status = FaceCageStatus::NoCorners;
    if (corners.empty()) return result;
    const CageGround ground(faces);
    const FaceNet net(faces, roughLimits(outline.length()));
    const PanelFaces panels{faces, net, outline, ground, farEnds(net, outline)};
    if (!panels.atEnds.empty()) {
        result = firstNear(alongFolds(panels, task));
        if (result.cells.empty()) result.status = FaceCageStatus::NoOutline;
        return result;
    }
    // Folds may end in all corners that are given, as on a pyramid, or run where no square between them does.
    if (!task.corners.empty())
        return firstNear({[&] { return cageWithCorners(faces, outline, ground, corners, task); },
                          [&] { return cageOnPanels(panels, task, kFolded); }});
    return firstNear(alongFolds(panels, task, [&](const FaceCageTask& its) {
        return cageBetweenTurns(faces, outline, ground, corners, its);
    }));
}

}  // namespace qxDGA

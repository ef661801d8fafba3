/*
 * Looks for rows of faces that close into a ring, and has those on a bent panel woven in a
 * flattened copy of the graph. Each ring is walked from face to face while its two outlines and
 * the sections across it are sampled, and from these places one or two candidate panels are built,
 * tested and compared. Where one is chosen, the ring's edges are warped flat, the caller's weaving
 * runs on the copy, and the surfaces are warped back. A ring that fails on the way is left as it
 * was.
 */
#include "shapes/networks/laid_panels.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>

#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/warp.h"
#include "shapes/networks/grid.h"
#include "shapes/networks/panel.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// It comes back to where it began.
class Outline {
 public:
    // The end of a piece is left out, as the next one begins there: k runs from 0 to 15 of 16.
    // Pieces must come in order, head to tail, since the places are read as one closed line.
    void add(ZqOwned<zq_spline> piece) {
        for (int k = 0; k < kSteps; ++k) places.emplace_back(derivativesAt(*piece, double(k) / kSteps)[0]);
        m_pieces.push_back(std::move(piece));
    }
    // Measured from the first place only, so it is at least half the greatest distance between two
    // places: enough as a scale for tolerances.
    double size() const {
        double size = 0;
        for (const Point& place : places) size = std::max(size, distance(place, places[0]));
        return size;
    }
    // Sums the cross products of a fan of triangles from the first place, so a bent outline gets a
    // mean normal weighted by area. Its sign follows the way round.
    Vector up() const {
        Vector up;
        for (size_t k = 1; k + 1 < places.size(); ++k)
            up += cross(places[k] - places[0], places[k + 1] - places[0]);
        up.normalize();
        return up;
    }
    // The plane goes through the first place, not the middle of all. At a size of 200, places may
    // lie up to 0.02 off it.
    bool isFlat() const {
        constexpr double kFlat = 1e-4;
        const Vector across = up();
        return std::ranges::all_of(places, [&, most = kFlat * size()](const Point& place) {
            return std::abs(dot(place - places[0], across)) <= most;
        });
    }
    /// Whether it has a corner where each piece begins.
    std::vector<bool> corners() const {
        constexpr double kSharp = 0.1;  // radians
        std::vector<bool> corners;
        for (size_t k = 0; k < m_pieces.size(); ++k) {
            // The first piece follows the last one, as the outline is closed.
            const zq_spline& before = *m_pieces[k > 0 ? k - 1 : m_pieces.size() - 1];
            corners.push_back(angle(derivativesAt(before, 1)[1], derivativesAt(*m_pieces[k], 0)[1]) > kSharp);
        }
        return corners;
    }
    /// As a moulding's outlines are, however high one of them lies over the other.
    bool isEvenlyRound(const Outline& other, const Panel& panel) const {
        constexpr double kEven = 1.1;
        std::vector<double> apart(other.places.size(), HUGE_VAL), aside = apart;
        for (const auto& piece : m_pieces) {
            const nurbs::CurveSearch search(piece.get());
            for (size_t k = 0; k < apart.size(); ++k)
                if (nurbs::CurvePoint near; search.closest(other.places[k].data(), near, apart[k])) {
                    // The cross product drops what runs along the panel's normal: a way of 3 aside
                    // and 4 up counts as 3, not 5.
                    const Vector way = derivativesAt(*piece, near.t)[0] - Vector(other.places[k].data());
                    apart[k] = near.distance, aside[k] = cross(way, panel.upAt(other.places[k])).length();
                }
        }
        const auto [least, most] = std::ranges::minmax(aside);
        return most <= kEven * least;
    }

    static constexpr int kSteps = 16;  ///< of each piece
    std::vector<Point> places;

 private:
    std::vector<ZqOwned<zq_spline>> m_pieces;
};

bool isMoulding(const Outline& one, const Outline& other, const Panel& panel) {
    // Measures from the places of the larger outline to the smaller one, and the direction
    // matters. With sides 10 apart, a sharp outer corner is about 14.1 from the inner one, more
    // than 1.1 times 10, so it isn't even; seen from the inner outline it would be 10 all round.
    return one.size() > other.size() ? other.isEvenlyRound(one, panel) : one.isEvenlyRound(other, panel);
}

/// What lies between two outlines that come back to where they began.
struct Frame {
    std::set<int> faces;
    Outline below, above;
    std::vector<std::vector<Point>> sections;  ///< from the first one to the second one
};

class Frames {
 public:
    explicit Frames(const Graph& graph) : m_graph(graph) {
        // Edges are added in rising order, so the first twin is the same number whichever edge of
        // a curve is asked. Keys are addresses: the graph's curves must stay while this is in use,
        // and they do, as weaveFrame warps those of a copy.
        for (int e = 0; e < std::ssize(graph.edges); ++e) m_twins[graph.edges[e].curve.get()].push_back(e);
    }

    struct Step {
        int face, side;  ///< where it comes into the face
    };
    /// From a side of a face across all others. Nothing where they don't go round, and where that was asked before.
    std::vector<Step> across(Step step) {
        std::vector<Step> steps;
        const int first = startOf(step);
        // Sides 0 and 2 are one way through a face, 1 and 3 the other, hence the modulo. A pair
        // stays marked even if the row doesn't close, which ends endless walks and spares later
        // calls the same row.
        while (isUsable(step.face) && m_passed.insert({step.face, step.side % 2}).second) {
            steps.push_back(step);
            const std::optional<Step> next = behind(step);
            if (!next) return {};
            step = *next;
            // Compared by curve, not by edge: a cut mitre may be left by one of its edges and
            // entered by another.
            if (startOf(step) == first) return steps;
        }
        return {};
    }
    /// Nothing where it runs on into another row of faces: all of these are woven together. A single one is what it encloses.
    std::optional<Frame> frameOf(const std::vector<Step>& steps) const {
        Frame frame;
        std::array<std::set<int>, 2> behind;
        for (const auto& [face, side] : steps) {
            const std::vector<Side>& sides = m_graph.faces[face].sides;
            // Sides run round the face, so the opposite one is turned to make both lead away from
            // the side of entry.
            std::array outlines{sides[(side + 1) % 4], sides[(side + 3) % 4].turned()};
            // Where a face's sides run round the other way, its two outlines come exchanged; the
            // last places of the previous face tell. The first face settles which outline is
            // called below, whatever their heights.
            if (!frame.faces.empty() &&
                isNearer(outlines[1], frame.below.places.back(), frame.above.places.back()))
                std::swap(outlines[0], outlines[1]);
            for (const int k : {0, 1}) addBehind(outlines[k], face, behind[k]);
            if (!add(outlines[0], frame.below) || !add(outlines[1], frame.above)) return std::nullopt;
            // Must follow both adds, as addSection counts back from the end of the outline below
            // to the piece just added.
            addSection(sides[side], frame);
            frame.faces.insert(face);
        }
        if (std::ranges::any_of(behind, [](const std::set<int>& its) { return its.size() > 1; }))
            return std::nullopt;
        return frame;
    }

 private:
    // The walk takes opposite sides modulo 4 and reads the first part of a side, so it relies on
    // these tests before going through a face.
    bool isUsable(int face) const {
        const std::vector<Side>& sides = m_graph.faces[face].sides;
        return isCell(m_graph.faces[face]) &&
               std::ranges::none_of(sides, [](const Side& its) { return its.parts.empty(); }) &&
               std::ranges::none_of(sides, [&](const Side& its) {
                   return std::ranges::any_of(
                       its.parts, [&](const Part& part) { return m_graph.edges[part.edge].neighbour; });
               });
    }
    /// Faces into which it is smooth across an outline.
    void addBehind(const Side& outline, int face, std::set<int>& behind) const {
        for (const Part& part : outline.parts)
            for (const int f : m_graph.edges[part.edge].faces)
                if (f >= 0 && f != face && isCell(m_graph.faces[f])) behind.insert(f);
    }
    /// Once cut, a mitre is two edges of one curve.
    const std::vector<int>& twinsOf(const Side& side) const {
        return m_twins.at(m_graph.edges[side.parts[0].edge].curve.get());
    }
    int startOf(const Step& step) const { return twinsOf(m_graph.faces[step.face].sides[step.side])[0]; }
    std::optional<Step> behind(const Step& step) const {
        // The face beyond may border on another edge of the same curve, so all twins are searched.
        for (const int e : twinsOf(m_graph.faces[step.face].sides[(step.side + 2) % 4]))
            for (const int face : m_graph.edges[e].faces) {
                if (face < 0 || face == step.face) continue;
                const std::vector<Side>& sides = m_graph.faces[face].sides;
                for (int k = 0; k < std::ssize(sides); ++k)
                    if (std::ranges::any_of(sides[k].parts, [=](const Part& its) { return its.edge == e; }))
                        return Step{face, k};
            }
        return std::nullopt;
    }
    bool isNearer(const Side& side, const Point& place, const Point& other) const {
        const Point start(m_graph.groundAt(side, 0, JointOrder::Position).place);
        return distance(start, place) < distance(start, other);
    }
    bool add(const Side& side, Outline& outline) const {
        ZqOwned<zq_spline> piece = m_graph.curveOf(side);
        if (!piece) return false;
        outline.add(std::move(piece));
        return true;
    }

    void addSection(const Side& side, Frame& frame) const {
        constexpr int kSteps = 32;
        const ZqOwned<zq_spline> curve = m_graph.curveOf(side);
        if (!curve) return;
        std::vector<Point>& places = frame.sections.emplace_back();
        for (int k = 0; k <= kSteps; ++k) places.emplace_back(derivativesAt(*curve, double(k) / kSteps)[0]);
        const size_t start = frame.below.places.size() - Outline::kSteps;
        // The section touches the outline below where its newest piece begins. Reversing by the
        // nearer end makes all sections run from below to above, without which their profiles
        // couldn't be compared.
        if (distance(places.back(), frame.below.places[start]) <
            distance(places.front(), frame.below.places[start]))
            std::ranges::reverse(places);
    }

    const Graph& m_graph;
    std::map<const zq_spline*, std::vector<int>> m_twins;
    std::set<std::pair<int, int>> m_passed;
};

/// By how much sections are unlike each other once the panel is laid flat.
double unlikenessOn(const Panel& panel, const Frame& frame) {
    const Vector up = panel.up();
    std::vector<Vector> middles;  // of each: how far aside, how far off that way, how high
    double width = 0;
    for (const std::vector<Point>& section : frame.sections) {
        const auto start = panel.laidFlat(section.front()), end = panel.laidFlat(section.back());
        // A panel on which some place can't be laid flat thus compares as the worst one.
        if (!start || !end) return HUGE_VAL;
        const Vector way = *end - *start, aside = way - dot(way, up) * up, off = unit(cross(up, aside));
        Vector& middle = middles.emplace_back();
        for (const Point& place : section) {
            const auto its = panel.laidFlat(place);
            if (!its) return HUGE_VAL;
            const Vector to = *its - *start;
            // The share across is relative to the section's own width, so wide and narrow sides
            // with the same profile there compare as equal.
            middle += Vector(dot(to, aside) / aside.length2(), dot(to, off), dot(to, up)) / section.size();
        }
        width += aside.length() / frame.sections.size();
    }
    Vector mean;
    // Needs the finished mean width, hence a second loop. It makes the share a length like the
    // other two: shares 0.5 and 0.6 at a width of 20 become 10 and 12, each 1 off their mean.
    for (Vector& middle : middles) middle[0] *= width, mean += middle / middles.size();
    double most = 0;
    for (const Vector& middle : middles) most = std::max(most, (middle - mean).length());
    return most;
}

/// The way that lies in the planes of all sections, if these tell it.
std::optional<Vector> uprightOf(const Frame& frame, const Vector& up) {
    constexpr double kTold = 1e-3;
    Eigen::Matrix3d across = Eigen::Matrix3d::Zero();
    for (const std::vector<Point>& section : frame.sections) {
        Vector normal;
        for (const Point& place : section)
            normal += cross(section.back() - section.front(), place - section.front());
        const Eigen::Vector3d its(normal.data());
        // The direction with the smallest eigenvalue of this sum is the one most nearly square to
        // all normals, so it lies in the sections' planes. Normals aren't scaled: bulging sections
        // weigh more, and straight ones nothing.
        across += its * its.transpose();
    }
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(across);
    // Eigen sorts eigenvalues in rising order. If all planes are parallel, only the last one is
    // large and many directions would do equally, so none is told. The negated test turns down NaN
    // too.
    if (!(axes.eigenvalues()[1] > kTold * axes.eigenvalues()[2])) return std::nullopt;
    const Vector its(axes.eigenvectors().col(0).data());
    return dot(its, up) < 0 ? -its : its;
}

/// On which both outlines lie, one of them moved upright.
Panel uprightPanel(const Frame& frame, const Vector& upright) {
    const std::vector<Point>&below = frame.below.places, &above = frame.above.places;
    const Panel first = Panel(below, {}, upright).standing(upright);
    const auto heightOf = [&](const std::vector<Point>& places) {
        double sum = 0;
        for (const Point& place : places)
            sum += dot(Vector(first.laidFlat(place).value_or(place).data()), upright);
        return sum / static_cast<double>(places.size());
    };
    // Mean heights are compared once laid flat: 2 below and 5 above move the outline above by -3
    // along upright, so that one panel can pass through both.
    const Vector down = (heightOf(below) - heightOf(above)) * upright;
    std::vector<Point> moved;
    for (const Point& place : above) moved.push_back(place + down);
    return Panel(below, moved, upright).standing(upright);
}

/// The bent one on which both outlines lie, and all sections stand alike.
std::optional<Panel> panelBelow(const Frame& frame) {
    constexpr double kExact = 1e-4, kSteep = 0.8, kAlike = 1e-3;
    const Outline &below = frame.below, &above = frame.above;
    if (below.isFlat() || above.isFlat()) return std::nullopt;
    const Vector up = below.up();
    std::vector<Panel> panels{{below.places, above.places, up}};
    if (const std::optional<Vector> upright = uprightOf(frame, up))
        panels.push_back(uprightPanel(frame, *upright));
    // A cosine of 0.8 is about 37 degrees: a panel that tilts further at any place of the outlines
    // is dropped. The negated test on off() drops NaN as well.
    std::erase_if(panels, [&](const Panel& panel) {
        const auto isSteep = [&](const Point& place) { return dot(panel.upAt(place), up) < kSteep; };
        return !(panel.off() < kExact) || std::ranges::any_of(below.places, isSteep) ||
               std::ranges::any_of(above.places, isSteep);
    });
    if (panels.empty()) return std::nullopt;
    // What stands square to it counts, unless sections are clearly more alike upright.
    const double alike = kAlike * below.size();
    // If one panel is left, front and back are the same and the margin makes this false. Of two,
    // the upright one must win by more than a thousandth of the size, 0.2 for 200.
    const bool isUpright = unlikenessOn(panels.back(), frame) + alike < unlikenessOn(panels[0], frame);
    const Panel& best = isUpright ? panels.back() : panels[0];
    // Mitres between straight sides and round ones are bowed: laid flat they would pass for sections that lean.
    const std::vector<bool> corners = below.corners();
    const bool isSharp = std::ranges::find(corners, true) != corners.end(),
               isKnown = isMoulding(below, above, best) || (isSharp && unlikenessOn(best, frame) > alike);
    // Both outlines get one piece per face, so their corners compare one by one. Where these
    // differ, as with a round outline around a sharp one, the panel is used whatever isKnown says.
    return corners == above.corners() && isKnown ? std::nullopt : std::optional(best);
}

class LaidFlat {
 public:
    LaidFlat(const Panel& panel, double tolerance) : m_panel(panel), m_tolerance(tolerance) {}

    /// False where an edge can't follow.
    bool layFlat(Graph& graph, const std::set<int>& faces) const {
        const nurbs::Warp warp = warpBy(&Panel::laidFlat);
        // A set, since neighbouring faces share edges, and an edge warped twice would be laid flat
        // from where it is flat already.
        std::set<int> edges;
        for (const int f : faces)
            for (const Side& side : graph.faces[f].sides)
                for (const Part& part : side.parts) edges.insert(part.edge);
        // Stops at the first failure, with that curve null and earlier ones already warped, so the
        // graph given must be one that can be thrown away.
        return std::ranges::all_of(edges, [&](int e) {
            std::shared_ptr<const zq_spline>& curve = graph.edges[e].curve;
            curve = warped(*curve, warp);
            return curve != nullptr;
        });
    }
    std::shared_ptr<const zq_surface> layBack(const zq_surface& surface) const {
        return warped(surface, warpBy(&Panel::laidOn));
    }

 private:
    nurbs::Warp warpBy(std::optional<Point> (Panel::*placeOf)(const Point&) const) const {
        // Holds on to this object, so the warp must not outlive it. When it returns false, places
        // before the failing one have been overwritten.
        return [=, this](std::span<Point> places) {
            return std::ranges::all_of(places, [&](Point& place) {
                const std::optional<Point> its = (m_panel.*placeOf)(place);
                if (its) place = *its;
                return its.has_value();
            });
        };
    }
    template <class Shape>
    std::shared_ptr<const Shape> warped(const Shape& shape, const nurbs::Warp& warp) const {
        constexpr int kDegree = 5;
        // Raising degrees changes the shape itself, so it is done on a copy and the shared source
        // stays as it is.
        const ZqOwned<Shape> raised(zq_copy(&shape));
        double off = 0;
        if (!nurbs::raiseDegrees(*raised, kDegree)) return nullptr;
        ZqOwned<Shape> its = nurbs::fitWarped(*raised, warp, nurbs::WarpKnots::AsNeeded, m_tolerance, off);
        return its && off <= m_tolerance ? std::shared_ptr<const Shape>(its.release(), ZqDelete()) : nullptr;
    }

    const Panel& m_panel;
    double m_tolerance;
};

void weaveFrame(Graph& graph, const Frame& frame, const Panel& panel, double gap, const Weaving& weave) {
    const LaidFlat laid(panel, exactGap(gap, frame.below.size()) / 10);
    // Curves are shared but const: layFlat puts new ones into this copy, and the graph keeps its
    // bent ones.
    Graph flat = graph;
    if (!laid.layFlat(flat, frame.faces)) return;
    const std::vector<int> faces(frame.faces.begin(), frame.faces.end());
    weave(flat, faces);
    std::vector<std::shared_ptr<const zq_surface>> woven(faces.size());
    // Each task writes to its own slot of woven, so they need no lock.
    qxUtil::parallelFor(faces.size(), 1, [&](size_t i) {
        if (const auto& its = flat.faces[faces[i]].woven) woven[i] = laid.layBack(*its);
    });
    for (size_t i = 0; i < faces.size(); ++i) {
        // Decided face by face: one without a surface, or whose surface can't be laid back within
        // tolerance, stays as it was while the others are replaced.
        if (!woven[i]) continue;
        Face& face = graph.faces[faces[i]];
        // The move brings the flat surface along, so the one laid back must be set after it.
        face = std::move(flat.faces[faces[i]]), face.woven = std::move(woven[i]);
    }
}

}  // namespace

void weaveOverPanels(Graph& graph, double gap, const Weaving& weave) {
    // Kept for the whole loop, as it remembers which rows were walked; otherwise a ring would be
    // woven again from each of its faces.
    Frames frames(graph);
    for (int f = 0; f < std::ssize(graph.faces); ++f)
        for (const int side : {0, 1}) {
            // Sides 0 and 1 stand for both ways through a face, as sides 2 and 3 would only walk
            // the same rows backwards.
            const std::vector<Frames::Step> steps = frames.across({f, side});
            const std::optional<Frame> frame = steps.empty() ? std::nullopt : frames.frameOf(steps);
            if (const std::optional<Panel> panel = frame ? panelBelow(*frame) : std::nullopt)
                weaveFrame(graph, *frame, *panel, gap, weave);
        }
}

}  // namespace curvenet

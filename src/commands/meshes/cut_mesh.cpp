/*
 * Cuts a mesh along curves and does so again when the curves move. MO_cut_mesh() turns the user's
 * picks into a step, and a new command takes over the steps of a former one. From the uncut mesh
 * on, after() lets each step cut what the one before has left, and finds the picked pieces again
 * by their likeness to those stored; run() puts the outcome into the node. Results of earlier
 * steps are kept in the member left, which has to be cleared whenever the uncut mesh is replaced
 * or steps are taken out.
 */
#include "commands/meshes/cut_mesh.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <tuple>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/meshes/mesh_windows.h"
#include "commands/surfaces/shapes_below.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/meshes.h"
#include "geometry/world_copies.h"
#include "meshes/lines.h"
#include "meshes/mesh_cache.h"
#include "scene/places/world_matrices.h"
#include "shapes/drawn/polylines.h"

using qxGeom::CompactMesh;
using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

const CommandRow row(CutMesh::kNumber, kEndsWhenResultIsTrimmed, makeCommand<CutMesh>);

/// Where what stands in the world lies on a mesh.
struct Cutting {
    Cutting(const Dag_node* mesh, const Tolerances& tolerances)
        : toMesh(MO_true_inverse_global_affine(mesh, true)), lineTolerance(tolerances.lines) {
        constexpr double kTolerance = 1e-4;  // in the world
        // Tolerances are meant in the world, while all cutting is done in the mesh's space. On a
        // mesh that is scaled by 10, 1e-4 becomes 1e-5.
        tolerance = MO_matrix_scale_length(toMesh, kTolerance, false);
        runOn = MO_matrix_scale_length(toMesh, 2 * lineTolerance, false);
    }

    using Curves = std::vector<std::vector<Point>>;

    /// As polylines in the mesh's space
    template <class Nodes>
    Curves curvesOf(const Nodes& nodes) const {
        Curves curves;
        for (const auto& node : nodes)
            for (const ZqOwned<zq_spline>& curve : MO_curves_below(Input<Dag_node*>(node))) {
                // The tolerance holds in the world, so the polyline is made before its points go
                // into the mesh's space.
                const ZqOwned<zq_spline> polyline(MC_polyline_within(curve.get(), lineTolerance / 4));
                if (!polyline) continue;
                std::vector<Point>& points = curves.emplace_back();
                // A polyline of n spans has n + 1 points, so the last one is included.
                for (int i = 0; i <= polyline->spans; ++i) points.push_back(Point(polyline->cv(i)) * toMesh);
            }
        return curves;
    }

    qxGeom::MeshCut cut(const CompactMesh& mesh, const Curves& curves) const {
        // Tree and places are kept for each mesh, so callers hand in the mesh that stays, not a
        // passing copy, to have them found again at the next cut.
        qxGeom::MeshCache& cache = qxGeom::MeshCache::instance();
        const auto tree = cache.getOctree(mesh);
        const auto places = cache.getPlaces(mesh);
        std::vector<qxGeom::MeshLine> lines;
        for (const std::vector<Point>& curve : curves)
            std::ranges::move(meshLinesOn({mesh, *tree}, *places, curve, runOn), std::back_inserter(lines));
        // Lines that should be one lie so far apart.
        return meshCut(mesh, *places, lines, tolerance, runOn);
    }

    /// Each node, or group of curves, is one.
    template <class Nodes>
    MeshWindows windowsIn(const qxGeom::MeshCut& whole, const CompactMesh& mesh, const Nodes& nodes,
                          std::span<const size_t> numbers) const {
        // With a number the mesh is cut along this window alone, without one along nothing, so
        // that pieces of the whole cut can be compared with both.
        return MeshWindows(whole, numbers, [&](std::optional<size_t> window) {
            return cut(mesh, window ? curvesOf(std::span(&nodes[*window], 1)) : Curves());
        });
    }
    /// The numbers of those whose boxes meet.
    template <class Nodes>
    std::vector<size_t> windowsTogether(const Nodes& nodes) const {
        std::vector<qxLinear::Range3d> boxes;
        for (const auto& node : nodes) {
            qxLinear::Range3d& box = boxes.emplace_back();
            for (const std::vector<Point>& curve : curvesOf(std::span(&node, 1)))
                for (const Point& point : curve) box.include(point);
        }
        // Each window that meets another is noted once: if 0 and 1 overlap and 2 is alone, the
        // answer is 0 and 1.
        std::vector<size_t> together;
        for (size_t i = 0; i < boxes.size(); ++i)
            for (size_t j = 0; j < boxes.size(); ++j)
                if (i != j && boxes[i].overlaps(boxes[j], runOn)) {
                    together.push_back(i);
                    break;
                }
        return together;
    }

    /// From border to border, and none has a bay: such lines have no inside that could tell their sides.
    bool lieAcross(const Curves& curves) const {
        // The chord of a quarter circle is 0.9003 of its length and just passes; that of a half
        // circle, 0.64 of it, doesn't.
        constexpr double kRightAngle =
            0.9;  // so much nearer to each other are the ends of an arc than it is long
        std::vector<Point> ends;
        for (const std::vector<Point>& curve : curves)
            ends.push_back(curve.front()), ends.push_back(curve.back());
        // An end finds itself as well, so a count of one means that no other is near. The two ends
        // of a closed curve find each other.
        const auto isAlone = [&](const Point& end) {
            return std::ranges::count_if(
                       ends, [&](const Point& other) { return distance(end, other) <= runOn; }) == 1;
        };
        // Two straight curves in a row pass, as each has a free end. Four that close a rectangle
        // have none and fail, and so does the middle one of three in a row.
        return std::ranges::all_of(curves, [&](const std::vector<Point>& curve) {
            double length = 0;
            for (size_t i = 1; i < curve.size(); ++i) length += distance(curve[i - 1], curve[i]);
            return distance(curve.front(), curve.back()) >= kRightAngle * length &&
                   (isAlone(curve.front()) || isAlone(curve.back()));
        });
    }

    AffineMatrix toMesh;
    double lineTolerance;  ///< in the world
    double tolerance, runOn;
};

template <class Place>
qxGeom::Float3 floatsOf(const Place& place) {
    return {float(place[0]), float(place[1]), float(place[2])};
}

// One pass over the triangles gathers the box and the centre of area of each piece, by which the
// piece is known again after its curves have moved.
std::vector<MeshPiece> piecesOf(const qxGeom::MeshCut& cut) {
    std::vector<MeshPiece> pieces(cut.pieceCount);
    std::vector<char> isNew(cut.pieceCount, 1);
    std::vector<qxLinear::Vector> moments(cut.pieceCount);
    std::vector<double> areas(cut.pieceCount);
    for (size_t i = 0; i < cut.pieces.size(); ++i) {
        MeshPiece& piece = pieces[cut.pieces[i]];
        const auto corner = [&](int k) {
            return qxLinear::Vector(cut.mesh.vertices[cut.mesh.triangles[i][k]].data());
        };
        const qxLinear::Vector a = corner(0), b = corner(1), c = corner(2);
        // This is twice the area, but moments and areas both carry the factor, and it drops out
        // when they are divided.
        const double area = cross(b - a, c - a).length();
        moments[cut.pieces[i]] += (a + b + c) * (area / 3), areas[cut.pieces[i]] += area;
        for (const int32_t corner : cut.mesh.triangles[i]) {
            const qxGeom::Float3& at = cut.mesh.vertices[corner];
            // The first corner starts the box, so that no default value widens it.
            if (std::exchange(isNew[cut.pieces[i]], 0)) piece.min = piece.max = at;
            for (int k = 0; k < 3; ++k) {
                piece.min[k] = std::min(piece.min[k], at[k]);
                piece.max[k] = std::max(piece.max[k], at[k]);
            }
        }
    }
    // A piece without area gets no middle; matching then goes by its box alone.
    for (size_t i = 0; i < pieces.size(); ++i)
        if (areas[i] > 0) pieces[i].middle = floatsOf(moments[i] / areas[i]);
    return pieces;
}

CompactMesh rest(const qxGeom::MeshCut& cut, std::span<const MeshPiece> pieces, bool keepsPicked) {
    std::vector<char> isRemoved;
    // When the picked pieces are kept the others go, and the other way round.
    for (const int32_t piece : cut.pieces) isRemoved.push_back(pieces[piece].isPicked != keepsPicked);
    return meshWithout(cut.mesh, isRemoved);
}
bool areAnyPicked(std::span<const MeshPiece> pieces) {
    return std::ranges::any_of(pieces, &MeshPiece::isPicked);
}

/// Each piece lies on the user's side of every window: where they overlap, what was cut out is both of them.
void choose(const MeshWindows& windows, std::span<const int32_t> choices, std::span<MeshPiece> pieces) {
    // There has to be at least one piece. The pick of the rest is read before the loop changes
    // any.
    const bool isRestPicked = pieces[windows.rest()].isPicked;
    for (int32_t piece = 0; piece < std::ssize(pieces); ++piece) {
        const std::vector<size_t>& around = windows.around(piece);
        // One chosen window is enough. If the rest isn't picked and only window A is chosen, the
        // overlap of A and B becomes picked, while the remainder of B stays like the rest. Pieces
        // in no window keep their pick.
        const bool isOther = std::ranges::any_of(around, [=](size_t window) { return choices[window] != 0; });
        if (!around.empty()) pieces[piece].isPicked = isRestPicked != isOther;
    }
}

// Turns picks of pieces into one choice for each window. All start as chosen, and a piece that is
// picked like the rest rules out every window around it.
std::vector<int32_t> choicesAmong(const MeshWindows& windows, size_t count,
                                  std::span<const MeshPiece> pieces) {
    const bool isRestPicked = pieces[windows.rest()].isPicked;
    std::vector<int32_t> choices(count, 1);
    for (int32_t piece = 0; piece < std::ssize(pieces); ++piece)
        if (pieces[piece].isPicked == isRestPicked)
            for (const size_t window : windows.around(piece)) choices[window] = 0;
    // The choices are tried out, since not all picks can be told by windows. If only the overlap
    // of two is picked, both windows are ruled out and the overlap would be lost; the list then
    // stays empty, and after() goes by the matched pieces.
    std::vector<MeshPiece> chosen(pieces.begin(), pieces.end());
    choose(windows, choices, chosen);
    return std::ranges::equal(chosen, pieces) ? choices : std::vector<int32_t>();
}

std::vector<size_t> numbersTo(size_t count) {
    std::vector<size_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), size_t{0});
    return numbers;
}

CutMesh* cutOf(const Dag_node* mesh) {
    MO_Command* command = MO_cmd_find(mesh, NodeUse::Made, CutMesh::kNumber);
    return command ? static_cast<CutMesh*>(command->object.get()) : nullptr;
}

}  // namespace

template class CommandOf<CutMesh>;

// Hands the picks of old pieces on to new ones, each to one at most. New pieces left without a
// partner keep the pick they came with.
void MO_match_mesh_pieces(std::span<const MeshPiece> from, std::span<MeshPiece> to, bool asWhole) {
    struct Pair {
        float apart;
        int32_t from, to;
        auto operator<=>(const Pair&) const = default;
    };
    const auto apart = [&](int32_t i, int32_t j) {
        float sum = 0;
        for (int k = 0; k < 3; ++k) {
            // Likeness is the sum of squares between the box corners and, where both are known,
            // the middles. The same piece moved by 1 along x gives 1 + 1 + 1 = 3.
            const float low = from[i].min[k] - to[j].min[k], high = from[i].max[k] - to[j].max[k];
            sum += low * low + high * high;
            if (!from[i].middle || !to[j].middle) continue;
            const float aside = (*from[i].middle)[k] - (*to[j].middle)[k];
            sum += aside * aside;
        }
        return sum;
    };
    std::vector<Pair> all, pairs;
    for (int32_t i = 0; i < std::ssize(from); ++i)
        for (int32_t j = 0; j < std::ssize(to); ++j) all.push_back({apart(i, j), i, j});
    // Equal distances are ordered by the numbers, so the same pieces give the same pairs each
    // time.
    std::ranges::sort(all, [](const Pair& a, const Pair& b) {
        return std::tie(a.apart, a.from, a.to) < std::tie(b.apart, b.from, b.to);
    });
    std::vector<char> isGiven(from.size()), isTaken(to.size());
    for (const Pair& pair : all) {
        if (isGiven[pair.from] || isTaken[pair.to]) continue;
        isGiven[pair.from] = isTaken[pair.to] = 1;
        pairs.push_back(pair);
    }
    // Taking the nearest first can leave a bad pair over. With old pieces at 0 and 10 and new ones
    // at 9 and 19, it pairs 10 with 9 and 0 with 19, in squares 1 + 361; exchanged it is 81 + 81.
    // So partners are exchanged until a whole round brings no gain.
    for (bool isBetter = asWhole; std::exchange(isBetter, false);)
        for (Pair& a : pairs)
            for (Pair& b : pairs) {
                const float ab = apart(a.from, b.to), ba = apart(b.from, a.to);
                // An exchange has to gain more than rounding does, or two pairs could change back
                // and forth for ever.
                if (&a == &b || ab + ba >= (a.apart + b.apart) * 0.9999F) continue;
                std::swap(a.to, b.to);
                a.apart = ab, b.apart = ba;
                isBetter = true;
            }
    for (const Pair& pair : pairs) to[pair.to].isPicked = from[pair.from].isPicked;
}

// Null means that no step so far has cut anything, and callers take the uncut mesh instead. The
// flag is only ever cleared here, so it has to be true on entry.
std::shared_ptr<const CompactMesh> CutMesh::after(size_t stepCount, bool* areWhole) const {
    const Cutting cutting(mesh, tolerances);
    std::shared_ptr<const CompactMesh> now;
    auto first = curves.begin();
    left.resize(steps.size());
    bool isKnown = true;
    for (size_t i = 0; i < std::min(stepCount, steps.size()); ++i) {
        const MeshCutStep& step = steps[i];
        // Curves lie in one row, step after step; the limit keeps a count from reaching past their
        // end.
        const auto last = first + std::min<ptrdiff_t>(step.curveCount, curves.end() - first);
        const auto from = std::exchange(first, last);
        Left made{cutting.curvesOf(std::span(from, last)), now, false};
        // A kept result holds only if its own curves and all steps before it are unchanged, for
        // those decide which mesh it was cut out of. Once false, this stays false for the rest.
        isKnown = isKnown && left[i].mesh && left[i].curves == made.curves;
        if (isKnown) {
            made = left[i];
        } else {
            const qxGeom::MeshCut cut = cutting.cut(now ? *now : *uncut, made.curves);
            std::vector<MeshPiece> pieces = piecesOf(cut);
            // The new pieces come without picks that mean anything, so they take them from the
            // pieces of the step. Where the lines lie across the mesh, all pieces are matched as
            // one arrangement.
            MO_match_mesh_pieces(step.pieces, pieces, cutting.lieAcross(made.curves));
            // Earlier cuts may have left nothing.
            if (!pieces.empty() && std::cmp_equal(step.choices.size(), last - from)) {
                // Apart from each other, windows are known by their boxes, unless users have left some of them whole.
                const std::span windows(from, last);
                const bool areAllChosen = std::ranges::find(step.choices, 0) == step.choices.end();
                // Each doubtful window costs a cut of its own, so windows apart from the others
                // are left to the matching above.
                const std::vector<size_t> doubtful =
                    areAllChosen ? cutting.windowsTogether(windows) : numbersTo(windows.size());
                if (!doubtful.empty())
                    choose(cutting.windowsIn(cut, now ? *now : *uncut, windows, doubtful), step.choices,
                           pieces);
            }
            // Curves that no longer cut anything off leave the mesh whole.
            made.cuts = cut.pieceCount > 1 && areAnyPicked(pieces);
            // Otherwise the mesh stays what the step before has left, and the next step goes on
            // from there.
            if (made.cuts) made.mesh = std::make_shared<CompactMesh>(rest(cut, pieces, step.keepsPicked));
            // No step builds on the last one, so its mesh isn't kept and is cut anew each time.
            left[i] = i + 1 < steps.size() ? made : Left();
            // What the later steps have left was cut out of another mesh, also where nobody asks for it now.
            std::fill(left.begin() + i + 1, left.end(), Left());
        }
        now = made.mesh;
        if (areWhole) *areWhole &= made.cuts;
    }
    return now;
}

// Status 1 tells that at least one step cut nothing off; the mesh is replaced all the same by what
// the others leave.
int CutMesh::run() {
    bool areWhole = true;
    const std::shared_ptr<const CompactMesh> now = after(steps.size(), &areWhole);
    qxDMA::replaceTriangles(mesh, now ? *now : *uncut);
    return areWhole ? 0 : 1;
}

void CutMesh::onDagModified(Dag_node* node) {
    if (VO_undo_is_active() || node == mesh.value) return;
    // Whoever reads what a cut has left came behind the curves that it runs along.
    const std::vector<MO_Command*> drawers = MO_cmd_users(node, NodeUse::Made);
    for (MO_Command* reader : MO_cmd_users(mesh, NodeUse::Read))
        if (drawers.empty() || std::ranges::any_of(drawers, [=](const MO_Command* drawer) {
                // One elder drawer is enough. A reader with serial 5 is told when the drawers have
                // 3 and 9, but not when they have 7 and 9. A curve that no command makes concerns
                // all readers.
                return reader->serial > drawer->serial;
            }))
            MO_cmd_modified(reader);
}

// When a curve goes, its step can't be done again. This step and those before it are made lasting
// by taking their result as the uncut mesh, and the later ones go on from it.
bool CutMesh::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;  // what it has lost comes and goes with the step
    if (node == mesh.value) return false;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& cut = static_cast<CutMesh&>(object);
        const ptrdiff_t lost =
            std::ranges::find(cut.curves, node, &Input<Dag_node*>::value) - cut.curves.begin();
        ptrdiff_t curveCount = 0, stepCount = 0;
        // Counts whole steps until the lost curve is among them. With steps of 2, 1 and 3 curves
        // and curve number 2 lost, it stops at 3 curves and 2 steps, and the third step remains.
        while (curveCount <= lost && stepCount < std::ssize(cut.steps))
            curveCount += cut.steps[stepCount++].curveCount;
        // No step would remain to follow a curve, so nothing is edited. A node that isn't among
        // the curves ends here as well.
        if (stepCount == std::ssize(cut.steps)) return false;
        // This needs the curves and steps as they were, so it comes before they are erased.
        if (const auto now = cut.after(stepCount)) cut.uncut = std::make_unique<CompactMesh>(*now);
        cut.left.clear();
        cut.curves.erase(cut.curves.begin(), cut.curves.begin() + curveCount);
        cut.steps.erase(cut.steps.begin(), cut.steps.begin() + stepCount);
        // The sum of lasting cuts and steps stays the same, so numbers that MO_mesh_before_cuts()
        // has given out still mean the same cuts.
        cut.cutsForGood += int32_t(stepCount);
        return true;
    });
}

// When the mesh's own points are moved, the uncut mesh and the stored pieces go along; else the
// next run would bring back the old place and match the wrong pieces.
bool CutMesh::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (node != mesh.value || parameters.step == AffineMatrix()) return false;
    auto moved = std::make_unique<CompactMesh>(*uncut);
    meshTransform(*moved, qxLinear::AffineMatrixFlt(parameters.step));
    uncut = std::move(moved);
    left.clear();
    for (MeshCutStep& step : steps)
        for (MeshPiece& piece : step.pieces) {
            // This is the box around the moved box and may be wider than the piece: a unit square
            // turned by 45 degrees gets 1.41. The middle moves without such a loss.
            const auto box =
                qxLinear::Range3d(Point(piece.min.data()), Point(piece.max.data())) * parameters.step;
            for (const int k : {0, 1, 2})
                piece.min[k] = float(box.min()[k]), piece.max[k] = float(box.max()[k]);
            if (piece.middle) piece.middle = floatsOf(Point(piece.middle->data()) * parameters.step);
        }
    return true;
}

// Cuts that were made lasting are part of the uncut mesh and stay in.
int CutMesh::undo() {
    if (mesh && uncut) qxDMA::replaceTriangles(mesh, *uncut);
    return 0;
}

bool MO_cut_mesh(Dag_node* mesh, std::span<Dag_node* const> curves, std::span<const Point> picks,
                 bool keepsPicked) {
    const MO_Mesh* own = DAG_get_mesh(mesh);
    if (!own) return false;
    const CutMesh* known = cutOf(mesh);
    // What the first cut finds out about the mesh serves all that come when its curves move.
    auto uncut = known ? nullptr : std::make_unique<CompactMesh>(own->mesh);
    const Cutting cutting(mesh, known ? known->tolerances : Tolerances());
    // With a former command the node's mesh is already what its steps have left, and the new step
    // cuts that.
    const qxGeom::MeshCut cut = cutting.cut(uncut ? *uncut : own->mesh, cutting.curvesOf(curves));
    MeshCutStep step{int32_t(curves.size()), keepsPicked, piecesOf(cut)};
    // Picks are looked up on the cut mesh, since the numbers of pieces belong to its triangles.
    const qx::BoxTree tree = meshOctree(cut.mesh);
    for (const Point& pick : picks) {
        qxGeom::MeshCoordinate place;
        // There is no limit to the distance: each pick takes the nearest triangle, and with it the
        // whole piece.
        if (meshClosestPoint(cut.mesh, tree, (pick * cutting.toMesh).data(), HUGE_VAL, place))
            step.pieces[cut.pieces[place.triangle]].isPicked = true;
    }
    // Such a cut would take away nothing or everything. Up to here nothing has been changed, so a
    // former command stays as it was.
    if (!areAnyPicked(step.pieces) || std::ranges::all_of(step.pieces, &MeshPiece::isPicked)) return false;

    if (curves.size() > 1) {
        // If a single piece is left unpicked, every window was chosen, and none has to be cut
        // alone to find that out.
        const bool areAllChosen = std::ranges::count(step.pieces, false, &MeshPiece::isPicked) == 1;
        step.choices = areAllChosen ? std::vector<int32_t>(curves.size(), 1)
                                    : choicesAmong(cutting.windowsIn(cut, uncut ? *uncut : own->mesh, curves,
                                                                     numbersTo(curves.size())),
                                                   curves.size(), step.pieces);
    }

    // A new command for all cuts: one that is elder than what draws its curves wouldn't follow that.
    std::unique_ptr<CutMesh> made;
    if (known) {
        made = std::make_unique<CutMesh>(*known);
        // The former object goes with its command, so it is copied first and mustn't be read from
        // here on.
        MO_cmd_delete(known->command());
    } else {
        made = std::make_unique<CutMesh>();
        made->mesh = mesh;
        made->uncut = std::move(uncut);
    }
    // New curves go to the end, as steps find theirs by counting from the front.
    made->curves.insert(made->curves.end(), curves.begin(), curves.end());
    made->steps.push_back(std::move(step));
    MO_Command* command = MO_cmd_add(CutMesh::kNumber, std::move(made));
    if (MO_cmd_install(command)) return MO_cmd_execute(command) == 0;
    MO_cmd_free(&command);
    return false;
}

// A negative number asks for the mesh as it is now and is set to the count of cuts up to now, with
// which the caller can get the same state later.
std::shared_ptr<const CompactMesh> MO_mesh_before_cuts(const Dag_node* node, int32_t& cuts) {
    const MO_Mesh* own = DAG_get_mesh(node);
    if (!own) return nullptr;
    const CutMesh* command = cutOf(node);
    const int32_t count = command ? command->cutsForGood + int32_t(command->steps.size()) : 0;
    if (cuts < 0) cuts = count;
    if (cuts < count) {
        // With 2 lasting cuts and 3 steps the count is 5: number 3 gives the mesh after one step.
        // Number 1 lies among the lasting cuts and gives the uncut mesh, the earliest there is.
        if (std::shared_ptr<const CompactMesh> before =
                command->after(std::max(cuts - command->cutsForGood, 0)))
            return before;
        // This pointer owns nothing: it holds only as long as the command keeps this uncut mesh,
        // and the one below as long as the node keeps its own.
        return {std::shared_ptr<const CompactMesh>(), command->uncut.get()};
    }
    return {std::shared_ptr<const CompactMesh>(), &own->mesh};
}

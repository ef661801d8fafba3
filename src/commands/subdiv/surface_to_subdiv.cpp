/*
 * Lays a cage of subdivision faces over the shapes of chosen surfaces and keeps the resulting body
 * up to date as those surfaces change. run() copies the shapes, cuts them into panels, stitches
 * these into one shell and has a cage fitted to it. The first run creates a body from that cage;
 * later ones go through takeAlong(), where FormerBody matches the body's present cage with the new
 * one so that its parts and other people's edits survive. What a run has made is noted in `made`,
 * and the next run tells edits from its own work by it, so each change of the cage has to end in
 * note() or noteNew().
 */
#include "commands/subdiv/surface_to_subdiv.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <unordered_map>

#include "base/rounding.h"
#include "bodies/subdiv.h"
#include "bodies/subdiv_edits.h"
#include "commands/registry.h"
#include "geometry/trims/faces_by_stage.h"
#include "modelling/cage_match.h"
#include "modelling/cage_shapes.h"
#include "modelling/face_layout.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/edits.h"
#include "scene/places/drawn_space.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/offsets/cut_faces.h"
#include "shapes/offsets/offset_surface.h"
#include "warps/drivers.h"

using qxDMD::Subdiv;
using qxLinear::AffineMatrix, qxLinear::Point;

namespace {

const CommandRow row(SurfaceToSubdiv::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed | kFollowsOpposite,
                     makeCommand<SurfaceToSubdiv>);

}  // namespace

template class CommandOf<SurfaceToSubdiv>;

// The first call for a surface records how many trim faces it has at that moment. Later calls
// return the recorded number, even if the surface has got more trims since.
int SurfaceToSubdiv::stageOf(Dag_node* surface) {
    const auto known = std::ranges::find(stages, surface, &StageOfSurface::surface);
    if (known != stages.end()) return known->stage;
    return stages.emplace_back(surface, DAG_get_trim_face_count(surface)).stage;
}
// Stages are found by node pointer, so an entry has to change over to the instance together with
// the inputs. Otherwise stageOf() would start a new entry with the present count.
void SurfaceToSubdiv::onInstanced(Dag_node* node, Dag_node* instance) {
    CommandOf::onInstanced(node, instance);
    for (StageOfSurface& its : stages)
        if (its.surface == node) its.surface = instance;
}
// The record is compared by address and not read.
void SurfaceToSubdiv::forget(const void* record) {
    CommandOf::forget(record);
    std::erase_if(stages, [=](const StageOfSurface& its) { return its.surface == record; });
}

// The pointer leads into `stages` itself, so it holds until an entry is added or erased, as
// stageOf() and run() may do.
std::vector<int32_t*> SurfaceToSubdiv::stagesCounted(const Dag_node* surface) {
    const auto its = std::ranges::find(stages, surface, &StageOfSurface::surface);
    return its == stages.end() ? std::vector<int32_t*>() : std::vector{&its->stage};
}

// The record of the last run has to use the body's new vertex numbers, or unmoved vertices would
// look edited next time. Vertices that went to another body, or whose new number is beyond the
// record, keep their old entry.
bool SurfaceToSubdiv::follow(const qxDMD::SubdivRemapping& remapping) {
    if (remapping.body != body.value) return true;
    // Places are read from a copy because the record is overwritten on the way. If 0 and 1 swap
    // numbers, writing 0 to 1 would otherwise destroy the place that 1 still has to hand on.
    const std::vector<Point> before = made.vertices;
    std::vector<int32_t> numbers(before.size());
    for (size_t v = 0; v < before.size(); ++v) {
        const auto [node, number] = remapping.find(remapping.vertices, int32_t(v));
        const bool isThere = node == body.value && size_t(number) < before.size();
        numbers[v] = isThere ? number : int32_t(v);
        if (isThere) made.vertices[number] = before[v];
    }
    if (made.folds)
        for (int32_t& v : *made.folds)
            if (v >= 0 && size_t(v) < numbers.size()) v = numbers[v];  // files may be damaged
    return true;
}

// For a body whose cage is exactly what was made: each vertex stands for itself. The cage must
// have been set before, as it is read back from the body.
void SurfaceToSubdiv::noteNew() {
    const Subdiv::Cage& cage = Subdiv::get(body)->getControlCage();
    std::vector<int32_t> all(size_t(cage.vertexEnd()));
    std::iota(all.begin(), all.end(), 0);
    note(cage, all);
}

/// Of all surfaces since the last run; the identity where they went different ways.
AffineMatrix SurfaceToSubdiv::commonMove() const {
    // Each surface's move leads from its recorded matrix to the present one: recorded at x = 10
    // and now at x = 15, it is a shift by 5. The identity also results if the number of surfaces
    // has changed or a recorded matrix can't be inverted.
    std::optional<AffineMatrix> move;
    for (size_t i = 0; i < surfaces.size() && surfaces.size() == made.surfaces.size(); ++i) {
        const auto back = made.surfaces[i].inverse();
        if (!back) return {};
        const AffineMatrix its = *back * MO_drawn_to_world(surfaces[i]);
        if (move && !equivalent(*move, its, qx::kNothing)) return {};
        move = its;
    }
    return move.value_or(AffineMatrix());
}

/// `numbers`: the vertex of the made cage for each of the body's.
void SurfaceToSubdiv::note(const Subdiv::Cage& now, std::span<const int32_t> numbers) {
    // Vertices are recorded in drawn space, and FormerBody brings them back with
    // MO_drawn_to_own().
    const AffineMatrix asDrawn = *MO_drawn_to_own(body).inverse();
    // The folds start as an empty list and not as a missing one: "no folds were made" must differ
    // from "nobody knows", which FormerBody treats otherwise.
    made = {{}, MO_drawn_to_world(DagNodeInstance(body)), {}, tolerance, mostCells, std::vector<int32_t>()};
    std::vector<int32_t> own(size_t(now.vertexEnd()), qxGeom::kNone);
    const auto add = [&](int32_t v) {
        own[v] = int32_t(made.vertices.size());
        made.vertices.push_back(now.vertex(v) * asDrawn);
    };
    // Entry i of the record belongs to the body's vertex i, so a vertex without a partner still
    // takes up a place. With `numbers` 2, none, 0 and a cage of four, the record holds 2, a
    // filler, 0, then 1 and 3, and `own` becomes 2, 3, 0, 4.
    for (const int32_t v : numbers) {
        if (v == qxGeom::kNone)
            made.vertices.emplace_back();
        else
            add(v);
    }
    // Vertices that no number named go to the end, so that folds can refer to them too.
    now.eachVertex([&](int32_t v) {
        if (own[v] == qxGeom::kNone) add(v);
    });
    // Both halves of an inner edge would give the same fold, so the one that starts at the lower
    // number stands for the pair.
    for (int32_t e = 0; e < now.edgeEnd(); ++e)
        if (now.hasEdge(e) && now.edge(e) > 0 && now.from(e) < now.to(e))
            made.folds->insert(made.folds->end(), {own[now.from(e)], own[now.to(e)]});
    // In the order of `surfaces`, since commonMove() compares them by index.
    for (const DagNodeInstance& surface : surfaces) made.surfaces.push_back(MO_drawn_to_world(surface));
}

namespace {

/// A body as others have left it, beside what the last run had made of it.
class FormerBody {
 public:
    /// `move` has taken all surfaces along, in the body's own space.
    FormerBody(Subdiv& body, const MadeCage& made, const AffineMatrix& move)
        : m_body(body), m_cage(body.getControlCage()), m_move(move), m_before(size_t(m_cage.vertexEnd())) {
        const AffineMatrix toOwn = MO_drawn_to_own(body.dagNode());
        // A record with fewer vertices than the cage has numbers can't speak for all of them. The
        // present cage then stands in for it, and no vertex counts as moved by others.
        m_isKnown = made.vertices.size() >= m_before.size();
        m_count = m_isKnown ? int32_t(made.vertices.size()) : m_cage.vertexCount();
        m_cage.eachVertex(
            [&](int32_t v) { m_before[v] = m_isKnown ? made.vertices[v] * toOwn : m_cage.vertex(v); });
        m_expected = m_before;
        for (Point& place : m_expected) place = place * move;
        // Same faces and half-edges as m_cage, so that the creases of both can be compared by
        // number.
        m_asMade = m_cage;
        m_knowsFolds = m_isKnown && made.folds;
        if (m_knowsFolds) putFolds(*made.folds);
    }

    struct Match : qxDGA::CageMatch {
        bool isTurned = false;  ///< its faces have to show their other side
    };
    Match match(const Subdiv::Cage& now) const {
        // Users may have deleted some of its faces.
        if (now.vertexCount() != m_count) return {};
        // The surfaces may have been turned inside out since, so both directions are tried. The
        // plain one stays unless the turned one fits better.
        Subdiv::Cage turned = m_asMade;
        qxDGD::turnCageRound(turned);
        const Match plain{qxDGA::matchCages(m_asMade, m_expected, now)},
            other{qxDGA::matchCages(turned, m_expected, now), true};
        return other.isBetterThan(plain) ? other : plain;
    }

    /// Whether others have moved vertices, changed creases or deleted faces since.
    bool isEdited(const Match& match, const Subdiv::Cage& now) const {
        // A differing number of faces is enough. Otherwise vertices are compared with what was
        // made, and then the creases between faces.
        bool isIt = m_cage.faceCount() != now.faceCount();
        m_cage.eachVertex([&](int32_t v) { isIt = isIt || !isOwn(v, m_cage.vertex(v)); });
        for (int32_t e = 0; e < m_cage.edgeEnd() && !isIt; ++e)
            isIt = isJoint(e) && !isOwnEdge(e, match, now);
        return isIt;
    }

    /// It keeps its parts, and has the folds that the surfaces have by now. Vertices that somebody has moved aside go along with the faces
    /// around them.
    void take(const Match& match, const Subdiv::Cage& now) {
        // Creases come before the turn: isOwnEdge() compares m_cage and m_asMade by half-edge
        // number, and only m_cage is turned. A crease that somebody has changed is left as it is.
        for (int32_t e = 0; e < m_cage.edgeEnd(); ++e) {
            if (!isJoint(e) || !isOwnEdge(e, match, now)) continue;
            if (const auto& its = edgeIn(now, match, e); !(m_cage.edge(e) == its)) m_cage.editEdge(e) = its;
        }
        if (match.isTurned) qxDGD::turnCageRound(m_cage);
        const std::vector<int32_t>& numbers = match.vertices;
        // For each vertex, the rigid motion that best takes the corners of its faces from where
        // they were expected to where they are now. Corners count once per face: among four
        // squares there are 16 pairs, four of them the vertex itself. A vertex without faces keeps
        // the identity.
        std::vector<AffineMatrix> turns(m_before.size());
        m_cage.eachVertex([&](int32_t v) {
            std::vector<Point> from, to;
            m_cage.eachFrom(v, [&](int32_t e) {
                m_cage.eachSide(m_cage.faceOf(e), [&](int32_t side) {
                    from.push_back(m_expected[m_cage.from(side)]);
                    to.push_back(now.vertex(numbers[m_cage.from(side)]));
                });
            });
            if (!from.empty()) turns[v] = qxWarp::nearestRigid(from, to);
        });
        // An untouched vertex lands exactly on the new cage, a moved one keeps its offset. Made at
        // x = 10, dragged to 12, with the surfaces shifted by 5: it was expected at 15 and comes
        // to 17, so the offset is 2. If the new vertex is at 16 and nothing has turned, it goes to
        // 18.
        const VertexMove move = [&](int32_t v, const Point& place) {
            if (!m_cage.hasVertex(v) || numbers[v] == qxGeom::kNone) return place;
            return now.vertex(numbers[v]) +
                   (isOwn(v, place) ? qxLinear::Vector() : (place * m_move - m_expected[v]) * turns[v]);
        };
        // Gets the same function as the loop below, before the body has its new cage. The function
        // refers to locals, so it must not be kept beyond this call.
        MO_tell_vertices_taken(m_body, move);
        m_cage.eachVertex([&](int32_t v) { m_cage.editVertex(v) = move(v, m_cage.vertex(v)); });
        m_body.setControlCage(m_cage);
    }

 private:
    // The tolerance grows with the distance from the origin, as rounding does.
    bool isOwn(int32_t v, const Point& place) const {
        return distance(place, m_before[v]) <= qx::kNothing * qxLinear::Vector(place).length();
    }
    // Border edges are left out. An inner edge has a half in either direction, so edgeIn() finds
    // one even if the match is turned.
    bool isJoint(int32_t e) const { return m_cage.hasEdge(e) && m_cage.twin(e) != qxGeom::kNone; }
    // The match has to take edges to edges: the result of find() is used without a check.
    const qxDGD::CageEdge& edgeIn(const Subdiv::Cage& now, const Match& match, int32_t e) const {
        return now.edge(now.find(match.vertices[m_cage.from(e)], match.vertices[m_cage.to(e)]));
    }
    // Without recorded folds, an edge counts as untouched if it already equals the new one, so
    // take() then changes no crease.
    bool isOwnEdge(int32_t e, const Match& match, const Subdiv::Cage& now) const {
        return m_cage.edge(e) == (m_knowsFolds ? m_asMade.edge(e) : edgeIn(now, match, e));
    }
    // Replaces the creases copied from the present cage by the recorded ones, on both halves of
    // each edge. Folds whose vertices have been deleted are passed over.
    void putFolds(const std::vector<int32_t>& folds) {
        for (int32_t e = 0; e < m_asMade.edgeEnd(); ++e)
            if (m_asMade.hasEdge(e) && m_asMade.edge(e) > 0) m_asMade.editEdge(e) = {};
        // Two numbers make a fold; with five numbers there are two folds and the last number is
        // ignored.
        for (size_t i = 1; i < folds.size(); i += 2) {
            const int32_t a = folds[i - 1], b = folds[i];
            if (!m_asMade.hasVertex(a) || !m_asMade.hasVertex(b)) continue;
            for (const int32_t e : {m_asMade.find(a, b), m_asMade.find(b, a)})
                if (e != qxGeom::kNone) m_asMade.editEdge(e) = qxDGD::kSharp;
        }
    }

    Subdiv& m_body;
    // m_cage has to be declared before m_before, whose size is taken from it on construction.
    Subdiv::Cage m_cage, m_asMade;  ///< the latter has the creases that were made
    const AffineMatrix m_move;
    bool m_isKnown, m_knowsFolds;             ///< older files don't tell what was made
    int32_t m_count;                          ///< of vertices, before others have deleted some
    std::vector<Point> m_before, m_expected;  ///< what was made, and where it would be by now
};

/// With faces whose numbers the other one doesn't have: who reads patches then looks for those that have come to their places.
Subdiv::Cage withOtherFaces(const Subdiv::Cage& cage, const Subdiv::Cage& former) {
    // Vertices and half-edges keep their numbers, faces get free ones. If the former cage has
    // faces 0, 1, 2 and 5, three new ones become 3, 4 and 6.
    Subdiv::Cage made;
    cage.eachVertex([&](int32_t v) { made.restoreVertex(v, cage.vertex(v)); });
    int32_t number = 0;
    cage.eachFace([&](int32_t f) {
        while (former.hasFace(number)) ++number;
        std::vector<int32_t> sides;
        cage.eachSide(f, [&](int32_t e) { sides.push_back(e); });
        made.restoreFace(number++, cage.corners(f), sides, cage.face(f));
        for (const int32_t e : sides) made.editEdge(e) = cage.edge(e);
    });
    return made;
}

}  // namespace

/// The body keeps its parts where the surfaces need the same squares. One that others have edited does where as many as before are still
/// enough. Else it gets the cage that was found.
void SurfaceToSubdiv::takeAlong(Subdiv& old, qxDGA::FaceCage& found, const zq_face* faces,
                                qxDGA::FaceCageTask task) {
    const AffineMatrix toBody = DagNodeInstance(body).inverseWorldMatrix();
    const auto toOwn = [&](Subdiv::Cage& cage) {
        cage.eachVertex([&](int32_t v) { cage.editVertex(v) = cage.vertex(v) * toBody; });
    };
    toOwn(found.cage);
    // Read from left to right: from the body's own space to drawn space, to the world as of the
    // last run, along with the surfaces, and into the body's space of today.
    FormerBody former(old, made, *MO_drawn_to_own(body).inverse() * made.body * commonMove() * toBody);
    FormerBody::Match match = former.match(found.cage);
    if (found.cells != cells && !cells.empty() && made.tolerance == tolerance &&
        made.mostCells == mostCells) {
        // The settings are the same but the layout came out differently, so the former cells are
        // tried again. They win if they match the body more closely and somebody has edited it; an
        // unedited body gets the new layout. `found` is replaced as a whole because run() stores
        // its cells and deviation afterwards.
        task.former = cells;
        qxDGA::FaceCage same = qxDGA::cageOnFaces(faces, task);
        toOwn(same.cage);
        const FormerBody::Match its = former.match(same.cage);
        if (its.away2 < match.away2 && former.isEdited(its, same.cage)) match = its, found = std::move(same);
    }
    if (!match) {
        old.setControlCage(withOtherFaces(found.cage, old.getControlCage()));
        return noteNew();
    }
    // The found cage is noted, not the body's: with the edits in the record, the next run would
    // take them for its own work and flatten them.
    former.take(match, found.cage);
    note(found.cage, match.vertices);
}

/// Where it has to be cut for its parts to be panels: at its folds, else where it has turned by a quarter or by half of a turn, as a ball
/// has between its poles.
static std::vector<double> cutsBetweenPanels(const zq_face& face, bool inV, bool isAlone) {
    const zq_surface& surface = *face.surface;
    // Cuts at folds are returned even if the face has windows. The cuts by angle further down are
    // for faces without windows.
    std::vector<double> cuts = MS_cuts_between_parts(surface, inV, qxDGA::kFolded);
    const bool hasWindow = zq_ring_length(face.outer) > 1;
    if (!cuts.empty() || hasWindow) return cuts;  // a window across such a cut would be hard to close
    const nurbs::UvDomain domain(surface);
    const auto at = [&](double share) { return domain.start(inV) + share * domain.size(inV); };
    // Over a domain from 0 to 8, a periodic direction is cut at 1, 3, 5 and 7, away from its
    // start. Any other closed one is cut at 2, 4 and 6, and its own ends bound the outer quarters.
    if (domain.closes(inV)) {
        if (nurbs::directionOf(surface, inV).form == ZQ_FORM_PERIODIC)
            return {at(0.125), at(0.375), at(0.625), at(0.875)};
        return {at(0.25), at(0.5), at(0.75)};
    }
    const auto normalAt = [&](double share) {
        const double along = at(share), across = domain.start(!inV) + domain.size(!inV) / 2;
        return nurbs::normalAt(surface, inV ? across : along, inV ? along : across);
    };
    // For unit normals this is a turn of more than about 143 degrees. Half a cylinder gives -1 and
    // is halved; an arc of 120 degrees gives -0.5 and stays whole. So does a single face that is
    // open in the other direction.
    constexpr double kTurnsBack = -0.8;
    const bool isStrip = isAlone && !domain.closes(!inV);
    if (!isStrip && dot(normalAt(0), normalAt(1)) < kTurnsBack) cuts = {at(0.5)};
    return cuts;
}

// Takes the faces over. Those without cuts are passed on as they are; the others are freed once
// their parts are in the list. The caller owns the result.
static std::vector<zq_face*> cutIntoPanels(const std::vector<zq_face*>& faces) {
    std::vector<zq_face*> panels;
    for (zq_face* const face : faces) {
        const bool isAlone = faces.size() == 1;
        const std::vector<double> cuts[] = {cutsBetweenPanels(*face, false, isAlone),
                                            cutsBetweenPanels(*face, true, isAlone)};
        if (cuts[0].empty() && cuts[1].empty()) {
            panels.push_back(face);
            continue;
        }
        const ZqOwnedFaces whole(face);
        zq_face* parts = MS_faces_between_lines(face, cuts).release();
        zq_empty_ring(parts, [&](zq_face* part) { panels.push_back(part); });
    }
    return panels;
}

/// Through the middle of each window that other faces fill, as walls do in the rim of a mug. A ring is no panel, and its quarters are.
static void addCutsThroughWindows(const zq_face& face, std::vector<double> (&cuts)[2]) {
    zq_for_ring(face.outer, [&](const zq_boundary* window) {
        if (window == face.outer) return;
        qxLinear::Range1d around[2];
        bool isFilled = true;
        // One edge without a neighbour or a usable curve is enough to leave the window alone.
        // Otherwise its extent in u and v is sampled at 17 points per edge.
        zq_for_ring(window->first, [&](const zq_tedge* edge) {
            const nurbs::TrimCurve curve(edge);
            isFilled = isFilled && edge->twin && curve;
            constexpr int kAlong = 16;
            for (int i = 0; isFilled && i <= kAlong; ++i) {
                double uv[2], point[3];
                if (!curve.at(std::lerp(curve.start(), curve.end(), double(i) / kAlong), uv, point)) continue;
                for (const int c : {0, 1}) around[c].include(uv[c]);
            }
        });
        for (int c = 0; c < 2 && isFilled; ++c) {
            // A cut within the middle half will do. For a window from 2 to 6 that means strictly
            // between 3 and 5; if there is none, 4 is added.
            const double from = around[c].min(), to = around[c].max(), quarter = (to - from) / 4;
            const auto partsIt = [&](double cut) { return cut > from + quarter && cut < to - quarter; };
            if (std::ranges::none_of(cuts[c], partsIt)) cuts[c].push_back(std::midpoint(from, to));
        }
    });
    for (std::vector<double>& its : cuts) std::ranges::sort(its);
}

/// Takes the panels over.
static std::vector<ZqOwned<zq_shell>> joinedPanels(const std::vector<zq_face*>& panels, double apart) {
    // Stitching takes the panels, so copies are made first, in the same order. They are what gets
    // cut if windows turn up.
    std::vector<ZqOwnedFaces> alone;
    for (const zq_face* panel : panels) alone.emplace_back(zq_face_copy(panel));
    auto shells = nurbs::stitched(panels, nurbs::reachAmong(panels, apart));
    if (shells.size() != 1) return shells;
    struct Cuts {
        std::vector<double> lines[2];
    };
    std::unordered_map<const zq_face*, Cuts> cuts;  // none of splinters, which are gone
    zq_for_ring(shells[0]->first,
                [&](const zq_face* panel) { addCutsThroughWindows(*panel, cuts[panel].lines); });
    // Looking at one direction is enough: the first filled window adds a cut to both.
    if (std::ranges::all_of(cuts, [](const auto& its) { return its.second.lines[0].empty(); })) return shells;
    std::vector<zq_face*> parts;
    // panels[i] serves as a key here and must not be read, since stitching may have removed that
    // face.
    for (size_t i = 0; i < alone.size(); ++i) {
        const auto its = cuts.find(panels[i]);
        if (its == cuts.end()) continue;
        zq_face* ring = MS_faces_between_lines(alone[i].get(), its->second.lines).release();
        zq_empty_ring(ring, [&](zq_face* part) { parts.push_back(part); });
    }
    return nurbs::stitched(parts, nurbs::reachAmong(parts, apart));
}

int SurfaceToSubdiv::run() {
    std::vector<zq_face*> faces;
    // Entries of surfaces that are no longer inputs go first. If such a surface is chosen again
    // later, its trims are counted anew.
    std::erase_if(stages, [&](const StageOfSurface& its) {
        return std::ranges::none_of(surfaces, [&](const auto& s) { return s->node() == its.surface; });
    });
    for (const DagNodeInstance& surface : surfaces)
        MO_copy_shape_by_stage(surface, stageOf(surface.node()), faces);
    faces = cutIntoPanels(faces);
    constexpr double kWide = 100;  // what users take for joined
    const auto shells = joinedPanels(faces, kWide * tolerances.apart);
    if (shells.size() != 1) return kApart;

    std::vector<Point> places;
    for (const auto& corner : corners) places.push_back((*corner)->position());
    qxDGA::FaceCageTask task{.corners = places, .tolerance = tolerance, .mostCells = mostCells};
    if (star) task.star = (**star)->position();
    qxDGA::FaceCage found = qxDGA::cageOnFaces(shells[0]->first, task);
    // Up to here the body, `cells` and `made` are untouched, so a failed run leaves the last
    // result standing.
    if (found.cells.empty()) return kNoCage;

    if (Subdiv* old = Subdiv::get(body)) {
        takeAlong(*old, found, shells[0]->first, task);
    } else {
        Subdiv* created = qxDMD::createSubdiv(found.cage);
        if (!created) return kNoCage;
        DAG_set_name(created->dagNode(), "subdiv");
        // noteNew() reads the cage through `body`, so the new node has to be shown first.
        showNew(body, created->dagNode());
        noteNew();
    }
    // Not before takeAlong(), which compares the former cells with the found ones and may exchange
    // the latter.
    cells = std::move(found.cells);
    deviation = found.deviation;
    // Too far is reported although the body has been made or updated; the two other codes stop the
    // run before that.
    return found.status == qxDGA::FaceCageStatus::TooFar ? kTooFar : 0;
}

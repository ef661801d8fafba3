/*
 * Meshes the faces of a shell so that neighbours agree along the edges they share. An edge and its
 * twin are drawn once, as one line of points, and the loops of both faces are read from that line.
 * ShellMesher::run meshes all open faces in parallel; between these passes a single thread halves
 * pieces of lines, joins point numbers and ties touching boundaries, then opens the faces that
 * this changes. Lines, point numbers and positions are shared by all faces, so the parallel part
 * only reads them and writes to its own face's slots. Rounds end when nothing is left to change or
 * their number is used up; then the meshes go back to the given surfaces and get one common
 * numbering.
 */
#include "nurbs/triangles/tessellate.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "application/tolerances.h"
#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/seams.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/triangles/mesh_edges.h"
#include "nurbs/triangles/mesh_ground.h"
#include "nurbs/triangles/sides.h"
#include "nurbs/triangles/touches.h"

namespace nurbs {
namespace {

/// Of the surface's domain: ends of edges that lie nearer than that in the parameters are one corner.
constexpr double kSameCorner = 1e-6;

/// How often boundaries are drawn finer where they cross or fold triangles.
constexpr int kMostRounds = 24;
// Rounds count from 0, so rounds 0 to 4 may refine for folds. After that a face that was meshed
// drops its folded places, and folds that finer chords don't cure can't keep the rounds going.
constexpr int kRoundsForFolds = 5;
// In rounds 0 to 3 crossings are only halved, as finer chords may part them. From round 4 on each
// is first tried as a touch.
constexpr int kRoundsBeforeTouches = 4;

/// As near as faces are when they are stitched, on both sides of a corner.
double joinedGap() {
    return 2 * get_max_continuity_gap();
}

// Starts inside out, so the first point sets all four sides. Without points it stays that way and
// fails the test for u0 < u1 in run.
Rectangle rectangleAround(const std::vector<BoundaryLoop>& loops) {
    Rectangle r{HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
    for (const BoundaryLoop& loop : loops)
        for (const BoundaryPoint& p : loop) {
            r.u0 = std::min(r.u0, p.uv[0]), r.u1 = std::max(r.u1, p.uv[0]);
            r.v0 = std::min(r.v0, p.uv[1]), r.v1 = std::max(r.v1, p.uv[1]);
        }
    return r;
}

// Groups of numbers that mean the same point. An entry leads to a number no greater than itself,
// so find ends, and the smallest number of a group stands for it. Paths aren't shortened while
// searching: find changes nothing and can be called by several threads at once.
class Joined {
 public:
    // A new number stands for itself. It is also the index of its entry, which addPlace relies on.
    int add() {
        m_first.push_back(static_cast<int>(m_first.size()));
        return m_first.back();
    }
    int find(int i) const {
        while (m_first[i] != i) i = m_first[i];
        return i;
    }
    // Only the numbers that stand for the groups are linked, the larger to the smaller. After
    // join(4, 2) and join(2, 1), find(4) goes from 4 to 2 to 1. Joining what is already joined
    // changes nothing.
    void join(int a, int b) {
        a = find(a), b = find(b);
        m_first[std::max(a, b)] = std::min(a, b);
    }

 private:
    std::vector<int> m_first;
};

// Holds the state of all rounds for one set of faces. Indices tie its lists together: a face's
// number leads to its edges, ground, loops and origins, a line's number to its points and their
// places.
class ShellMesher {
 public:
    // The sizes are taken from the member, since the parameter has been moved from by then. So
    // m_faces has to stay declared ahead of the lists that are sized by it.
    ShellMesher(std::vector<const zq_face*> faces, const MeshLimits& limits)
        : m_faces(std::move(faces)),
          m_limits(limits),
          m_grounds(m_faces.size()),
          m_loops(m_faces.size()),
          m_origins(m_faces.size()) {
        // Whole faces get no loops, hence no lines either; run meshes them over their full domain.
        for (const zq_face* face : m_faces) m_edges.emplace_back(isWhole(face) ? nullptr : face);
    }

    Tessellation run();

 private:
    /// A boundary point's line and the piece that starts there, seen in the line's own direction.
    struct Origin {
        // The piece is the index of its lower end in the line. With 4 points, a loop that runs
        // along the line gives them pieces 0, 1, 2, 3, one that runs against it 2, 1, 0, -1.
        // Neither 3 nor -1 is a piece, so users check the range first.
        int line, piece;
        bool backwards;
    };
    struct Use {
        // An index into m_lines and m_places. With `twin` set, the edge takes the line's second
        // set of parameters.
        int line;
        bool twin;
    };
    /// A line that has to run through another one's point.
    struct Tie {
        int line;
        // The line's own parameter rather than an index, so a tie still holds after other points
        // have been inserted.
        double t;
        int place;
    };

    static bool isWhole(const zq_face* face);
    // Loops of faces with edges have their parameters on the ground, not on the face's surface.
    // Whole faces never get a ground and are meshed on the surface itself.
    const zq_surface* groundOf(size_t face) const {
        return m_grounds[face] ? &m_grounds[face]->surface() : m_faces[face]->surface;
    }
    EdgeLine::Across acrossOf(const zq_face* face) const;
    void drawLines();
    void numberPoints();
    bool liesOn(const zq_surface& surface, const BoundaryLoop& loop) const;
    MeshStatus buildLoops(size_t face);
    int addPlace(const EdgeLine::Point& point);
    bool isOnePlace(int line, int piece) const;
    bool refineLines(const std::vector<std::vector<std::pair<int, int>>>& coarse, std::vector<char>& open);
    bool joinPlaces(const std::vector<FaceMesh>& meshes, std::vector<char>& open);
    std::vector<Tie> takeTouches(size_t face, std::vector<std::pair<int, int>>& crossing) const;
    std::vector<Tie> tiesOnPieces(size_t face, const FaceMesh& mesh,
                                  std::vector<std::pair<int, int>>& coarse) const;
    bool tie(const std::vector<Tie>& ties, std::vector<char>& open);
    void uniteTouches(std::vector<BoundaryLoop>& loops, const std::array<double, 2>& domainSize) const;
    void openAlong(const std::vector<int>& lines, std::vector<char>& open) const;
    void numberPlaces(Tessellation& out);

    std::vector<const zq_face*> m_faces;
    const MeshLimits m_limits;
    std::vector<FaceLoops> m_edges;  ///< none for faces that choose their points themselves
    std::vector<EdgeLine> m_lines;
    // An edge and its twin both lead to the same line.
    std::unordered_map<const zq_tedge*, Use> m_uses;
    // Runs in step with the points of each line: whoever inserts a point there has to insert its
    // number here at the same index.
    std::vector<std::vector<int>> m_places;  ///< a number for each point of each line
    Joined m_joined;                         ///< numbers that mean one point
    // Indexed by number. Points that are joined all take the position stored for the smallest
    // number of their group, so that they agree exactly.
    std::vector<std::array<double, 3>> m_points;
    std::vector<int> m_ties;                           ///< numbers of points where boundaries touch
    // Made when a face's loops are first built, and kept for later rounds.
    std::vector<std::optional<MeshGround>> m_grounds;  ///< of faces with edges; their loops lie there
    std::vector<std::vector<BoundaryLoop>> m_loops;
    // Matches m_loops point for point, so a place in a loop can be traced back to its line.
    std::vector<std::vector<std::vector<Origin>>> m_origins;
};

/// A face that covers its surface and has no neighbours may choose the points on its edges itself.
bool ShellMesher::isWhole(const zq_face* face) {
    // Without an outer boundary there is nothing to trim.
    if (!face->outer) return true;
    // A second boundary would be a hole, and one that leaves the surface's natural border would
    // cut a part away.
    if (face->outer->next != face->outer || !zq_q_bnd_nat(face->outer)) return false;
    bool alone = true;
    zq_for_ring(face->outer->first, [&](const zq_tedge* edge) {
        // A twin on the same boundary is a seam of the face with itself and does no harm. Any
        // other twin belongs to a neighbour that needs the same points.
        alone = alone && (!edge->twin || edge->twin->boundary == edge->boundary);
    });
    return alone;
}

// What a face asks of the points on its edges: its creases, its lines of steps and whether it lies
// folded. Free edges have no face on one side, which gives an empty answer.
EdgeLine::Across ShellMesher::acrossOf(const zq_face* face) const {
    double d[4];
    if (!face || zq_domain(face->surface, d) != 0) return {};
    const SurfaceView surface(*face->surface);
    return {Creases(surface, {d[0], d[1], d[2], d[3]}), StepLines(surface, m_limits),
            liesFolded(surface, m_limits.chord)};
}

// First gives each edge and its twin one line number in a single thread, then draws the lines in
// parallel. The numbers are fixed before any line exists, so the result doesn't depend on which
// thread is done first.
void ShellMesher::drawLines() {
    std::vector<const zq_tedge*> leaders;
    std::vector<EdgeLine::Across> across(m_faces.size());
    std::unordered_map<const zq_face*, int> numbers;
    for (size_t i = 0; i < m_faces.size(); ++i) {
        const zq_face* face = m_faces[i];
        numbers[face] = static_cast<int>(i);
        if (!m_edges[i].all().empty()) across[i] = acrossOf(face);
        for (const auto& loop : m_edges[i].all())
            for (const zq_tedge* edge : loop) {
                // Met before as the twin of another edge, maybe in another face.
                if (m_uses.count(edge)) continue;
                const zq_tedge* leader = EdgeLine::leader(edge);
                const int line = static_cast<int>(leaders.size());
                leaders.push_back(leader);
                m_uses[leader] = {line, false};
                // The leader has `twin` unset and the other edge has it set, whichever of them was
                // met first.
                if (edge->twin) m_uses[leader == edge ? edge->twin : edge] = {line, true};
            }
    }
    // Faces of this set were worked out above, once for all their edges. The face of a twin may
    // lie outside the set and is then looked at here.
    const auto acrossEdge = [&](const zq_tedge* edge) {
        const zq_face* face = edge && edge->boundary ? edge->boundary->face : nullptr;
        const auto found = numbers.find(face);
        return found != numbers.end() ? across[found->second] : acrossOf(face);
    };
    // Each thread fills the slot of its own index, and the lines are moved into m_lines in that
    // order afterwards.
    std::vector<std::unique_ptr<EdgeLine>> lines(leaders.size());
    qxUtil::parallelFor(lines.size(), 1, [&](size_t i) {
        // A polygon needs three corners, however few edges there are.
        const auto least = [](const zq_tedge* edge) {
            const int edges = edge && edge->boundary ? zq_ring_length(edge->boundary->first) : 3;
            // A loop of one edge gets at least 4 pieces, one of two edges 2 for each, which makes
            // 4 again. From three edges on their ends are corners enough.
            return edges < 3 ? (edges == 1 ? 4 : 2) : 1;
        };
        const zq_tedge *leader = leaders[i], *twin = leader->twin;
        // The line serves both faces, so the stricter of the two demands counts.
        lines[i] = std::make_unique<EdgeLine>(leader, acrossEdge(leader), acrossEdge(twin), m_limits,
                                              std::max(least(leader), least(twin)));
    });
    for (auto& line : lines) m_lines.push_back(std::move(*line));
}

// The only way to make a number: positions and joins have to grow together, since one number is
// the index into both.
int ShellMesher::addPlace(const EdgeLine::Point& p) {
    m_points.push_back({p.point[0], p.point[1], p.point[2]});
    return m_joined.add();
}

/// Numbers every point of every line once: the ends of edges that follow each other are one point, and so are those of
/// twins.
void ShellMesher::numberPoints() {
    for (const EdgeLine& line : m_lines) {
        auto& places = m_places.emplace_back();
        for (const EdgeLine::Point& p : line.points()) places.push_back(addPlace(p));
        // A piece that stands still has two points in the parameters but one in space, so both get
        // one number.
        for (size_t i = 1; i < places.size(); ++i)
            if (line.points()[i - 1].still) m_joined.join(places[i - 1], places[i]);
    }
    const auto endOf = [&](const Use& use, bool last) {
        // For a twin that runs against the line the ends change places: its last point is the
        // line's first.
        const bool backwards = use.twin && m_lines[use.line].twinRunsAgainst();
        return last != backwards ? m_places[use.line].back() : m_places[use.line].front();
    };
    for (const FaceLoops& loops : m_edges)
        for (const auto& loop : loops.all())
            for (size_t i = 0; i < loop.size(); ++i) {
                // The last edge is followed by the first. In a loop of one edge its end is joined
                // to its own start.
                const Use use = m_uses.at(loop[i]), next = m_uses.at(loop[(i + 1) % loop.size()]);
                // Lines that aren't usable are passed over here; buildLoops leaves them out as
                // well and reports the boundary as bad.
                if (m_lines[use.line].usable() && m_lines[next.line].usable())
                    m_joined.join(endOf(use, true), endOf(next, false));
            }
}

/// What is joined has to lie together in space as well.
bool ShellMesher::liesOn(const zq_surface& surface, const BoundaryLoop& loop) const {
    // The loop's points have the positions of their groups, which may come from another edge. They
    // may be off the surface by the chord or the gap of stitched faces, whichever is larger. A
    // place that can't be evaluated counts as off.
    const double apart = std::max(m_limits.chord, joinedGap());
    const SurfaceView view(surface);
    return std::ranges::all_of(loop, [&](const BoundaryPoint& p) {
        double there[3];
        return evaluate(view, p.uv[0], p.uv[1], 0, there) && zq_v_dist(there, p.point, 3) <= apart;
    });
}

/// Where boundaries touch they have one place in the parameters as well.
void ShellMesher::uniteTouches(std::vector<BoundaryLoop>& loops, const std::array<double, 2>& size) const {
    if (m_ties.empty()) return;
    std::vector<int> places;
    // Numbers may have been joined to smaller ones since they were tied. The loops hold the
    // smallest of each group, so these are looked up anew.
    for (const int place : m_ties) places.push_back(m_joined.find(place));
    std::ranges::sort(places);
    // Points into the loops, which must not grow or shrink while this is in use.
    std::vector<const BoundaryPoint*> known;
    for (BoundaryLoop& loop : loops)
        for (BoundaryPoint& p : loop) {
            // The first of the touching points keeps its parameters, and later ones with the same
            // number copy them if they lie near enough. Copies further away, such as across a
            // seam, stay where they are.
            if (!std::ranges::binary_search(places, p.place)) continue;
            const auto same = std::ranges::find_if(known, [&](const BoundaryPoint* other) {
                return other->place == p.place && areTouching(other->uv, p.uv, size);
            });
            if (same == known.end())
                known.push_back(&p);
            else
                std::copy_n((*same)->uv, 2, p.uv);
        }
}

// Builds a face's loops anew from the lines as they are now. It runs for several faces at once, so
// it may write only to the entries of this one. After a fault it goes on to the end, but the face
// is then reported as bad.
MeshStatus ShellMesher::buildLoops(size_t number) {
    auto& loops = m_loops[number];
    auto& origins = m_origins[number];
    loops.clear(), origins.clear();
    if (!m_grounds[number]) m_grounds[number].emplace(*m_faces[number]->surface, m_limits);
    const MeshGround& ground = *m_grounds[number];
    const zq_surface& surface = ground.surface();
    double domain[4];
    if (zq_domain(&surface, domain) != 0) return MeshStatus::NoSurface;
    const auto areOne = [&](const BoundaryPoint& a, const BoundaryPoint& b) {
        // Measured as a share of the domain in each direction. In a domain 200 wide, u values
        // 0.0001 apart differ by 5e-7 and are one corner; 0.0003 apart they differ by 1.5e-6 and
        // are two.
        return std::hypot((a.uv[0] - b.uv[0]) / (domain[2] - domain[0]),
                          (a.uv[1] - b.uv[1]) / (domain[3] - domain[1])) < kSameCorner;
    };
    bool isSound = true;
    for (const auto& edges : m_edges[number].all()) {
        BoundaryLoop loop;
        std::vector<Origin> from;
        for (const zq_tedge* edge : edges) {
            const Use use = m_uses.at(edge);
            const EdgeLine& line = m_lines[use.line];
            isSound = isSound && line.usable();
            if (!line.usable()) continue;
            const auto& points = line.points();
            const int n = static_cast<int>(points.size());
            const bool backwards = use.twin && line.twinRunsAgainst();
            for (int i = 0; i < n; ++i) {
                // Against the line the points are read from the back: with n = 4, k is 3, 2, 1, 0.
                const int k = backwards ? n - 1 - i : i;
                const double* uv = use.twin ? points[k].twinUV : points[k].uv;
                // The smallest number of the group also gives the position, so faces that share a
                // point get the very same coordinates.
                const int place = m_joined.find(m_places[use.line][k]);
                BoundaryPoint p{{uv[0], uv[1]}, {}, place};
                ground.toGround(p.uv);
                std::copy_n(m_points[place].data(), 3, p.point);
                // Ends that meet in space but not in the parameters need a pole between them.
                if (!loop.empty() && areOne(loop.back(), p)) {
                    std::copy_n(loop.back().uv, 2, p.uv);  // else edges beside a tiny one would cross there
                    // Only where a new edge starts is the earlier point dropped: it ended its edge
                    // and has no piece after it, while the new one starts a piece. Inside an edge
                    // both stay, with equal parameters.
                    if (i == 0) loop.pop_back(), from.pop_back();
                }
                loop.push_back(p);
                from.push_back({use.line, backwards ? k - 1 : k, backwards});
            }
        }
        // The end of the loop meets its start in the same way. Points there take the parameters of
        // the first, going back until one lies apart; then the last is dropped as a copy of the
        // first.
        for (size_t i = loop.size(); i-- > 1 && areOne(loop.front(), loop[i]);)
            std::copy_n(loop.front().uv, 2, loop[i].uv);
        if (loop.size() > 1 && areOne(loop.front(), loop.back())) loop.pop_back(), from.pop_back();
        isSound = isSound && loop.size() >= 3 && liesOn(surface, loop);
        loops.push_back(std::move(loop));
        origins.push_back(std::move(from));
    }
    uniteTouches(loops, {domain[2] - domain[0], domain[3] - domain[1]});
    return isSound ? MeshStatus::Done : MeshStatus::BadBoundary;
}

/// Whether a face takes both ends of a piece for one point.
bool ShellMesher::isOnePlace(int line, int piece) const {
    // Pieces that stand still don't count, though their ends share a number from the start. Others
    // got theirs by joining, and halving them would put a point between two that are one.
    const auto& places = m_places[line];
    return piece >= 0 && piece + 1 < int(places.size()) && !m_lines[line].points()[piece].still &&
           m_joined.find(places[piece]) == m_joined.find(places[piece + 1]);
}

// `lines` has to be sorted; repeated entries do no harm. The loops on both sides of a line name
// it, so both faces are opened.
void ShellMesher::openAlong(const std::vector<int>& lines, std::vector<char>& open) const {
    for (size_t face = 0; face < m_faces.size(); ++face)
        for (const auto& loop : m_origins[face])
            for (const Origin& origin : loop) open[face] |= std::ranges::binary_search(lines, origin.line);
}

/// Halves the pieces next to every place where boundaries are too coarse, and opens the faces that this changes. False when
/// there is none.
bool ShellMesher::refineLines(const std::vector<std::vector<std::pair<int, int>>>& coarse,
                              std::vector<char>& open) {
    std::vector<std::pair<int, int>> pieces;
    for (size_t face = 0; face < coarse.size(); ++face)
        for (const auto& [loop, point] : coarse[face]) {
            // The pieces before and after the point are both taken. In a loop of 5 points, point 0
            // leads to pieces 0 and (0 + 4) % 5 = 4.
            const auto& origins = m_origins[face][loop];
            for (const size_t i : {size_t(point), (point + origins.size() - 1) % origins.size()})
                pieces.push_back({origins[i].line, origins[i].piece});
        }
    std::sort(pieces.begin(), pieces.end());
    // Neighbouring points, or the faces on both sides, may name the same piece. It is to be halved
    // only once in a round.
    pieces.erase(std::unique(pieces.begin(), pieces.end()), pieces.end());
    // From the back, since a new point moves all later pieces up by one: with pieces 2 and 5 of
    // one line, halving 5 first leaves 2 where it was.
    for (auto piece = pieces.rbegin(); piece != pieces.rend(); ++piece) {
        EdgeLine& line = m_lines[piece->first];
        auto& places = m_places[piece->first];
        if (isOnePlace(piece->first, piece->second) || !line.halve(piece->second)) continue;
        const int place = addPlace(line.points()[piece->second + 1]);
        places.insert(places.begin() + piece->second + 1, place);
        // Half of a piece that stands still does so too, so the new point is one with its start.
        if (line.points()[piece->second].still) m_joined.join(places[piece->second], place);
    }
    std::vector<int> lines;
    // Comes out sorted because the pieces are sorted by line first, as openAlong needs.
    for (const auto& [line, piece] : pieces) lines.push_back(line);
    openAlong(lines, open);
    return !pieces.empty();
}

/// What one face takes for one point is one for all, or there would be a slit beside it. Opens the faces that this changes as well.
/// False when there is none.
bool ShellMesher::joinPlaces(const std::vector<FaceMesh>& meshes, std::vector<char>& open) {
    bool isNew = false;
    // Meshes of closed faces are looked at again, but pairs that are joined already don't count as
    // new. Otherwise the rounds would go on for nothing.
    for (const FaceMesh& mesh : meshes)
        for (const auto& [a, b] : mesh.onePlace)
            if (m_joined.find(a) != m_joined.find(b)) m_joined.join(a, b), isNew = true;
    // A loop holds the numbers that stood for their groups when it was built. If one no longer
    // does, its point may have another position now, and the face has to be meshed again.
    for (size_t face = 0; isNew && face < m_faces.size(); ++face)
        for (const BoundaryLoop& loop : m_loops[face])
            for (const BoundaryPoint& p : loop) open[face] |= m_joined.find(p.place) != p.place;
    return isNew;
}

/// Takes those crossings out that are touches.
std::vector<ShellMesher::Tie> ShellMesher::takeTouches(size_t face,
                                                       std::vector<std::pair<int, int>>& crossing) const {
    double d[4];
    if (zq_domain(groundOf(face), d) != 0) return {};
    std::vector<Tie> ties;
    std::vector<std::pair<int, int>> rest;
    // Each piece that crosses is followed by a point next to which it does.
    for (size_t i = 0; i + 1 < crossing.size(); i += 2) {
        const auto [loop, piece] = crossing[i];
        const std::optional<Touch> touch = findTouch(m_loops[face], loop, piece, {d[2] - d[0], d[3] - d[1]});
        const Origin* const origin = touch ? &m_origins[face][touch->loop][touch->piece] : nullptr;
        const auto* const points = origin ? &m_lines[origin->line].points() : nullptr;
        // Without a touch, or where the origin names no piece, the pair stays a crossing and is
        // left for halving.
        if (!points || origin->piece < 0 || origin->piece + 1 >= static_cast<int>(points->size())) {
            rest.insert(rest.end(), {crossing[i], crossing[i + 1]});
            continue;
        }
        // The share is seen in the loop's direction. At 0.25 on a piece that runs backwards it is
        // 0.75 of the line's piece; if that goes from t = 2 to 4, the tie lies at 3.5.
        const double along = origin->backwards ? 1 - touch->along : touch->along;
        const double from = (*points)[origin->piece].t, to = (*points)[origin->piece + 1].t;
        ties.push_back({origin->line, std::lerp(from, to, along), touch->place});
    }
    crossing = std::move(rest);
    return ties;
}

/// Pieces that run through other points get them where their curves do. The others are too coarse.
std::vector<ShellMesher::Tie> ShellMesher::tiesOnPieces(size_t face, const FaceMesh& mesh,
                                                        std::vector<std::pair<int, int>>& coarse) const {
    std::vector<Tie> ties;
    for (const auto& [loop, piece, place] : mesh.passed) {
        const Origin& origin = m_origins[face][loop][piece];
        const EdgeLine& line = m_lines[origin.line];
        if (origin.piece < 0 || origin.piece + 1 >= static_cast<int>(line.points().size())) continue;
        double distance;
        // The mesh only knows that the chord runs through the point. If the curve itself comes
        // near enough it gets the point at its foot; if not, a finer chord will follow the curve
        // away from it.
        const double t = line.footOn(origin.piece, m_points[place].data(), &distance);
        if (distance <= joinedGap())
            ties.push_back({origin.line, t, place});
        else
            coarse.push_back({loop, piece});
    }
    return ties;
}

/// False where all of them were tied before.
bool ShellMesher::tie(const std::vector<Tie>& ties, std::vector<char>& open) {
    std::vector<int> lines;
    for (const Tie& tie : ties) {
        EdgeLine& line = m_lines[tie.line];
        auto& places = m_places[tie.line];
        // The index of the point at this parameter, whether it was there before or has just been
        // inserted. Negative when the line takes none there.
        const int i = line.addAt(tie.t);
        if (i < 0) continue;
        // The numbers haven't followed yet, so a line that is longer than its list has got a new
        // point.
        const bool isAdded = places.size() < line.points().size();
        if (isAdded) {
            places.insert(places.begin() + i, addPlace(line.points()[i]));
            if (line.points()[i].still) m_joined.join(places[i], places[i + 1]);
        }
        // Tied like this before. Counting it again would open the same faces in each round without
        // changing them.
        if (!isAdded && m_joined.find(places[i]) == m_joined.find(tie.place) &&
            std::ranges::count(m_ties, tie.place))
            continue;
        m_joined.join(places[i], tie.place);
        m_ties.push_back(tie.place);
        lines.push_back(tie.line);
    }
    std::ranges::sort(lines);
    openAlong(lines, open);
    return !lines.empty();
}

/// One numbering for the points on edges and those inside.
void ShellMesher::numberPlaces(Tessellation& out) {
    std::vector<int> shared(m_points.size(), -1);
    for (FaceMesh& mesh : out.faces) {
        std::vector<int> own(mesh.vertices.size(), -1);
        for (MeshVertex& vertex : mesh.vertices) {
            // Numbers from 0 up belong to boundaries and are shared by all faces. Negative ones
            // belong to the mesh alone: -1 leads to entry 0, -4 to entry 3. Vertices with equal
            // numbers stay one place.
            int& number = vertex.place >= 0 ? shared[vertex.place] : own[-1 - vertex.place];
            if (number < 0) number = out.places++;
            vertex.place = number;
        }
    }
}

// Each round meshes the open faces, gathers what has to change on their boundaries, and changes it
// for all faces together.
Tessellation ShellMesher::run() {
    Tessellation out;
    out.faces.resize(m_faces.size());
    out.status.resize(m_faces.size(), MeshStatus::NoSurface);
    drawLines();
    std::vector<char> open(m_faces.size(), 1);
    numberPoints();
    for (int round = 0; round < kMostRounds; ++round) {
        // Starts empty in each round, so closed faces ask for nothing.
        std::vector<std::vector<std::pair<int, int>>> coarse(m_faces.size());
        qxUtil::parallelFor(m_faces.size(), 1, [&](size_t i) {
            const zq_face* face = m_faces[i];
            double d[4];
            // A closed face keeps its mesh and status from the round in which it was last open.
            if (!open[i]) return;
            if (!face->surface || zq_domain(face->surface, d) != 0) return;
            Rectangle r{d[0], d[1], d[2], d[3]};
            if (!isWhole(face)) {
                out.status[i] = buildLoops(i);
                if (out.status[i] != MeshStatus::Done) return;
                // The loops lie on the ground, whose domain may differ from that of the face's
                // surface.
                zq_domain(groundOf(i), d);
                r = rectangleAround(m_loops[i]);
                // Trims may run on across a seam, but not round and round.
                constexpr double kMostRounds = 8;
                const bool isVast =
                    r.u1 - r.u0 > kMostRounds * (d[2] - d[0]) || r.v1 - r.v0 > kMostRounds * (d[3] - d[1]);
                if (!(r.u0 < r.u1) || !(r.v0 < r.v1) || isVast) {
                    out.status[i] = MeshStatus::BadBoundary;
                    return;
                }
            }
            out.status[i] = meshFace(groundOf(i), r, m_loops[i], m_limits, out.faces[i], &coarse[i]);
            if (out.status[i] == MeshStatus::Done && round >= kRoundsForFolds) coarse[i].clear();
        });
        // Gathered in the order of the faces, after all threads are done. This has to come before
        // any line changes, since the origins hold indices of pieces as they were when the loops
        // were built.
        std::vector<Tie> ties;
        for (size_t i = 0; i < m_faces.size(); ++i)
            if (open[i] && out.status[i] == MeshStatus::Done)
                std::ranges::copy(tiesOnPieces(i, out.faces[i], coarse[i]), std::back_inserter(ties));
            else if (round >= kRoundsBeforeTouches && out.status[i] == MeshStatus::Crossing)
                std::ranges::copy(takeTouches(i, coarse[i]), std::back_inserter(ties));
        std::ranges::fill(open, 0);
        const bool isJoined = joinPlaces(out.faces, open);  // first: there is nothing to halve between them
        // Must come before the ties: they insert points, and the indices of the pieces to halve
        // would no longer fit. All three steps are carried out in each round, whatever the others
        // answer.
        const bool isRefined = refineLines(coarse, open);
        const bool isTied = tie(ties, open);
        if (!isRefined && !isJoined && !isTied) break;
    }
    // Ties let boundaries run through common points, so crossed loops may come this far. Hence the
    // area that the triangles cover is checked against the loops, but only if anything was tied.
    for (size_t i = 0; !m_ties.empty() && i < m_faces.size(); ++i)
        if (out.status[i] == MeshStatus::Done && !m_loops[i].empty() &&
            isCrossed(m_loops[i], holesAmong(m_edges[i]), out.faces[i].covered))
            out.status[i] = MeshStatus::Crossing;
    for (size_t i = 0; i < m_faces.size(); ++i) {
        FaceMesh& mesh = out.faces[i];
        if (out.status[i] == MeshStatus::Done && mesh.triangles.empty()) out.status[i] = MeshStatus::Empty;
        // A face that failed may still hold triangles of an earlier round, which no longer fit its
        // neighbours.
        if (out.status[i] != MeshStatus::Done) mesh.vertices.clear(), mesh.triangles.clear();
        // Back to the parameters of the given surface, which separateSides works with next.
        if (m_grounds[i]) m_grounds[i]->toGiven(mesh);
        if (m_limits.withSides) separateSides(*m_faces[i]->surface, mesh);
        if (!m_faces[i]->flipNormal) continue;
        // Turns the triangles round, (0, 1, 2) to (0, 2, 1), and the normals with them, so that
        // both still agree. It follows separateSides, so that the corners added there are turned
        // as well.
        for (auto& triangle : mesh.triangles) std::swap(triangle[1], triangle[2]);
        for (MeshVertex& vertex : mesh.vertices) zq_V_neg(vertex.normal, 3);
    }
    // Last, since separateSides may add vertices, which need numbers too.
    numberPlaces(out);
    return out;
}

}  // namespace

// Without any face the answer is false, so an empty result for refused input doesn't count as
// done.
bool Tessellation::done() const {
    return !status.empty() &&
           std::all_of(status.begin(), status.end(), [](MeshStatus s) { return s == MeshStatus::Done; });
}

Tessellation tessellateFace(const zq_face* face, const MeshLimits& limits) {
    return face && limits.chord > 0 ? ShellMesher({face}, limits).run() : Tessellation();
}

Tessellation tessellate(const zq_ob* object, const MeshLimits& limits) {
    // Written this way round, the test also refuses a chord that is not a number.
    if (!object || !(limits.chord > 0)) return {};
    std::vector<const zq_face*> faces;
    const auto add = [&](const zq_face* face) { faces.push_back(face); };
    if (object->kind == ZqKind::Surface) {
        // A bare surface is meshed as a face without boundaries, which isWhole takes as covering
        // all of it.
        zq_face whole;  // holds no share of its own
        whole.surface = const_cast<zq_surface*>(static_cast<const zq_surface*>(object));
        Tessellation out = tessellateFace(&whole, limits);
        // The surface belongs to the caller, so the face has to let go of it before it is
        // destroyed.
        whole.surface = nullptr;
        return out;
    }
    // Takes the whole ring that the face is part of, not just the one given. Objects of other
    // kinds leave the list empty and give an empty result.
    if (object->kind == ZqKind::Face) zq_for_ring(static_cast<const zq_face*>(object), add);
    if (object->kind == ZqKind::Shell) zq_for_ring(static_cast<const zq_shell*>(object)->first, add);
    return faces.empty() ? Tessellation() : ShellMesher(std::move(faces), limits).run();
}

}  // namespace nurbs

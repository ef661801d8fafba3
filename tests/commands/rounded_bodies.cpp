// Drawn bodies times ways to round them, all judged by one measure: what is called a success has no gap.
#include <functional>
#include <map>
#include <sstream>
#include <tuple>

#include "commands/construction/surface_offset_tool.h"
#include "nurbs/curves/measure.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "with_bodies.h"

using namespace scene_test;

namespace {

using qxLinear::Point;
using qxLinear::Vector;

/// Each face by its outlines, the outer one first.
using Faces = std::vector<std::vector<Outline>>;

/// Each side moves inwards; corners follow.
Outline scaled(Outline outline, double inwards, double height) {
    // The directions are read from this copy because outline is overwritten as the loop runs.
    // Corner i needs corners i - 1 and i + 1 in their old places; a neighbour that had already
    // moved would tilt the side between them.
    const Outline from = outline;
    const size_t n = from.size();
    for (size_t i = 0; i < n; ++i) {
        const Place &a = from[(i + n - 1) % n], &b = from[i], &c = from[(i + 1) % n];
        // Successive corners must differ in x or y, as the directions below are divided by these
        // lengths. Heights play no part in them: the outline is taken as seen from above.
        const double l1 = std::hypot(b[0] - a[0], b[1] - a[1]), l2 = std::hypot(c[0] - b[0], c[1] - b[1]);
        const double u1[] = {(b[0] - a[0]) / l1, (b[1] - a[1]) / l1},
                     u2[] = {(c[0] - b[0]) / l2, (c[1] - b[1]) / l2};
        // The sine of the angle by which the outline turns here: positive to the left, negative at
        // the inner corner of an L that runs counterclockwise. It is a divisor below, so an
        // outline must not have a corner in the middle of a straight side.
        const double turn = u1[0] * u2[1] - u1[1] * u2[0];
        // Arriving along (0, -1) and leaving along (1, 0) gives a turn of 1 and a shift of inwards
        // * (1, 1), so both sides move by just that distance. At an inner corner, from (-1, 0) to
        // (0, 1), the turn is -1 and the shift inwards * (-1, -1), which is into the material too.
        // A negative distance widens the outline.
        for (const int k : {0, 1}) outline[i][k] += inwards * (u2[k] - u1[k]) / turn;
        outline[i][2] += height;
    }
    return outline;
}
// Both outlines need the same number of corners in the same order, since corner i of one is joined
// to corner i of the other. Wall i stands between the corners i and i + 1, and the last wall leads
// back to corner 0.
void addWalls(Faces& faces, const Outline& foot, const Outline& top) {
    for (size_t i = 0; i < foot.size(); ++i) {
        const size_t k = (i + 1) % foot.size();
        faces.push_back({{foot[i], foot[k], top[k], top[i]}});
    }
}
// Tests rely on this order of faces: 0 is the foot, 1 the lid, and 2 + i the wall on side i. It
// also settles the order in which edgesOf() comes across the edges, and with it the numbers that
// the ways go by.
Faces prismOf(const Outline& foot, double height, double draft = 0) {
    const Outline top = scaled(foot, draft, height);
    Faces faces{{foot}, {top}};
    addWalls(faces, foot, top);
    return faces;
}
/// On a plate, or sunk into it.
Faces onPlate(const Outline& foot, double height, double draft = 0) {
    // The foot is expected at height 0 and is lifted onto the plate here. Tests that hold their
    // outline at height 20 therefore lower it by 20 before they pass it on.
    const Outline plate = rectangle(0, 0, 120, 100, 0), top = lifted(plate, 20), on = lifted(foot, 20);
    // The plate's top has the foot as a second outline, a hole where the boss or pocket begins.
    // With a height of -12 the last face lies at 20 - 12 = 8, and the same walls line a pocket; a
    // negative draft then makes its floor wider than its mouth.
    Faces faces{{plate}, {top, on}, {scaled(on, draft, height)}};
    addWalls(faces, plate, top), addWalls(faces, on, scaled(on, draft, height));
    return faces;
}

struct Edge {
    Place from, to;
    // Anything steeper than 45 degrees counts, so that drafted uprights do too: with a draft of 3
    // over a height of 40, a right-angled corner moves sideways by 3 * sqrt(2), about 4.2, which
    // is far less than 40.
    bool isUpright() const {
        return std::hypot(to[0] - from[0], to[1] - from[1]) < std::abs(to[2] - from[2]);
    }
};

const std::vector<std::pair<const char*, Faces>>& bodies() {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    const Outline tee{{0, 0, 0},   {120, 0, 0}, {120, 30, 0}, {80, 30, 0},
                      {80, 90, 0}, {40, 90, 0}, {40, 30, 0},  {0, 30, 0}};
    const Outline you{{0, 0, 0},   {120, 0, 0}, {120, 80, 0}, {90, 80, 0},
                      {90, 30, 0}, {30, 30, 0}, {30, 80, 0},  {0, 80, 0}};
    const Outline hexagon{{0, 0, 0}, {60, 0, 0}, {90, 50, 0}, {60, 100, 0}, {0, 100, 0}, {-30, 50, 0}};
    const Outline block = rectangle(0, 0, 100, 60, 0), wedge{{0, 0, 0}, {90, 0, 0}, {0, 60, 0}},
                  skew{{0, 0, 0}, {100, 0, 0}, {120, 60, 0}, {20, 60, 0}},
                  notch{{0, 0, 0},   {100, 0, 0}, {100, 60, 0}, {70, 60, 0},
                        {70, 40, 0}, {30, 40, 0}, {30, 60, 0},  {0, 60, 0}};
    const auto upended = [](Outline outline) {  // an outline seen from the front
        for (Place& place : outline) place = {place[0], 0, place[1]};
        return outline;
    };
    // The outline is the front here, and the body extends along y. Faces 0 and 1 are thus front
    // and back, while what lies on top is found among the walls, unlike with prismOf().
    const auto deep = [](const Outline& front, double depth) {
        Outline back = front;
        for (Place& place : back) place[1] += depth;
        Faces faces{{front}, {back}};
        addWalls(faces, front, back);
        return faces;
    };
    static const std::vector<std::pair<const char*, Faces>> all{
        {"block", prismOf(block, 40)},
        {"plate", prismOf(rectangle(0, 0, 200, 100, 0), 12)},
        {"bar", prismOf(rectangle(0, 0, 30, 30, 0), 200)},
        {"wedge", prismOf(wedge, 40)},
        {"skew", prismOf(skew, 40)},
        {"hexagon", prismOf(hexagon, 40)},
        {"L", prismOf(ell, 40)},
        {"T", prismOf(tee, 40)},
        {"U", prismOf(you, 40)},
        {"notch", prismOf(notch, 40)},
        {"housing", prismOf(block, 40, 3)},
        {"drafted L", prismOf(ell, 40, 3)},
        {"drafted plate", prismOf(rectangle(0, 0, 120, 120, 0), 20, 1)},
        {"ramp", deep(upended({{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {0, 50, 0}}), 60)},
        {"step", deep(upended(ell), 60)},
        {"house", deep(upended({{0, 0, 0}, {80, 0, 0}, {80, 40, 0}, {40, 70, 0}, {0, 40, 0}}), 100)},
        {"boss", onPlate(rectangle(30, 30, 90, 70, 0), 30)},
        {"drafted boss", onPlate(rectangle(30, 30, 90, 70, 0), 30, 2)},
        {"rib", onPlate(rectangle(20, 40, 100, 60, 0), 30)},
        {"pocket", onPlate(rectangle(30, 30, 90, 70, 0), -12)},
    };
    return all;
}

std::vector<Edge> edgesOf(const Faces& faces) {
    std::vector<Edge> edges;
    // Two faces that share an edge may run along it in opposite directions, so the key holds its
    // ends in sorted order. Ends are compared exactly: neighbouring outlines have to contain the
    // very same numbers, not just close ones.
    std::map<std::pair<Place, Place>, int> seen;
    for (const auto& outlines : faces)
        for (const Outline& outline : outlines)
            for (size_t i = 0; i < outline.size(); ++i) {
                const Place &a = outline[i], &b = outline[(i + 1) % outline.size()];
                // An edge keeps the direction in which it was first met. For a prism on a
                // rectangle that gives the four of the foot, the four of the lid, and then the
                // uprights: wall 0 adds the one on corner 1 and then, running downwards, the one
                // on corner 0. Upright number 0 hence stands on corner 1.
                if (seen[std::minmax(a, b)]++ == 0) edges.push_back({a, b});
            }
    return edges;
}

/// Radii by the edge and its number among those of its kind; 0 keeps it sharp.
struct Way {
    const char* name;
    // The number starts from 0 separately for uprights, for high edges and for the remaining ones.
    // isHigh is told for uprights as well, but is false for those that begin at the bottom.
    std::function<double(const Edge& edge, int number, bool isHigh)> radius;

    template <class Visit>
    void pick(const Faces& body, const Visit& visit) const {
        const auto edges = edgesOf(body);
        double top = 0;
        // Heights are measured from 0, where the search for the greatest one begins, so a body
        // should not lie below that. AreClosed picks from the body in its own place for this
        // purpose and moves the edges afterwards.
        for (const Edge& edge : edges) top = std::max(top, edge.from[2]);
        int counts[3] = {};
        for (const Edge& edge : edges) {
            // Both ends must be within a hundredth of the top: above 39.6 on a block of 40. On the
            // ramp, whose top is at 50, the slanting edges start at 30 and don't count, which
            // leaves the single edge across its highest side.
            const bool isHigh = std::min(edge.from[2], edge.to[2]) > 0.99 * top;
            // The number is used up before the radius is asked for. An edge that stays sharp
            // therefore still counts, and the numbers of the others don't depend on the way.
            const int number = counts[edge.isUpright() ? 0 : isHigh ? 1 : 2]++;
            if (const double its = radius(edge, number, isHigh); its > 0) visit(edge, its);
        }
    }
};
const std::vector<Way>& ways() {
    static const std::vector<Way> all{
        {"all 3", [](const Edge&, int, bool) { return 3.; }},
        {"rims 2, uprights 5", [](const Edge& e, int, bool) { return e.isUpright() ? 5. : 2.; }},
        {"rims 5, uprights 2", [](const Edge& e, int, bool) { return e.isUpright() ? 2. : 5.; }},
        {"uprights 4", [](const Edge& e, int, bool) { return e.isUpright() ? 4. : 0.; }},
        {"top 4", [](const Edge& e, int, bool high) { return !e.isUpright() && high ? 4. : 0.; }},
        {"top 2, uprights 5",
         [](const Edge& e, int, bool high) { return e.isUpright() ? 5.
                                                    : high        ? 2.
                                                                  : 0.; }},
        {"top 2, one sharp",
         [](const Edge& e, int i, bool high) { return e.isUpright() ? i ? 5. : 0.
                                                      : high        ? 2.
                                                                    : 0.; }},
        {"top 2, one of 1",
         [](const Edge& e, int i, bool high) { return e.isUpright() ? i ? 5. : 1.
                                                      : high        ? 2.
                                                                    : 0.; }},
        {"top 2, one of 2",
         [](const Edge& e, int i, bool high) { return e.isUpright() ? i ? 5. : 2.
                                                      : high        ? 2.
                                                                    : 0.; }},
        {"uprights 2, a top edge 5",
         [](const Edge& e, int i, bool high) { return e.isUpright()    ? 2.
                                                      : high && i == 0 ? 5.
                                                                       : 0.; }},
        {"an upright 5, top 2",
         [](const Edge& e, int i, bool high) { return e.isUpright() ? i ? 0. : 5.
                                                      : high        ? 2.
                                                                    : 0.; }},
        {"first top edge 3",
         [](const Edge& e, int i, bool high) { return !e.isUpright() && high && i == 0 ? 3. : 0.; }},
        {"two top edges 3",
         [](const Edge& e, int i, bool high) { return !e.isUpright() && high && i < 2 ? 3. : 0.; }},
        {"top 1 and 5, uprights 2",  // on obtuse corners the wider one has to go on beyond its wall
         [](const Edge& e, int i, bool high) { return e.isUpright() ? 2.
                                                      : high        ? i % 2 ? 5. : 1.
                                                                    : 0.; }},
        {"1, 4, 2 and 3 in turn",
         [](const Edge&, int i, bool) {
             // As numbers run within a kind, uprights, high edges and the rest each start at 1
             // again. On the block, the uprights on corners 1, 0, 2 and 3 get 1, 4, 2 and 3 in
             // this order.
             return std::array{1., 4., 2., 3.}[i % 4];
         }},
        {"top 2 and 3",
         [](const Edge& e, int i, bool high) { return !e.isUpright() && high ? 2. + i % 2 : 0.; }},
    };
    return all;
}

// What measure() finds: open counts trim edges without a partner, folds the corner patches that
// turn over, gap is the largest distance between partners, and angle, in degrees, the worst joint
// that ought to be smooth. All zero is also what a body without any joints would give, so gap and
// angle mean little unless shells and open are looked at as well.
struct Measure {
    int status = 0, open = 0, shells = 0, folds = 0;
    double gap = 0, angle = 0;
};

// A test draws a body, names its edges and calls measure(). The lists of faces and edges are the
// input of the next command and outlast it, so that a test can append the resulting fillets,
// exchange the edges and round once more.
class RoundedBodies : public WithBodies {
 protected:
    void draw(const Faces& body, const Place& at = {}) {
        // Emptying both lists is the whole effect when the body has no faces; a test that builds
        // its faces one by one starts that way.
        faces.clear(), edges.clear();
        // Taken by value, because the places are moved below and the caller's body is drawn again
        // elsewhere. Edges aren't moved along: whoever passes a place has to add it to them too.
        for (std::vector<Outline> outlines : body) {
            for (Outline& outline : outlines)
                for (Place& place : outline)
                    for (int c = 0; c < 3; ++c) place[c] += at[c];
            face(outlines);
        }
    }
    Measure measure() {
        auto made = std::make_unique<Round>();
        for (Dag_node* face : faces) made->surfaces.push_back(face);
        for (const auto& [edge, radius] : edges) made->addEdge(edge, radius);
        // The pointer is taken before the command becomes the owner. Tests read fillets and
        // corners through it after measure() has returned; the next call points it at a new
        // command, so a test that needs the earlier one keeps a reference of its own.
        round = made.get();
        MO_Command* command = MO_cmd_add(Round::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        Measure found;
        // The status is handed back rather than checked, since some tests expect a certain failure
        // and still want the body to be closed.
        found.status = MO_cmd_execute(command);
        for (Dag_node* corner : round->corners) found.folds += foldsOver(*DAG_get_zq_surface(corner));
        const auto shells = this->shells();
        found.shells = static_cast<int>(shells.size());
        for (const auto& shell : shells) {
            zq_for_ring(shell->first, [&](const zq_face* face) {
                zq_for_face_edges(face, [&](const zq_tedge* edge) {
                    // A missing partner means an open border, unless the edge is so short that it
                    // is a mere splinter.
                    found.open += !edge->twin && isLong(*edge);
                    // The walk comes across both partners of a joint. Comparing their addresses
                    // lets one of them through, so a joint is measured once, from one side.
                    if (edge->twin && edge < edge->twin && isLong(*edge)) look(*edge, found);
                });
            });
        }
        return found;
    }
    /// With walls between both skins, whose long sides are the edges.
    void thicken(double distance, double radius) {
        auto made = std::make_unique<SurfaceOffsetTool>();
        for (Dag_node* face : faces) made->surfaces.emplace_back(DagNodeInstance(face));
        made->distance = distance, made->makesWalls = true;
        // Bound before the move below: the object itself stays where it is and only changes its
        // owner, so its results can be read here after the command has run.
        const SurfaceOffsetTool& tool = *made;
        MO_Command* command = MO_cmd_add(SurfaceOffsetTool::kNumber, std::move(made));
        ASSERT_TRUE(MO_cmd_install(command));
        ASSERT_EQ(MO_cmd_execute(command), 0);
        // From here on, faces holds the drawn skin, then the offset one, then the walls between
        // them, and measure() passes them all on to be rounded.
        std::ranges::copy(tool.resultsOn(0), std::back_inserter(faces));
        for (Dag_node* wall : tool.walls) {
            faces.push_back(wall);
            const zq_surface& s = *DAG_get_zq_surface(wall);
            for (const auto& [kind, at] : {std::pair{MO_CmdContact::AtU, s.u.start()},
                                           {MO_CmdContact::AtU, s.u.end()},
                                           {MO_CmdContact::AtV, s.v.start()},
                                           {MO_CmdContact::AtV, s.v.end()}}) {
                const MoContact side(DagNodeInstance(wall), kind, at);
                // A wall's short sides are about as long as the sheet is thick, so twice the
                // thickness tells them from the long ones. For a tray of 100 by 70 that is 3
                // thick, the limit is 6: sides of about 3 drop out, and four walls leave eight
                // edges. Tests that round something else clear these again.
                if (zq_len_bs(side.xyzCurve(true), 0.01) > 2 * distance) edges.emplace_back(side, radius);
            }
        }
    }
    /// Two lines that cross at a small angle, each within its tolerance, leave a splinter between them.
    static bool isLong(const zq_tedge& edge) {
        const nurbs::TrimCurve line(&edge);
        double uv[2], ends[3][3];
        // The middle is needed beside the ends, because a closed line starts and ends in one place
        // and would seem to have no length. A line that can't be evaluated counts as long, so that
        // it shows up as open instead of being passed over.
        for (const int i : {0, 1, 2})
            if (!line.at(std::lerp(line.start(), line.end(), i / 2.), uv, ends[i])) return true;
        constexpr double kSplinter = 2e-3;
        return std::max(distance(Point(ends[0]), Point(ends[1])), distance(Point(ends[1]), Point(ends[2]))) >
               kSplinter;
    }
    static void expectClosed(const Measure& found, const std::string& title) {
        // These are expectations that let the test go on, so one run reports all that is wrong
        // with a body. The status isn't among them, because a round that fails may have to leave a
        // closed body too.
        EXPECT_EQ(found.shells, 1) << title;
        EXPECT_EQ(found.open, 0) << title;
        EXPECT_LT(found.gap, 0.01) << title;
        EXPECT_LT(found.angle, 0.1) << title;
        EXPECT_EQ(found.folds, 0) << title;
    }
    /// Normals next to each other look the same way, however small the place is where they wouldn't.
    static bool foldsOver(const zq_surface& s) {
        constexpr int kPlaces = 100;
        std::vector<Vector> row(kPlaces), before;
        // Samples lie in the middle of their cells, the first at 0.005 of the range. The borders
        // are left out that way, where a patch may shrink to a point and has no clear normal.
        for (int i = 0; i < kPlaces; ++i) {
            for (int j = 0; j < kPlaces; ++j) {
                double P[3];
                zq_eval2_0normal(std::lerp(s.u.start(), s.u.end(), (i + 0.5) / kPlaces),
                                 std::lerp(s.v.start(), s.v.end(), (j + 0.5) / kPlaces), &s, P,
                                 row[j].data());
                // A negative product means that neighbouring normals are more than 90 degrees
                // apart. Each is compared with the one before it in its row and with the one at
                // the same place in the previous row, so a fold is noticed in either direction.
                if ((j > 0 && dot(row[j], row[j - 1]) < 0) || (i > 0 && dot(row[j], before[j]) < 0))
                    return true;
            }
            before = row;
        }
        return false;
    }
    /// Off the edge, into its face: outlines run with that on their left.
    static Vector inwards(const zq_tedge& edge, const nurbs::TrimCurve& line, double t) {
        // The direction comes from two places close to t, a thousandth of the range to each side.
        // Should one of them or the surface between them fail to evaluate, the result is an empty
        // vector.
        const double step = 1e-3 * (line.end() - line.start());
        double from[2], to[2], P[3], Pu[3], Pv[3];
        Vector own, along;
        if (!line.at(t - step, from, P) || !line.at(t + step, to, P) ||
            zq_eval2_1(std::midpoint(from[0], to[0]), std::midpoint(from[1], to[1]),
                       edge.boundary->face->surface, P, Pu, Pv) != 0)
            return {};
        // The step in the parameters is carried into space by the surface's derivatives. With a
        // normal along z and an outline along x, the cross product below gives y, which is to the
        // left and so into the face.
        along = (to[0] - from[0]) * Vector(Pu) + (to[1] - from[1]) * Vector(Pv);
        own = cross(cross(Vector(Pu), Vector(Pv)), along);
        own.normalize();
        return own;
    }
    /// Edges are sharp somewhere, or smooth all along: else a joint isn't smooth.
    static void look(const zq_tedge& edge, Measure& found) {
        // In degrees. A joint that reaches this anywhere is taken for a real edge of the body and
        // its angle isn't judged; one that stays below has to pass for smooth.
        constexpr double kSharp = 8;
        const nurbs::TrimCurve own(&edge), other(edge.twin);
        if (!own || !other) return;
        double most = 0;
        // Seven places, from 1/8 to 7/8 of the line. Its ends are left out, since other faces meet
        // there.
        for (int i = 1; i < 8; ++i) {
            double uv[2], P[3], Q[3], N[3], M[3], away;
            if (!own.at(std::lerp(own.start(), own.end(), i / 8.), uv, P)) continue;
            if (zq_eval2_0normal(uv[0], uv[1], edge.boundary->face->surface, P, N) != 0) continue;
            // Partners needn't run at the same pace or in the same direction, so the opposite
            // place is searched for by distance and not computed from the parameter. That distance
            // is also the gap.
            const double t = other.nearest(P, other.start(), other.end(), &away);
            if (!other.at(t, uv, Q) ||
                zq_eval2_0normal(uv[0], uv[1], edge.twin->boundary->face->surface, Q, M) != 0)
                continue;
            found.gap = std::max(found.gap, away);
            // Across a smooth joint the two faces lead away from each other and the product is
            // near -1; at a right angle it is about 0. Near 1, both lie on the same side of the
            // line. The angle of the normals can't tell this from a smooth joint, so 180 is set to
            // make the check fail.
            if (dot(inwards(edge, own, std::lerp(own.start(), own.end(), i / 8.)),
                    inwards(*edge.twin, other, t)) > 0.99)
                found.angle = 180;  // it folds back
            // The sine ignores which way a normal points, so faces of opposite orientation still
            // count as smooth where they touch. Rounding may lift the length slightly above 1, for
            // which asin has no result, hence the limit.
            most = std::max(
                most, qxLinear::toDegrees(std::asin(std::min(1., cross(Vector(N), Vector(M)).length()))));
        }
        // With 90 degrees all along, nothing is noted. With at most 3, the joint was meant to be
        // smooth, and 3 goes into the measure, where expectClosed() allows less than 0.1.
        if (most < kSharp) found.angle = std::max(found.angle, most);
    }
};

TEST_F(RoundedBodies, AreClosed) {
    for (const auto& [name, body] : bodies())
        for (const Way& way : ways()) {
            const std::string title = std::string(name) + ": " + way.name;
            // The second place is far from the origin, where coordinates are large against the
            // radii and tolerances.
            for (const Place& at : {Place{}, {1000, -2000, 300}}) {
                draw(body, at);
                // The edge is received as a copy, as it has to be moved to where the body was
                // drawn.
                way.pick(body, [&](Edge e, double radius) {
                    for (int c = 0; c < 3; ++c) e.from[c] += at[c], e.to[c] += at[c];
                    edge(e.from, e.to, radius);
                });
                const Measure found = measure();
                EXPECT_EQ(found.status, 0) << title << " " << at[0];
                expectClosed(found, title);
            }
        }
}

/// Flat faces keep surfaces along the axes, which lie otherwise round a body that is turned.
TEST_F(RoundedBodies, AreTheSameWhicheverWayTheyLie) {
    for (const double height : {-12., 30.}) {
        // The pocket gets a negative draft and widens towards its floor, while the boss narrows
        // slightly towards its top.
        Faces body = onPlate(rectangle(32, 26, 92, 78, 0), height, height < 0 ? -1.8 : 0.4);
        double volumes[2];
        for (const bool isTurned : {false, true}) {
            if (isTurned)
                for (auto& outlines : body)
                    for (Outline& outline : outlines)
                        for (auto& [x, y, z] : outline)
                            std::tie(x, y, z) = std::tuple(0.8 * x - 0.6 * y, 0.48 * x + 0.64 * y - 0.6 * z,
                                                           0.36 * x + 0.48 * y + 0.8 * z);
            draw(body);
            // Taken from the body after it was turned, so the edges lie where its faces do. The
            // first pass has them along the axes.
            for (const Edge& e : edgesOf(body)) edge(e.from, e.to, 3.9);
            const Measure found = measure();
            EXPECT_EQ(found.status, 0) << height;
            expectClosed(found, "on a plate");
            volumes[isTurned] = volume();
        }
        EXPECT_NEAR(volumes[1], volumes[0], 1) << height;
    }
}

TEST_F(RoundedBodies, AreClosedWithAnyOneEdge) {
    for (const auto& [name, body] : bodies())
        for (const Edge& e : edgesOf(body)) {
            // Drawn anew for each edge, since a round trims the faces that it is given.
            draw(body);
            edge(e.from, e.to, 3);
            const Measure found = measure();
            std::ostringstream title;
            title << name << " from " << e.from[0] << " " << e.from[1] << " " << e.from[2] << " to "
                  << e.to[0] << " " << e.to[1] << " " << e.to[2];
            EXPECT_EQ(found.status, 0) << title.str();
            expectClosed(found, title.str());
        }
}

/// Where a ball passes on to an upright's fillet it turns at once, after a step that may be as long as the wall.
TEST_F(RoundedBodies, AreClosedBesideLongWalls) {
    // The lid is 300 smaller on each side over a height of 2700, so the walls lean by a little
    // more than 6 degrees and their slanting edges still count as uprights.
    const Faces box = prismOf(rectangle(0, 0, 3000, 4000, 0), 2700, 300);
    draw(box);
    for (const Edge& e : edgesOf(box)) edge(e.from, e.to, e.isUpright() ? 130 : 110);
    const Measure found = measure();
    EXPECT_EQ(found.status, 0);
    expectClosed(found, "drafted box");
}

/// A plate's upright may be shorter than the fillets at both its ends take of it: there these end on each other.
TEST_F(RoundedBodies, AreClosedWhereNothingIsLeftOfASharpEdge) {
    constexpr double kLength = 100, kWidth = 60, kHeight = 10;
    const Outline foot = rectangle(0, 0, kLength, kWidth, 0);
    struct Case {
        const char* title;
        // Radii at the foot and at the lid. On any single wall both together stay below the height
        // of 10, the closest being 8.9 + 1. Two neighbouring walls may claim more of the upright
        // between them: in the first case 8 from below on wall 0 and 7 from above on wall 1.
        std::array<double, 4> below, above;  // of each wall
    };
    for (const Case& its : {Case{"one on each wall", {8, 0, 0, 0}, {0, 7, 0, 0}},
                            {"next to narrower ones", {8, 3, 6, 2}, {1.5, 6, 3.5, 7.5}},
                            {"with next to nothing left of the walls", {8.9, 1, 8.9, 1}, {0, 8.7, 1, 8.7}}}) {
        draw(prismOf(foot, kHeight));
        for (const int i : {0, 1, 2, 3}) {
            const Outline top = lifted(foot, kHeight);
            if (its.below[i] > 0) edge(foot[i], foot[(i + 1) % 4], its.below[i]);
            if (its.above[i] > 0) edge(top[i], top[(i + 1) % 4], its.above[i]);
        }
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << its.title;
        expectClosed(found, its.title);

        // The expected volume is summed up from thin layers. The uprights themselves stay sharp,
        // so a layer is a rectangle whose sides are shortened by what the fillets take off at its
        // height.
        constexpr int kLayers = 10000;
        double volume = 0;
        for (int layer = 0; layer < kLayers; ++layer) {
            const double height = (layer + 0.5) * kHeight / kLayers;
            // Walls 0 and 2 lie along the length and take their share from the width; walls 1 and
            // 3 do the reverse. The index i % 2 below depends on this order.
            double sides[] = {kWidth, kLength};
            for (const int i : {0, 1, 2, 3})
                for (const auto& [radius, depth] :
                     {std::pair(its.below[i], height), std::pair(its.above[i], kHeight - height)})
                    if (depth < radius)
                        sides[i % 2] -=
                            radius - std::sqrt(radius * radius - (radius - depth) * (radius - depth));
            volume += sides[0] * sides[1] * kHeight / kLayers;
        }
        EXPECT_NEAR(this->volume(), volume, 3) << its.title;  // its mesh lies up to 0.001 below the fillets
    }
}

/// Where walls don't stand quite upright on a bent sheet, fillets of one radius come to the sharp edge between them at other heights.
TEST_F(RoundedBodies, AreClosedWithTheThicknessOfABentSheet) {
    struct Sheet {
        double length, width, bend, twist, thickness, radius;
    };
    for (const Sheet& its : {Sheet{40, 40, 8, 2, 1, 0.3},
                             {40, 40, 10, 0, 1, 0.3},
                             {1000, 620, 190, -70, 17, 5.5},
                             {100, 74, 8, 7, 2.5, 0.85}}) {
        faces.clear(), edges.clear();
        zq_surface* sheet = zq_bld_srf_Bez(3, 2, 2, 0);
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1, 2}) {
                // Three by three control points. The middle row across the width is raised by the
                // bend, and the four corners go up or down in turn by the twist. Without a twist,
                // heights of 0, 8 and 0 put the middle of the sheet at 4, as a curve of degree 2
                // goes half the way.
                const Place at{i * its.length / 2, j * its.width / 2,
                               (j == 1 ? its.bend : 0) + its.twist * (i - 1) * (j - 1)};
                std::ranges::copy(at, sheet->cv(i, j));
            }
        show(sheet), thicken(its.thickness, its.radius);
        // Two long sides on each of the four walls. With fewer, the sheet would pass without
        // having been rounded all round.
        ASSERT_EQ(edges.size(), 8u);
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << its.length << " " << its.bend;
        expectClosed(found, "thick sheet " + std::to_string(its.bend));
    }
}

/// Both walls at the end of a fold lie in one plane, and its fillets end on them together.
TEST_F(RoundedBodies, AreClosedAtTheFoldsOfThickSheets) {
    // The outer radius is the inner one plus the thickness, so both fillets have the same axis and
    // begin and end at the same places along the sheet.
    constexpr double kLength = 100, kWidth = 60, kThickness = 2, kOuter = 3.5, kInner = 1.5;
    for (const double degrees : {20., 35., 50., 90., 135., 160.}) {
        faces.clear(), edges.clear();
        const double angle = qxLinear::toRadians(degrees), tangent = std::tan(angle / 2);
        const Place corner{}, along{kLength, 0, 0}, flat{0, kWidth, 0},
            up{0, kWidth * std::cos(angle), kWidth * std::sin(angle)};
        show(zq_srf_pln(corner.data(), along.data(), flat.data()));
        show(zq_srf_pln(corner.data(), along.data(), up.data()));
        thicken(kThickness, 0);
        edges.clear();
        // Where the inner skins meet, measured from the fold along either sheet. At 90 degrees the
        // tangent is 1, and the inner edge runs at y = 2 and z = 2.
        const double inside = kThickness / tangent;
        edge(corner, along, kOuter);
        edge({0, inside, kThickness}, {kLength, inside, kThickness}, kInner);
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << degrees;
        expectClosed(found, "fold of " + std::to_string(degrees));
        // The area between two sides and the circle that touches both. At 90 degrees it is 1 - pi
        // / 4, about 0.2146, and it grows with the square of the radius.
        const double tip = 1 / tangent - (std::numbers::pi - angle) / 2;  // that a radius of 1 takes
        // Two strips of 60 by 2 that share their corner, less the outer tip and plus the inner
        // one. At 90 degrees: 118 * 2 - (12.25 - 2.25) * 0.2146 = 233.85, which times the length
        // makes about 23385.
        const double section = (2 * kWidth - inside) * kThickness - (kOuter * kOuter - kInner * kInner) * tip;
        EXPECT_NEAR(volume(), section * kLength, 0.5) << degrees;
    }
}

/// As patches of subdivision bodies do: a fillet of its own along each would end apart from the next one.
TEST_F(RoundedBodies, AreClosedAlongPatchesThatMeetAslant) {
    constexpr double kLength = 100, kWidth = 60, kFold = 46, kFar = 40, kThickness = 2, kRadius = 1.5;
    for (const double degrees : {40., 90., 140.}) {
        faces.clear(), edges.clear();
        const double angle = qxLinear::toRadians(degrees);
        for (const double up : {0., angle}) {
            const auto at = [&](double x, double y) { return Place{x, y * std::cos(up), y * std::sin(up)}; };
            for (const bool isSecond : {false, true}) {
                // Each of the two sheets consists of two patches. The line between them runs from
                // 46 at the fold to 40 at the far side, so it meets the rounded edge at a slant
                // and not at a right angle.
                const Place from = at(isSecond ? kFold : 0, 0), to = at(isSecond ? kLength : kFold, 0),
                            farFrom = at(isSecond ? kFar : 0, kWidth),
                            farTo = at(isSecond ? kLength : kFar, kWidth);
                show(zq_srf_bilin(from.data(), farFrom.data(), to.data(), farTo.data()));
            }
        }
        thicken(kThickness, 0);
        edges.clear();
        // One edge over the whole length, though it borders on two patches on either side. The
        // inner edge stays sharp, so the section below loses the outer tip and gains nothing.
        edge({0, 0, 0}, {kLength, 0, 0}, kRadius);
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << degrees;
        expectClosed(found, "patches at " + std::to_string(degrees));
        const double tangent = std::tan(angle / 2),
                     section = (2 * kWidth - kThickness / tangent) * kThickness -
                               kRadius * kRadius * (1 / tangent - (std::numbers::pi - angle) / 2);
        EXPECT_NEAR(volume(), section * kLength, 0.5) << degrees;
    }
}

/// There each wall has a strip of its own round the rim, and these meet in edges: flat ones, or blunt where the walls lean.
TEST_F(RoundedBodies, AreClosedRoundTheRimsOfThickTrays) {
    for (const double draft : {0., 4.}) {
        // The distance is negative, so the rim is wider than the foot and the walls lean outwards.
        // No lid is added, which leaves the rim as the open border where the thick tray gets its
        // strips.
        const Outline foot = rectangle(0, 0, 100, 70, 0), rim = scaled(foot, -draft, 30);
        Faces tray{{foot}};
        addWalls(tray, foot, rim);
        draw(tray), thicken(3, 0.9);
        ASSERT_EQ(edges.size(), 8u);
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << draft;
        expectClosed(found, "thick tray");
    }
}

/// Where its walls lean to one side, one of the rounds finds no end and stays sharp. What lies beside the others is trimmed all the same.
TEST_F(RoundedBodies, TrimAllBesideThemWhereThickTraysStayOpen) {
    const Outline foot = rectangle(0, 0, 100, 53, 0);
    Outline rim = lifted(foot, 56);
    for (Place& corner : rim) corner[0] += 17, corner[1] += 6;
    Faces tray{{foot}};
    addWalls(tray, foot, rim);
    draw(tray), thicken(2.5, 0.5);
    const auto areas = [&] {
        std::vector<double> all;
        for (Dag_node* node : faces) {
            // Copies that belong to this function: their areas are summed for the node, and they
            // are freed in the same loop.
            std::vector<zq_face*> shown;
            MO_copy_world_faces(DagNodeInstance(node), shown);
            double& area = all.emplace_back();
            for (zq_face* face : shown) area += zq_mp_area_fac(face, 1e-9), zq_delete(&face);
        }
        return all;
    };
    // Has to come before measure(), as the command trims these very faces. The list itself isn't
    // changed by it, so both results can be compared place by place.
    const std::vector<double> before = areas();
    EXPECT_NE(measure().status, 0);
    const std::vector<double> after = areas();
    constexpr double kLeast = 15;  // the shortest edge times a little less than half a millimetre
    size_t trimmed = 0;
    for (size_t i = 0; i < before.size(); ++i) trimmed += before[i] - after[i] > kLeast;
    EXPECT_EQ(
        trimmed,
        4 + round->fillets
                .size());  // each fillet has a face of its own, and shares the four strips round the rim
}

/// Inner ones end beside the faces above and below by less than borders may lie apart, and these lack a patch nevertheless.
TEST_F(RoundedBodies, AreClosedWithTinyUprights) {
    for (const auto& [name, body] : bodies())
        for (const double radius : {0.03, 0.05, 0.06}) {
            draw(body);
            for (const Edge& e : edgesOf(body))
                if (e.isUpright()) edge(e.from, e.to, radius);
            const Measure found = measure();
            EXPECT_EQ(found.status, 0) << name << " " << radius;
            expectClosed(found, name);
        }
}

/// A lid that is lifted leaves nothing to cut, and is told as a failure; back in its place all is well again.
TEST_F(RoundedBodies, TellNothingOfMendedTrims) {
    draw(prismOf(rectangle(0, 0, 100, 60, 0), 40));
    rim(rectangle(0, 0, 100, 60, 40), 4);
    expectClosed(measure(), "a lid");
    const auto haveFailed = [] {
        bool isAny = false;
        for (const MO_Command* command : MO_commands()) isAny |= command->status != 0;
        return isAny;
    };
    // The lid and the first wall, by the order of prismOf(). Each is put back before the next one
    // is moved, so a failure is due to one face alone.
    for (Dag_node* face : {faces[1], faces[2]}) {
        lift(face, 10);
        EXPECT_TRUE(haveFailed());
        lift(face, 0);
        EXPECT_FALSE(haveFailed());
    }
}

/// Neighbours of other radii, whose lines end beside each other or turn where a fillet rolls on.
TEST_F(RoundedBodies, AreClosedWithRadiiThatChangeInCorners) {
    const Faces rib = onPlate(rectangle(20, 40, 100, 60, 0), 40, 3),
                boss = onPlate(rectangle(20, 20, 100, 70, 0), 20, 2),
                skew = prismOf({{0, 0, 0}, {100, 0, 0}, {70, 60, 0}, {-20, 60, 0}}, 20),
                steep = prismOf({{0, 0, 0}, {100, 0, 0}, {0, 60, 0}}, 20);
    const Outline square{{25.77, 9.23, 0}, {-9.73, 24.54, 0}, {-22.81, -14.68, 0}, {3.81, -25.98, 0}};
    Faces spire{{square}};
    for (size_t i = 0; i < 4; ++i) spire.push_back({{square[i], square[(i + 1) % 4], {0, 1.66, 68.73}}});
    struct Rounded {
        Place from, to;
        double radius;
    };
    // The places are written out and must match the bodies above exactly. The rib, for example,
    // has a draft of 3 over a height of 40, so its upright from (100, 40, 20) ends at (97, 43,
    // 60).
    const std::vector<std::tuple<const char*, const Faces*, std::vector<Rounded>>> cases{
        {"rib",
         &rib,
         {{{20, 40, 20}, {100, 40, 20}, 2},
          {{100, 40, 20}, {100, 60, 20}, 2},
          {{100, 60, 20}, {20, 60, 20}, 5},
          {{20, 60, 20}, {20, 40, 20}, 2},
          {{100, 40, 20}, {97, 43, 60}, 4},
          {{20, 40, 20}, {23, 43, 60}, 4},
          {{100, 60, 20}, {97, 57, 60}, 4},
          {{20, 60, 20}, {23, 57, 60}, 4}}},
        {"boss",
         &boss,
         {{{20, 20, 20}, {100, 20, 20}, 4},
          {{20, 70, 20}, {20, 20, 20}, 2},
          {{20, 20, 20}, {22, 22, 40}, 4}}},
        {"steep tip",
         &spire,
         {{{25.77, 9.23, 0}, {0, 1.66, 68.73}, 3.83},
          {{-9.73, 24.54, 0}, {0, 1.66, 68.73}, 2.62},
          {{-22.81, -14.68, 0}, {0, 1.66, 68.73}, 2.03},
          {{3.81, -25.98, 0}, {0, 1.66, 68.73}, 2.64}}},
        {"steep corner",
         &steep,
         {{{0, 0, 20}, {100, 0, 20}, 5},
          {{100, 0, 20}, {0, 60, 20}, 5},
          {{0, 60, 20}, {0, 0, 20}, 5},
          {{100, 0, 0}, {100, 0, 20}, 2}}},
        {"boss with a sharp upright",
         &boss,
         {{{20, 20, 20}, {100, 20, 20}, 3.5}, {{100, 20, 20}, {100, 70, 20}, 4.2}}},
        {"skew",
         &skew,
         {{{0, 0, 0}, {100, 0, 0}, 2},
          {{100, 0, 0}, {70, 60, 0}, 3},
          {{0, 0, 20}, {100, 0, 20}, 3},
          {{70, 60, 20}, {-20, 60, 20}, 2},
          {{100, 0, 0}, {100, 0, 20}, 2},
          {{0, 0, 20}, {0, 0, 0}, 2},
          {{70, 60, 0}, {70, 60, 20}, 2},
          {{-20, 60, 0}, {-20, 60, 20}, 2}}},
    };
    for (const auto& [name, body, rounded] : cases) {
        draw(*body);
        for (const auto& [from, to, radius] : rounded) edge(from, to, radius);
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << name;
        expectClosed(found, name);
    }
}

/// An inner upright of an L, and one of the two edges that it meets on top; or the corner of a boss, and one edge at its foot.
TEST_F(RoundedBodies, AreClosedBesideEdgesThatStaySharp) {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    for (const double draft : {0., 3.})
        for (const double radius : {0.1, 2., 4.}) {
            draw(prismOf(ell, 40, draft));
            // Computed in the same way as the lid inside prismOf(), so that the edges lie on the
            // drawn ones with a draft too: with 3, the inner corner is at (37, 27, 40).
            const Outline top = scaled(ell, draft, 40);
            edge(ell[3], top[3], 4), edge(top[2], top[3], radius);
            Measure found = measure();
            EXPECT_EQ(found.status, 0) << "L " << draft << " " << radius;
            expectClosed(found, "L");

            const Outline foot = rectangle(30, 30, 90, 70, 20);
            // The foot is already at the height of the plate's top, where the edges are needed, so
            // it is lowered here for onPlate() to lift it again.
            draw(onPlate(lifted(foot, -20), 30, draft));
            edge(foot[2], scaled(foot, draft, 30)[2], 4), edge(foot[2], foot[3], radius);
            found = measure();
            EXPECT_EQ(found.status, 0) << "boss " << draft << " " << radius;
            expectClosed(found, "boss");
        }
}

/// A boss so near to the edge of its plate that a part of the fillet at its foot would lie in the air: it stays sharp, and the body closed.
TEST_F(RoundedBodies, LeaveBossesSharpBesideBorders) {
    // The boss has a radius of 20, so 6, 3 and 1 remain between its foot and the plate's border. A
    // fillet of 4 has room in the first case alone, which is why 24 is the limit below.
    for (const double x : {26., 23., 21.}) {
        draw({});
        const Outline plate = rectangle(0, 0, 120, 100, 0), top = lifted(plate, 20);
        const double foot[] = {x, 50, 20}, head[] = {x, 50, 50}, up[] = {0, 0, 1}, start[] = {x + 20, 50, 20},
                     end[] = {x + 20, 50, 50};
        // Draws a full circle anew at each call, as the plate, the lid and the rounded edge each
        // get a curve of their own.
        const auto ring = [&](bool isHead) {
            return zq_bs_carc_ang(isHead ? head : foot, up, 20, isHead ? end : start, 0,
                                  2 * std::numbers::pi);
        };
        face({plate}), face({top}, {ring(false)}), walls(plate, 20), face({}, {ring(true)});
        show(zq_srf_cyl(foot, head, 20));
        edge(ring(false), 4);
        const Measure found = measure();
        EXPECT_EQ(found.status, x < 24 ? Round::HasNoRoom : 0) << x;
        expectClosed(found, "boss");
    }
}

/// The foot of a boss is as far from the plate's edge as both fillets are wide: there is room for one of them.
TEST_F(RoundedBodies, LeaveOneSharpWhereTwoLieOverEachOther) {
    const Outline foot = rectangle(2, 30, 70, 70, 20);
    draw(onPlate(lifted(foot, -20), 30));
    // The boss begins at x = 2. Its fillet would reach from there to 0, and the one along the
    // plate's border from 0 to 2: both need the same strip.
    rim(foot, 2), rim(rectangle(0, 0, 120, 100, 20), 2);
    EXPECT_EQ(measure().status, Round::HasNoRoom);
}

/// All edges of one of the two walls that meet inside an L, whether these or the lids were drawn first. The upper one may be in two faces, as
/// where flush bodies were united: then the edge that stays sharp is the other one's.
TEST_F(RoundedBodies, AreClosedWhereRoundsOfOneWallEndInsideTheirCorner) {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}},
        top = lifted(ell, 40);
    const Place between{0, 30, 40};
    Faces parted = prismOf(ell, 40);
    // The lid is divided along the line from (0, 30) to (40, 30), which ends in the inner corner.
    // The other half is appended at the end, so the walls keep their places.
    parted[1] = {{top[0], top[1], top[2], top[3], between}};
    parted.push_back({{between, top[3], top[4], top[5]}});
    Faces turned = prismOf(ell, 40);
    std::ranges::reverse(turned);
    // The two walls on either side of the inner corner 3, from 2 to 3 and from 3 to 4. Four edges
    // are rounded each time: both uprights of the wall, its foot and its upper side.
    for (const auto& [name, body] : {std::pair("parted lid", parted), {"walls first", turned}})
        for (const int wall : {2, 3}) {
            SCOPED_TRACE(testing::Message() << name << ", wall " << wall);
            draw(body);
            for (const int end : {wall, wall + 1}) edge(ell[end], top[end], 4);
            for (const Outline& rim : {ell, top}) edge(rim[wall], rim[wall + 1], 4);
            const Measure found = measure();
            EXPECT_EQ(found.status, 0);
            expectClosed(found, "L");
        }
}

/// The foot of a rib whose back is round. The fillets along its ends are wider there, and pass the back's border.
TEST_F(RoundedBodies, AreSmoothBesideARoundBackThatEnds) {
    const Outline plate = rectangle(-40, -60, 100, 60, 0), foot = rectangle(0, -24, 60, 24, 0);
    face({plate, foot}), face({lifted(plate, -10)}), walls(lifted(plate, -10), 10);
    // An arc 48 wide and 18 high, so its radius is (24 * 24 + 18 * 18) / 36 = 25. It leaves the
    // plate at about 74 degrees, where a fillet of 4 takes up a strip 3 wide; at the upright ends
    // the strip is 4 wide.
    const auto back = [](double x) {
        const double points[][3] = {{x, -24, 0}, {x, 0, 18}, {x, 24, 0}};
        return zq_bs_carc_3pt(points[0], points[1], points[2]);
    };
    for (const double x : {0., 60.}) face({}, {back(x), lineBetween({x, 24, 0}, {x, -24, 0})});
    const double along[] = {1, 0, 0};
    show(zq_srf_extr_bs(ZqOwned<zq_spline>(back(0)).get(), along, 60, 0, 60));
    rim(foot, 4);
    const Measure found = measure();
    EXPECT_EQ(found.status, 0);
    expectClosed(found, "rib");
}

/// Small rounds would go on round a wide one, but that has no room.
TEST_F(RoundedBodies, LeaveAWideUprightSharpAmongSmallRims) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    draw(prismOf(foot, 40));
    // A fillet of 80 between walls at right angles would need 80 of each, and one of them is 60
    // long. The small rounds have to close the body nevertheless.
    rim(lifted(foot, 40), 2), edge(foot[2], lifted(foot, 40)[2], 80);
    const Measure found = measure();
    EXPECT_EQ(found.status, Round::HasNoRoom);
    expectClosed(found, "block");
}

/// A fin crosses a block's lower edge at a slant, and the round along its foot turns there more narrowly than its ball.
TEST_F(RoundedBodies, TellWhereTheyFoldOnTheirWay) {
    const Place corner{30, 0, 0}, top{30, 0, 30}, end{70, 0, 0}, inside{10, 10, 0};
    // The height is that of the upper side, not the size of the wall: from -20 to 0 it is 20 high.
    // The lower side stays where a and b are.
    const auto wall = [](const Place& a, const Place& b, double height) {
        return Outline{a, b, {b[0], b[1], height}, {a[0], a[1], height}};
    };
    for (const Outline& outline :
         {Outline{{0, -30, 30}, {90, -30, 30}, top, {70, 0, 30}, {70, 60, 30}, {0, 60, 30}},
          Outline{corner, end, {70, 60, 0}, {0, 60, 0}, {0, 10, 0}, inside},
          Outline{{0, -30, -20}, {90, -30, -20}, {10, 10, -20}, {0, 10, -20}},
          Outline{{90, -30, -20}, {10, 10, -20}, inside, corner, top, {90, -30, 30}},
          Outline{{0, -30, -20}, {0, 10, -20}, {0, 10, 0}, {0, 60, 0}, {0, 60, 30}, {0, -30, 30}},
          wall({0, -30, -20}, {90, -30, -20}, 30), wall({10, 10, -20}, {0, 10, -20}, 0),
          wall(corner, end, 30), wall(end, {70, 60, 0}, 30), wall({70, 60, 0}, {0, 60, 0}, 30)})
        face({outline});
    // Three edges that meet in one corner, one upwards, one along the block and one at a slant
    // below it.
    edge(corner, top, 3), edge(corner, end, 3), edge(corner, inside, 3);
    EXPECT_EQ(measure().status, Round::HasTooManySpans);
}

/// Fillets that overlap on a wall leave it whole.
TEST_F(RoundedBodies, TellOfWallsThatStayWhole) {
    // The floor is at 8 and wider than the mouth by 3 on each side, so a wall is sqrt(153), about
    // 12.4, high and meets both at about 76 degrees. A fillet of 5 takes about 6.4 of it there.
    // Where both radii are 5 that makes 12.8, more than there is; with 2 above it is about 9.
    draw(onPlate(rectangle(30, 30, 90, 70, 0), -12, -3));
    for (const double depth : {20., 8.}) {
        const double in = depth < 20 ? -3 : 0;
        const Outline ring = rectangle(30 + in, 30 + in, 90 - in, 70 - in, depth);
        for (size_t i = 0; i < 4; ++i) edge(ring[i], ring[(i + 1) % 4], depth < 20 || i % 2 ? 5 : 2);
    }
    edge({90, 30, 20}, {93, 27, 8}, 5), edge({27, 27, 8}, {30, 30, 20}, 5);
    edge({90, 70, 20}, {93, 73, 8}, 2), edge({30, 70, 20}, {27, 73, 8}, 2);
    EXPECT_NE(measure().status, 0);
}

/// A second command goes on from the first one's results.
TEST_F(RoundedBodies, AreClosedEdgeByEdge) {
    const Outline top = rectangle(0, 0, 100, 60, 40);
    for (const double radius : {5., 3.}) {
        draw(prismOf(rectangle(0, 0, 100, 60, 0), 40));
        edge(top[0], top[1], 5);
        expectClosed(measure(), "one edge");
        std::vector<Dag_node*> more(round->fillets.begin(), round->fillets.end());
        faces.insert(faces.end(), more.begin(), more.end());
        edges.clear();
        // The side that the first fillet ends on, with the arc between both.
        const double centre[] = {100, 5, 35}, x[] = {1, 0, 0}, from[] = {100, 5, 40};
        // The side at x = 100 has lost its corner to the first fillet, so its border now runs
        // along the top from y = 5, round the arc, and down from z = 35. All three pieces are
        // picked, as the new round has to go on across the first one's end.
        edge({100, 5, 40}, {100, 60, 40}, radius), edge({100, 0, 0}, {100, 0, 35}, radius);
        edge(zq_bs_carc_ang(centre, x, 5, from, 0, std::numbers::pi / 2), radius);
        // A ball of the fillet's own size rolls nowhere on it: it comes to rest there.
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << radius;
        expectClosed(found, "then three");
    }
}

/// Edges that end at an earlier round get longer and shorter with its radius, also those that were picked when they were shorter.
TEST_F(RoundedBodies, FollowEarlierRounds) {
    const Outline top = rectangle(0, 0, 100, 60, 40);
    draw(prismOf(rectangle(0, 0, 100, 60, 0), 40));
    edge(top[0], top[1], 5);
    measure();
    // A reference to the first command's object, because the next measure() makes round point to
    // the second one.
    const Round& first = *round;
    std::vector<Dag_node*> more(first.fillets.begin(), first.fillets.end());
    faces.insert(faces.end(), more.begin(), more.end());
    edges.clear();
    for (Dag_node* node : faces) {
        if (zq_box(DAG_get_zq_surface(node))->min[0] < 99) continue;  // the side that it ends on
        zq_for_face_edges(DAG_get_first_trim_region(node), [&](const zq_tedge* its) {
            const nurbs::TrimCurve line(its);
            double uv[2], P[3];
            line.at(std::midpoint(line.start(), line.end()), uv, P);
            // Judged by the middle of each piece. The top has its middle at z = 40, the arc at
            // about y = 1.5 and z = 38.5, and the upright at y = 0. The lower edge and the far
            // upright, with middles at (30, 0) and (60, 20) in y and z, drop out.
            if (P[2] > 36 || P[1] < 4)
                edges.emplace_back(MoContact(DagNodeInstance(node), const_cast<zq_tedge*>(its)), 5);
        });
    }
    ASSERT_EQ(edges.size(), 3u);
    expectClosed(measure(), "both of 5");
    const Round& second = *round;
    // The radii go down, apart, up and at last back to 5. The edges aren't picked again in
    // between, so the second command has to find them on what the first one has made of the side.
    for (const auto& [one, other] : {std::pair{4., 4.}, {4., 3.}, {8., 3.}, {8., 8.}, {5., 5.}}) {
        for (const auto& [which, radius] : {std::pair{&first, one}, {&second, other}})
            MO_cmd_edit(which->command(), [radius = radius](BaseCommand& command) {
                for (RoundedEdge& edge : static_cast<Round&>(command).edges)
                    edge.radius.clear(), edge.radius.add(0, radius);
                return true;
            });
        MSG_send_update();
        for (const Round* its : {&first, &second})
            EXPECT_EQ(its->command()->status, 0) << one << " " << other;
        // The sharp block has 240000. A round of 8 takes about 0.2146 * 64 = 13.7 for each unit of
        // its length, which is less than 3000 over all these edges, so a volume near 230000 would
        // mean that a piece is missing.
        EXPECT_GT(volume(), 230000) << one << " " << other;
    }
}

/// Uprights come first, and then the rim over them, with the arcs that they have left there.
TEST_F(RoundedBodies, AreClosedWithRimsOverRounds) {
    for (const double draft : {0., 3.})
        for (const double radius : {5., 3.}) {
            const Faces body = prismOf(rectangle(0, 0, 100, 60, 0), 40, draft);
            draw(body);
            for (const Edge& e : edgesOf(body))
                if (e.isUpright()) edge(e.from, e.to, 5);
            expectClosed(measure(), "uprights");
            std::vector<Dag_node*> more(round->fillets.begin(), round->fillets.end());
            faces.insert(faces.end(), more.begin(), more.end());
            edges.clear();
            // The lid as the first command has trimmed it: its outline consists of what is left of
            // the straight sides and of the arcs between them.
            const zq_face* const top = DAG_get_first_trim_region(faces[1]);
            ASSERT_TRUE(top);
            zq_for_face_edges(top, [&](const zq_tedge* its) {
                // The trim edge exists as a line on the lid's surface, so a curve in space is
                // fitted to it. That one is freed at the end of each step, and the edge gets a
                // copy.
                const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(its->pedge->first, top->surface, 1e-5));
                edge(zq_copy(drawn->first), radius);
            });
            const Measure found = measure();
            EXPECT_EQ(found.status, 0) << draft << " " << radius;
            expectClosed(found, "rim");
        }
}
/// The same on all bodies with a flat top. Beside inner uprights that has got pieces of its own, which are narrower than the next fillet.
TEST_F(RoundedBodies, AreClosedWithRimsPickedAfterwards) {
    for (const auto& [name, body] : bodies()) {
        draw(body);
        double top = 0;
        for (const Edge& e : edgesOf(body)) {
            top = std::max(top, e.from[2]);
            if (e.isUpright()) edge(e.from, e.to, 4);
        }
        measure();
        faces.insert(faces.end(), round->fillets.begin(), round->fillets.end());
        faces.insert(faces.end(), round->corners.begin(), round->corners.end());
        edges.clear();
        for (Dag_node* node : faces) {
            const zq_surface& s = *DAG_get_zq_surface(node);
            // Keeps faces that lie flat at the top, which may be the lid and small pieces in its
            // corners. A slanting face reaches down below and is passed over, so the ramp and the
            // house have none.
            if (zq_box(&s)->min[2] < top - 0.01) continue;
            // A trimmed face is bordered by its trim edges. One without any trims ends at the
            // borders of its surface, which are picked further below instead.
            if (const zq_face* const shown = DAG_get_first_trim_region(node)) {
                zq_for_face_edges(shown, [&](const zq_tedge* its) {
                    edges.emplace_back(MoContact(DagNodeInstance(node), const_cast<zq_tedge*>(its)), 3);
                });
                continue;
            }
            for (const auto& [type, at] :
                 {std::pair{MO_CmdContact::AtU, s.u.start()}, std::pair{MO_CmdContact::AtU, s.u.end()},
                  std::pair{MO_CmdContact::AtV, s.v.start()}, std::pair{MO_CmdContact::AtV, s.v.end()}}) {
                const MoContact border(DagNodeInstance(node), type, at);
                const zq_spline* const line = border.xyzCurve(true);
                // A patch may have a side that has shrunk to a point. There is nothing to roll
                // along on it, so it isn't picked.
                if (line && distance(Point(zq_box(line)->min), Point(zq_box(line)->max)) > 0.01)
                    edges.emplace_back(border, 3);
            }
        }
        // Without a flat top there is nothing to round the second time.
        if (edges.empty()) continue;
        const Measure found = measure();
        EXPECT_EQ(found.status, 0) << name;
        expectClosed(found, name);
    }
}

/// Beside a fillet whose own end isn't rounded.
TEST_F(RoundedBodies, TellWhereAnEndStaysOpen) {
    const Outline top = rectangle(0, 0, 100, 60, 40);
    draw(prismOf(rectangle(0, 0, 100, 60, 0), 40));
    edge(top[0], top[1], 5);
    expectClosed(measure(), "one edge");
    std::vector<Dag_node*> more(round->fillets.begin(), round->fillets.end());
    faces.insert(faces.end(), more.begin(), more.end());
    edges.clear();
    // Of the three pieces that AreClosedEdgeByEdge picks here, the arc and the upright are left
    // out. The new round starts at y = 5, where the first fillet ends, and finds no rounded edge
    // there to go on along.
    edge({100, 5, 40}, {100, 60, 40}, 5);
    EXPECT_EQ(measure().status, Round::IsOpenAtCorner);
}

}  // namespace

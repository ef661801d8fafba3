// What crossing curves are made of while a surface is laid through them: crossings, the edges between them, and the faces that these
// enclose. curve_network.h is what others call; docs/networks.md has the equations.
#pragma once
#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "shapes/curves/rail_frames.h"
#include "shapes/joints/joints.h"
#include "shapes/networks/sheet.h"

namespace curvenet {

using Flat = std::array<double, 2>;
/// Over its tangent plane the surface is II(x, x) / 2 + C(x, x, x) / 6. These are II by 11, 12 and 22, and C by 111, 112, 122 and 222.
using Shape = std::array<double, 7>;

/// At a knot, those of what follows or of what comes before.
std::array<qxLinear::Vector, 4> derivativesAt(const zq_spline& curve, double t,
                                              nurbs::Side side = nurbs::Side::Right);
/// How a curve turns aside for each unit of its way, by its derivatives.
qxLinear::Vector bendOf(const std::array<qxLinear::Vector, 4>& derivatives);
/// How far a line or an arc goes until it comes by a place, which is `off` from where it begins.
double wayPast(const qxLinear::Vector& off, const qxLinear::Vector& along, const qxLinear::Vector& bend);
inline qxLinear::Vector unit(qxLinear::Vector v) {
    v.normalize();
    return v;
}

/// So little that whatever crosses it goes on evenly.
bool hardlyTurns(const zq_spline& curve);
/// A line from 0 to 1.
bool isStraight(const zq_spline& curve);
/// Where lines go on into arcs, or curves meet at a slight angle.
std::vector<Crossing> breaksOf(const zq_spline& curve);

/// How exact a shape has to be: on a small one the same gap costs a larger angle.
double exactGap(double gap, double size);
double exactGap(double gap, const zq_ob& shape);

/// By a larger angle curves leave every plane through a crossing where a body ends in a tip.
inline constexpr double kTip = 0.01;

/// From so many edges on their order round a corner of folds has to be found: three have but one.
inline constexpr size_t kAnyOrder = 4;

/// Sheets only come near the surfaces round them, by less than this, in radians. A crossing that leans over more knows another surface.
inline constexpr double kNearSheet = 0.01;

/// How a surface lies and bends somewhere, on axes of the world.
struct WorldBend {
    qxLinear::Vector normal, x, y;
    double xx, xy, yy;

    double operator()(const qxLinear::Vector& a, const qxLinear::Vector& b) const {
        const double ax = dot(a, x), ay = dot(a, y), bx = dot(b, x), by = dot(b, y);
        return xx * ax * bx + xy * (ax * by + ay * bx) + yy * ay * by;
    }
};

struct Vertex {
    qxLinear::Point at;
    qxLinear::Vector normal, x, y;            ///< of length 1, right-handed
    Shape shape{};                            ///< on these axes
    std::vector<std::pair<int, bool>> ends;   ///< edges, and whether they end here
    std::vector<int> sources;                 ///< the network's curves that meet here
    bool isFixed = false;                     ///< its plane and shape are given
    double misfit = 0;                        ///< by which angle the curves leave its plane
    std::shared_ptr<const WorldBend> around;  ///< of the face in which its outline is a hole
    bool isParted = false;  ///< it has no shape: each face round it bends as its own edges tell
    bool isFolded = false;  ///< they leave to all sides, as at the corner of a box

    Flat flat(const qxLinear::Vector& v) const { return {dot(v, x), dot(v, y)}; }
    /// Gives it the plane and the shape that it has there, or the mean of several, with its first axis along that way.
    void lieOn(std::span<const JointGround> grounds, const qxLinear::Vector& along = {});
};

struct Source;

/// Where an edge lies on a surface.
struct Foot {
    double at;  ///< the edge's parameter
    const zq_surface* on;
    std::array<double, 2> uv;
    qxLinear::Vector aside;  ///< leads there from the curve
};

/// Its curve runs from 0 to 1.
struct Edge {
    int vertices[2] = {-1, -1};
    std::shared_ptr<const zq_spline> curve;
    int source = -1;          ///< which of the network's curves it is a part of
    double from = 0, to = 1;  ///< where on that it lies: see `NetworkStretch`
    std::set<int> curves;  ///< all that run along it, as pieces of one curve do, or one that was drawn twice
    const zq_surface* neighbour = nullptr;  ///< it lies on this one, and the faces meet that
    /// All along it. Of a panel that was drawn in pieces, it lies on one after the other: where it goes on to the next one, it has a foot on
    /// both.
    std::vector<Foot> feet;
    std::shared_ptr<const Sheet> sheet;  ///< tells how the faces beside it lie
    double offSheet[2] = {};             ///< by these angles the planes of its ends lean over from that
    bool isCrease = false, isTangent = false;
    bool isInMirror = false;  ///< a rim in the plane where another half will go on
    /// Behind an end its curve may bend otherwise, as where a line goes on into an arc. The crossing knows the mean of both sides, or one of
    /// them, and its own side bends as the curve does.
    struct Leap {
        qxLinear::Vector along;  ///< how the edge between both sides leaves the crossing
        /// How its curvature across that edge changes along it, towards the crossing's normal.
        qxLinear::Vector change{};
    };
    std::optional<Leap> leaps[2];
    int faces[2] = {-1, -1};
    int calmFace = -1;  ///< of these the one that hardly bends beside a round edge

    double length = 0;
    double sign = 1;  ///< -1: the normals of both ends lie on different sides
    /// The normal stands at these angles to frames that the curve carries along: with their derivatives, at both ends.
    std::shared_ptr<const RailFrames> frames;
    double tilts[2][3] = {};
    /// Curves that cross it may keep their way all along, as where it is swept along them. By so much they do, and by so much, with two
    /// derivatives, the normals of both ends tilt as these tell.
    qxLinear::Vector ways[2];
    double keepsWay = 0;
    bool isLedAslant = false;  ///< as a moulding's mitre: then the tilt tells all that is known across it
    double leans[2][3] = {};
    double widths[2] = {1, 1};  ///< how wide the faces beside it are at its ends, as shares of the mean
    int pole = -1;              ///< at this end all faces round its crossing end in a point
    /// How curves across it bend, times their width. On what is swept or turned that is the same all along.
    qxLinear::Vector bow;
    qxLinear::Vector narrowing;  ///< the faces get narrower by as much as it leads this way
    /// The curvature across, times the width, is the normal's part of the bow and this: with its derivative, at both ends.
    double rest[2][2] = {};
    /// Between its ends the tilt may follow what lies opposite: so much of each hump is added to it.
    static constexpr int kHumps = 3;
    std::array<double, kHumps> humps{};
    /// Where it lies on a neighbour, and lines end there that bend otherwise: how the face beside it bends across as these tell, at its ends,
    /// and how much of that counts.
    struct OwnBend {
        double across = 0, share = 0;
    };
    std::array<OwnBend, 2> ownBends{};
    /// Such a rim at the end of a line.
    struct Rim {
        qxLinear::Vector along;
        double turn = 0;    ///< its curvature in the tangent plane, to the left
        double across = 0;  ///< how the face has to bend across it, towards the crossing's normal
        double share = 0;   ///< and how much of that counts
    };
    std::array<Rim, 2> rims{};
    double doubtOfAngle[2] = {},
           doubtOfBend[2] = {};  ///< what the curves' contradiction at the ends leaves open

    void findLength();
    /// The curves that run along it tell on which surfaces it lies. Without them that is its neighbour.
    void findFeet(std::span<const Source> drawn = {});
    /// The frames, and the tilts of the normals of its ends.
    void findTilts(const std::vector<Vertex>& vertices);
    bool isRim() const { return faces[1] < 0 && !neighbour; }
    /// The part of the tilt that crossing curves tell, and how it changes.
    std::array<double, 2> leanAt(double t, const std::array<qxLinear::Vector, 4>& curve,
                                 const RailFrame& frame) const;
    /// How wide the faces beside it are, and how that changes: as their ends tell, and further where the curve leads away from the middle
    /// of the bow.
    double widthAt(double t, const qxLinear::Vector& place) const;
    double wideningAt(const qxLinear::Vector& way) const;
    /// How a surface bends across it there, and how that changes along it.
    Flat bendAcross(double t, const JointGround& ground) const;
    void takeFace(int face) { faces[faces[0] < 0 ? 0 : 1] = face; }
    JointGround groundAt(double t, JointOrder order, nurbs::Side side = nurbs::Side::Right) const;

 private:
    CurveField fieldAt(double t, nurbs::Side side) const;
};

/// Goes from 0 to 1 and may change its speed on the way, smoothly. These are its speeds at its ends; on the average it is 1.
struct Pace {
    double first = 1, last = 1;

    bool isEven() const { return first == 1 && last == 1; }
    double at(double x) const { return x + x * (1 - x) * ((first - 1) * (1 - x) - (last - 1) * x); }
    double speedAt(double x) const;
    /// Where it comes to `way`.
    double whereAt(double way) const;
    /// What it does between two places, as a pace by itself.
    Pace between(double from, double to) const;
};

/// A stretch of an edge as a part of a side.
struct Part {
    int edge;
    bool isReversed;
    double from = 0, to = 1;    ///< of the edge, ascending
    double start = 0, end = 1;  ///< of the side
    Pace pace{};                ///< along the side
    /// How the face bends across the edge at its ends, where the field knows only the mean of both sides.
    std::optional<std::array<double, 2>> across{};

    double parameterAt(double share) const {
        const double x = pace.at((share - start) / (end - start));
        return isReversed ? to + (from - to) * x : from + (to - from) * x;
    }
    double shareAt(double parameter) const {
        const double x = (parameter - from) / (to - from);
        return start + (end - start) * pace.whereAt(isReversed ? 1 - x : x);
    }
};
/// An edge, or several that go on smoothly. None where a divided face ends in a point.
struct Side {
    std::vector<Part> parts;

    const Part& partAt(double share) const;
    /// Where a place of an edge lies on it.
    double shareAt(int edge, double parameter) const;
    /// The end of a part where that is next to it: a cut there would leave a sliver.
    double settled(double share) const;
    Side turned() const;
    Side between(double from, double to) const;
};

struct Face {
    std::vector<Side> sides;               ///< in their order round it
    std::vector<double> turns;             ///< after each side: how far the corner turns inwards, in radians
    int sidesBefore = 4;                   ///< of the face that it is a part of
    int loop = 0;                          ///< the number of that face
    int cutsLeft = 0;                      ///< so often it may still be divided
    int holeIn = -1;                       ///< it is no face, but the outline of a hole in this one
    bool isFloor = false;                  ///< it lies calm, though what ends at it bends
    std::shared_ptr<const Sheet> sheet{};  ///< it lies there
    std::shared_ptr<const zq_surface> woven{};  ///< its surface, as a part of a grid or drawn out
    bool isMixed =
        false;  ///< woven between outlines, and curves don't tell what lies beside each other there
    bool isDrawnOut = false;  ///< between sections: it turns as these do, seen along its way
    bool isRuled = false;     ///< woven between straight lines, and sure of its tangent planes
    /// Its sides, if only so the arcs of opposite ones lie beside each other.
    std::vector<Side> paired{};

    bool endsInPoint() const {
        return std::ranges::any_of(sides, [](const Side& side) { return side.parts.empty(); });
    }
    /// As sections tell, or round a point: that says nothing against it.
    bool mayTurnSharply() const { return isDrawnOut || (woven && endsInPoint()); }
    /// Equal shares of opposite ones belong together.
    const std::vector<Side>& sidesBeside() const { return paired.empty() ? sides : paired; }
};

struct Graph {
    std::vector<Vertex> vertices;
    std::vector<Edge> edges;
    std::vector<Face> faces;
    std::vector<int> partsLost;  ///< for which there was no surface: of each, the number of its face
    std::vector<Face> leftOpen;  ///< loops that are no faces, as the surface ends there
    int openings = 0;            ///< flat ones in frames, where basins may have their floors, and bent floors
    int loopsLost = 0;  ///< of few sides, with a curve that has no face at all: they turn too far to be one
    std::set<int> underDomes;   ///< numbers of faces between lines that only cross at the top of a smooth rim
    std::vector<Face> tangles;  ///< loops that would be faces if their curves didn't miss each other

    /// Planes of the crossings, and how normals are carried along edges.
    void findPlanes();
    /// The shapes of all crossings at once: those with the calmest fields along the edges that agree with the curves.
    void findShapes();

    /// The side as one curve from 0 to 1. Null where there was no shape to be found, and for a point.
    ZqOwned<zq_spline> curveOf(const Side& side) const;
    /// What its face has to run on into.
    JointGround groundAt(const Side& side, double share, JointOrder order) const;
    JointGround groundAt(const Part& part, double t, JointOrder order) const;  ///< by the edge's parameter
    /// Where it is cut in two: at a break near its middle, or a span would be too short to bend.
    double middleOf(const Side& side) const;
    /// The middle of a round corner within the side, as where an outline was drawn as one curve: it hardly turns elsewhere.
    /// Seen from above, if that is given.
    std::optional<double> roundCornerOf(const Side& side, const qxLinear::Vector& up = {}) const;
    /// Whether it hardly turns but beside one of its ends, as a lid's lines do over its edge.
    bool turnsAtEnd(const Side& side) const;
    /// How an edge leaves its crossing.
    qxLinear::Vector wayFrom(const std::pair<int, bool>& end) const;
    /// Whether they are both sides of a crease. Where that fades out they end at the same crossing.
    bool areOneCrease(const std::pair<int, bool>& end, const std::pair<int, bool>& other) const;

 private:
    static constexpr int kTurnSteps = 64;
    using Turns = std::array<double, kTurnSteps>;  ///< from the first of even steps to each
    Turns turnsOf(const Side& side, const qxLinear::Vector& up) const;
    void findPlanesNextDoor();
    void findBendsOnRims();
};

/// By how much no face can run on into what lies beside a side, at its start and at its end: there the next sides leave the tangent planes.
std::array<double, 2> leastAngles(const Graph& graph, const Face& face, size_t side);
/// Where neighbours lean apart at a corner, only tangent planes further along their edges can be met. The kink fades out beside the corner.
class CornerKinks {
 public:
    CornerKinks(const Graph& graph, const Face& face, size_t side);
    bool isAny(double angle) const { return std::max(m_angles[0], m_angles[1]) > angle; }
    double at(double share) const;

 private:
    std::array<double, 2> m_angles{};
};

/// How a whole edge begins or ends as a side, by a vector of length 1.
qxLinear::Vector wayAt(const Graph& graph, const Part& part, bool atEnd);
/// Across the plane in which an outline lies; 0 where it lies in none.
qxLinear::Vector planeOf(const Graph& graph, const Face& face);

/// A normal that goes along a curve and turns as little as that lets it.
struct CarriedNormal {
    qxLinear::Vector normal, way;  ///< of length 1, at right angles

    CarriedNormal(const qxLinear::Vector& normal, const qxLinear::Vector& way);
    /// On to where the curve runs that way. Answers how far it turned left.
    double turnTo(const qxLinear::Vector& next);
};
/// From one end of the curve to the other.
qxLinear::Vector carried(const zq_spline& curve, qxLinear::Vector normal, bool backwards);
/// The normal of a face at the end of a side, and how far that turns to the left of it.
struct EndOfSide {
    qxLinear::Vector normal;
    double turn;
};
/// It turns about the side as little as it can. But between sides that run against each other a face is swept along these, as a moulding is
/// between its mitres: there it lies as they and the side do.
EndOfSide carriedAlong(const Graph& graph, const Part& before, const Part& part, const Part& next,
                       const qxLinear::Vector& up);
/// Whether edges lie round a cone, as below the top of a pyramid: then they have the same order from wherever all are seen. Each of them
/// has to rise by so much towards the crossing's normal, which stands in their middle.
bool haveOneOrder(const Graph& graph, const Vertex& vertex, double leastRise);
/// From where the edges of a fold's corner are seen in the order of more faces. Nothing where its normal does as well.
std::optional<qxLinear::Vector> clearerView(const Graph& graph, const Vertex& vertex);

/// What curves are cut into where they cross. Ends that only go on into each other are no crossing.
struct Source {
    const zq_spline* curve;
    const zq_surface* neighbour;
    bool isCrease, isTangent;
    std::vector<const zq_surface*>
        nextNeighbours{};  ///< it goes on along these, which bend as one with the first
};
/// Whether surfaces that meet there go on into each other as one that was cut does.
bool bendAsOne(const zq_surface* one, const zq_surface* other, const qxLinear::Point& place, double length);
Graph graphOf(const std::vector<Source>& curves, double gap);
/// Where one outline has a sharp corner and the next one is round, sections that belong to the ends of its arc. The drawing has others.
std::vector<ZqOwned<zq_spline>> cornerSections(const Graph& graph, double gap);
/// Rings round a body in which all of its profiles go on from lines into arcs, or back.
std::vector<ZqOwned<zq_spline>> missingRings(const Graph& graph, double gap);
/// Folds up to the top of a tent from the corners of its foot, where lines only lead up from the middles of its sides.
std::vector<ZqOwned<zq_spline>> missingHips(const Graph& graph, double gap);
/// Folds between corners of curves that lie opposite of each other, as across a bent sheet between its profiles.
std::vector<ZqOwned<zq_spline>> missingFolds(const Graph& graph, double gap);
/// Folds walls between the corners of two outlines, where lines only lead up from their sides.
void foldWalls(Graph& graph, double gap);
/// Where the order of edges round a crossing was mistaken, some of a solid's faces are no loops. Then none of those that were found counts.
/// Ends that were left open stay so, but no wall does.
void mendSolids(Graph& graph, std::vector<Face>& rims, std::vector<Face>& lone);
/// The faces of a solid with these edges, if the way in which they hang together leaves no other choice. It may lack one line.
std::vector<Face> linkedSolid(const Graph& graph, const std::vector<int>& edges);
/// Outlines within which the rest of the same part leads on are no faces, as the lower edge of a sink's lip, nor is the opening of a frame.
/// Flat openings are told as open ends, as a basin that is as deep as its lip is drawn like that, too. So are bent floors.
void openPassedEnds(Graph& graph);
/// Finds the loops that are faces. Rims aren't.
void findFaces(Graph& graph);
/// Faces that are known to be there come in the place of such loops, whether these were faces or not.
void replaceLoops(Graph& graph, const std::function<bool(const Face&)>& isReplaced, std::vector<Face> faces);
std::set<int> edgesRound(const Face& face);
/// It is one, and its edges know it.
void takeFace(Graph& graph, Face face);
/// What was left open between two lines that lead across is a face, however it seems to turn, and so is what has few sides.
void closeWalls(Graph& graph);
/// Tells how many loops have no face though they should.
void findLost(Graph& graph);
/// Those of the loops that were left open which are faces after all.
void closeEnds(Graph& graph, const std::function<bool(const Face&)>& isFace);
/// A flat loop, round which all faces leave its plane, as at the mouth of a pocket.
bool isMouth(const Graph& graph, const Face& loop);
/// Mouths that are no faces.
int countOpenEnds(const Graph& graph);
/// Of outlines that no face lies beyond, and of mouths, takes those that lie inside a face as holes in it. Ends that stay open otherwise
/// are faces where something lies in them.
void findHoles(Graph& graph, std::vector<Face> rims);
/// How far curves miss each other at most where they seem to be meant to meet. 0 where none do.
double largestMiss(const std::vector<Source>& curves, const Graph& graph, double gap);
/// How many curves bound nothing together with others, as where one of them was moved away.
int countIdle(const std::vector<Source>& curves, const Graph& graph);
/// Below a collar a duct between straight lines folds wherever it leaves the collar's way by more than the angle, also if the lines hardly do.
void foldAtCollars(Graph& graph, double gap, double angle);
/// Cuts it open along creases: where they are asked for, and where corners on both sides of an edge lie in planes that differ by more
/// than the angle. Straight lines and flat outlines leave no room to turn: between these the second angle counts. Each sheet between
/// creases is smooth by itself.
void cutCreases(Graph& graph, double angle, double stiffAngle);
/// Where lines across an edge go on into bends, as beside the round edge of a box, each side has its own curvature: flat faces stay flat.
void findLeaps(Graph& graph);
/// Where faces bend otherwise on both sides of an edge, its field knows only the mean. But at its own corners each face has two curves, and
/// between these that changes evenly.
void findOwnBends(Graph& graph);
/// Sides that run straight through a corner of a face are one. For faces that know how their corners turn, which they forget then.
void joinSides(Graph& graph);
/// Finds faces whose outline lies in a plane in which lines end from outside, as the walls of a tub do. What lies beyond it
/// bends otherwise.
void findFloors(Graph& graph);
/// There only tangent planes have to be met.
void freeBesideFloors(Graph& graph);
/// Whether a curve runs on through a crossing, as the rim does between two cones that stand foot to foot.
bool isRunThrough(const Graph& graph, const Vertex& vertex);
/// Whether all faces round a crossing are triangles, and no plane touches them, as at the top of a cone.
bool isTip(const Graph& graph, const Vertex& vertex);
/// Gives triangles a fourth side there, which is a point: so they are cells of a grid. False where there are none.
bool pointTips(Graph& graph, double gap);
/// Takes it away again, but from those that are woven.
void bluntTips(Graph& graph);
/// Crossings tell little about what lies far between them, as round a wing's nose or on a melon with three lines. Where whole grids tell
/// more, they become surfaces at once: what runs one way is carried along what runs the other way. Rows between straight lines are ruled
/// first, if tangent planes don't turn along these.
void weaveGrids(Graph& graph, double gap);
/// Floors are known before that, and what hardly bends tells more than the round edge beside it: what is woven runs out into their tangent
/// planes, as its lines do.
void meetCalmFaces(Graph& graph);
/// Between mitres a frame's section is drawn out straight, whatever its crossings tell: there flat and round sides share one.
void drawOutSheets(Graph& graph, double gap, double angle);
/// Where the whole sheet is none, what lies beside a mitre still is one, up to the next round corner. False where there is nothing such.
bool drawOutBesideMitres(Graph& graph, double gap, double angle);
/// Lines that only cross at the top of a smooth rim tell little about what lies between them: as a whole they do.
void layDomes(Graph& graph, double gap);
/// Walls between outlines that lie one above the other: where a corner has no line of its own, there is a cone round it.
void leadWalls(Graph& graph, double gap, double angle);
/// Whether no middle sees all of the face.
bool needsCuts(const Graph& graph, const Face& face);
/// Floors that fall or rise beside a foot that is round all along: their own lines tell how they lie, whatever bends beside them.
void layBentFloors(Graph& graph, double gap);
/// Faces that have to be divided where nothing is drawn get sheets, and lie on these. So do others whose numbers are asked for.
void laySheets(Graph& graph, double gap, const std::set<int>& asked = {});
/// Cuts faces with holes into some without. Each attempt takes other lines, the best ones first.
void openHoles(Graph& graph, int attempt);
/// Divides faces with two sides, those with holes, and those with corners that turn outwards.
void cutFaces(Graph& graph, int attempt = 0);
/// Faces with other than four sides get a middle, and spokes from there.
void addMiddles(Graph& graph);
/// Of lines between arcs. Even ones lie straight beside each other, but leap to the speed of their arcs: no face can follow that.
enum class Speed { Even, Smooth };
/// Tells of all faces how their sides lie beside each other: of rounded outlines at an even distance, arc beside arc.
void pairArcs(Graph& graph, Speed speed);

}  // namespace curvenet

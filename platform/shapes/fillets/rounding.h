// How edges are rounded, step by step, with what one step tells the next. rounds.h is what others call.
#pragma once
#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/box_tree.h"
#include "shapes/curves/segments.h"
#include "shapes/fillets/fillet_ends.h"
#include "shapes/fillets/mitre.h"
#include "shapes/fillets/round_runs.h"
#include "shapes/fillets/rounds.h"
#include "shapes/patchworks/loose_borders.h"
#include "shapes/regions/uv_regions.h"

class Rounding {
 public:
    /// Edges that are left out stay sharp, as those without room.
    Rounding(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
             const FilletOptions& options, const std::vector<char>& leftOut)
        : m_faces(faces), m_tasks(edges), m_options(options), m_leftOut(leftOut) {}

    Rounds run();
    /// After a run: edges that turned out to have no room when their neighbours were cut for them already.
    const std::vector<int>& failed() const { return m_failed; }

 private:
    enum class State { Waiting, Rolling, Done };
    struct Ends {
        std::optional<FilletEnd> start, end;
    };
    /// Where a fillet ends that another one passes, in space.
    struct EndLine {
        int edge;
        bool atStart;
        ZqOwned<zq_spline> line;
    };
    /// There is nothing beyond, but for one of the fillet's own sides.
    struct FreeEnd {
        qxLinear::Point corner;
        bool goesOn[2];
    };
    struct Cap {
        const zq_face* face;
        bool atStart;
        qxLinear::Point corner;
        /// In the same plane, as the walls at the end of a folded sheet
        std::vector<const zq_face*> further = {};

        std::vector<const zq_face*> faces() const;
    };

    double reach() const { return std::max(m_options.reach, m_options.gap); }
    SurfaceFillet& filletOf(int edge) { return m_rounds.edges[m_lead[edge]].fillet; }
    const SurfaceFillet& filletOf(int edge) const { return m_rounds.edges[m_lead[edge]].fillet; }

    /// Whether that end of the edge's fillet lies in the corner. Those of a fillet along several edges may lie there both.
    bool startsAt(int edge, const qxLinear::Point& corner) const;
    /// What corners see of the edge's fillet: of one along several edges the half that ends there, over the same parameters.
    SurfaceFillet halfAt(int edge, const qxLinear::Point& corner) const;
    SurfaceFillet wholeCopy(int edge) const;
    bool isAlongSeveral(int edge) const { return std::ranges::count(m_lead, m_lead[edge]) > 1; }

    /// Numbers of faces on which fillets end.
    std::vector<int> facesUnderFillets() const;

    /// How the edge lies between its faces. The ball is to lie between both.
    RoundCourse courseOf(const RoundEdge& task, RoundStatus& status, qxLinear::Point& middle) const;

    // ---- Rolling: rounds.cpp

    /// What a ball leans on all along a run.
    struct Ground {
        /// What an inner edge's fillet adds to the faces beside it is no part of them yet: there their whole surfaces count. Those that
        /// other fillets have cut stay within their borders, or are whole but for what lies below these.
        enum class Faces { AsTheyAre, WholeOrCut, Whole };
        std::vector<SideFace> sides[2];
        std::vector<UvRegion> cut;
    };
    void roll(size_t run);
    bool rollAlong(const RoundRun& run, double runsOn = 0);
    /// One of its faces goes on beyond an end, as where they end on a bent one.
    bool endsEarly(int edge) const;
    bool endsEarly(const SurfaceFillet& fillet, int side, bool atEnd) const;
    /// It ends askew to the face there, as the upright edges of drafted housings do.
    bool endsAskew(int edge) const;
    /// Beside an obtuse corner, where one with a smaller radius comes from: its line on the face that both have ends too early.
    bool endsBeforeCrossing(int edge) const;
    /// All that the edge's fillet goes along.
    RoundRun runOf(int edge) const;
    /// The edge's fillet anew, beyond the ends of both faces. False, with the one before, where there is none.
    bool rollFurther(int edge);
    bool rollOn(const Ground& ground, const RoundRun& run, double runsOn);
    /// At an end of the run, and so short that a face may end before the ball comes to its middle.
    bool isCrumb(const RoundRun& run, const RoundRun::Step& step) const;
    /// Before a bend that is narrower than the ball it has stopped, and some of the edges have none of it.
    bool goesAlongAll(const RoundRun& run, const zq_surface& fillet) const;
    Ground groundOf(const RoundRun& run, Ground::Faces which) const;
    /// As far as the fillets that lead on from it leave it.
    void addFace(const RoundRun& run, int edge, int which, Ground& ground, int side,
                 Ground::Faces faces) const;
    static bool isTurnedBeside(const SurfaceFillet& fillet, const SideFace& wall);
    /// The radii of all its edges, by the share of the fillet's way. Near corners one passes over to the next.
    std::function<double(double)> lawOf(const RoundRun& run) const;
    /// Fillets run along the product of their sides' normals: with the edge, or against it.
    bool runsAlong(int edge) const;
    /// The fillets round which it rolls end there. False where it doesn't get so far.
    bool passesCorners(const RoundRun& run, const SurfaceFillet& fillet);
    bool follows(const FilletEnd& end, const zq_surface& fillet, const zq_spline& line) const;

    // ---- Over joints of faces: round_joints.cpp

    struct Neighbour {
        int face;
        bool isTurned;  ///< its normals point to the other side
        bool isPart;    ///< one surface goes on there, as that of a lid and what was added to it
    };
    /// Of each face, those into which it runs on smoothly. Found when first asked for.
    const std::vector<std::vector<Neighbour>>& smoothNeighbours();
    /// Along an edge that goes on smoothly, a face may end where another part of the same one begins.
    void findGrounds();
    /// A border of the face leaves an edge's end neither along that nor at right angles to it.
    bool leavesAskew(int face, const qxLinear::Point& corner, const qxLinear::Vector& out) const;
    /// One of the face's neighbours is there, as what fills the corner of its hole.
    bool runsOnAt(int face, const qxLinear::Point& place, bool intoParts = false);
    /// Edges beside faces that have no room for the ball, or not all along, get their fillets on what goes on behind these.
    void rollOverJoints();
    enum class Ahead { Parts, All, AllButOwn };
    bool rollOverJoint(int edge, int side, Ahead ahead);
    /// The fillet ends before its edge does, where the ball leaves the face on that side for the next part of it.
    bool stopsAtJoint(int edge, int side);

    // ---- Where fillets meet: round_corners.cpp

    /// What a fillet takes from a face, for places on that.
    struct Strip {
        int edge;
        const zq_surface* face;
        std::vector<qxLinear::Point> contact;
        ZqOwned<zq_spline> rim;
        double width;
    };
    Strip stripOf(int edge, int side) const;
    /// The place is gone with the strip. `withEdge`: also one on its edge, up to which another fillet may take all that there is on a grid.
    bool takes(const Strip& strip, const qxLinear::Point& place, bool withEdge = false) const;
    /// A fillet that ends on the face, in a hole's corner, rounds that: the hole ends at its section there.
    struct CutCorner {
        qxLinear::Point at;
        double size;  ///< so far along the hole's edges
        std::vector<qxLinear::Point> section;
    };
    std::vector<CutCorner> cutCornersOf(const zq_boundary& hole) const;
    /// A hole in the face lies where the fillet takes it away.
    bool takesHoles(const Strip& strip);
    /// Those that would run over holes. Of two that lie over each other on a face the wider one has no room, or the later one.
    void dropThoseInTheWay();
    void dropFillet(int lead);

    void findCorners();
    /// Along edges that touch each other smoothly.
    bool runOn(const Rounds::Corner& corner) const;
    /// Where they do. Those that were made longer for their other corner still end there.
    void endAtJoint(const Rounds::Corner& corner);
    /// Of each corner of two edges, where their fillets meet. Only those of new fillets are sought.
    void findMitres(const std::vector<bool>& areNew);
    /// Where the third edge lies inside, two fillets meet only beyond the ends of their walls. So do those of different radii.
    void extendIntoCorners();
    /// Of three with different radii, or four, those whose lines on a face stop before they cross, as where that has an obtuse corner, or
    /// is much wider than the one beside it.
    std::vector<int> endTooEarly(const Rounds::Corner& corner) const;
    bool shareAFace(int a, int b) const;
    void join(Rounds::Corner& corner);
    /// False where corners take more than there is, or a face ends before.
    bool cut(size_t edge);
    /// False where a face is too narrow for the fillet's line on it, which leaves it before the end.
    bool reachesCaps(size_t edge) const;
    /// It ends before its edge does, with nothing there that it could end on, as at the tip of a ramp.
    bool stopsShort(size_t edge) const;
    /// How long the fillet is between two lines, on both sides. Below 0 where they have passed each other.
    std::array<double, 2> leftBetween(size_t edge, const FilletEnd& start, const FilletEnd& end) const;
    /// Nothing is left of a fillet between two corners, which touch there.
    void vanish(size_t edge, FilletEnd start, FilletEnd end);
    /// Where a radius goes down to 0 the fillet ends in a point.
    void closeTips(size_t edge);
    void fill(Rounds::Corner& corner) const;
    /// No patch closes it, or only one that is plainly no smooth corner.
    void tellIfOpen(Rounds::Corner& corner);

    /// Between two fillets a ball can come to rest on a rounding of its own size, along an edge on which it rolls nowhere.
    void findRestingBalls();
    /// The other edge with a fillet that comes to that end of this one, which leans on one of its faces. -1 for none, or several.
    int neighbourOf(int edge, bool atEnd) const;
    bool isClosedApart(size_t number, bool atStart) const;

    // ---- Tips that are longer than a ball: round_ridges.cpp

    double radiusAt(int edge, const qxLinear::Point& corner) const;
    /// Nothing where two edges have none in common, or lie inside and outside of it.
    std::optional<SideFace> faceBetween(int a, int b) const;
    /// Where the four fillets end beside the corner's ridge, which is made here. Empty where they need none. The edges that meet its start
    /// become the first two.
    std::vector<CornerEnd> endOnRidge(Rounds::Corner& corner,
                                      std::vector<const SurfaceFillet*>& fillets) const;

    // ---- Beside edges of the other kind: round_ledges.cpp

    /// Where a fillet ends beside another one, and what is between them on a face.
    struct Ledge {
        int edge, beside;
        int face;  ///< on which the edge's fillet leans, and the other one ends
        qxLinear::Point corner;
        int side = -1;  ///< of the other fillet; -1 while nobody knows how they meet
    };
    /// The face, or one into which it runs on smoothly, as where two bodies have flush tops. Nothing where neither has the place.
    std::optional<Neighbour> partAt(int face, const qxLinear::Point& place);
    /// The edge between both faces, which stays sharp, lies inside or stands out as this one does.
    bool staysInside(int edge, int face, int other, const qxLinear::Point& corner);
    /// They are no corners any more.
    void findLedges();
    void endOnLedges();
    void closeLedges();
    bool close(const Ledge& ledge);
    /// The fillet takes of the face what lies beyond the line. `aside`: to what stays. False where that can't be drawn there.
    bool endOnGround(const Ledge& ledge, int face, const zq_spline& line, const qxLinear::Vector& aside);

    // ---- At both ends of short sharp edges: round_opposites.cpp

    /// A fillet's end on the face beside it. A sharp edge leads on from there, between that and one of its own.
    struct Tail {
        int fillet;
        bool atStart;
        int side;  ///< of the fillet, on its own face
        const zq_surface *own, *beside;
        qxLinear::Point corner;
    };
    void findTails();
    /// Ends a fillet's line on that side where the one at the sharp edge's other end comes. Answers where both meet: in the fillet's
    /// parameters, from the face beside it to that side. Null where they leave something of the edge.
    ZqOwned<zq_spline> endOnOpposite(int fillet, bool atStart, int side);

    // ---- What is still open: round_gaps.cpp

    /// Corners beside which borders lie in the air, with neither a face nor another fillet there.
    void tellOfGaps();
    /// On which fillets, corners and patches don't meet.
    std::vector<LooseBorder> looseBorders() const;

    // ---- What faces lack, and others take of that: round_patches.cpp

    /// Where a line that cuts a face passes over what the face lacks. Patches end there as well.
    struct Overhang {
        const zq_surface* ground;
        ZqOwned<zq_spline> line;  ///< in space
        qxLinear::Point corner;   ///< on the side that goes
    };
    /// The cap is there in the fillet's corner, and not where the fillet ends, as the rim of a thin tray.
    bool passesHole(const Cap& cap, const qxLinear::Point& place, double within) const;
    void addCapBesideHole(Rounds::Edge& edge, const Cap& cap, const zq_spline& end);
    /// A line in space, on the face.
    void addCap(Rounds::Edge& edge, const zq_face& face, const zq_spline& end,
                const qxLinear::Point& corner) const;
    /// Where a fillet passes beyond the corner of a face, that takes a patch, and its line on the face is in pieces.
    void closeNotches(Rounds::Edge& edge);
    void closeNotch(const zq_face& face, const FilletContact& contact, const zq_surface& fillet, int side,
                    double from, double to);
    /// Within the tolerances, with its normals.
    bool liesOn(const zq_surface& patch, const zq_surface& ground) const;
    /// Between a line and the corner of a face that it passes.
    void addPatch(const zq_face& face, const zq_spline& line, const qxLinear::Point& corner);
    /// What the face lacks between the line and two others that meet in the corner: where it is bent, a piece of its own surface.
    void addPatch(const zq_face& face, const zq_spline& line, const zq_spline& after, const zq_spline& before,
                  const qxLinear::Point& corner);
    void keepPatch(const zq_face& face, ZqOwnedFaces patch);
    void cutPatches();
    void cutPatch(ZqOwnedFaces& patch, const Overhang& over) const;

    // ---- What else lies where they are to be: round_intruders.cpp

    /// Of a place between a fillet and its edge.
    struct Depth {
        double toFillet, toFaces;
    };
    /// Numbers of those that the fillet leans on, or that end at its edge, in their order.
    std::vector<int> facesBeside(int lead) const;
    /// Around the fillet and its edges.
    qx::Box boxUnder(int lead) const;
    /// Nothing for a place that stays, or is next to one.
    std::optional<Depth> depthUnder(int lead, std::span<const int> beside,
                                    const qxLinear::Point& place) const;
    /// Another face of the body has an edge there, and no other fillet rounds that.
    bool hasIntruders(int lead);
    bool meet(int lead, int other) const;
    /// It would take away the place where the other one is.
    bool liesOver(int lead, int other) const;
    /// Fillets that have intruders, and of two that lie over each other the wider one, or the later one.
    std::vector<int> withoutRoom();

    // ---- Where one ends without another: round_ends.cpp

    /// Nothing where both sides go on beyond the corner. `faces`: those that have it. `out`: along the edge.
    std::optional<FreeEnd> freeEndOf(const SurfaceFillet& fillet, std::span<const zq_face* const> faces,
                                     const qxLinear::Point& corner, const qxLinear::Vector& out) const;
    /// Of a fillet that goes on beyond its faces: where it ends on both sides when it meets no other there.
    std::array<double, 2> endOnSides(size_t edge, bool atEnd) const;
    /// Whether the fillet is another one now, which goes on beyond its faces.
    bool findCaps(size_t edge);
    struct EdgeEnd {
        qxLinear::Point at;
        qxLinear::Vector out;  ///< along the edge
    };
    /// Where what the fillet rounds ends there.
    EdgeEnd edgeEndOf(size_t fillet, bool atStart) const;
    /// So far the fillet has to go on beyond its edge to pass the borders of both faces, however askew these are.
    double wayBeyond(size_t fillet) const;
    /// What the fillet takes from the faces that it ends on, or adds to them at edges that lie inside.
    void drawCaps(size_t edge);
    /// The faces in the cap's plane lose something to the fillet, as at an edge that stands out. Else it adds to them.
    bool takesCorner(const Cap& cap, const qxLinear::Point& middle) const;
    /// Each of the cap's faces ends along what lies on it of a line in space.
    void addCaps(Rounds::Edge& edge, const Cap& cap, const zq_spline& end);
    /// From where the line comes to the face to where it leaves it.
    std::optional<CurveStretch> stretchOn(const zq_face& face, const zq_spline& line) const;
    /// The fillet ends beside a face. What closes it there goes on from that, and may end inside one of those that the fillet leans on.
    void closeEnd(Rounds::Edge& edge, const Cap& cap, const zq_spline& section);

    /// What is to stand out beyond the edge.
    void goBeyond(size_t edge);
    bool meetsAnother(size_t edge, bool atStart) const;

    void endOnLine(const EndLine& end);
    /// Where radii differ at an edge that stays sharp: the wider fillet ends on the other one, and then on the face beside that.
    void endWider(Rounds::Corner& corner, const Mitre& mitre);
    /// What is left of a fillet behind lines across it.
    void keepBehind(Rounds::Edge& edge, std::span<const zq_spline* const> lines, bool atStart) const;

    /// Parameters of the face's place next to a point. Nothing for one that is farther away than the reach, or outside.
    std::optional<std::array<double, 2>> placeOn(const zq_face& face, const qxLinear::Point& point) const {
        return placeOn(face, point, reach());
    }
    std::optional<std::array<double, 2>> placeOn(const zq_face& face, const qxLinear::Point& point,
                                                 double within) const;
    /// Those on which the point has a place, in their order.
    std::vector<const zq_face*> facesAt(const qxLinear::Point& point) const;

    const std::span<const zq_face* const> m_faces;
    const std::span<const RoundEdge> m_tasks;
    const FilletOptions& m_options;
    const std::vector<char>& m_leftOut;
    qx::BoxTree m_boxes;  ///< of the faces
    Rounds m_rounds;
    std::vector<int> m_failed;
    std::vector<RoundCourse> m_courses;
    std::vector<qxLinear::Point> m_middles;
    std::vector<RoundRun> m_runs;
    std::vector<State> m_states;
    std::vector<int> m_lead;   ///< the edge that has the fillet of each one
    std::vector<Ends> m_ends;  ///< of each fillet, where others meet it
    /// Of a fillet that has vanished: how it would go on beyond the corner at its start, and beyond the one at its end.
    std::vector<std::array<ZqOwned<zq_surface>, 2>> m_beyond;
    /// The fillets as they were before they were cut: others touch them, and are cut at the same time.
    std::vector<ZqOwned<zq_surface>> m_wholes;
    std::vector<char> m_extends;    ///< of each fillet: it goes on beyond its faces
    std::vector<char> m_arePassed;  ///< of each fillet: others roll round it, and need it where it is
    /// Of each fillet, at its start and its end.
    std::vector<std::array<std::optional<FreeEnd>, 2>> m_freeEnds;
    /// Of each fillet: how many of its ends other faces come to without closing them, as one that runs on smoothly.
    std::vector<int> m_openEnds;
    std::vector<std::vector<Cap>> m_caps;      ///< of each fillet: what it ends on
    std::vector<std::vector<bool>> m_atStart;  ///< of each corner's edges
    /// Of each corner that is only a joint: where its fillets begin and end across, before any was made longer.
    std::vector<std::optional<std::array<qxLinear::Point, 2>>> m_joints;
    std::vector<EndLine> m_endLines;
    std::vector<std::optional<Mitre>> m_mitres;  ///< of each corner
    std::vector<int> m_rolledOver;               ///< faces that fillets lean beyond
    std::vector<std::pair<int, bool>>
        m_closedApart;  ///< fillets, and whether it is their start that ends in a ball or on a ledge
    std::vector<Ledge> m_ledges;
    std::vector<Tail> m_tails;
    std::vector<std::vector<Neighbour>> m_neighbours;  ///< of each face, once they are known
    std::vector<const zq_surface*> m_patched;          ///< of each patch: the face that it is added to
    std::vector<Overhang> m_overhangs;
};

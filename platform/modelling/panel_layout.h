// Faces between the places where they meet are the cage's faces in the rough: of a box without its lid, or of a roof.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/matrix.h"
#include "meshes/flat.h"
#include "shapes/rebuild/face_net.h"
#include "shapes/regions/face_outline.h"

namespace qxDGA {

/// A square for four corners, else a regular one about the origin.
std::vector<qxGeom::FlatPoint> flatPolygon(int count);

class PanelLayout {
 public:
    /// Without an outline they are a closed body.
    PanelLayout(const FaceNet& net, const FaceOutline& outline);
    /// False where less than two panels meet, where one has less than three sides, or where holes between them touch.
    explicit operator bool() const { return !panels.empty(); }

    /// The same on both of its panels. Opposite lines of a panel have the same group, so that squares can run through.
    struct Line {
        std::array<int, 2> nodes;
        std::vector<int32_t> points;  ///< of the net, from the first node to the other one
        double length;
        int group;
        bool isFolded = false;  ///< the panels meet there at an angle
        /// As it leaves each of its nodes. 0 where it isn't in the net, and goes straight.
        std::array<qxLinear::Vector, 2> leaves = {};
        /// That it runs along, from one share of it to another. None where it isn't in the net.
        std::vector<qxLinear::Point> way = {};
        double from = 0, to = 1;

        /// At a share of its length.
        qxLinear::Point at(double share) const;
    };
    struct Panel {
        std::vector<int> nodes;
        std::vector<int> lines;  ///< line k starts or ends at node k, and does the other at the next one
        int face = -1;           ///< of the net; none for a hole between the others
        bool isFlat = false;     ///< in space
        std::vector<qxGeom::FlatPoint> flat = {};  ///< its nodes, beside those of others
        /// Of a flat one that turns inwards between straight lines: it keeps its own shape, and this leads there from its places.
        std::optional<qxLinear::AffineMatrix> toFlat = {};
    };
    std::vector<Panel> panels;
    std::vector<Line> lines;
    std::vector<int32_t> nodes;   ///< points of the net: first those on the outline, in its order; or -1
    std::vector<double> corners;  ///< where these are on it
    std::vector<qxLinear::Point> places;  ///< of the nodes in the net
    std::vector<int> panelsAt;            ///< how many meet there
    std::vector<std::vector<int>> ends;   ///< nodes round what stays open
    int groups = 0;

    /// Tells which lines are folded by so much. Folds that end at a hole go on through it. Where more than two do, or at one of the
    /// points of the net that are given, it is the end of a tube, and stays open. Then all panels are laid flat.
    void findFolds(const FaceNet& net, const FaceGround& ground, double angle,
                   std::span<const int32_t> atEnds);
    qxLinear::Vector directionFrom(int node, int line) const;
    /// Of the free lines round these nodes: where each starts and ends on its panel.
    std::vector<std::array<qxGeom::FlatPoint, 2>> flatSides(const std::vector<int>& round) const;
    /// Finds the groups. Unless all panels have four sides, each is first cut into one for each of its corners: then there are more nodes
    /// and lines, which aren't in the net.
    void makeFourSided();

 private:
    struct Loop {
        int face;  ///< -1 for a hole
        std::vector<int32_t> points;
    };
    bool findLoops(const FaceNet& net, std::vector<Loop>& loops) const;
    void findNodes(const FaceNet& net, const FaceOutline& outline, const std::vector<Loop>& loops);
    bool findPanel(const FaceNet& net, const Loop& loop);
    static bool findHoles(const FaceNet& net, const FaceOutline& outline, std::vector<Loop>& loops);
    void foldHoles(std::span<const int32_t> atEnds);
    void foldInnerCorners();
    void layFlat();
    void cutInnerCorners();
    void findGroups();
};

}  // namespace qxDGA

// Curves of a grid that run side by side, as one function of common parameters.
#pragma once
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "nurbs/numbers/polygon.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/grid.h"

namespace curvenet {

/// A curve that runs through the whole grid, passed at an even speed.
class Strand {
 public:
    Strand(const Graph& graph, const std::vector<const Side*>& sides, bool isClosed);

    void placeAt(double way, double* out) const;
    /// With length 1, as the next one.
    qxLinear::Vector directionOn(double way) const;
    /// How it turns aside for each unit of its way.
    qxLinear::Vector bendOn(double way) const;
    /// Where it comes by a place, if it goes on from there as a line or an arc.
    double wayTo(const qxLinear::Vector& place, double from) const;
    /// As far along a piece as a share tells.
    qxLinear::Vector directionAt(size_t i, double share) const;
    /// Where a piece goes on from a line into an arc, or from an arc into a line.
    std::vector<double> arcEnds(size_t i) const;
    /// Whether an arc lies before a place and a line behind it (-1), or the other way round (1).
    int arcBeside(double way) const;
    /// Where a piece has done half of its turning. Nothing where that is little.
    std::vector<double> middleOfTurn(size_t i) const;
    /// At even steps of its turn. Straight parts count by their length: `least` turns for each unit of it.
    std::vector<double> placesInTurn(size_t i, double least) const;
    /// At even steps across sections. Nothing where a piece runs along them, or turns back.
    std::vector<double> placesAcross(size_t i, const qxLinear::Vector& sections) const;
    /// At even steps of its way aside and of that up and down, as shares of both: so wide arches and narrow ones have places beside each other.
    std::vector<double> placesOver(size_t i, const qxLinear::Vector& sections) const;
    /// Where it has gone as far aside and up as others that go the same way between their own ends. Nothing where it does only one of that.
    std::vector<double> placesInStep(size_t i, const qxLinear::Vector& up) const;
    /// Whether it only leads up and towards its end, however soon it does either.
    bool isSteady(const qxLinear::Vector& up) const;
    Eigen::Vector3d centre() const { return places().rowwise().mean(); }
    /// How its places are spread about their middle: the mean of their squares.
    Eigen::Matrix3d spread() const;

    std::vector<double> ways{0};  ///< to each crossing
    bool isUsable = false;
    std::optional<qxLinear::Point> tip;  ///< it has shrunk to this point

 private:
    std::array<qxLinear::Vector, 4> derivativesOn(double way) const;
    qxLinear::Vector chordOf(size_t i) const;
    /// At even steps of a sum that grows by so much on each short step that way.
    using Growth = std::function<double(const qxLinear::Vector& way, double step)>;
    std::vector<double> placesBySum(size_t i, int count, const Growth& growth) const;
    /// At even steps that way.
    std::vector<double> placesAhead(size_t i, const qxLinear::Vector& ahead) const;
    Eigen::Matrix3Xd places() const;

    std::vector<ZqOwned<zq_spline>> m_pieces;
    std::vector<EvenSpeed> m_speeds;
};

/// All that run in one direction.
class Strands {
 public:
    Strands(const Graph& graph, const Grid& grid, bool runUp);

    bool isUsable() const { return std::ranges::all_of(m_strands, &Strand::isUsable); }
    bool hasTip() const {
        return std::ranges::any_of(m_strands, [](const Strand& its) { return its.tip.has_value(); });
    }
    /// Whether lines go on into arcs on any of them.
    bool haveArcs() const;
    /// Whether arcs lie beside arcs, and lines beside lines.
    bool pairArcs() const;
    /// Whether they do, or places of smooth rings that run the same way.
    bool areFacing() const;
    const std::vector<Strand>& all() const { return m_strands; }
    const std::vector<double>& crossings() const { return m_crossings; }
    bool isClosed() const { return m_isClosed; }
    double shortest() const;
    /// Whether two of them alone lead steadily from a flat side of one ring to that of another one. They tell how soon others do, but not how what
    /// lies between both rings would move and grow as a whole.
    bool tellSharesAlone(const Strands& rings) const;
    /// Whether all lie in parallel planes, as exactly as that gap asks for.
    bool areFlat(double gap) const;
    /// The same, or as nearly as on a panel that hardly bends there.
    bool areLevel(double gap) const;

    /// False where they are too different. Sections that they carry stay as flat as they are drawn.
    bool fit(double tolerance, const Strands* carried = nullptr);
    /// Places that turn alike lie side by side. The normals of the surface between them follow the last one, as one strand more. At each
    /// crossing they lean along the strands by so much.
    bool fitWithNormals(double tolerance, std::vector<double> leans);
    double normalLength() const { return m_normals; }
    /// Along all of them, there.
    qxLinear::Vector directionOn(const std::vector<double>& ways) const;
    /// `ways`: of each strand, to places that lie side by side.
    bool fitOver(const std::vector<std::vector<double>>& ways, double tolerance);
    /// Between two crossings: the points of all of them, one after the other.
    nurbs::Polygon between(size_t crossing) const;

 private:
    using PlacesOf = std::function<std::vector<double>(const Strand& strand, size_t piece)>;
    /// With places between the crossings that lie beside each other: the first ones that all strands have.
    std::vector<std::vector<double>> waysWith(const std::vector<PlacesOf>& places) const;
    /// Those that lie in one section.
    using PlacesBy = std::vector<double> (Strand::*)(size_t piece, const qxLinear::Vector& sections) const;
    static PlacesOf placesIn(const Strands& sections, PlacesBy places);
    static PlacesOf placesInStep(const Strands& sections);
    /// Where straight sides of some rings lie beside bends of others, equal lengths would have the surface sag between them. So places that run the
    /// same way lie side by side, as nearly as no ring hardly gets on there.
    bool fitUnlikeRings(double tolerance);
    /// The same for those that are smooth all round.
    bool fitRoundRings(double tolerance);
    /// Which steps between such places lie in arcs: there all strands go round, and run straight before and behind.
    std::vector<char> arcsAmong(const std::vector<std::vector<double>>& ways) const;
    using Axes = Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>;
    /// Of all of them, each about its own middle: the one across the planes in which they lie is the first.
    Axes axes() const;
    qxLinear::Vector up() const;
    /// Three numbers for each, and for the normal.
    void placesAt(const std::vector<double>& ways, double* out) const;
    double leanOn(double way) const;
    /// At the seam of closed ones.
    qxLinear::Vector turnOfNormals(const std::vector<std::vector<double>>& ways,
                                   const std::vector<Eigen::VectorXd>& speeds) const;

    std::vector<Strand> m_strands;
    bool m_isClosed, m_areFacing = false;
    double m_normals = 0;  ///< their length; 0 without
    std::vector<double> m_leans;
    bool m_isPeriodic = false;  ///< as fitted: closed ones may begin where an arc ends
    std::vector<double> m_crossings;
    nurbs::Polygon m_fitted;
};

/// Of each of the curves that cross a direction, how much it counts: 1 where it is, 0 where others are.
class Shares {
 public:
    Shares(const Strands& along, bool isFlatAtStart, bool isFlatAtEnd);
    int count() const { return m_count; }
    nurbs::Polygon between(int crossing, const nurbs::Polygon& like) const;

 private:
    std::vector<double> m_places;
    int m_count;
    std::vector<Eigen::VectorXd> m_slopes;
};

}  // namespace curvenet

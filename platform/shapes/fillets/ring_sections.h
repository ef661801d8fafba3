// Sections of a surface through a row of rings, each known exactly.
#pragma once
#include <Eigen/Dense>
#include <array>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/points.h"
#include "nurbs/numbers/polygon.h"
#include "shapes/fillets/blend_ways.h"
#include "shapes/fillets/surface_blends.h"

/// Cubics with continuous curvature that leave the first and the last ring as the options ask. Rings begin together.
class RingSections {
 public:
    /// All have to live as long.
    RingSections(std::span<const Joint> rings, const BlendOptions& options, bool isEven);

    /// False where two rings lie in one place.
    explicit operator bool() const { return m_section != nullptr; }
    /// With the knots that all of them have.
    const zq_spline& section() const { return *m_section; }
    /// Its control points. False where a ring has no place, or an end leads nowhere.
    bool at(double share, double* points) const;

 private:
    struct Leave {
        JointGround ground;
        qxLinear::Vector into;
        double speed = 0, ahead = 0;  ///< all of it, and how much leads along `into`
    };
    int orderAt(int end) const { return static_cast<int>(m_options.orders[end]); }
    /// So many places beside an end give way to what it asks beyond its tangent.
    int yieldingAt(int end) const { return std::max(0, orderAt(end) - 1); }
    bool spaceRings(bool isEven);
    void addYielding();
    void measureEnds();
    bool readPlaces(double share, zq_cpl& places) const;
    bool readLeave(int end, double share, const zq_cpl& places, Leave& leave) const;
    void bendEnds(const Leave (&leaves)[2], const qxLinear::Vector (&slopes)[2], zq_cpl& places,
                  nurbs::Polygon& cubic) const;

    const std::span<const Joint> m_rings;
    const BlendOptions& m_options;
    const std::array<BlendOptions, 2> m_ends;  ///< each end by itself, towards the ring beside it
    const BlendWays m_ways[2];
    std::vector<double> m_stations;                 ///< of the rings
    std::vector<double> m_places;                   ///< of all that sections pass: with those that give way
    std::vector<int> m_yielding;                    ///< the numbers of these
    Eigen::PartialPivLU<Eigen::MatrixXd> m_yields;  ///< what the ends' higher derivatives have of their moves
    std::array<double, 2>
        m_stretch{};  ///< how far sections run off each end, by what of their way leads there; 0: all of it does
    ZqOwned<zq_spline> m_section;
};

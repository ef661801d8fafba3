/*
 * Extends a surface that is part of a turn about an axis by joining turned copies of itself on
 * both sides. `Turn` measures the signed angle from one side to the other and checks that turning
 * the first by it gives the second. `MS_turn_on` then makes the copies, lines up their knots and
 * puts the joined row back into the surface, whose own part keeps its parameters.
 */
#include "shapes/offsets/turned_on.h"

#include <cmath>

#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/offsets/calm_extension.h"

using qxLinear::Point;

namespace {

class Turn {
 public:
    Turn(const zq_surface& surface, const OffsetPole& pole) : m_surface(surface), m_pole(pole) {
        // Summed in steps since one `atan2` can't tell more than half a turn: 270 degrees come as
        // 16 steps of about 17, not as -90.
        constexpr int kSteps = 16;
        for (int i = 0; i < kSteps; ++i)
            m_angle += angleBetween(at(double(i) / kSteps, 1), at(double(i + 1) / kSteps, 1));
    }

    double angle() const { return m_angle; }
    /// Turned by its angle, one side lies on the other.
    bool leadsOn(double tolerance) const {
        const qxLinear::Normal axis(m_pole.axis);
        for (const double share : {0.25, 0.5, 0.75, 1.})
            if (distance(m_pole.place + rotate(at(0, share) - m_pole.place, axis, m_angle), at(1, share)) >
                tolerance)
                return false;
        return true;
    }

 private:
    Point at(double round, double fromPole) const {
        const zq_surface::Direction &along = nurbs::directionOf(m_surface, m_pole.inV),
                                    &across = nurbs::directionOf(m_surface, !m_pole.inV);
        const double s = std::lerp(across.start(), across.end(), round),
                     t = std::lerp(m_pole.from, m_pole.atEnd ? along.start() : along.end(), fromPole);
        return m_pole.inV ? nurbs::pointAt(m_surface, s, t) : nurbs::pointAt(m_surface, t, s);
    }
    double angleBetween(const Point& a, const Point& b) const {
        const auto out = [&](const Point& p) {
            // Without the part along the axis, so that height doesn't count in the angle.
            return (p - m_pole.place) - m_pole.axis * dot(p - m_pole.place, m_pole.axis);
        };
        return std::atan2(dot(cross(out(a), out(b)), m_pole.axis), dot(out(a), out(b)));
    }

    const zq_surface& m_surface;
    const OffsetPole& m_pole;
    double m_angle = 0;
};

}  // namespace

void MS_turn_on(zq_surface& surface, const OffsetPole& pole, double tolerance) {
    constexpr double kLeast = 0.1, kWhole = 2 * M_PI - 1e-6;  // radians
    const bool inV = !pole.inV;
    const Turn turn(surface, pole);
    const double size = std::abs(turn.angle());
    if (size < kLeast || size > kWhole || !turn.leadsOn(tolerance)) return;
    const zq_surface::Direction& d = nurbs::directionOf(surface, inV);
    const double length = d.end() - d.start();
    // Enough copies to pass half a turn from the middle of the part. For 100 degrees (180 - 50) /
    // 100 gives 1, so 2 on each side, which reach 50 + 200 = 250.
    const int onEachSide = 1 + int((M_PI - size / 2) / size);
    nurbs::Polygon round;
    for (int i = -onEachSide; i <= onEachSide; ++i) {
        const ZqOwned<zq_surface> turned(zq_srf_copy(&surface));
        zq_rotate(turned.get(), pole.place.data(), pole.axis.data(), i * turn.angle());
        nurbs::Polygon part = nurbs::polygonOf(*turned, inV);
        nurbs::clampStart(part), nurbs::clampEnd(part);
        // Each copy's parameters begin where those of the copy before it end; copy 0 isn't
        // shifted.
        for (double& knot : part.knots) knot += i * length;
        if (round.cvs.empty())
            round = std::move(part);
        else
            MS_join(round, part);
    }
    nurbs::setPolygon(surface, inV, std::move(round));
}

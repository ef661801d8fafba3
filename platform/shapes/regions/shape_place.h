// A place on a curve or surface that keeps to it while the shape changes.
#pragma once
#include <optional>

#include "base/linear/fwd.h"
#include "nurbs/fwd.h"

/// It goes by parameters, of which a curve has only the first, and remembers where it was in space. A value: it knows no shape
/// but the one that it is asked about. Of a curve in a surface's parameters, that surface is told as well: when it is turned round, a
/// curve across its middle still runs through the same parameters, the other way.
class ShapePlace {
 public:
    ShapePlace() = default;
    /// The parameters may be any.
    ShapePlace(const zq_ob* shape, double u, double v = 0, const zq_surface* under = nullptr);

    double u() const { return m_now.at[0]; }
    double v() const { return m_now.at[1]; }
    bool isInDomain() const;
    /// The shape has the same range, and runs through the place at its parameters.
    bool isOn(const zq_ob* shape, const zq_surface* under = nullptr) const;

    /// Finds its parameters on the shape as it is now. Where that still runs through the place, the place stays in space, also
    /// when parameters run the other way, were exchanged or got another range. Where it doesn't, the parameters stay what they
    /// are in their range, if it is the same one or `corresponds` to it; else the nearest place is taken. Once the shape has the former
    /// range again, as when a hole's edge was cut by the border for a while, the place has its parameters of then. False where the
    /// nearest one is taken, and without a shape, which changes nothing.
    bool follow(const zq_ob* shape, bool corresponds = false, const zq_surface* under = nullptr);

    /// The same where the shape is known to be what it was, with other parameters: the nearest place is taken, in any range.
    bool stay(const zq_ob* shape);

    /// The whole shape has moved; of a curve on a surface, the surface has.
    void move(const qxLinear::AffineMatrix& by, bool isOnSurface = false);

    /// The same place on the same stretch of space.
    bool operator==(const ShapePlace&) const = default;

 private:
    bool isNear(const ShapePlace& other) const;
    ShapePlace along(const zq_ob* shape, const double domain[4], int way, const zq_surface* under) const;
    ShapePlace witness() const;
    bool takeNearest(const zq_ob* shape, const ShapePlace& before, const zq_surface* under);

    struct Parameters {
        double at[2] = {0, 0};
        double domain[4] = {0, 0, 0, 0};  ///< smallest u and v, then the largest; of a curve, u alone
        bool operator==(const Parameters&) const = default;
    };
    struct Spot {
        double point[3] = {0, 0, 0};
        double onSurface[3] = {0, 0, 0};
        bool isKnown = false;  ///< there was a shape
        bool isOnSurface = false;

        Spot() = default;
        Spot(const zq_ob* shape, double u, double v, const zq_surface* under);
        void move(const qxLinear::AffineMatrix& by, bool isOnSurface);
        bool operator==(const Spot&) const = default;
    };
    Parameters m_now;
    std::optional<Parameters> m_chosen;  ///< before it had to look for the nearest place in another range
    Spot m_spot;
    Spot m_witness;  ///< elsewhere on the shape: a shape made anew may run through the place by chance
};

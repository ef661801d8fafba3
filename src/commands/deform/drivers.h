// What leads space, and how it was at rest.
#pragma once
#include <vector>

#include "commands/input_walks.h"
#include "warps/lattice.h"

/// What a driving shape is there for, and where it was at rest.
struct DeformDriver {
    enum class Role : int32_t {
        Held,   ///< space stays on it, wherever it is now
        Moved,  ///< space follows it
        Source,
        Goal  ///< the sources of a pair go where its goals are
    };
    Role role = Role::Moved;
    int32_t pair = 0;                 ///< which one, for sources and goals
    bool isStiff = true;              ///< space beside it turns with it, and not across it
    std::vector<double> shares = {};  ///< of its domain: u alone for curves, u and v for surfaces
    std::vector<qxLinear::Point> rest = {};
    bool operator==(const DeformDriver&) const = default;
};

template <class Io>
void fields(Io& io, DeformDriver& driver) {
    using enum DeformDriver::Role;
    io("role", driver.role, Range(Held, Goal));
    io("pair", driver.pair);
    io("isStiff", driver.isStiff);
    io("shares", driver.shares);
    io("rest", driver.rest);
}

/// A shape of the scene as a driver.
template <class T>
struct Driving {
    Input<T> shape;
    DeformDriver how;
    bool operator==(const Driving&) const = default;

    template <class Io>
    void fields(Io& io) {
        io("shape", shape);
        io("how", how);
    }
};

/// All that lead one rig. Call `addDriver` for those that are shapes: it notes the state at rest.
struct DeformDrivers {
    std::vector<Driving<MoContact>> curves;
    std::vector<Driving<qx::Reference<qxDMD::Point>>> points;
    std::vector<Driving<VO_Displayable*>> entities;  ///< points that users have put into the scene
    std::vector<Driving<DagNodeInstance>> surfaces;
    std::vector<qxWarp::Lattice> lattices;
    double density = 1;  ///< of samples on drivers
    int32_t mostSamples = 5000;
    /// From the space that drivers are at rest in: that of the first target, as it was drawn.
    qxLinear::AffineMatrix driverSpace;

    bool hasShapes() const {
        return !curves.empty() || !points.empty() || !entities.empty() || !surfaces.empty();
    }
    /// Calls `visit(how)` with each.
    template <class Visit>
    void eachDriver(Visit visit) {
        for (auto& each : curves) visit(each.how);
        for (auto& each : points) visit(each.how);
        for (auto& each : entities) visit(each.how);
        for (auto& each : surfaces) visit(each.how);
    }
};

template <class Io>
void fields(Io& io, DeformDrivers& drivers) {
    io("curves", drivers.curves, MayGo);
    io("points", drivers.points, MayGo);
    io("entities", drivers.entities, MayGo);
    io("surfaces", drivers.surfaces, MayGo);
    io("lattices", drivers.lattices, NotCopied);
    io("density", drivers.density, Range(0.05, 2.));
    io("mostSamples", drivers.mostSamples, Range(100, 5000));
    io("driverSpace", drivers.driverSpace, NotCopied);
}

// Construction points in files, with those who hold them. What they lie on is there by then.
#include "files/native/history/points.h"

#include <algorithm>

#include "clouds/clouds.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_clouds.h"
#include "construction/points/points_on_meshes.h"
#include "construction/points/points_on_nodes.h"
#include "files/native/history/paths.h"
#include "files/native/registry.h"

using qxDMD::GroundedPoint;
using qxDMD::Point;
using qxDMD::PointBase;

namespace {

/// Several may hold an object. The file does too, until it is read.
template <class Counted>
void letGo(Counted* object) {
    // Gives back the count that define() has taken for the file.
    object->unref();
}
template <class Counted>
void define(hpfReadInterface& read, Counted* object) {
    // The file's own count keeps the object alive until it lets go, even if nobody has asked for
    // it by then.
    object->ref();
    read.io.defineReference<letGo<Counted>>(object);
}

// ---- Curves and surfaces that no node shows

const hpfPacketKind shapes("qx.ht.points.shape", [](hpfReadInterface& read) {
    // Takes the shape that writeShape() has put ahead of this packet. Without one no reference is
    // defined, and readShape() gives an empty handle.
    if (auto* shape = read.zq.take<zq_ob>()) define(read, new qxZQ::ZQShared(shape));
});

template <class Object>
void writeShape(ioWriteContext& io, const qxZQ::ZQSharedHandle<Object>& shape) {
    const qxZQ::ZQShared* holder = shape.holder().get();
    // The holder is what counts as written, and not the handle: points that share a shape store it
    // once, and later ones merely refer to it.
    if (shape && !io.isReferenceDefined(holder)) {
        qxZQ::WriteInterface(io).writePF(shape.getZQ());
        io.startPacket(shapes.name, holder);
        io.writeReference(shape.getZQ());
        io.endPacket();
    }
    io.writeReference(holder);
}

template <class Object>
qxZQ::ZQSharedHandle<Object> readShape(ioReadContext& io, ZqKind kind) {
    auto* holder = io.lookAtReference<qxZQ::ZQShared>();
    // The packet is the same for curves and surfaces, so the kind has to be checked before the
    // handle is given its type.
    if (!holder || holder->get()->kind != kind) return {};
    return qxZQ::ZQSharedHandle<Object>(qx::Reference<qxZQ::ZQShared>(holder));
}

// ---- What a base lies on

bool isGroundIn(const ioWriteContext& io, const GroundedPoint& point) {
    const auto isIn = [&](const void* record) { return io.isReferenceDefined(record); };
    const Dag_path* path = point.instance().path();
    // A point on a curve on surface needs that curve in the file too, besides the node and all
    // groups of the path.
    const auto* onCurve = dynamic_cast<const qxDMD::CurveOnSurfacePoint*>(&point);
    return point.isValid() && isIn(point.instance().node()) &&
           (!path || std::ranges::all_of(path->nodes, isIn)) && (!onCurve || isIn(onCurve->curveOnSurface()));
}

/// Where the file doesn't have it, the point is free. `make` reads the rest.
template <class Make>
void readGrounded(hpfReadInterface& read, Make make) {
    qxLinear::Point position;
    // The position comes first so that there is something to fall back on: a point whose node is
    // missing ends as a free one at the same spot. `make` isn't called then, and what it would
    // have read stays unread.
    read.io(position);
    auto* node = read.io.getReference<Dag_node>();
    const auto path = readPath(read.io);
    qx::Reference<PointBase> base;
    if (node && path) base = make(DagNodeInstance(node, path->nodes.empty() ? nullptr : &*path));
    // `make` may also give a point that isn't valid, such as one whose curve is missing; that
    // becomes free as well.
    if (!base || !base->isValid()) base = new qxDMD::SpacePoint(position);
    // define() takes its count before `base` gives up its own at the end, so the object lives on.
    define(read, base.get());
}

// ---- Bases

const hpfPacketKind inSpace("qx.ht.points.space", [](hpfReadInterface& read) {
    qxLinear::Point position;
    read.io(position);
    // Defined as a PointBase and not as its own class, because that is the type by which points
    // look it up.
    define<PointBase>(read, new qxDMD::SpacePoint(position));
});

const hpfPacketKind onCurves("qx.ht.points.curve", [](hpfReadInterface& read) {
    auto* point = new qxDMD::CurvePoint(readShape<zq_spline>(read.io, ZqKind::Spline));
    point->setParameter(read.io.getDouble());
    define<PointBase>(read, point);
});
const hpfPacketKind onSurfaceCurves("qx.ht.points.surfacecurve", [](hpfReadInterface& read) {
    // The curve is read in a statement of its own: as arguments of one call, the two reads would
    // have no fixed order.
    const auto curve = readShape<zq_spline>(read.io, ZqKind::Spline);
    auto* point = new qxDMD::SurfaceCurvePoint(curve, readShape<zq_surface>(read.io, ZqKind::Surface));
    point->setParameter(read.io.getDouble());
    define<PointBase>(read, point);
});

const hpfPacketKind onDagCurves("qx.ht.points.dagcurve", [](hpfReadInterface& read) {
    readGrounded(read, [&](const DagNodeInstance& curve) {
        return new qxDMD::DagCurvePoint(curve, read.io.getDouble());
    });
});
const hpfPacketKind onSurfaces("qx.ht.points.surface", [](hpfReadInterface& read) {
    readGrounded(read, [&](const DagNodeInstance& surface) {
        // Read ahead of the call, since u has to leave the stream before v and arguments have no
        // fixed order.
        const double u = read.io.getDouble();
        return new qxDMD::SurfacePoint(surface, u, read.io.getDouble());
    });
});
const hpfPacketKind onCurvesOnSurface("qx.ht.points.curveonsurface", [](hpfReadInterface& read) {
    readGrounded(read, [&](const DagNodeInstance& surface) {
        const double t = read.io.getDouble();
        auto* curve = read.io.lookAtReference<MO_Curve_on_Surface>();
        // A curve that now belongs to another node is no ground for this point.
        if (curve && curve->surfaceNode != surface.node()) curve = nullptr;
        return new qxDMD::CurveOnSurfacePoint(surface, curve, t);
    });
});
const hpfPacketKind onMeshes("qx.ht.points.mesh", [](hpfReadInterface& read) {
    readGrounded(read, [&](const DagNodeInstance& mesh) {
        qxGeom::MeshCoordinate place;
        read.io(place.triangle, place.weights);
        return new qxDMD::MeshPoint(mesh, place);
    });
});

/// Free where the file doesn't have the cloud.
const hpfPacketKind onClouds("qx.ht.points.cloud", [](hpfReadInterface& read) {
    qxLinear::Point position;
    read.io(position);
    auto* const cloud = read.io.lookAtReference<CD_Cloud>();
    // The position was read before this is known, so it serves both for the point on the cloud and
    // for the free one.
    if (cloud)
        define<PointBase>(read, new qxDMD::CloudPoint(cloud, position));
    else
        define<PointBase>(read, new qxDMD::SpacePoint(position));
});

/// False, and nothing written, for a base of another kind and for one whose ground isn't in the file.
template <class Kind, class Write>
bool writeAs(const hpfPacketKind& packet, ioWriteContext& io, const PointBase& base, Write write) {
    constexpr bool isGrounded = std::is_base_of_v<GroundedPoint, Kind>;
    const auto* point = dynamic_cast<const Kind*>(&base);
    if (!point) return false;
    // Tested before the packet is started, so that after a false the stream is untouched and
    // another kind can be tried.
    if constexpr (isGrounded)
        if (!isGroundIn(io, *point)) return false;
    io.startPacket(packet.name, &base);
    if constexpr (isGrounded) {
        // These three are what readGrounded() takes off again, in this order; what `write` adds is
        // left to its `make`.
        io(point->position());
        io.writeReference(point->instance().node());
        writePath(io, point->instance().path());
    }
    write(*point);
    io.endPacket();
    return true;
}

/// Kinds without a packet of their own are free in the file.
void writeBase(ioWriteContext& io, const PointBase& base) {
    // Tries one kind after the other until one has written the base. A surface point whose node
    // isn't in the file fails at its ground, the other kinds don't match, and it ends in the last
    // packet with its position alone.
    const auto writeParameter = [&](const auto& point) { io(point.parameter()); };
    if (writeAs<qxDMD::DagCurvePoint>(onDagCurves, io, base, writeParameter)) return;
    if (writeAs<qxDMD::SurfacePoint>(onSurfaces, io, base,
                                     [&](const auto& point) { io(point.uv()[0], point.uv()[1]); }))
        return;
    if (writeAs<qxDMD::CurveOnSurfacePoint>(onCurvesOnSurface, io, base, [&](const auto& point) {
            // The parameter goes ahead of the curve, as the reader expects it.
            writeParameter(point);
            io.writeReference(point.curveOnSurface());
        }))
        return;
    if (writeAs<qxDMD::MeshPoint>(onMeshes, io, base, [&](const auto& point) {
            io(int32_t{point.triangle()});
            io.array(point.weights(), 3);
        }))
        return;
    if (writeAs<qxDMD::CurvePoint>(onCurves, io, base, [&](const auto& point) {
            writeShape(io, point.curve());
            writeParameter(point);
        }))
        return;
    if (writeAs<qxDMD::SurfaceCurvePoint>(onSurfaceCurves, io, base, [&](const auto& point) {
            writeShape(io, point.curve());
            writeShape(io, point.surface());
            writeParameter(point);
        }))
        return;
    if (writeAs<qxDMD::CloudPoint>(onClouds, io, base, [&](const auto& point) {
            io(point.position());
            // The cloud isn't tested by writeAs(), as such points aren't treated as grounded
            // there. Without it a null reference is written, and the reader makes a free point of
            // the position.
            io.writeReference(io.isReferenceDefined(point.cloud()) ? point.cloud() : nullptr);
        }))
        return;
    // Any base can be stored like this, as all it needs is a position.
    io.startPacket(inSpace.name, &base);
    io(base.position());
    io.endPacket();
}

// ---- Points

const hpfPacketKind points("qx.ht.points.point", [](hpfReadInterface& read) {
    // The base has its packet ahead of this one, or the reference finds nothing.
    define(read, new Point(read.io.lookAtReference<PointBase>()));
});

}  // namespace

bool isGroundStored(const ioWriteContext& io, const Point& point) {
    // Points without a base and those that lie on no node count as stored. Blend curves ask this
    // before they start their packet, because a point with missing ground would be written as a
    // free one.
    const auto* grounded = dynamic_cast<const GroundedPoint*>(point.base().get());
    return !grounded || isGroundIn(io, *grounded);
}

namespace qxDMD {

void fields(ioWriteContext& io, qx::Reference<Point>& point) {
    // Packets go out from the inside: first the base, then the point, then the reference to it.
    // Whoever holds the same point later finds it defined and writes the reference alone, so that
    // it is shared again after reading. The same goes for a base that several points have.
    if (point && !io.isReferenceDefined(point.get())) {
        const PointBase* base = point->base().get();
        if (base && !io.isReferenceDefined(base)) writeBase(io, *base);
        io.startPacket(points.name, point.get());
        io.writeReference(base);
        io.endPacket();
    }
    io.writeReference(point.get());
}

void fields(ioReadContext& io, qx::Reference<Point>& point) {
    // The handle takes a count of its own, next to the file's. It is empty where the file has no
    // such point, which callers have to check, as readCurve() does.
    point = io.lookAtReference<Point>();
}

}  // namespace qxDMD

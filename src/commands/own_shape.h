// A shape that a command keeps for itself, such as the curve that it found before it changed it:
//
//     OwnShape<zq_spline> original;  // or zq_surface, or qxGeom::CompactMesh
//     io("original", original);
//     original = ZqOwned<zq_spline>(zq_copy(curve));
//
// It is stored, copied and undone with the command's other fields.
#pragma once
#include <concepts>
#include <memory>

#include "meshes/compact_mesh.h"
#include "nurbs/build.h"
#include "nurbs/packets.h"
#include "shapes/same.h"

/// A value. Copies share the shape, so nobody changes it: another one takes its place.
template <class Shape>
class OwnShape {
 public:
    using Owned = std::conditional_t<std::derived_from<Shape, zq_ob>, ZqOwned<Shape>, std::unique_ptr<Shape>>;

    OwnShape() = default;
    OwnShape(Owned shape) : m_shape(std::move(shape)) {}

    const Shape* get() const { return m_shape.get(); }
    const Shape* operator->() const { return get(); }
    const Shape& operator*() const { return *m_shape; }
    explicit operator bool() const { return m_shape != nullptr; }
    friend bool operator==(const OwnShape& a, const OwnShape& b) {
        return a.m_shape == b.m_shape || (a && b && MO_is_same_shape(*a, *b));
    }

    /// A damaged one ends the read.
    template <class Io>
    requires std::derived_from<Io, ioContext>
    void fields(Io& io) {
        if constexpr (Io::isReading)
            m_shape = io.getBool() ? read(io) : nullptr;
        else if (io.writeBool(m_shape != nullptr); m_shape)
            write(io);
    }

 private:
    static Owned read(ioReadContext& io) {
        auto shape = Owned(new Shape);
        if constexpr (std::derived_from<Shape, zq_ob>)
            qxZQ::readInside(io, *shape);
        else if (io(*shape); !meshIsSound(*shape))
            io.rejectPacket();
        return shape;
    }
    void write(ioWriteContext& io) const {
        if constexpr (std::derived_from<Shape, zq_ob>)
            qxZQ::writeInside(io, *m_shape);
        else
            io(*m_shape);
    }

    std::shared_ptr<const Shape> m_shape;
};

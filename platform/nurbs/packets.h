// Kernel objects in packets. Each object is a packet of its own, which the packets of the scene refer to:
//
//     out.zq.writeZQSurface(surface);
//     out.io.startPacket("qx.ht.splineSurface", record);
//     out.io.writeReference(surface);
//
//     record->geometry = in.zq.take<zq_ob>();
//
// Numbers come back to the last bit. What several objects lie on is written once and shared again.
#pragma once
#include <vector>

#include "base/signals.h"
#include "nurbs/records.h"
#include "packets/packets.h"

// clang-format off
template <> struct ioBaseOf<zq_spline> { using type = zq_ob; };
template <> struct ioBaseOf<zq_curve> { using type = zq_ob; };
template <> struct ioBaseOf<zq_surface> { using type = zq_ob; };
template <> struct ioBaseOf<zq_face> { using type = zq_ob; };
template <> struct ioBaseOf<zq_shell> { using type = zq_ob; };
// clang-format on

namespace qxZQ {

class WriteInterface : public ioClientWriteContext {
 public:
    using ioClientWriteContext::ioClientWriteContext;

    // Nothing for null and for what the file holds already.
    void writeZQSpline(const zq_spline* spline);  ///< this piece alone, without its chain
    void writeZQCurve(const zq_curve* curve);
    void writeZQSurface(const zq_surface* surface);
    void writeZQFace(const zq_face* face);       ///< this face alone, without its ring
    void writeZQFaceList(const zq_face* first);  ///< the whole ring, which is known by this face
    void writeZQShell(const zq_shell* shell);
    /// Any of these by its kind; a face as the ring it heads.
    void writePF(const zq_ob* object);

    // Sent behind the packet that holds the object, for those who keep something beside its control points or faces.
    qxRTB::SignalArg<const zq_spline*> splineWritten;
    qxRTB::SignalArg<const zq_surface*> surfaceWritten;
    qxRTB::SignalArg<const zq_face*> faceWritten;

 private:
    void writeFaces(const char* name, const zq_ob* object, const zq_face* first, int count, int closed);
};

class ReadInterface : public ioClientReadContext {
 public:
    using ioClientReadContext::ioClientReadContext;
    ~ReadInterface() override;

    /// Reads a reference to an object that the caller will free. Of a surface everybody gets a share, anything else is
    /// given away once. Null when there is no such object, or no more.
    template <class Object>
    Object* take() {
        const uint32_t id = io.readReferenceId();
        if constexpr (std::is_base_of_v<Object, zq_surface>)
            if (const auto* surface = io.getReferenceDefinition<zq_surface>(id)) return share(surface);
        return io.takeReferenceDefinition<Object>(id);
    }
    /// After a good read: frees the objects that no packet refers to.
    void deleteUnclaimed();

 private:
    friend struct PacketReader;
    static zq_surface* share(const zq_surface* surface);

    std::vector<zq_surface*> m_surfaces;  // one share of each, until all who want one have theirs
    std::vector<zq_ob*> m_unclaimed;
};

// ---- In the open packet, for those who keep a shape of their own: nothing else can refer to it

void writeInside(ioWriteContext& io, const zq_spline& spline);
void writeInside(ioWriteContext& io, const zq_surface& surface);
/// Into a new one. A damaged one ends the read.
void readInside(ioReadContext& io, zq_spline& spline);
void readInside(ioReadContext& io, zq_surface& surface);

/// The interface may be null for a registry that only names what is written.
void registerPackets(ioPacketRegistry& registry, ReadInterface* interface);

}  // namespace qxZQ

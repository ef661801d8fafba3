/*
 * Carries kernel shapes to packets and back. Writing checks an object for soundness first, then
 * sends its fields through the same `fields` templates that reading uses, so both ways agree on
 * the order. Faces go out as a ring: their surfaces first in packets of their own, then one packet
 * in which trim edges are numbered so that twins can find each other again. Reading links new
 * records to an owner early, rejects what isn't sound, and collects objects that nobody refers to
 * until `deleteUnclaimed` frees them. Surfaces go another way: the read interface holds one share
 * of each until it is destroyed.
 */
#include "nurbs/packets.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/rings.h"
#include "packets/registry.h"

namespace {

// Each name both opens a packet in the writer and selects its reader in `registerPackets`, so
// changing one makes packets already stored under it unreadable.
constexpr char kSpline[] = "zq.ht.zq.spline";
constexpr char kCurve[] = "zq.ht.zq.curve";
constexpr char kSurface[] = "zq.ht.zq.surface";
constexpr char kFaces[] = "zq.ht.zq.faces";
constexpr char kShell[] = "zq.ht.zq.shell";

// What an element of a list takes up in a packet at least: counts that promise more are refused.
constexpr size_t kLeastSpline = 30;
// These must not exceed the smallest encoding of an element, or good packets would be refused.
constexpr size_t kLeastEdge = 40;
constexpr size_t kLeastBoundary = 7;
constexpr size_t kLeastFace = 16;

constexpr int kMostCoordinates = 4;

// ---- The fields, for both ways

// Most control points have the weight 1. Then it isn't stored: a quarter less to wait for.

/// The points without their weights. False when one of them has another weight.
bool dropWeights(const std::vector<double>& cvs, int dim, std::vector<double>& points) {
    // The array must have a weight behind every point, as with `rational == 1`. With dim 3, 8
    // numbers are 2 points, and 6 numbers are kept.
    const size_t count = cvs.size() / (dim + 1);
    points.resize(count * dim);
    const double* from = cvs.data();
    double* to = points.data();
    bool allOnes = true;
    for (size_t i = 0; i < count; ++i) {
        for (int c = 0; c < dim; ++c) *to++ = *from++;
        // After the first other weight the `&&` no longer steps over weights, so `points` means
        // something only when the result is true.
        allOnes = allOnes && *from++ == 1;
    }
    return allOnes;
}

template <class Object>
void pointFields(ioWriteContext& io, const Object& object) {
    std::vector<double> points;
    // Only `rational == 1` has weights to drop. With 0 there are none, and with -1 the last number
    // counts as a coordinate, so both go out as they are.
    const bool weightless = object.rational == 1 && dropWeights(object.cvs, object.dim, points);
    io(weightless);
    if (!weightless) return io(object.cvs);
    // The count goes ahead so that the reader can make room for points and weights before it reads
    // any coordinate.
    io.writeUInt64(points.size());
    io(points);
}

/// Read to the end of the room that they need with weights, and moved to their places from there.
template <class Object>
void pointFields(ioReadContext& io, Object& object) {
    if (!io.getBool()) return io(object.cvs);
    const size_t size = io.getCount(sizeof(double));
    const int dim = object.dim;
    // `dim` comes from the packet and is not yet checked by `isSound`, so it is tested here before
    // it divides and sizes the array.
    if (dim < 1 || dim > kMostCoordinates || size % dim) return io.rejectPacket();
    const size_t count = size / dim;
    object.cvs.resize(size + count);
    double* to = object.cvs.data();
    const double* from = to + count;
    if (!io.readDoubleArray(to + count, size)) return;
    // Works forward in one array without overwriting what is still unread. With dim 3 and 2 points
    // the 6 numbers sit at 2 to 7 of 8: the first point moves to 0 to 2, its weight goes to 3, the
    // second point moves from 5 to 4, and its weight goes to 7. The lead of `from` shrinks by one
    // per point and is used up only at the end.
    for (size_t i = 0; i < count; ++i) {
        for (int c = 0; c < dim; ++c) *to++ = *from++;
        *to++ = 1;
    }
}

template <class Io>
void fields(Io& io, zq_spline& spline) {
    // This order is the file format. `dim` and `rational` must come before the points, because
    // `pointFields` depends on them in both directions.
    io(spline.type, spline.dim, spline.degree, spline.spans, spline.rational, spline.form, spline.knots);
    pointFields(io, spline);
}

template <class Io>
void fields(Io& io, zq_surface::Direction& direction) {
    io(direction.degree, direction.spans, direction.form, direction.pole, direction.knots);
}

template <class Io>
void fields(Io& io, zq_surface& surface) {
    io(surface.dim, surface.rational);
    fields(io, surface.u);
    fields(io, surface.v);
    pointFields(io, surface);
}

template <class Io>
void fields(Io& io, zq_tedge& edge) {
    // Links and curves are missing here on purpose: `writeEdge` and `readEdge` handle the twin as
    // a number and the curves as nested records.
    io(edge.tol2d, edge.tol3d, edge.reversed, edge.continuity, edge.monotone, edge.mark);
}

template <class Record>
void write(ioWriteContext& io, const Record& record) {
    fields(io, const_cast<Record&>(record));  // the walk only looks
}

// ---- What the kernel relies on without asking. Nothing else is read, and so nothing else is written: one broken object
// must not cost the user the file.

bool isForm(ZqForm form) {
    return form >= ZQ_FORM_INVALID && form <= ZQ_FORM_PERIODIC;
}
bool isPointSize(int dim, int rational) {
    return dim >= 1 && dim <= kMostCoordinates && rational >= -1 && rational <= 1;
}

/// Of a spline, or of a surface in one direction. No count is larger than an array that was read.
template <class Knots>
bool areKnotsSound(const Knots& along) {
    // Ties the knot count to degree and spans: degree 3 with 2 spans needs 2 + 6 - 1 = 7 knots.
    // The sum is made in 64 bits so that a damaged span count can't overflow it. Whether the knots
    // rise isn't asked here; see `mendKnots`.
    const auto count = static_cast<int64_t>(along.knots.size());
    return isForm(along.form) && along.degree >= 1 && along.degree <= nurbs::kMaxDegree && along.spans >= 0 &&
           along.spans <= count && count == int64_t{along.spans} + 2 * along.degree - 1;
}

bool isSound(const zq_spline& spline) {
    // The order matters: `cvCount` and `stride` mean something only once dimension, degree and
    // spans have passed. Degree 3, 2 spans, dim 3 with weights gives 5 * 4 = 20 numbers.
    return isPointSize(spline.dim, spline.rational) && areKnotsSound(spline) &&
           spline.cvs.size() == static_cast<size_t>(spline.cvCount()) * spline.stride();
}

bool isSound(const zq_surface& surface) {
    return isPointSize(surface.dim, surface.rational) && areKnotsSound(surface.u) &&
           areKnotsSound(surface.v) &&
           surface.cvs.size() ==
               static_cast<size_t>(surface.u.cvCount()) * surface.v.cvCount() * surface.stride();
}

/// A chain of pieces with at least this many coordinates.
bool isSound(const zq_curve& curve, int leastDim) {
    // An empty chain is not sound. The search looks for a bad piece, so finding none is the good
    // result. `pieces` isn't compared with the ring.
    return curve.first && isForm(curve.form) && isPointSize(curve.dim, 0) &&
           !zq_find_in_ring(curve.first, [=](const zq_spline* piece) {
               return piece->dim < leastDim || !isSound(*piece);
           });
}

bool isSound(const zq_tedge& edge) {
    // Either curve may be absent. One that is there needs 2 coordinates in parameter space, or 3
    // in space.
    return (!edge.pedge || isSound(*edge.pedge, 2)) && (!edge.edge || isSound(*edge.edge, 3));
}

bool canCarryFaces(const zq_surface* surface) {
    return surface && surface->dim >= 3 && isSound(*surface);
}

bool isSound(const zq_face& face) {
    return canCarryFaces(face.surface) && !zq_find_in_ring(face.outer, [](const zq_boundary* boundary) {
               return zq_find_in_ring(boundary->first, [](const zq_tedge* edge) { return !isSound(*edge); });
           });
}

// ---- Curves

void writeCurve(ioWriteContext& io, const zq_curve* curve) {
    io.writeBool(curve != nullptr);
    if (!curve) return;
    io(curve->dim, curve->form);
    // Counted from the ring rather than taken from `pieces`, so that the number always matches the
    // splines that follow.
    io.writeInt(zq_ring_length(curve->first));
    zq_for_ring(curve->first, [&](const zq_spline* piece) { write(io, *piece); });
}

std::unique_ptr<zq_curve> readCurve(ioReadContext& io) {
    if (!io.getBool()) return nullptr;
    auto curve = std::make_unique<zq_curve>();
    io(curve->dim, curve->form);
    curve->pieces = static_cast<int>(io.getCount(kLeastSpline));
    for (int i = 0; i < curve->pieces; ++i) {
        auto* piece = new zq_spline;
        // Joined before its fields are read, so that the curve's destructor frees the piece if
        // reading stops here.
        zq_join_ring(curve->first, piece);
        fields(io, *piece);
    }
    return curve;
}

// ---- Faces

/// The packet counts its trim edges. Twins are told by that number.
using EdgeNumbers = std::unordered_map<const zq_tedge*, int>;

void writeEdge(ioWriteContext& io, const zq_tedge& edge, const EdgeNumbers& numbers) {
    write(io, edge);
    // An edge without a twin isn't found, and neither is a twin on a face outside this packet, as
    // when a single face is written. Both are stored as -1.
    const auto twin = numbers.find(edge.twin);
    io.writeInt(twin == numbers.end() ? -1 : twin->second);
    writeCurve(io, edge.pedge);
    writeCurve(io, edge.edge);
}

void writeFace(ioWriteContext& io, const zq_face& face, const EdgeNumbers& numbers) {
    io.writeReference(&face, !io.isReferenceDefined(&face));
    io.writeReference(face.surface);
    io(face.flipNormal, face.type);
    io.writeInt(zq_ring_length(face.outer));
    zq_for_ring(face.outer, [&](const zq_boundary* boundary) {
        io(boundary->type);
        io.writeInt(zq_ring_length(boundary->first));
        zq_for_ring(boundary->first, [&](const zq_tedge* edge) { writeEdge(io, *edge, numbers); });
    });
}

/// Visits this many faces of a ring.
template <class Visit>
void forFaces(const zq_face* first, int count, Visit visit) {
    // Goes by count and not by the ring's end, so that one face can be written without its
    // neighbours, and a count of 0 never touches `first`.
    for (const zq_face* face = first; count > 0; face = face->next, --count) visit(face);
}

void deleteFaces(zq_face* first) {
    zq_db_face_l(&first);
}

// One reader serves one packet, because edge numbers start at 0 in each. An edge's number is its
// place in `m_edges`, so edges must be read in the order in which `writeFaces` numbered them.
class FaceReader {
 public:
    explicit FaceReader(ioReadContext& context) : io(context) {}

    /// Without a shell the packet's object is the ring. Whatever is read is linked to its owner at once, and goes with
    /// it.
    void read(zq_face*& first, zq_shell* shell) {
        const size_t count = io.getCount(kLeastFace);
        for (size_t i = 0; i < count; ++i) {
            auto* face = new zq_face;
            zq_join_ring(first, face);
            face->shell = shell;
            // Read for every face, even where it isn't used, because the writer puts one before
            // each. Without a shell the first face stands for the whole ring and brings the
            // function that deletes the ring; other faces are parts known by their id.
            const uint32_t id = io.readReferenceId();
            if (face == first && !shell)
                io.defineReference<deleteFaces>(face);
            else
                io.definePartReferenceId(id, face);
            readFace(*face);
        }
        joinTwins();
    }

 private:
    void readFace(zq_face& face) {
        // The face takes a share of its own, which its destructor gives back.
        face.surface = zq_srf_share(io.getReference<zq_surface>());
        if (!canCarryFaces(face.surface)) io.rejectPacket();
        io(face.flipNormal, face.type);
        const size_t boundaries = io.getCount(kLeastBoundary);
        for (size_t i = 0; i < boundaries; ++i) {
            auto* boundary = new zq_boundary;
            zq_join_ring(face.outer, boundary);
            boundary->face = &face;
            io(boundary->type);
            const size_t edges = io.getCount(kLeastEdge);
            for (size_t j = 0; j < edges; ++j) readEdge(*boundary);
        }
    }

    void readEdge(zq_boundary& boundary) {
        auto* edge = new zq_tedge;
        zq_join_ring(boundary.first, edge);
        edge->boundary = &boundary;
        fields(io, *edge);
        int twin = -1;
        io(twin);
        // Kept as a number for now, since the twin may belong to a face that comes later in the
        // packet.
        m_edges.push_back({edge, twin});
        edge->pedge = readCurve(io).release();
        zq_crv_dim_down(edge->pedge);  // older files have a z
        edge->edge = readCurve(io).release();
        if (!isSound(*edge)) io.rejectPacket();
    }

    /// Only edges that name each other are twins.
    void joinTwins() {
        const auto count = static_cast<int>(m_edges.size());
        for (int i = 0; i < count; ++i) {
            const int twin = m_edges[i].twin;
            if (twin >= 0 && twin < count && twin != i && m_edges[twin].twin == i)
                m_edges[i].edge->twin = m_edges[twin].edge;
        }
    }

    struct NumberedEdge {
        zq_tedge* edge;
        int twin;
    };
    ioReadContext& io;
    std::vector<NumberedEdge> m_edges;
};

}  // namespace

// ---- Writing

namespace qxZQ {

void WriteInterface::writeZQSpline(const zq_spline* spline) {
    // An unsound object is left out without a word: no packet is opened and no signal sent.
    if (!spline || io.isReferenceDefined(spline) || !isSound(*spline)) return;
    io.startPacket(kSpline, spline);
    write(io, *spline);
    io.endPacket();
    splineWritten.send(spline);
}

void WriteInterface::writeZQCurve(const zq_curve* curve) {
    if (!curve || io.isReferenceDefined(curve) || !isSound(*curve, 1)) return;
    io.startPacket(kCurve, curve);
    writeCurve(io, curve);
    io.endPacket();
}

void WriteInterface::writeZQSurface(const zq_surface* surface) {
    if (!surface || io.isReferenceDefined(surface) || !isSound(*surface)) return;
    io.startPacket(kSurface, surface);
    write(io, *surface);
    io.endPacket();
    surfaceWritten.send(surface);
}

// Works in passes. All faces are checked first, and one bad face keeps the whole ring from being
// written. Then surfaces get their packets before this one opens, since the faces refer to them,
// and all edges get numbers before any is written, because a twin may lie on a later face.
void WriteInterface::writeFaces(const char* name, const zq_ob* object, const zq_face* first, int count,
                                int closed) {
    EdgeNumbers numbers;
    bool sound = true;
    forFaces(first, count, [&](const zq_face* face) { sound = sound && isSound(*face); });
    if (!sound) return;
    forFaces(first, count, [&](const zq_face* face) {
        writeZQSurface(face->surface);
        zq_for_face_edges(face, [&](const zq_tedge* edge) {
            const auto number = static_cast<int>(numbers.size());
            numbers[edge] = number;
        });
    });
    io.startPacket(name, object);
    // Written for plain face lists too, as 0, so that both kinds of packet share one layout. The
    // faces reader skips it.
    io.writeInt(closed);
    io.writeInt(count);
    forFaces(first, count, [&](const zq_face* face) { writeFace(io, *face, numbers); });
    io.endPacket();
    forFaces(first, count, [&](const zq_face* face) { faceWritten.send(face); });
}

void WriteInterface::writeZQFace(const zq_face* face) {
    if (face && !io.isReferenceDefined(face)) writeFaces(kFaces, face, face, 1, 0);
}

void WriteInterface::writeZQFaceList(const zq_face* first) {
    if (first && !io.isReferenceDefined(first)) writeFaces(kFaces, first, first, zq_ring_length(first), 0);
}

void WriteInterface::writeZQShell(const zq_shell* shell) {
    if (!shell || io.isReferenceDefined(shell)) return;
    writeFaces(kShell, shell, shell->first, zq_ring_length(shell->first), shell->closed);
}

void WriteInterface::writePF(const zq_ob* object) {
    // Kinds not listed below, such as curve lists or single trim edges, write nothing. The kind
    // decides the cast because the records have no virtual functions.
    if (!object) return;
    if (object->kind == ZqKind::Spline) writeZQSpline(static_cast<const zq_spline*>(object));
    if (object->kind == ZqKind::Curve) writeZQCurve(static_cast<const zq_curve*>(object));
    if (object->kind == ZqKind::Surface) writeZQSurface(static_cast<const zq_surface*>(object));
    if (object->kind == ZqKind::Face) writeZQFaceList(static_cast<const zq_face*>(object));
    if (object->kind == ZqKind::Shell) writeZQShell(static_cast<const zq_shell*>(object));
}

// ---- Reading

zq_surface* ReadInterface::share(const zq_surface* surface) {
    return zq_srf_share(surface);
}

ReadInterface::~ReadInterface() {
    // Gives back only the reader's own share. Surfaces that faces or callers of `take` hold live
    // on.
    for (zq_surface* surface : m_surfaces) zq_db_srf(&surface);
}

void ReadInterface::deleteUnclaimed() {
    // The set holds what may still be freed, while the list keeps the order and isn't changed
    // during the walks.
    std::unordered_set<const zq_ob*> unclaimed(m_unclaimed.begin(), m_unclaimed.end());
    // Faces that belong together go only when nobody refers to any of them.
    const auto releaseFaces = [&](zq_face* first) {
        // Counts the faces that are in use: `erase` gives 1 for an unclaimed face and 0 for any
        // other. In a ring of three with two unclaimed, `others` is 1 and the ring stays. The two
        // are out of the set either way, so no later step frees them singly.
        size_t others = 0;
        zq_for_ring(first, [&](const zq_face* face) { others += 1 - unclaimed.erase(face); });
        return others == 0;
    };
    // Shells come first, while all objects still exist. A shell with a face in use is kept, and
    // the faces of every unclaimed shell leave the set, since they go or stay with it.
    for (zq_ob* object : m_unclaimed) {
        if (object->kind == ZqKind::Shell && !releaseFaces(static_cast<zq_shell*>(object)->first))
            unclaimed.erase(object);
    }
    for (zq_ob* object : m_unclaimed) {
        // Must come before `object` is looked into: it may be a face that was already freed with
        // its ring or shell.
        if (!unclaimed.contains(object)) continue;
        if (object->kind != ZqKind::Face)
            zq_delete(&object);
        else if (auto* face = static_cast<zq_face*>(object); !face->shell && releaseFaces(face))
            deleteFaces(face);
    }
    m_unclaimed.clear();
}

struct PacketReader {
    static void spline(ReadInterface& read) {
        auto* spline = new zq_spline;
        // Handed over before the fields are read, so that the spline has somebody to free it if
        // the packet turns out damaged.
        read.io.defineReference<nurbs::deleteObject>(spline);
        fields(read.io, *spline);
        if (!isSound(*spline)) read.io.rejectPacket();
    }
    static void curve(ReadInterface& read) {
        zq_curve* curve = readCurve(read.io).release();
        read.io.defineReference<nurbs::deleteObject>(curve);
        if (!curve || !isSound(*curve, 1)) read.io.rejectPacket();
    }
    static void surface(ReadInterface& read) {
        auto* surface = new zq_surface;
        // The list owns the surface from here on, even if reading fails. Its reference is defined
        // only after the check, so no face can get hold of an unsound surface.
        read.m_surfaces.push_back(surface);
        fields(read.io, *surface);
        if (!isSound(*surface)) return read.io.rejectPacket();
        read.io.defineReference(surface);
    }
    static void faces(ReadInterface& read) {
        read.io.getInt();
        zq_face* first = nullptr;
        FaceReader(read.io).read(first, nullptr);
    }
    static void shell(ReadInterface& read) {
        auto* shell = new zq_shell;
        read.io.defineReference<nurbs::deleteObject>(shell);
        read.io(shell->closed);
        FaceReader(read.io).read(shell->first, shell);
    }

    class Type final : public ioPacketType {
     public:
        Type(const char* name, ReadInterface* interface, void (*reader)(ReadInterface&))
            : ioPacketType(name), m_interface(interface), m_reader(reader) {}
        void read(ioClientReadContext&) override { m_reader(*m_interface); }
        // Only takes note and frees nothing: whether a face may go depends on the rest of its
        // ring, which `deleteUnclaimed` can judge once the list is complete.
        bool memoryNotReferenced(void* object) override {
            // All kinds begin with what they have in common. Surfaces are shared, and go with their last share.
            auto* unclaimed = static_cast<zq_ob*>(object);
            if (unclaimed->kind != ZqKind::Surface) m_interface->m_unclaimed.push_back(unclaimed);
            return true;
        }

     private:
        ReadInterface* m_interface;
        void (*m_reader)(ReadInterface&);
    };
};

void writeInside(ioWriteContext& io, const zq_spline& spline) {
    // Not checked here, so the caller must pass a sound shape; `readInside` would reject any
    // other.
    write(io, spline);
}
void writeInside(ioWriteContext& io, const zq_surface& surface) {
    write(io, surface);
}

namespace {

/// Whoever keeps a shape for himself works with it without asking whether its knots fall, or leave it no room: such become even ones.
template <class Knots>
void mendKnots(Knots& along) {
    // Needs a shape that passed `isSound`, since `start` and `end` index the knots. Without spans
    // both are the same knot, so no room is asked for.
    const bool hasRoom = along.spans == 0 || along.start() < along.end();
    if (hasRoom && qx::areFinite(along.knots) && std::ranges::is_sorted(along.knots)) return;
    // Even knots with full ends: degree 3 with 2 spans gives 0 0 0 1 2 2 2, so the domain runs
    // from 0 to 2. The control points stay as they are.
    for (int i = 0; i < static_cast<int>(along.knots.size()); ++i)
        along.knots[i] = std::clamp(i - (along.degree - 1), 0, along.spans);
}

}  // namespace

void readInside(ioReadContext& io, zq_spline& spline) {
    fields(io, spline);
    if (!isSound(spline)) return io.rejectPacket();
    mendKnots(spline);
}
void readInside(ioReadContext& io, zq_surface& surface) {
    fields(io, surface);
    if (!isSound(surface)) return io.rejectPacket();
    // Each direction is mended by itself, so a good one keeps its knots when the other is
    // replaced.
    mendKnots(surface.u), mendKnots(surface.v);
}

// The packet types keep the plain pointer, so the interface must be alive whenever a packet is
// read through this registry. A new kind of packet needs an entry in the table below.
void registerPackets(ioPacketRegistry& registry, ReadInterface* interface) {
    constexpr struct {
        const char* name;
        void (*reader)(ReadInterface&);
    } kinds[] = {{kSpline, PacketReader::spline},
                 {kCurve, PacketReader::curve},
                 {kSurface, PacketReader::surface},
                 {kFaces, PacketReader::faces},
                 {kShell, PacketReader::shell}};
    for (const auto& kind : kinds)
        registry.supportedType(std::make_unique<PacketReader::Type>(kind.name, interface, kind.reader));
}

}  // namespace qxZQ

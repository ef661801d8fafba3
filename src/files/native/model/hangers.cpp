/*
 * Stores and restores the lists of hangers on geometry records, control nodes and faces. A
 * registry gives each hanger type one function that writes its data and one that reads it, and
 * static objects fill it as the program starts. Writing or reading a list walks its entries and
 * leaves the data of each to that pair. Hangers of control nodes and faces go into packets of
 * their own: a listener writes these when the kernel writer signals an object, and their readers
 * find the object again by reference.
 */
#include "files/native/model/hangers.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <vector>

#include "animation/dynamics.h"
#include "application/lists.h"
#include "base/finite.h"
#include "base/linear/points.h"
#include "base/os/memory.h"
#include "commands/moved_results.h"
#include "display/canvases/painted.h"
#include "files/native/model/control_nodes.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/program_data.h"
#include "scene/places/bounding_boxes.h"
#include "scene/places/construction_plane.h"
#include "scene/places/local_axes.h"
#include "scene/places/world_matrices.h"

namespace {

struct Kind {
    hpfHangerKind::Writer write;
    hpfHangerKind::Reader read;
};
// The map is made on first use, because static objects in several files may register kinds before
// any other static here would be ready.
std::map<int32_t, Kind>& kinds() {
    static std::map<int32_t, Kind> all;
    return all;
}

/// What programs and simulations hang elsewhere belongs to the session.
bool isKept(int32_t type, int32_t index) {
    // Blind data with index -1 is left out and with index 0 kept. Dynamics data is kept under one
    // index only, and other types under any.
    if (type == HL_BLIND_DATA) return index >= 0;
    return type != HL_DYNAMICS || index == DY_OBJECT_DATA;
}

// The last test also protects the lookup in writeHangers, where the brackets would otherwise add
// an empty entry for an unknown type.
bool isStored(const Hanger& hanger) {
    return hanger.data && isKept(hanger.type, hanger.index) && kinds().contains(hanger.type);
}

}  // namespace

// A type can have one pair only. The second registration stops the program's start instead of
// silently losing to the first.
hpfHangerKind::hpfHangerKind(int32_t type, Writer writer, Reader reader) {
    if (!kinds().try_emplace(type, writer, reader).second) hpfStopForSecond("a type of hanger");
}

// Each entry is a true followed by a subpacket, and a false ends the list. Two stored hangers give
// true, subpacket, true, subpacket, false; an empty list gives just the false, which the reader
// still needs.
void writeHangers(hpfWriteInterface& out, const Hanger* list) {
    for (; list; list = list->next) {
        if (!isStored(*list)) continue;
        out.io(true);
        out.io.startSubPacket();
        out.io(list->type, list->index);
        kinds()[list->type].write(out, list->data);
        out.io.endSubPacket();
    }
    out.io(false);
}

/// Their order tells apart those of one type and index. Files have them in it, unless somebody made them otherwise.
static void sort(Hanger*& list) {
    const auto order = [](const Hanger* hanger) { return std::tie(hanger->type, hanger->index); };
    std::vector<Hanger*> all;
    for (Hanger* hanger = list; hanger; hanger = hanger->next) all.push_back(hanger);
    // The sort must be stable: (5,0) a, (3,1) b, (5,0) c becomes b, a, c, with a still before c.
    std::ranges::stable_sort(all, {}, order);
    list = nullptr;
    // Relinks the same hangers in their new order, setting both links of each; none is copied or
    // freed.
    for (Hanger* last = nullptr; Hanger * hanger : all) {
        hanger->prev = last;
        hanger->next = nullptr;
        (last ? last->next : list) = hanger;
        last = hanger;
    }
}

void readHangers(hpfReadInterface& read, Hanger*& list) {
    if (list) return read.io.rejectPacket();  // each thing has one list
    bool isSorted = true;
    for (Hanger* last = nullptr; read.io.getBool();) {
        read.io.startSubPacket();
        int32_t type = 0, index = -1;
        read.io(type, index);
        // An unknown or unwanted type gets no reader, so its data is passed over and the list goes
        // on with the next entry. A reader that returns null likewise leaves no hanger.
        const auto known = isKept(type, index) ? kinds().find(type) : kinds().end();
        if (void* data = known == kinds().end() ? nullptr : known->second.read(read)) {
            // Made outside any list and linked behind the last one by hand, so that the file's
            // order is kept without walking the list each time.
            Hanger* const hanger = insert_hanger(nullptr, type, index, data);
            // Equal keys count as sorted, since several hangers may share type and index. One step
            // backwards is enough to need the sort at the end.
            isSorted = isSorted && (!last || std::tie(last->type, last->index) <= std::tie(type, index));
            hanger->prev = last;
            (last ? last->next : list) = hanger;
            last = hanger;
        }
        read.io.endSubPacket();
    }
    if (!isSorted) sort(list);
}

// ---- Plain records

template <class Io>
void fields(Io& io, MO_LocalAxes& axes) {
    io("rotation", axes.rotation);
    io("shown", axes.shown);
}
template <class Io>
void fields(Io& io, MO_PlaneRecord& plane) {
    io("rotation", plane.rotation);
    io("scale", plane.scale);
}
template <class Io>
void fields(Io& io, MO_Box& box) {
    io("min", box.min);
    io("max", box.max);
}
template <class Io>
void fields(Io& io, MO_PersistentId& id) {
    io("words", id.words);
}

namespace {

// Serves types whose data is a single record that the streams can handle whole. The cast is
// unchecked, so the record named in a registration must be what hangers of that type really point
// to.
template <class Record>
struct RecordKind : hpfHangerKind {
    explicit RecordKind(int32_t type)
        : hpfHangerKind(
              type,
              [](hpfWriteInterface& out, const void* data) { out.io(*static_cast<const Record*>(data)); },
              [](hpfReadInterface& read) -> void* {
                  auto* record = qx::newRecord<Record>();
                  read.io(*record);
                  return record;
              }) {}
};
const RecordKind<MO_LocalAxes> localAxes(HL_LOCAL_ROTATE);
const RecordKind<MO_PlaneRecord> planes(HL_CONST_PLANE_TRANSFORM);
const RecordKind<MO_Quaternion> scaleFrames(HL_SCALE_ROTATION);
const RecordKind<qxLinear::AffineMatrix> takenOver(HL_TAKEN_OVER), toFirstInputs(HL_TO_FIRST_INPUT);
const RecordKind<AsMade> asMade(HL_AS_MADE);
const RecordKind<MO_Box> boxes(HL_BOUNDING_BOX);
const RecordKind<MO_PersistentId> persistentIds(HL_PERSISTENT_ID);
const RecordKind<std::array<int32_t, 3>> reversedDirections(HL_REVERSED_SURFACE);
const RecordKind<SID_Flat> flatWindows(SID_FLAT_HANGER);
const RecordKind<uint64_t> curveNumbers(HL_CURVE_NUMBER), partNumbers(HL_PART_NUMBER),
    partsOfOriginals(HL_PART_OF_ORIGINAL);

void writePoint(hpfWriteInterface& out, const void* data) {
    out.io(*static_cast<const qxLinear::Point*>(data));
}
void* readPoint(hpfReadInterface& read) {
    qxLinear::Point point;
    read.io(point);
    // A point with a NaN or infinite coordinate gives null, and readHangers then leaves the hanger
    // out.
    return qx::areFinite(point.data(), 3) ? new qxLinear::Point(point) : nullptr;
}
const hpfHangerKind selectionHandles(HL_SELECTION_HANDLE, writePoint, readPoint);

// ---- Bytes of programs

void writeBlock(hpfWriteInterface& out, const void* data) {
    const auto& block = *static_cast<const Data_block*>(data);
    out.io(block.kind);
    // A negative size is written as an empty block, as it would turn into a huge count when made
    // unsigned.
    out.io.writeCharArray(static_cast<const char*>(block.data), static_cast<size_t>(std::max(block.size, 0)));
}
void* readBlock(hpfReadInterface& read) {
    Data_block block;
    std::vector<char> bytes;
    read.io(block.kind, bytes);
    block.size = static_cast<int32_t>(bytes.size());
    // The block merely borrows the bytes of the local vector, which end with this function, so a
    // copy is returned.
    block.data = bytes.data();
    return MO_copy_data_block(block);
}
const hpfHangerKind blocks[] = {{HL_DATA_BLOCK, writeBlock, readBlock},
                                {HL_DATA_BLOCK_2, writeBlock, readBlock},
                                {HL_DATA_BLOCK_3, writeBlock, readBlock},
                                {HL_BLIND_DATA, writeBlock, readBlock}};

// ---- On control nodes. The packet stands behind that of the spline or surface; nodes are told by their place.

int pointsAlongU(const zq_spline& spline) {
    // All points of a spline lie in one row, so its second index is 0 throughout.
    return spline.cvCount();
}
int pointsAlongU(const zq_surface& surface) {
    return surface.u.cvCount();
}

/// Calls the function with each node that has hangers.
template <class Object, class Visit>
void forHangingNodes(const Object* object, Visit visit) {
    if (!object->nodes) return;
    const auto nodes = controlNodes(const_cast<Object&>(*object));
    const int along = pointsAlongU(*object);
    // The index along U runs fastest. With 4 points along U, node 9 is at i = 1, j = 2.
    for (int at = 0; at < static_cast<int>(nodes.size()); ++at)
        if (nodes[at]->hangers) visit(at % along, at / along, nodes[at]->hangers);
}

// Reads entries of true, i, j and a list of hangers until a false, as KernelHangerWriter puts
// them. If the object can't be found, nothing is read; a place that it doesn't have rejects the
// packet.
template <class Object>
void readControlHangers(hpfReadInterface& read) {
    auto* object = read.io.lookAtReference<Object>();
    while (object && read.io.getBool()) {
        int i = -1, j = -1;
        read.io(i, j);
        auto* node = read.with<hpfControlNodes>().at(object, i, j);
        if (!node) return read.io.rejectPacket();
        readHangers(read, node->hangers);
    }
}
const hpfPacketKind onSplines("qx.ht.hanger.spline", readControlHangers<zq_spline>);
const hpfPacketKind onSurfaces("qx.ht.hanger.surface", readControlHangers<zq_surface>);

// ---- On faces, be they those of trims, of earlier trim stages or of shells

void readFaceHangers(hpfReadInterface& read) {
    if (auto* face = read.io.lookAtReference<zq_face>()) readHangers(read, face->hangers);
}
const hpfPacketKind onFaces("qx.ht.hanger.face", readFaceHangers);

/// Listens for kernel objects as long as the file is written.
struct KernelHangerWriter {
    // The handlers hold the address of this object, so it must stay in place while they are
    // connected.
    explicit KernelHangerWriter(hpfWriteInterface& writer) : out(writer) {
        out.zq.splineWritten.connect(&client, [this](const zq_spline* spline) { write(onSplines, spline); });
        out.zq.surfaceWritten.connect(&client,
                                      [this](const zq_surface* surface) { write(onSurfaces, surface); });
        out.zq.faceWritten.connect(&client, [this](const zq_face* face) { write(face); });
    }

    template <class Object>
    void write(const hpfPacketKind& kind, const Object* object) {
        // The packet starts at the first node with hangers, so objects without them add nothing to
        // the file.
        bool isOpen = false;
        forHangingNodes(object, [&](int i, int j, const Hanger* hangers) {
            if (!isOpen) {
                out.io.startPacket(kind.name, nullptr);
                out.io.writeReference(object);
                isOpen = true;
            }
            out.io(true, i, j);
            // A node whose hangers are all left out still gets its entry, with an empty list.
            writeHangers(out, hangers);
        });
        if (!isOpen) return;
        out.io(false);
        out.io.endPacket();
    }

    void write(const zq_face* face) {
        if (!face->hangers) return;
        out.io.startPacket(onFaces.name, nullptr);
        out.io.writeReference(face);
        writeHangers(out, face->hangers);
        out.io.endPacket();
    }

    hpfWriteInterface& out;
    qxRTB::SignalClient client;
};
}  // namespace

void hpfStoreControlHangers(hpfWriteInterface& out, VO_Universe& universe) {
    // Must run before the kernel objects are written, because the listener hears nothing of those
    // that went out earlier.
    out.with<KernelHangerWriter>();
}

// Polysets and meshes. Numbers come back to the last bit.
#include <algorithm>
#include <memory>

#include "base/os/memory.h"
#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "files/native/registry.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/shapes/evaluated_polygons.h"
#include "scene/shapes/polysets.h"

namespace {

// ---- Meshes

void readMesh(hpfReadInterface& read) {
    auto* mesh = new MO_Mesh;
    // The mesh is handed over together with the function that frees it before anything is read, so
    // the early return below has nothing to clean up.
    read.io.defineReference<MO_meshFree>(mesh);
    read.io(mesh->drawFlags, mesh->flatShaded, mesh->mesh);
    // The check must come before the normals, which are worked out from the mesh's own numbers.
    if (!meshIsSound(mesh->mesh)) return read.io.rejectPacket();
    MO_meshEnsureNormals(mesh);
}
const hpfPacketKind meshes("qx.ht.mesh", readMesh);

// ---- Polysets

void freePolyset(PS_Polyset* polyset) {
    polygonAsks.freePolyset(polyset, nullptr);
}

/// What few vertices and polygons have goes with their numbers.
template <class Element>
void readElementHangers(hpfReadInterface& read, PS_Polyset* polyset,
                        Element* (PS_Polyset::*recordOf)(int number)) {
    // A true stands in front of each element that has hangers, and a false ends the list. The same
    // loop serves vertices and polygons; recordOf tells which.
    while (read.io.getBool()) {
        int32_t number = -1;
        read.io(number);
        Element* element = (polyset->*recordOf)(number);
        // The number comes from the file and may name an element that the polyset doesn't have.
        if (!element) return read.io.rejectPacket();
        readHangers(read, element->hangers);
    }
}

void readLook(hpfReadInterface& read, PS_Polyset* polyset) {
    std::vector<int32_t> coloured, frozen;
    std::vector<float> colours;
    read.io(coloured, colours, frozen);
    // Each coloured vertex has four numbers, so three of them need twelve.
    if (colours.size() != 4 * coloured.size()) return read.io.rejectPacket();
    const auto isThere = [&](int32_t vertex) { return polyset->getVertexPtr(vertex) != nullptr; };
    // Both lists are checked in full before the first vertex is changed. The loops below rely on
    // it and use the pointers without asking again.
    if (!std::ranges::all_of(coloured, isThere) || !std::ranges::all_of(frozen, isThere))
        return read.io.rejectPacket();
    for (size_t i = 0; i < coloured.size(); ++i) {
        PS_Polyset::Vertex& vertex = *polyset->getVertexPtr(coloured[i]);
        std::copy_n(&colours[4 * i], 4, vertex.colour);
        vertex.hasColour = true;
    }
    for (const int32_t vertex : frozen) polyset->getVertexPtr(vertex)->normalFrozen = true;
}

/// What few corners and polygons have of their own. Corners go by their number among all.
struct OwnLooks {
    // Each list of places goes with a list of values, in the same order: place i owns the values
    // from size times i on. The size is 3 for normals, 2 for sts and 6 for textures.
    std::vector<int32_t> normalAt, stAt, polygonNormalAt, textureAt;
    std::vector<float> normals, sts;
    std::vector<double> polygonNormals;
    std::vector<int32_t> textures;  ///< six numbers each

    // One function for both ways, so that reading and writing can't differ in their order.
    template <class Io>
    void fields(Io& io) {
        io("normalAt", normalAt);
        io("normals", normals);
        io("stAt", stAt);
        io("sts", sts);
        io("polygonNormalAt", polygonNormalAt);
        io("polygonNormals", polygonNormals);
        io("textureAt", textureAt);
        io("textures", textures);
    }
};

OwnLooks ownLooksOf(const PS_Polyset& polyset) {
    OwnLooks looks;
    const auto add = [](const auto& numbers, auto& list, int32_t at, std::vector<int32_t>& places) {
        list.insert(list.end(), numbers.begin(), numbers.end());
        places.push_back(at);
    };
    // Runs through the corners of all polygons. With polygons of 4 and 3 corners, corner 1 of the
    // second one has number 5. It goes up for corners without anything of their own too, or the
    // reader would count differently.
    int32_t at = 0;
    for (int i = 0; i < polyset.numPolygons(); ++i) {
        const int count = static_cast<int>(polyset.polygon(i).size());
        for (int k = 0; k < count; ++k, ++at) {
            const PS_Corner& corner = polyset.corner(i, k);
            if (corner.normal) add(*corner.normal, looks.normals, at, looks.normalAt);
            if (corner.st) add(*corner.st, looks.sts, at, looks.stAt);
        }
        const PS_PolygonExtras& own = polyset.extras(i);
        if (own.normal) add(*own.normal, looks.polygonNormals, i, looks.polygonNormalAt);
        const std::array<int32_t, 6> texture{own.hasTexture,    own.textureIndex,    own.textureOther1,
                                             own.textureOther2, own.textureRotation, own.textureFlip};
        // Six zeros are left out, and the polygon then keeps what a new one has. A single number
        // other than zero is enough to write all six.
        if (texture != std::array<int32_t, 6>{}) add(texture, looks.textures, i, looks.textureAt);
    }
    return looks;
}

/// False for places that there aren't.
bool giveOwnLooks(const OwnLooks& looks, PS_Polyset& polyset) {
    // Leads from a corner's number back to its polygon and its place there: number 5 gives (1, 1)
    // for polygons of 4 and 3 corners. It is built only when some corner is meant.
    std::vector<std::pair<int, int>> corners;
    const bool areCornersMeant = !looks.normalAt.empty() || !looks.stAt.empty();
    for (int i = 0; areCornersMeant && i < polyset.numPolygons(); ++i)
        for (size_t k = 0; k < polyset.polygon(i).size(); ++k) corners.emplace_back(i, static_cast<int>(k));
    const auto forEach = [](const std::vector<int32_t>& places, const auto& numbers, size_t size, size_t end,
                            auto give) {
        // The values must fit the places exactly, since the loop takes `size` of them for each
        // place: two normals need six numbers.
        if (numbers.size() != size * places.size()) return false;
        for (size_t i = 0; i < places.size(); ++i) {
            // Negative places are sorted out before the cast, which would turn them into huge
            // ones. What was given before a bad place stays on the polyset, so the caller has to
            // reject the packet.
            if (places[i] < 0 || static_cast<size_t>(places[i]) >= end) return false;
            give(places[i], &numbers[size * i]);
        }
        return true;
    };
    const size_t polygons = polyset.numPolygons();
    // The four lists are handled in turn, and the first one that fails keeps the rest from being
    // looked at.
    return forEach(looks.normalAt, looks.normals, 3, corners.size(),
                   [&](int32_t at, const float* n) {
                       // The corner is fetched, changed in one part and put back, so that the
                       // normal given here is still there when the next list brings an st for the
                       // same corner.
                       PS_Corner corner = polyset.corner(corners[at].first, corners[at].second);
                       corner.normal = {n[0], n[1], n[2]};
                       polyset.setCorner(corners[at].first, corners[at].second, corner);
                   }) &&
           forEach(looks.stAt, looks.sts, 2, corners.size(),
                   [&](int32_t at, const float* st) {
                       PS_Corner corner = polyset.corner(corners[at].first, corners[at].second);
                       corner.st = {st[0], st[1]};
                       polyset.setCorner(corners[at].first, corners[at].second, corner);
                   }) &&
           forEach(looks.polygonNormalAt, looks.polygonNormals, 3, polygons,
                   [&](int32_t at, const double* n) {
                       // Polygon extras are changed in the same way, because a polygon can have
                       // both a normal and a texture.
                       PS_PolygonExtras own = polyset.extras(at);
                       own.normal = {n[0], n[1], n[2]};
                       polyset.setExtras(at, own);
                   }) &&
           forEach(looks.textureAt, looks.textures, 6, polygons, [&](int32_t at, const int32_t* t) {
               PS_PolygonExtras own = polyset.extras(at);
               own.hasTexture = t[0];
               own.textureIndex = static_cast<uint16_t>(t[1]);
               own.textureOther1 = static_cast<uint16_t>(t[2]);
               own.textureOther2 = static_cast<uint16_t>(t[3]);
               own.textureRotation = t[4], own.textureFlip = t[5];
               polyset.setExtras(at, own);
           });
}

void readPolyset(hpfReadInterface& read) {
    auto* polyset = new PS_Polyset;
    // From here on each rejection can simply return: the polyset has been handed over with the
    // function that frees it.
    read.io.defineReference<freePolyset>(polyset);
    std::vector<double> positions;
    std::vector<float> normals, sts;
    std::vector<int32_t> sizes, corners;
    read.io(polyset->clockwise, polyset->normalsFrozen, polyset->hasST, polyset->drawModes);
    read.io(positions, normals, sts, sizes, corners);
    const size_t count = positions.size() / 3;
    // The lists must agree on the number of vertices: two of them have 6 coordinates, 6 normal
    // components and 4 sts.
    if (normals.size() != 3 * count || sts.size() != 2 * count) return read.io.rejectPacket();
    for (size_t i = 0; i < count; ++i) {
        polyset->newVertex(positions[3 * i], positions[3 * i + 1], positions[3 * i + 2]);
        // Vertices are numbered as they are made, so the one just added is number i. Corners,
        // colours and hangers further on all rely on these numbers.
        PS_Polyset::Vertex& vertex = *polyset->getVertexPtr(static_cast<int>(i));
        std::copy_n(&normals[3 * i], 3, vertex.normal);
        std::copy_n(&sts[2 * i], 2, vertex.st);
    }
    size_t at = 0;
    // Corners of all polygons stand in one list, and the sizes cut it up. Sizes 4 and 3 take
    // corners 0 to 3 and then 4 to 6.
    for (const int32_t size : sizes) {
        const int polygon = polyset->newPolygon();
        // The end is checked before each corner is taken, so sizes that add up to more than the
        // list has lead to a rejection. So does a corner that appendVertex refuses.
        for (int32_t k = 0; k < size; ++k)
            if (at == corners.size() || !polyset->appendVertex(polygon, corners[at++]))
                return read.io.rejectPacket();
    }
    read.io.chunk();
    // Colours, hangers and own looks go by the numbers of vertices, polygons and corners, so they
    // can't be read before the loops above have made these.
    readLook(read, polyset);
    readHangers(read, polyset->hangers);
    readElementHangers(read, polyset, &PS_Polyset::vertexRecord);
    readElementHangers(read, polyset, &PS_Polyset::polygonRecord);
    read.io.chunk();
    OwnLooks looks;
    looks.fields(read.io);
    // A packet whose places don't fit is rejected as a whole, even if some looks were given
    // already.
    if (!giveOwnLooks(looks, *polyset)) read.io.rejectPacket();
}
const hpfPacketKind polysets("qx.ht.psPolyset", readPolyset);

void writeLook(hpfWriteInterface& out, const PS_Polyset& polyset) {
    std::vector<int32_t> coloured, frozen;
    std::vector<float> colours;
    for (int i = 0; i < polyset.numVertices(); ++i) {
        const PS_Polyset::Vertex& vertex = *polyset.getVertexPtr(i);
        // Asked before the colour, because a vertex can have a frozen normal without having a
        // colour.
        if (vertex.normalFrozen) frozen.push_back(i);
        if (!vertex.hasColour) continue;
        coloured.push_back(i);
        colours.insert(colours.end(), vertex.colour, vertex.colour + 4);
    }
    out.io(coloured, colours, frozen);
}

template <class Element>
void writeElementHangers(hpfWriteInterface& out, const PS_Elements<Element>& records) {
    // Records without hangers are passed over. The others go by their index, which the reader
    // looks up through vertexRecord or polygonRecord.
    records.forEach([&](const Element* element) {
        if (!element->hangers) return;
        out.io(true, element->index);
        writeHangers(out, element->hangers);
    });
    out.io(false);
}

const hpfHangerKind evaluated(
    EVALUATED_POLYGONS_HANGER,
    [](hpfWriteInterface& out, const void* data) { out.io(*static_cast<const EvaluatedPolygons*>(data)); },
    [](hpfReadInterface& read) -> void* {
        EvaluatedPolygons polygons;
        read.io(polygons);
        // Unsound polygons give null, so the hanger gets no data. The record is made only after
        // this check, so there is nothing to free on the way out.
        if (!polygons.isSound()) return nullptr;
        auto* const kept = qx::newRecord<EvaluatedPolygons>();
        *kept = std::move(polygons);
        return kept;
    });

void writePolyset(hpfWriteInterface& out, const PS_Polyset& polyset) {
    std::vector<double> positions;
    std::vector<float> normals, sts;
    std::vector<int32_t> sizes, corners;
    // Vertices are written in the order of their numbers without naming them; the reader gets the
    // same numbers by making them in that order.
    for (int i = 0; i < polyset.numVertices(); ++i) {
        const PS_Polyset::Vertex& vertex = *polyset.getVertexPtr(i);
        positions.insert(positions.end(), vertex.position, vertex.position + 3);
        normals.insert(normals.end(), vertex.normal, vertex.normal + 3);
        sts.insert(sts.end(), vertex.st, vertex.st + 2);
    }
    for (int i = 0; i < polyset.numPolygons(); ++i) {
        const auto polygon = polyset.polygon(i);
        // The size is kept beside the corners, as the flat list alone doesn't show where a polygon
        // ends.
        sizes.push_back(static_cast<int32_t>(polygon.size()));
        corners.insert(corners.end(), polygon.begin(), polygon.end());
    }
    out.io.startPacket(polysets.name, &polyset);
    out.io(polyset.clockwise, polyset.normalsFrozen, polyset.hasST, polyset.drawModes);
    out.io(positions, normals, sts, sizes, corners);
    // The chunks must stand at the same places as in readPolyset: one in front of the colours and
    // hangers, another in front of the own looks.
    out.io.chunk();
    writeLook(out, polyset);
    writeHangers(out, polyset.hangers);
    writeElementHangers(out, polyset.vertexRecords());
    writeElementHangers(out, polyset.polygonRecords());
    out.io.chunk();
    ownLooksOf(polyset).fields(out.io);
    out.io.endPacket();
}

// ---- On nodes, which hold a pair of them

void freePair(MeshPair* pair) {
    // A pair owns both shapes, and either can be null. Deleting the pair alone wouldn't free them.
    if (pair->mesh) MO_meshFree(pair->mesh);
    if (pair->polyset) freePolyset(pair->polyset);
    delete pair;
}
void readPair(hpfReadInterface& read) {
    auto* pair = new MeshPair;
    // The pair is handed over while it is still empty, with freePair to free it, so whatever it
    // takes below goes with it.
    read.io.defineReference<freePair>(pair);
    // Takes the mesh over instead of just pointing to it, since freePair will free it. The polyset
    // is taken in the same way.
    pair->mesh = read.io.takeReference<MO_Mesh>();
    pair->polyset = read.io.takeReference<PS_Polyset>();
}
const hpfPacketKind pairs("qx.ht.polygons", readPair);

void writePolygons(hpfWriteInterface& out, Dag_node* node) {
    const MO_Mesh* mesh = DAG_get_mesh(node);
    const PS_Polyset* polyset = DAG_get_polyset(node);
    if (mesh) {
        // The mesh and the polyset go out in packets of their own before the pair, which refers to
        // them.
        out.io.startPacket(meshes.name, mesh);
        out.io(mesh->drawFlags, mesh->flatShaded, mesh->mesh);
        out.io.endPacket();
    }
    if (polyset) writePolyset(out, *polyset);
    // The packet stands for node->down, the same pointer that writeNode refers to behind it. That
    // is how the node finds its pair again.
    out.io.startPacket(pairs.name, node->down);
    // Either shape may be missing. The reference is written all the same, because readPair takes
    // two of them.
    out.io.writeReference(mesh);
    out.io.writeReference(polyset);
    out.io.endPacket();
}

const hpfNodeContents polygonNodes({DAG_POLYSET}, writePolygons,
                                   [](hpfReadInterface& read, Dag_node*) -> void* {
                                       auto* pair = read.io.takeReference<MeshPair>();
                                       // A pair with at least one shape is passed on, and so is
                                       // null when there was no pair.
                                       if (!pair || pair->mesh || pair->polyset) return pair;
                                       // An empty pair has been taken over and is of no use to the
                                       // node, so it is deleted here. The null then has
                                       // readContents make the node an empty group.
                                       delete pair;
                                       return nullptr;
                                   });

}  // namespace

// Subdivision bodies: cages, and which surfaces show which of their faces. They stand behind the scene graph.
#include <algorithm>
#include <cmath>

#include "bodies/limit_surface.h"
#include "bodies/subdiv.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/node.h"
#include "universe/universe.h"

using qxDMD::Subdiv;
using qxDMD::SubdivDrawInfo;
using qxDMD::SubdivFace;
using qxDMD::SubdivPatch;
using qxDMD::SubdivSymmetry;

template <class Io>
void fields(Io& io, SubdivSymmetry& s) {
    io("on", s.isOn);
    io("distance", s.distance, AtLeast(0.));
    io("layer", s.layer);
}

namespace {

/// The numbers of vertices, edges and faces stay: others know parts of the cage by them.
struct StoredCage {
    std::vector<int32_t> vertices;  ///< their numbers
    std::vector<double> places;
    std::vector<int32_t> faces, sides;
    std::vector<int32_t> corners, edges;  ///< of one face after the other
    std::vector<int32_t> creased;
    std::vector<float> sharpness;
    std::vector<int32_t>
        shaped;  ///< edges that are drawn in another way than the cage has them, and how: two numbers for each
    std::vector<float> shapes;
};
template <class Io>
void fields(Io& io, StoredCage& c) {
    io("vertices", c.vertices);
    io("places", c.places);
    io("faces", c.faces);
    io("sides", c.sides);
    io("corners", c.corners);
    io("edges", c.edges);
    io("creased", c.creased);
    io("sharpness", c.sharpness);
    io("shaped", c.shaped);
    io("shapes", c.shapes);
}

StoredCage storedForm(const Subdiv::Cage& cage) {
    StoredCage stored;
    cage.eachVertex([&](int32_t v) {
        stored.vertices.push_back(v);
        for (int i = 0; i < 3; ++i) stored.places.push_back(cage.vertex(v)[i]);
    });
    cage.eachFace([&](int32_t f) {
        stored.faces.push_back(f);
        stored.sides.push_back(cage.sideCount(f));
        cage.eachSide(f, [&](int32_t e) {
            stored.corners.push_back(cage.from(e));
            stored.edges.push_back(e);
            if (const qxDGD::CreaseShape& shape = cage.edge(e).shape; shape.isGiven) {
                stored.shaped.push_back(e);
                stored.shapes.insert(stored.shapes.end(), {shape.second, shape.first});
            }
            if (cage.edge(e) == 0) return;
            stored.creased.push_back(e);
            stored.sharpness.push_back(cage.edge(e));
        });
    });
    return stored;
}

/// An empty cage for what is none.
Subdiv::Cage cageFrom(const StoredCage& stored) {
    // Edits leave gaps between the numbers, but no deserts.
    const size_t most = 64 * (stored.edges.size() + 16'384);
    const auto isUsual = [&](int32_t number) { return number >= 0 && size_t(number) < most; };
    for (const auto* numbers : {&stored.vertices, &stored.faces, &stored.edges})
        if (!std::ranges::all_of(*numbers, isUsual)) return {};
    if (!std::ranges::all_of(stored.places, [](double x) { return std::isfinite(x); })) return {};
    if (stored.places.size() != 3 * stored.vertices.size() || stored.sides.size() != stored.faces.size())
        return {};
    if (stored.edges.size() != stored.corners.size() || stored.creased.size() != stored.sharpness.size())
        return {};

    Subdiv::Cage cage;
    for (size_t i = 0; i < stored.vertices.size(); ++i)
        if (!cage.restoreVertex(stored.vertices[i], qxLinear::Point(&stored.places[3 * i]))) return {};
    size_t first = 0;
    for (size_t i = 0; i < stored.faces.size(); ++i) {
        const int32_t sides = stored.sides[i];
        if (sides < 3 || size_t(sides) > stored.edges.size() - first) return {};
        if (!cage.restoreFace(stored.faces[i], {&stored.corners[first], size_t(sides)},
                              {&stored.edges[first], size_t(sides)}))
            return {};
        first += size_t(sides);
    }
    for (size_t i = 0; i < stored.creased.size(); ++i) {
        const int32_t e = stored.creased[i];
        if (!cage.hasEdge(e) || !(stored.sharpness[i] >= 0)) return {};
        cage.editEdge(e) = stored.sharpness[i];
        if (cage.twin(e) != qxGeom::kNone) cage.editEdge(cage.twin(e)) = stored.sharpness[i];
    }
    if (stored.shapes.size() != 2 * stored.shaped.size()) return {};
    for (size_t i = 0; i < stored.shaped.size(); ++i) {
        const float second = stored.shapes[2 * i], first = stored.shapes[2 * i + 1];
        if (!cage.hasEdge(stored.shaped[i]) || !std::isfinite(second) || !std::isfinite(first)) return {};
        cage.editEdge(stored.shaped[i]).shape = {true, second, first};
    }
    bool isSurface = true;
    cage.eachVertex([&](int32_t v) { isSurface = isSurface && cage.fans(v).size() <= 1; });
    return isSurface ? cage : Subdiv::Cage();
}

void readBody(hpfReadInterface& read) {
    auto* node = read.io.getReference<Dag_node>();
    bool isDependent = false;
    SubdivSymmetry symmetry;
    StoredCage stored;
    bool showsHull = false, showsVertices = false, isStale = false;
    read.io(isDependent, symmetry, showsHull, showsVertices, isStale, stored);
    std::vector<Subdiv::Standing> faces;
    std::vector<Dag_node*> edited;
    while (read.io.getBool()) {
        Subdiv::Standing& face = faces.emplace_back();
        read.io(face.face);
        face.node = read.io.getReference<Dag_node>();
        while (read.io.getBool()) {
            face.patches.push_back(read.io.getReference<Dag_node>());
            if (read.io.getBool()) edited.push_back(face.patches.back());
        }
    }
    Subdiv::Cage cage = cageFrom(stored);
    if (!node || !DAG_is_group_type(node) || Subdiv::get(node) || !cage.faceCount()) return;
    Subdiv* body = Subdiv::restore(node, std::move(cage), symmetry, std::move(faces));
    body->setDependent(isDependent);
    if (isStale) body->getLimitSurface().startAfresh();
    for (const Dag_node* patch : edited)
        if (SubdivPatch* attribute = SubdivPatch::get(patch)) attribute->mayBeEdited = true;
    SubdivDrawInfo* info = SubdivDrawInfo::get(node);
    info->setFlags(uint16_t((showsHull ? SubdivDrawInfo::kHull : 0) |
                            (showsVertices ? SubdivDrawInfo::kControlVertices : 0)));
}
const hpfPacketKind kind("qx.ht.subdiv.body_attribute", readBody);

void writeBody(hpfWriteInterface& out, const Dag_node* node, const Subdiv& body) {
    const SubdivDrawInfo* info = SubdivDrawInfo::get(node);
    out.io.startPacket(kind.name, &body);
    out.io.writeReference(node);
    out.io(body.isDependent(), body.symmetry(), info && info->testFlag(SubdivDrawInfo::kHull),
           info && info->testFlag(SubdivDrawInfo::kControlVertices), body.getLimitSurface().isStale(),
           storedForm(body.getControlCage()));
    body.eachFace([&](const SubdivFace& face) {
        if (!out.stores(face.node)) return;
        out.io(true, face.id);
        out.io.writeReference(face.node);
        for (const Dag_node* patch : face.patches) {
            out.io(true);
            out.io.writeReference(patch);
            const bool isEdited = SubdivPatch::get(patch)->mayBeEdited;
            out.io(isEdited && body.getLimitSurface().isPatchModified(patch));
        }
        out.io(false);
    });
    out.io(false);
    out.io.endPacket();
}

}  // namespace

void hpfStoreSubdivs(hpfWriteInterface& out, VO_Universe& universe) {
    DAG_for_each_behind(universe.world, [&](const Dag_node* node) {
        const Subdiv* body = out.stores(node) ? Subdiv::get(node) : nullptr;
        if (body && body->getControlCage().faceCount()) writeBody(out, node, *body);
    });
}

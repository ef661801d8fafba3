// Patchworks that keep their layout themselves. Those of subdivision bodies follow from the cage.
#include "bodies/patchworks.h"

#include <algorithm>
#include <cmath>

#include "bodies/subdiv.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using qxDMD::MultiSurface;
using qxDMD::MultiSurfaceTopology;
using qxDMD::PatchMesh;
using qxDMD::PatchSide;

namespace qxDMD {
/// Without names, which would repair what is no number: the reader leaves such a patch out.
template <class Io>
void fields(Io& io, PatchSide& s) {
    io(s.start, s.end, s.boundary);
}
}  // namespace qxDMD

namespace {

/// One face after the other. What doesn't fit together stays out.
void readPatchwork(hpfReadInterface& read) {
    // An unknown node isn't a reason to stop yet; that is decided after the faces, together with
    // whether the node has a patchwork already.
    auto* node = read.io.getReference<Dag_node>();
    PatchMesh mesh;
    std::vector<Dag_node*> modified;
    std::unordered_map<int32_t, int32_t> numbers;  // no more vertices than there are corners
    while (read.io.getBool()) {
        auto* patch = read.io.getReference<Dag_node>();
        std::vector<int32_t> corners;
        std::vector<PatchSide> sides;
        bool isModified = false;
        read.io(isModified, corners, sides);
        const auto isGood = [](const PatchSide& side) {
            return std::isfinite(side.start) && std::isfinite(side.end) && side.boundary >= 0 &&
                   side.boundary < 4;
        };
        // All fields of the face are read by now, so leaving it out doesn't disturb the next one.
        // A patch needs a surface, mustn't belong to a patchwork already, and must have one side
        // for each corner. Infinite or undefined parameters and boundaries outside 0 to 3 are
        // refused.
        if (!DAG_get_zq_surface(patch) || qxDMD::MultiSurfacePatch::find(patch) ||
            corners.size() != sides.size() || !std::ranges::all_of(sides, isGood))
            continue;
        for (int32_t& v : corners) {
            // Numbers in the file may have gaps, so vertices are numbered anew as they turn up. In
            // a mesh whose numbers start at 0, corners 40, 7, 40 become 0, 1, 0. The map lives
            // across faces, which is how neighbours come to share vertices.
            const auto [at, isNew] = numbers.try_emplace(v, mesh.vertexEnd());
            if (isNew) mesh.addVertex();
            v = at->second;
        }
        const int32_t f = mesh.addFace(corners, patch);
        if (f == qxGeom::kNone) continue;
        auto side = sides.begin();
        // The sides are handed out in the order of eachSide, which is also the order in which
        // writePatchwork collected them. That there are as many as corners has been checked above.
        mesh.eachSide(f, [&](int32_t e) { mesh.editEdge(e) = *side++; });
        if (isModified) modified.push_back(patch);
    }
    if (!node || MultiSurface::find(node)) return;
    auto* whole = new MultiSurface;
    DAG_get_DagNode(node)->addAttribute(qxDMD::Owned<qxDMD::DagNodeAttribute>(whole));
    MultiSurfaceTopology topology(std::move(mesh));
    // The topology has taken the mesh over by now, and the marks belong to the topology, so they
    // had to wait in a list.
    for (const Dag_node* patch : modified) topology.markPatchModified(patch);
    whole->setTopology(std::move(topology));
}
const hpfPacketKind kind("qx.ht.multisurface.jan2022", readPatchwork);

void writePatchwork(hpfWriteInterface& out, const Dag_node* node, const MultiSurface& whole) {
    const MultiSurfaceTopology& topology = whole.getTopology();
    const PatchMesh& mesh = topology.mesh();
    out.io.startPacket(kind.name, &whole);
    out.io.writeReference(node);
    mesh.eachFace([&](int32_t f) {
        // Faces whose patch isn't stored stay out. The corners of the others keep their numbers,
        // and the reader closes the gaps.
        if (!out.stores(mesh.face(f))) return;
        std::vector<PatchSide> sides;
        mesh.eachSide(f, [&](int32_t e) { sides.push_back(mesh.edge(e)); });
        out.io(true);
        out.io.writeReference(mesh.face(f));
        out.io(topology.isPatchModified(mesh.face(f)), mesh.corners(f), sides);
    });
    // Ends the reader's loop, which takes a true in front of each face.
    out.io(false);
    out.io.endPacket();
}

// ---- Trims of the whole, also of subdivision bodies

void readTrims(hpfReadInterface& read) {
    auto* node = read.io.getReference<Dag_node>();
    qxDMD::MsfTrimInfo trims;
    read.io(trims.currentStage);
    for (size_t count = read.io.getCount(); count > 0; --count) {
        qxDMD::MsfTrimStage& stage = trims.stages.emplace_back();
        read.io(stage.side, stage.pickPoints);
        for (size_t patches = read.io.getCount(); patches > 0; --patches) {
            auto* patch = read.io.getReference<Dag_node>();
            int32_t number = -1;
            bool isAway = false;  // the patch knows it, too
            read.io(number, isAway);
            // An unknown patch or a negative number drops this entry alone. The stage itself
            // stays, so that the current stage and the order of the others still hold.
            if (patch && number >= 0) stage.stageMap[patch] = number;
        }
    }
    // Trims need a patchwork on the node to go to; without one they are read and dropped. That is
    // why hpfStorePatchworks writes the patchwork before its trims.
    if (MultiSurface* whole = MultiSurface::find(node)) whole->setTrimInfo(std::move(trims));
}
const hpfPacketKind trimKind("qx.ht.multisurface.triminfo", readTrims);

void writeTrims(hpfWriteInterface& out, const Dag_node* node, const MultiSurface& whole) {
    const qxDMD::MsfTrimInfo& trims = whole.getTrimInfo();
    out.io.startPacket(trimKind.name, &trims);
    out.io.writeReference(node);
    out.io(trims.currentStage, uint64_t(trims.stages.size()));
    for (const qxDMD::MsfTrimStage& stage : trims.stages) {
        // The count stands in front of the entries, so the patches are collected first. They
        // follow the order of getPatchNodes, not that of the map, and those the file doesn't store
        // are left out.
        std::vector<Dag_node*> patches;
        for (Dag_node* patch : whole.getPatchNodes())
            if (out.stores(patch) && stage.stageMap.contains(patch)) patches.push_back(patch);
        out.io(stage.side, stage.pickPoints, uint64_t(patches.size()));
        for (Dag_node* patch : patches) {
            const int32_t number = stage.stageMap.at(patch);
            out.io.writeReference(patch);
            // Numbers start at 0, while the question is about the stage after it: a patch with
            // number 2 is asked about stage 3.
            out.io(number, qxDMD::MultiSurfacePatch::isTrimmedAwayAtStage(patch, number + 1));
        }
    }
    out.io.endPacket();
}

}  // namespace

void hpfStorePatchworks(hpfWriteInterface& out, VO_Universe& universe) {
    DAG_for_each_behind(universe.world, [&](const Dag_node* node) {
        const MultiSurface* whole = out.stores(node) ? MultiSurface::find(node) : nullptr;
        // The two packets are independent: a subdivision body writes no patchwork here but can
        // still have trims.
        if (whole && !qxDMD::Subdiv::get(node)) writePatchwork(out, node, *whole);
        if (whole && !whole->getTrimInfo().stages.empty()) writeTrims(out, node, *whole);
    });
}

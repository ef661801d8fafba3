#include "files/stl/scene.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <span>
#include <unordered_map>
#include <vector>

#include "application/tolerances.h"
#include "base/os/tasks.h"
#include "bodies/patchworks.h"
#include "files/native/entry.h"
#include "files/native/packet_file.h"
#include "files/stl/outer_sides.h"
#include "files/stl/writer.h"
#include "files/translation/left_out.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/world_copies.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace qxDMA {

namespace {

bool isFlat(const Dag_node* node) {
    return DAG_get_type(node) == DAG_FACE;
}
bool hasTriangles(const Dag_node* node) {
    return isFlat(node) || MO_shown_geometry(node) || DAG_get_mesh(node) || DAG_get_polyset(node);
}

qxGeom::CompactMesh polygonsOf(const DagNodeInstance& instance) {
    qxGeom::CompactMesh mesh = trianglesSeen(instance.node());
    meshTransform(mesh, instance.worldMatrixFlt());
    return mesh;
}

/// Face nodes have outlines alone. Null where these bound nothing.
std::shared_ptr<const zq_shell> newFlatShell(const DagNodeInstance& instance) {
    std::vector<zq_face*> faces;
    MO_copy_world_faces(instance, faces);
    zq_face* ring = nullptr;
    for (zq_face* face : faces) zq_join_ring(ring, face);
    return ring ? ZqOwned<zq_shell>(zq_sh_face(ring)) : nullptr;
}

/// Where the patchwork stands that the node is a patch of; where that is none, the node itself.
DagNodeInstance wholeOf(const DagNodeInstance& instance) {
    const auto* patch = qxDMD::MultiSurfacePatch::find(instance.node());
    const qxDMD::MultiSurface* owner = patch ? patch->owner() : nullptr;
    if (!owner) return instance;
    DagNodeInstance whole = instance;
    while (whole.isValid() && whole.node() != owner->dagNode()) whole = whole.parent();
    return whole.isValid() ? whole : instance;
}

/// Some of the faces that a node shows at one place, by their numbers there.
struct SomeFaces {
    DagNodeInstance place;
    std::vector<char> isIn;
};

/// What is to be written, with the node that says its name to users.
struct Piece {
    const Dag_node* node;
    StlBody body;
    qxGeom::CompactMesh mesh = {};
    bool isDone = false;
    std::vector<SomeFaces> joined = {};  ///< where it is made of several nodes
};

void addFaces(std::vector<Piece>& pieces, const Dag_node* node, const std::vector<zq_face*>& faces,
              double tolerance) {
    for (auto& shell : nurbs::stitched(faces, get_max_continuity_gap()))
        pieces.push_back({node, {std::shared_ptr<const zq_shell>(std::move(shell)), tolerance}});
}

/// Those that are in, or the others.
void addFaces(std::vector<Piece>& pieces, const SomeFaces& some, bool areIn, double tolerance) {
    std::vector<zq_face*> faces;
    MO_copy_world_faces(some.place, faces);
    for (size_t k = 0; k < faces.size(); ++k)
        if (static_cast<bool>(some.isIn[k]) != areIn) zq_delete(&faces[k]);
    std::erase(faces, nullptr);
    addFaces(pieces, some.place.node(), faces, tolerance);
}

/// The patches of a body are one: apart, their edges would be divided differently and leave slits.
void addPatches(std::vector<Piece>& pieces, std::span<const DagNodeInstance> patches, double tolerance) {
    std::vector<zq_face*> faces;
    for (const DagNodeInstance& patch : patches) MO_copy_world_faces(patch, faces);
    addFaces(pieces, patches[0].node(), faces, tolerance);
}

/// Which piece has a face, its number there, and the side that users see.
struct PieceFace {
    size_t piece, face;
    bool isFlipped;
};

/// Surfaces that hang together are one: apart, they would leave slits, and show sides of their own. Regions of a surface that hang
/// together with no other stay pieces.
void joinNeighbours(std::vector<Piece>& pieces, const std::vector<DagNodeInstance>& places,
                    double tolerance) {
    std::vector<zq_face*> faces;
    std::unordered_map<const zq_face*, PieceFace> originOf;
    std::vector<SomeFaces> taken;  // of each piece
    for (size_t i = 0; i < pieces.size(); ++i) {
        taken.push_back({places[i], {}});
        const zq_shell* const shell = DAG_get_zq_shell(pieces[i].node);
        if (!pieces[i].body.geometry || (shell && shell->closed)) continue;
        const size_t first = faces.size();
        MO_copy_world_faces(places[i], faces);
        taken[i].isIn.resize(faces.size() - first, 1);  // also of splinters, which are in no shell
        for (size_t k = first; k < faces.size(); ++k)
            originOf[faces[k]] = {i, k - first, faces[k]->flipNormal != 0};
    }
    std::vector<Piece> made;
    for (auto& shell : nurbs::stitched(faces, get_max_continuity_gap())) {
        std::map<size_t, SomeFaces> members;
        int turned = 0;
        zq_for_ring(shell->first, [&](const zq_face* face) {
            const PieceFace& its = originOf[face];
            SomeFaces& some = members.try_emplace(its.piece, taken[its.piece].place).first->second;
            some.isIn.resize(taken[its.piece].isIn.size());
            some.isIn[its.face] = 1;
            turned += its.isFlipped == (face->flipNormal != 0) ? -1 : 1;
        });
        if (members.size() == 1) {
            const auto& [number, some] = *members.begin();
            for (size_t k = 0; k < some.isIn.size(); ++k) taken[number].isIn[k] &= !some.isIn[k];
            continue;
        }
        Piece& piece =
            made.emplace_back(Piece{pieces[members.begin()->first].node,
                                    {std::shared_ptr<const zq_shell>(std::move(shell)), tolerance}});
        piece.body.isTurned = turned > 0;
        for (auto& [number, some] : members) piece.joined.push_back(std::move(some));
    }
    const auto isJoined = [&](size_t piece) { return std::ranges::count(taken[piece].isIn, 1) != 0; };
    for (size_t i = 0; i < pieces.size(); ++i)
        if (isJoined(i)) addFaces(made, taken[i], false, tolerance);
    std::erase_if(pieces, [&](const Piece& piece) { return isJoined(&piece - pieces.data()); });
    std::ranges::move(made, std::back_inserter(pieces));
}

/// Those that don't fit together are written each for itself.
void takeApart(std::vector<Piece>& pieces, double tolerance) {
    std::vector<Piece> parts;
    for (const Piece& piece : pieces)
        if (!piece.isDone)
            for (const SomeFaces& some : piece.joined) addFaces(parts, some, true, tolerance);
    std::erase_if(pieces, [](const Piece& piece) { return !piece.isDone && !piece.joined.empty(); });
    qxUtil::parallelFor(parts.size(), 1,
                        [&](size_t i) { parts[i].isDone = parts[i].body.tessellate(parts[i].mesh); });
    std::ranges::move(parts, std::back_inserter(pieces));
}

std::vector<Piece> piecesOf(const std::vector<DagNodeInstance>& shown, double tolerance) {
    std::vector<std::pair<DagNodeInstance, std::vector<DagNodeInstance>>> wholes;
    std::unordered_multimap<const Dag_node*, size_t> known;
    std::vector<Piece> pieces;
    std::vector<DagNodeInstance> places;
    for (const DagNodeInstance& each : shown) {
        if (isFlat(each.node())) {
            if (auto shell = newFlatShell(each)) {
                pieces.push_back({each.node(), {std::move(shell), tolerance}});
                places.push_back(each);
            }
            continue;
        }
        const DagNodeInstance whole = wholeOf(each);
        if (whole == each) {
            Piece& piece = pieces.emplace_back(Piece{each.node(), {each, tolerance}});
            places.push_back(each);
            if (!piece.body.geometry) piece.mesh = polygonsOf(each);
            continue;
        }
        const auto [from, to] = known.equal_range(whole.node());
        const auto its =
            std::find_if(from, to, [&](const auto& number) { return wholes[number.second].first == whole; });
        if (its != to) {
            wholes[its->second].second.push_back(each);
            continue;
        }
        known.emplace(whole.node(), wholes.size());
        wholes.push_back({whole, {each}});
    }
    joinNeighbours(pieces, places, tolerance);
    for (const auto& [whole, patches] : wholes) addPatches(pieces, patches, tolerance);
    return pieces;
}

/// Wherever a node appears: in both halves of a symmetric layer, and below each instance of its group.
std::vector<DagNodeInstance> shownBelow(Dag_node* top) {
    std::vector<DagNodeInstance> shown = MO_shown_appearances(nullptr, hasTriangles);
    if (!top) return shown;
    std::erase_if(shown, [=](DagNodeInstance place) {
        while (place.isValid() && place.node() != top) place = place.parent();
        return !place.isValid();
    });
    return shown.empty() ? MO_shown_appearances(top, hasTriangles) : shown;  // it may lie in a hidden group
}

}  // namespace

StlOutcome writeStlScene(Dag_node* top, const std::string& path, const StlSceneOptions& options) {
    if (!VO_getWorld()) return StlOutcome::Nothing;
    if (!top) tellWhatIsLeftOut();
    std::vector<Piece> pieces = piecesOf(shownBelow(top), options.tolerance);
    if (pieces.empty()) {
        api_error_printf("Nothing with triangles can be seen. Nothing saved.");
        return StlOutcome::Nothing;
    }

    constexpr size_t kAtOnce = 256;  // between two reports
    for (size_t from = 0; from < pieces.size(); from += kAtOnce) {
        const size_t count = std::min(kAtOnce, pieces.size() - from);
        qxUtil::parallelFor(count, 1, [&](size_t k) {
            Piece& piece = pieces[from + k];
            piece.isDone = !piece.body.geometry || piece.body.tessellate(piece.mesh);
        });
        const int percent = static_cast<int>((from + count) * 100 / pieces.size());
        if (options.progress && !options.progress(percent)) return StlOutcome::Stopped;
    }
    takeApart(pieces, options.tolerance);
    std::vector<qxGeom::CompactMesh*> bodies;
    for (Piece& piece : pieces)
        if (piece.isDone && !piece.body.isSheet()) bodies.push_back(&piece.mesh);
    turnOuterSidesOut(bodies);

    bool allDone = true;
    std::vector<qxGeom::CompactMesh> meshes;
    for (Piece& piece : pieces) {
        meshes.push_back(std::move(piece.mesh));
        if (piece.isDone) continue;
        allDone = false;
        api_error_printf("%s can't be tessellated. Nothing saved.", piece.node->name.c_str());
    }
    if (!allDone) return StlOutcome::NotTessellated;
    if (writeStl(meshes, path, options.scale, options.text)) return StlOutcome::Written;
    hpf_reportUnstored(path, hpfNotOpened);
    return StlOutcome::NotWritten;
}

}  // namespace qxDMA

#include "files/stl/scene.h"

#include <algorithm>
#include <iterator>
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
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/world_copies.h"
#include "meshes/polyset.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace qxDMA {

namespace {

bool hasTriangles(const Dag_node* node) {
    return MO_shown_geometry(node) || DAG_get_mesh(node) || DAG_get_polyset(node);
}

qxGeom::CompactMesh polygonsOf(const DagNodeInstance& instance) {
    const Dag_node* node = instance.node();
    qxGeom::CompactMesh mesh =
        DAG_get_mesh(node) ? DAG_get_mesh(node)->mesh : DAG_get_polyset(node)->toMesh();
    meshTransform(mesh, instance.worldMatrixFlt());
    return mesh;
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

/// What is to be written, with the node that says its name to users.
struct Piece {
    const Dag_node* node;
    StlBody body;
    qxGeom::CompactMesh mesh = {};
    bool isDone = false;
};

void addFaces(std::vector<Piece>& pieces, const Dag_node* node, const std::vector<zq_face*>& faces,
              double tolerance) {
    for (auto& shell : nurbs::stitched(faces, get_max_continuity_gap()))
        pieces.push_back({node, {std::shared_ptr<const zq_shell>(std::move(shell)), tolerance}});
}

/// The patches of a body are one: apart, their edges would be divided differently and leave slits.
void addPatches(std::vector<Piece>& pieces, std::span<const DagNodeInstance> patches, double tolerance) {
    std::vector<zq_face*> faces;
    for (const DagNodeInstance& patch : patches) MO_copy_world_faces(patch, faces);
    addFaces(pieces, patches[0].node(), faces, tolerance);
}

/// Which piece has a face, and its number there.
struct PieceFace {
    size_t piece, face;
};

/// Surfaces that enclose a body together are one: apart, each would show a side of its own. Regions of a surface that are no part of the
/// body stay pieces.
void joinClosed(std::vector<Piece>& pieces, const std::vector<DagNodeInstance>& places, double tolerance) {
    std::vector<zq_face*> faces;
    std::unordered_map<const zq_face*, PieceFace> originOf;
    std::vector<std::vector<char>> isIn(pieces.size());  // for each face of each piece
    for (size_t i = 0; i < pieces.size(); ++i) {
        const zq_shell* const shell = DAG_get_zq_shell(pieces[i].node);
        if (!pieces[i].body.geometry || (shell && shell->closed)) continue;
        const size_t first = faces.size();
        MO_copy_world_faces(places[i], faces);
        isIn[i].resize(faces.size() - first);
        for (size_t k = first; k < faces.size(); ++k) originOf[faces[k]] = {i, k - first};
    }
    std::vector<Piece> made;
    for (auto& shell : nurbs::stitched(faces, get_max_continuity_gap())) {
        if (!shell->closed) continue;
        std::vector<PieceFace> members;
        zq_for_ring(shell->first, [&](const zq_face* face) { members.push_back(originOf[face]); });
        const size_t first = members[0].piece;
        if (std::ranges::all_of(members, [&](const PieceFace& its) { return its.piece == first; })) continue;
        Piece body{pieces[first].node, {std::shared_ptr<const zq_shell>(std::move(shell)), tolerance}};
        if (!body.body.tessellate(body.mesh)) continue;
        body.isDone = true;
        for (const auto& [piece, face] : members) isIn[piece][face] = 1;
        made.push_back(std::move(body));
    }
    const auto isJoined = [&](size_t piece) { return std::ranges::count(isIn[piece], 1) != 0; };
    for (size_t i = 0; i < pieces.size(); ++i) {
        if (!isJoined(i)) continue;
        std::vector<zq_face*> rest;
        MO_copy_world_faces(places[i], rest);
        for (size_t k = 0; k < rest.size(); ++k)
            if (isIn[i][k]) zq_delete(&rest[k]);
        std::erase(rest, nullptr);
        addFaces(made, pieces[i].node, rest, tolerance);
    }
    std::erase_if(pieces, [&](const Piece& piece) { return isJoined(&piece - pieces.data()); });
    std::ranges::move(made, std::back_inserter(pieces));
}

std::vector<Piece> piecesOf(const std::vector<DagNodeInstance>& shown, double tolerance) {
    std::vector<std::pair<DagNodeInstance, std::vector<DagNodeInstance>>> wholes;
    std::unordered_multimap<const Dag_node*, size_t> known;
    std::vector<Piece> pieces;
    std::vector<DagNodeInstance> places;
    for (const DagNodeInstance& each : shown) {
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
    joinClosed(pieces, places, tolerance);
    for (const auto& [whole, patches] : wholes) addPatches(pieces, patches, tolerance);
    return pieces;
}

}  // namespace

StlOutcome writeStlScene(Dag_node* top, const std::string& path, const StlSceneOptions& options) {
    if (!VO_getWorld()) return StlOutcome::Nothing;
    if (!top) tellWhatIsLeftOut();
    const std::vector<DagNodeInstance> shown = MO_shown_appearances(top, hasTriangles);
    if (shown.empty()) {
        api_error_printf("Nothing with triangles can be seen. Nothing saved.");
        return StlOutcome::Nothing;
    }

    std::vector<Piece> pieces = piecesOf(shown, options.tolerance);
    constexpr size_t kAtOnce = 256;  // between two reports
    for (size_t from = 0; from < pieces.size(); from += kAtOnce) {
        const size_t count = std::min(kAtOnce, pieces.size() - from);
        qxUtil::parallelFor(count, 1, [&](size_t k) {
            Piece& piece = pieces[from + k];
            piece.isDone = piece.isDone || !piece.body.geometry || piece.body.tessellate(piece.mesh);
        });
        const int percent = static_cast<int>((from + count) * 100 / pieces.size());
        if (options.progress && !options.progress(percent)) return StlOutcome::Stopped;
    }
    std::vector<qxGeom::CompactMesh*> bodies;
    for (Piece& piece : pieces)
        if (piece.isDone) bodies.push_back(&piece.mesh);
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

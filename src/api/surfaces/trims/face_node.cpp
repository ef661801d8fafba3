/*
 * Presents a scene node that holds a chain of faces, and builds, extends, shortens and converts
 * that chain. create and addFace take a face whose record is still free and hang it in the node;
 * removeFace goes the other way and leaves the caller's face on a free copy. Both normal and
 * convertToTrimmedSurface walk the chain from its first spline record by next, skip records
 * without a spline and work on copies, so the node's own curves stay as they are.
 */
#include "vorel/VoFaceNode.h"

#include <vector>

#include "api/core/guards.h"
#include "api/scene/graph.h"
#include "api/surfaces/queries.h"
#include "api/surfaces/records.h"
#include "application/tolerances.h"
#include "base/linear/matrix.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/transform.h"
#include "scene/contents_swap.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "shapes/regions/planar_face.h"
#include "universe/universe.h"
#include "vorel/VoFace.h"
#include "vorel/VoSurface.h"

VoFaceNode::VoFaceNode() = default;
VoFaceNode::~VoFaceNode() = default;

VoObjectType VoFaceNode::type() const {
    return kFaceNodeType;
}
VoObject* VoFaceNode::copyWrapper() const {
    return VoFriend::construct<VoFaceNode>(key());
}

VoStatusCode VoFaceNode::create(VoFace* face) {
    auto* record = recordOf<Spline_surface>(face);
    if (!record) return kInvalidArgument;
    // A record can hang in one node only, so a face that already has one is turned away before a
    // node is made for it.
    if (record->node) return kAlreadyCreated;
    if (!VO_getWorld()) return api::noScene();
    Dag_node* node = api::newNodeWith(record, DAG_FACE);
    // setData binds this wrapper to the new node; without it the later calls would find no
    // dagNode().
    if (!node || !setData(node)) return kNotCreated;
    DAG_get_render_info(node, true);
    return kSuccess;
}

// ---- The faces

VoStatusCode VoFaceNode::addFace(VoFace* face) {
    if (!dagNode()) return kInvalidWrapper;
    auto* record = recordOf<Spline_surface>(face);
    if (!record) return kInvalidArgument;
    if (record->node) return kAlreadyCreated;
    // Both sides must have a spline before anything is linked: 26000 tells of the face, 26001 of
    // the node.
    if (!DAG_ss_get_zq_spline(record)) return fail(26000);
    if (!DAG_get_zq_spline(dagNode())) return fail(26001);
    DAG_show_record(dagNode(), record, DAG_FACE);
    return kSuccess;
}

VoStatusCode VoFaceNode::removeFace(VoFace* face) {
    if (!dagNode()) return kInvalidWrapper;
    const auto* record = recordOf<Spline_surface>(face);
    if (!record) return kInvalidArgument;
    const zq_spline* spline = DAG_ss_get_zq_spline(record);
    if (!spline) return fail(26002);
    // Only the first face can go, and only while another follows, so the node is not left empty.
    // With faces A, B, C the call takes A and refuses B and C.
    if (record != DAG_get_spline_surface(dagNode()) || !record->next) return fail(26003);
    // The node's own face waits for an undo: what the program goes on with is another one.
    Spline_surface* alone = DAG_new_free_record(zq_copy(spline));
    // The copy has to be made before this call, because spline belongs to the record that is taken
    // out here.
    DAG_delete_spline_surface_n(dagNode(), 1);
    // The caller's face now stands for the free copy, so it stays usable and can be added to a
    // node again.
    return VoFriend::setDataOf(face, alone) ? kSuccess : kFailure;
}

VoFace* VoFaceNode::firstFace() const {
    return VoFriend::constructFace(api::recordIn(dagNode(), ZqKind::Spline));
}
// The matrix goes in and comes out through the same argument, and keeps its value where the node
// has no face.
VoFace* VoFaceNode::firstFace(VoTM& tm) const {
    VoFace* found = firstFace();
    if (found) affectedTransformationMatrix(tm, tm);
    return found;
}

// ---- All of them

VoStatusCode VoFaceNode::normal(double& x, double& y, double& z) const {
    if (!dagNode()) return kInvalidWrapper;
    // All outlines go into one curve so that they are tested together: two faces that are flat but
    // lie in different planes give kFailure. Copies are appended, since the splines of a curve are
    // linked to each other.
    const ZqOwned<zq_curve> all(zq_bld_crv(3));
    for (const Spline_surface* face = api::recordIn(dagNode(), ZqKind::Spline); face; face = face->next)
        if (const zq_spline* spline = DAG_ss_get_zq_spline(face)) zq_crv_app_bs(all.get(), zq_copy(spline));
    double normal[3];
    if (zq_q_crv_planar(all.get(), normal) < 1) return kFailure;
    x = normal[0], y = normal[1], z = normal[2];
    return kSuccess;
}

// Two lists run side by side: copies owns the splines, outlines borrows their pointers for the
// call that builds the faces. A growing copies moves the owners and not the splines, so the
// borrowed pointers hold.
VoSurface* VoFaceNode::convertToTrimmedSurface(bool worldSpace) const {
    if (!dagNode()) return nullptr;
    std::vector<ZqOwned<zq_spline>> copies;
    std::vector<const zq_spline*> outlines;
    const VoTM world = api::trueWorldMatrix(dagNode());
    for (const Spline_surface* face = api::recordIn(dagNode(), ZqKind::Spline); face; face = face->next) {
        if (!DAG_ss_get_zq_spline(face)) continue;
        copies.emplace_back(zq_copy(DAG_ss_get_zq_spline(face)));
        if (worldSpace) zq_transform(copies.back().get(), VoFriend::getMatrix(world));
        outlines.push_back(copies.back().get());
    }
    // A negative determinant means the matrix mirrors, as a scale of (-1, 1, 1) does with -1, and
    // turns the outlines round. It counts only where the matrix was applied to the copies.
    const bool isMirrored = worldSpace && qxLinear::AffineMatrix(VoFriend::getMatrix(world)).det3x3() < 0;
    ZqOwnedFaces faces = MO_new_flattened_faces(outlines, get_max_continuity_gap(), isMirrored);
    VoSurface* made = api::newTrimmedSurface(faces.get());
    // Ownership is given up only when a surface came back; otherwise faces frees what was built.
    if (made) faces.release();
    return made;
}

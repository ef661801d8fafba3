// Shells and the nodes that show them.
#include "vorel/VoShell.h"

#include <cmath>

#include "api/core/guards.h"
#include "api/look/worn.h"
#include "api/scene/graph.h"
#include "api/surfaces/queries.h"
#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/history.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUniverse.h"

VoShell::VoShell() = default;
VoShell::~VoShell() = default;

VoObjectType VoShell::type() const {
    return kShellType;
}
VoObject* VoShell::copyWrapper() const {
    return VoFriend::construct<VoShell>(key());
}

VoStatusCode VoShell::deleteObject() {
    return recordOf<Spline_surface>(this) ? VoObject::deleteObject() : kInvalidWrapper;
}

// ---- Stitching

namespace {

/// A copy of the region's face, alone. Null when there is none.
zq_face* faceOf(const VoTrimRegion* region, bool subTrim) {
    const auto* face = recordOf<zq_face>(region);
    if (!face || !face->surface) return nullptr;
    zq_face* copy = zq_copy(face);
    if (copy && subTrim && copy->outer) zq_face_sub_trim(copy);
    zq_face_join_seams(copy, get_max_continuity_gap());
    return copy;
}

/// The face lies in one of the others: they would count it twice. Those that only touch part from each other to some side.
bool isAmong(const zq_face* faces, const zq_face* face) {
    constexpr double kAlong = 1e-6, kAside = 0.1;
    const double gap = get_max_continuity_gap();
    const zq_mmbox* const extent = zq_box(face->outer);
    double u = 0, v = 0;
    if (!extent || !zq_uv_f_act(face, &u, &v, ZQ_tol_knot)) return false;
    const double du = kAside * (extent->max[0] - extent->min[0]),
                 dv = kAside * (extent->max[1] - extent->min[1]);
    bool isThere = false;
    zq_for_ring(faces, [&](const zq_face* each) {
        double uv[2];
        const auto runsAlong = [&](double atU, double atV) {
            double P[3], N[3], Q[3], M[3];
            if (zq_eval2_0normal(atU, atV, face->surface, P, N) != 0 ||
                !zq_cls_pt_srf(each->surface, P, uv) ||
                zq_eval2_0normal(uv[0], uv[1], each->surface, Q, M) != 0)
                return false;
            const double cosine = N[0] * M[0] + N[1] * M[1] + N[2] * M[2];
            return zq_v_dist(P, Q, 3) <= gap && std::abs(cosine) > 1 - kAlong;
        };
        isThere = isThere || (runsAlong(u, v) && zq_q_f_uv_act(each, uv[0], uv[1]) == 1 &&
                              (runsAlong(u - du, v) || runsAlong(u + du, v)) &&
                              (runsAlong(u, v - dv) || runsAlong(u, v + dv)));
    });
    return isThere;
}

}  // namespace

VoStatusCode VoShell::create(const VoTrimRegion* region, bool subTrim) {
    if (!VoUniverse::isInitialized() || !VO_getWorld()) return api::noScene();
    if (!VoFriend::isValid(region)) return kInvalidArgument;
    zq_face* face = faceOf(region, subTrim);
    if (!face) return kFailure;
    Dag_node* node = DAG_new_shell_node(zq_sh_face(face), "shell");
    if (!node) return fail(45001);
    node = api::showNew(node);
    return node && setData(DAG_get_spline_surface(node)) ? kSuccess : kNotCreated;
}

VoStatusCode VoShell::addToShell(const VoTrimRegion* region, bool subTrim) {
    auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!VoFriend::isValid(region)) return kInvalidArgument;
    zq_face* face = faceOf(region, subTrim);
    if (!face) return kFailure;
    zq_shell* shell = DAG_ss_get_zq_shell(record);
    if (isAmong(shell->first, face)) {
        zq_delete(&face);
        return fail(45000);
    }
    if (zq_sh_join_face_e(shell, face, get_max_continuity_gap()) <= 0) {
        zq_delete(&face);
        return fail(45000);
    }
    VO_undo_call_unsupported("VoShell::addToShell", false);
    DAG_prepare_zq_shell(shell);
    record->drawCache.reset();
    MO_cmd_changes_for_good(record->node);
    if (record->node) MSG_send_dag_modified_geometry(record->node);
    return kSuccess;
}

bool VoShell::isInShell(const VoTrimRegion* region) const {
    const auto* record = recordOf<Spline_surface>(this);
    return record && VoFriend::isValid(region) && VoFriend::parentOf(region) == record;
}

// ---- What belongs to the shell

VoTrimRegion* VoShell::firstTrimRegion() const {
    auto* record = recordOf<Spline_surface>(this);
    return record ? VoFriend::constructTrimRegion(DAG_ss_get_zq_shell(record)->first, record) : nullptr;
}
VoShellNode* VoShell::shellNode() const {
    return VoFriend::constructShellNode(DAG_ss_get_dag_node(recordOf<Spline_surface>(this)));
}

static bool coversItsSurface(const zq_face* face) {
    return !face->outer || (face->outer->next == face->outer && zq_q_bnd_nat(face->outer));
}

VoGroupNode* VoShell::unstitchShell() const {
    const qxHearthBase::RecordsStay stay;
    const auto* record = recordOf<Spline_surface>(this);
    const Dag_node* source = DAG_ss_get_dag_node(record);
    Dag_node* const world = VO_getWorld();
    zq_shell* pieces = source && world ? zq_copy(DAG_ss_get_zq_shell(record)) : nullptr;
    if (!pieces) return nullptr;
    zq_sh_no_flipnrm(pieces);  // alone, surfaces have no neighbours to agree with
    const zq_face* const faces = pieces->first;
    if (!faces) {
        zq_delete(&pieces);
        return nullptr;
    }

    const std::string name = source->name.empty() ? "ShellGroup" : source->name;
    Dag_node* group = DAG_new_node(name.c_str());
    DAG_insert_beside(world, group);
    MO_set_transform_from_affine(MO_true_global_affine(source, true), group);
    zq_for_ring(faces, [&](const zq_face* face) {
        Dag_node* node = DAG_new_surface_node(zq_copy(face->surface), (name + "_xshell").c_str());
        if (!node) return;
        if (!coversItsSurface(face)) DAG_add_zq_face(node, zq_copy(face));
        DAG_copy_display(source, node);
        DAG_insert_below(group, node);
    });
    zq_delete(&pieces);
    return VoFriend::constructGroupNode(group);
}

// ---- Measures

namespace {

template <class Measure>
VoStatusCode measure(const VoShell* wrapper, bool worldSpace, double tolerance, Measure measured) {
    const auto* record = recordOf<Spline_surface>(wrapper);
    if (!record) return kInvalidWrapper;
    if (!(tolerance > 0)) return kInvalidArgument;
    return measured(DAG_ss_get_zq_shell(record)->first, worldSpace ? DAG_ss_get_dag_node(record) : nullptr);
}

}  // namespace

VoStatusCode VoShell::area(double& area, bool worldSpace, double tolerance) const {
    return measure(this, worldSpace, tolerance, [&](const zq_face* faces, const Dag_node* world) {
        return api::getArea(faces, world, area);
    });
}
VoStatusCode VoShell::circumference(double& length, bool worldSpace, double tolerance) const {
    return measure(this, worldSpace, tolerance, [&](const zq_face* faces, const Dag_node* world) {
        return api::getCircumference(faces, world, length);
    });
}

// ---- Nodes

VoShellNode::VoShellNode() = default;
VoShellNode::~VoShellNode() = default;

VoObjectType VoShellNode::type() const {
    return kShellNodeType;
}
VoObject* VoShellNode::copyWrapper() const {
    return VoFriend::construct<VoShellNode>(key());
}
VoShell* VoShellNode::shell() const {
    return VoFriend::constructShell(api::recordIn(dagNode(), ZqKind::Shell));
}
VoShell* VoShellNode::shell(VoTM& tm) const {
    VoShell* found = shell();
    if (found) affectedTransformationMatrix(tm, tm);
    return found;
}

// ---- Its looks

#define WORN_CLASS VoShell
#define INFO_OF(shell) api::infoOfGeometry(recordOf<Spline_surface>(shell))
#define NODE_OF(shell) DAG_ss_get_dag_node(recordOf<Spline_surface>(shell))
#include "api/look/worn.def"

// Wrappers of picked items. An item is told by a number: for what hangs on a node it is the node's type.
#include "animation/clusters/clusters.h"
#include "api/core/classes.h"
#include "api/core/friend.h"
#include "nurbs/records.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/reference_kinds.h"
#include "shading/shader_entries.h"
#include "vorel/VoObject.h"

namespace {

// The parent variant below turns kPickedCurvePoint into ITEM_CURVE_CV before it calls
// constructVorelObject.
enum PickedKind { kPickedShaderEntry = 29, kPickedCurvePoint = 63 };

// Nothing checks the cast: the kind that came with the item is the sole word on what it points to.
template <class Record>
Record* as(void* item) {
    return static_cast<Record*>(item);
}

/// Layered shaders and switches have no class of their own.
VoObject* constructEntry(IR_ShaderEntry* entry) {
    if (!entry) return nullptr;
    switch (entry->kind) {
        case IR_RenderInfoType::Shader:
            return seen(VoFriend::constructShader(entry));
        case IR_RenderInfoType::Texture:
            return seen(VoFriend::constructTexture(entry));
        case IR_RenderInfoType::Environment:
            return seen(VoFriend::constructEnvironment(entry));
        case IR_RenderInfoType::Light:
            // A light's wrapper is built on the entry's record, while the other three are built on
            // the entry itself.
            return seen(VoFriend::constructLight(static_cast<AR_LightInfo*>(entry->record)));
        default:
            return nullptr;
    }
}

}  // namespace

// The kind settles the types of both pointers. The parent is used for polysets, polygons and their
// vertices, where it must be a Dag_node, and for CVs, where it must be a Spline_surface; other
// kinds ignore it. Unknown kinds give null.
VoObject* VoFriend::constructVorelObject(int kind, void* item, void* parent) {
    switch (kind) {
        case ITEM_NODE:
            return seen(constructDagNode(as<Dag_node>(item)));
        case DAG_CURVE:
        case DAG_CURVE_2:
            return seen(constructCurve(as<Spline_surface>(item)));
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            return seen(constructSurface(as<Spline_surface>(item)));
        case DAG_FACE:
            return seen(constructFace(as<Spline_surface>(item)));
        case DAG_LIGHT:
            return seen(constructLight(as<AR_LightInfo>(item)));
        case ITEM_CAMERA:
            return seen(constructCamera(as<AR_camera_info>(item)));
        case DAG_CAMERA_EYE:
        case DAG_CAMERA_VIEW:
        case DAG_CAMERA_UP:
            return seen(constructCameraNode(as<Dag_node>(item)));
        case DAG_CLUSTER:
            return seen(constructCluster(as<Cl_Cluster>(item)));
        case DAG_TEXTURE:
            return seen(constructTexture(as<IR_ShaderEntry>(item)));
        case kPickedShaderEntry:
            return constructEntry(as<IR_ShaderEntry>(item));
        case DAG_POLYSET:
            return seen(constructPolyset(as<PS_Polyset>(item), as<Dag_node>(parent)));
        case ITEM_CURVE_CV:
            return seen(constructCurveCV(as<zq_cnode>(item), as<Spline_surface>(parent)));
        case ITEM_SURFACE_CV:
            return seen(constructSurfaceCV(as<zq_snode>(item), as<Spline_surface>(parent)));
        case ITEM_CURVE_ON_SURFACE:
            return seen(constructCurveOnSurface(as<MO_Curve_on_Surface>(item)));
        case ITEM_CLUSTER_PERCENTAGE:
            return seen(constructClusterMember(as<Cl_Cluster_node>(item)));
        case ITEM_WINDOW:
            return seen(constructWindow(as<VO_Window>(item)));
        case ITEM_POLYGON:
            return seen(constructPolygon(as<PS_Polygon>(item), as<Dag_node>(parent)));
        case ITEM_MESH_VERTEX:
            return seen(constructPolysetVertex(as<PS_Vertex>(item), as<Dag_node>(parent)));
        case ITEM_REF_OBJECT:
            return seen(constructReferenceObject(as<qxDMD::RefObject>(item)));
        case ITEM_REF_LAYER:
            return seen(constructReferenceLayer(as<qxDMD::RefLayer>(item)));
        case ITEM_REF_FILE:
            return seen(constructReferenceFile(as<qxDMD::RefFile>(item)));
        case ITEM_REF_FILESET:
            return seen(constructReferenceFileSet(as<qxDMD::RefFileset>(item)));
        default:
            return nullptr;
    }
}

namespace {

/// The node's geometry, which names the node as its own: of instances, the one picked on.
Spline_surface* geometryOf(Dag_node* node) {
    Spline_surface* geometry = DAG_get_spline_surface(node);
    // Instances share one geometry, so this changes the shared record, and the new node stays in
    // it after the call.
    if (geometry && geometry->node != node) DAG_ss_set_dag_node_raw(geometry, node);
    return geometry;
}

// The kind packs a direction bit and, in its remaining bits, the number of the step from the CV's
// knot towards the next. Without a direction bit there is no curve; with both, the U one wins.
VoSurfaceCurve* constructIsoparm(int kind, const zq_snode* cv, Dag_node* node) {
    const bool alongU = kind & ITEM_ISO_ALONG_U;
    if (!cv || !(kind & (ITEM_ISO_ALONG_U | ITEM_ISO_ALONG_V))) return nullptr;

    // A curve along U runs at a fixed v, so its parameter comes from the v knots, and the other
    // way round.
    const double* knot = alongU ? cv->knotv : cv->knotu;
    const zq_snode* next = alongU ? cv->nextv : cv->nextu;
    const double* nextKnot = !next ? nullptr : alongU ? next->knotv : next->knotu;
    if (!knot) return nullptr;

    // Between two knots a surface shows as many curves as its precision says, those at the knots included.
    const int step = kind & ~(ITEM_ISO_ALONG_U | ITEM_ISO_ALONG_V);
    const int steps = DAG_get_patch_precision(node) - 1;
    double parameter = *knot;
    // With a precision of 5 there are 4 steps, so step 1 between knots 2 and 3 gives 2 + 1 * 1 / 4
    // = 2.25. Step 0, a last CV without a next knot, or a precision of 1, which would divide by
    // zero, leave the curve on the knot itself.
    if (step > 0 && steps > 0 && nextKnot) parameter += (*nextKnot - *knot) * step / steps;
    return VoFriend::constructSurfaceCurve(geometryOf(node), parameter, VoSurfaceCurveType(alongU ? 0 : 1));
}

}  // namespace

// Takes the node that was picked on, and swaps it for its geometry where constructVorelObject
// expects that as the item or the parent.
VoObject* VoFriend::constructVorelObjectParentDagNode(int kind, void* item, Dag_node* parent) {
    // The geometry of the parent goes before the item, which serves only if the node has none. It
    // is a lambda because geometryOf can write to the geometry, which the other kinds shouldn't
    // set off.
    const auto geometry = [&] {
        Spline_surface* ofParent = geometryOf(parent);
        return ofParent ? ofParent : as<Spline_surface>(item);
    };
    switch (kind) {
        case DAG_CURVE:
        case DAG_CURVE_2:
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
        case DAG_FACE:
            return constructVorelObject(kind, geometry(), nullptr);
        case DAG_SHELL:
            return seen(constructShell(geometry()));
        case kPickedCurvePoint:
        case ITEM_CURVE_CV:
            // The node can't be passed on as it is: constructVorelObject casts a CV's parent to
            // Spline_surface.
            return constructVorelObject(ITEM_CURVE_CV, item, geometryOf(parent));
        case ITEM_SURFACE_CV:
            return constructVorelObject(kind, item, geometryOf(parent));
        case ITEM_DISPLAYABLE:
            return seen(constructConstructionEntity(as<VO_Displayable>(item)));
        case ITEM_BLEND_CURVE:
            return seen(constructBlendPoint(as<MO_Blend_Curve_Pt>(item)));
        default:
            break;
    }
    // Kinds from 1 to 98 are plain numbers, and the node goes along as the parent that polygons
    // and vertices need. Anything else is read as isoparm bits; 0, for one, has no direction bit
    // and ends as null.
    if (kind >= 1 && kind <= 98) return constructVorelObject(kind, item, parent);
    return seen(constructIsoparm(kind, as<zq_snode>(item), parent));
}

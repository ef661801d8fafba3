// The bridge between the records of the library and the wrappers that programs hold of them. Every wrapper class names
// VoFriend as its friend.
//
// Whoever constructs a wrapper hands it to the program, or deletes it.
#pragma once
#include <new>

#include "vorel/VoMessageType.h"
#include "vorel/VoObject.h"
#include "vorel/VoStatusCode.h"

struct Aa_Action;
struct Aa_Channel;
struct AR_camera_info;
struct AR_LightInfo;
struct Attributes;
struct CD_Cloud;
struct Cl_Cluster;
struct Cl_Cluster_node;
struct Dag_node;
struct IK_handle;
struct IR_ShaderEntry;
struct MO_Blend_Curve;
struct MO_Blend_Curve_Pt;
struct MO_Category;
struct MO_CmdReference;
class MoContact;
struct MO_Command;
struct MO_constraint_s;
struct MO_Curve_on_Surface;
struct MO_Mesh;
struct PS_Polygon;
struct PS_Polyset;
struct PS_Vertex;
struct Set;
struct SID_Canvas;
struct Spline_surface;
struct VO_Displayable;
struct VO_Window;
struct zq_boundary;
struct zq_cnode;
struct zq_face;
struct zq_shell;
struct zq_snode;
struct zq_spline;
struct zq_surface;
struct zq_tedge;

namespace qxDMD {
class DagNodeMetadata;
class RefFile;
class RefFileset;
class RefLayer;
class RefObject;
class Subdiv;
}  // namespace qxDMD

namespace qxGeom {
class CompactMesh;
}

class VoDictionaryIterator;
class VoPtrTable;
class VoTM;
class VoReferenceFile;
class VoReferenceFileSet;
class VoReferenceLayer;
class VoReferenceObject;
class VoSubdivExt;
class VoSubdivNode;
class VoTessellation;
class VoUserPickItem;
enum VoSurfaceCurveType : int;

class VoFriend {
 public:
    VoFriend() = delete;

    // ---- Wrappers of records. Each call makes a new one; null for a null record.

#define WRAPPER(name, types, Record) static Vo##name* construct##name(Record* record);
#define PART(name, types, Record, Parent, need) \
    static Vo##name* construct##name(Record* record, Parent* parent);
#define UNCAST(name, Record) WRAPPER(name, , Record)
#include "api/core/wrappers.def"

    static VoDagNode* constructNullDagNode(Dag_node* node);  ///< a plain VoDagNode, whatever the node is
    static VoAttributes* constructGeneralAttributes(Attributes* attributes, Spline_surface* parent);
    /// A wrapper that owns its curve frees it, unless a node shows it by then.
    static VoCurve* constructCurve(Spline_surface* curve, bool wrapperOwnsCurve = false);
    static VoSurfaceCurve* constructSurfaceCurve(Spline_surface* surface, double parameter,
                                                 VoSurfaceCurveType direction);
    static VoTrimCurve* constructTrimCurve(zq_tedge* edge, zq_spline* spline, Spline_surface* parent);
    static VoKeyframe* constructKeyframe(Aa_Action* action, const int* handle);
    /// Layers go by their number: there is a wrapper for each, and an invalid one for -1.
    static VoLayer* constructLayer(int number);
    static VoSetMember* constructSetMember(Set* set, int itemKind, void* item, Dag_node* node);
    /// What tools have written down about a node under that name; null when there is none.
    static VoToolMetaData* constructMetaData(Dag_node* node, const char* name);
    static VoTessellation* constructTessellation(qxGeom::CompactMesh* mesh);
    static VoUserPickItem* constructVoUserPickItem(int kind, void* data, Dag_node* node);

    // ---- Wrappers of the class that fits the record; null when there is none

    static VoDagNode* constructDagNode(Dag_node* node);
    static VoCameraNode* constructCameraNode(Dag_node* node);
    static VoCamera* constructCamera(AR_camera_info* camera);
    static VoLight* constructLight(AR_LightInfo* light);
    static VoAttributes* constructAttributes(Attributes* attributes, Spline_surface* parent);
    static VoConstructionEntity* constructConstructionEntity(VO_Displayable* displayable);
    static VoPoint* constructPoint(VO_Displayable* displayable);
    static VoLocator* constructLocator(VO_Displayable* displayable);
    static VoAction* constructAction(Aa_Action* action);
    static VoConstraint* constructConstraint(MO_constraint_s* constraint);

    /// Of a picked item, by its kind. What is part of something else comes with its parent's record.
    static VoObject* constructVorelObject(int kind, void* item, void* parent);
    /// The same where the parent is the node that was picked on.
    static VoObject* constructVorelObjectParentDagNode(int kind, void* item, Dag_node* parent);

    /// A wrapper of any class, filed under the key. What the class's constructor wants to remember comes behind.
    template <class Wrapper, class... Remembered>
    static Wrapper* construct(const VoHashKey& key, Remembered... remembered) {
        auto* wrapper = allocate<Wrapper>(remembered...);
        if (wrapper) setHashKey(wrapper, key);
        return wrapper;
    }
    /// A wrapper that stands for nothing yet, and whatever else programs can't make themselves. Null without memory.
    template <class Class, class... Args>
    static Class* allocate(Args... args) {
        return new (std::nothrow) Class(args...);
    }

    // ---- What a wrapper stands for

    /// The record behind a wrapper; null for null and for an invalid one.
    template <class Record>
    static Record* recordOf(const VoHashable* wrapper) {
        return isValid(wrapper) ? static_cast<Record*>(wrapper->m_key.getPtr1()) : nullptr;
    }
#define RECORD(getter, name, Record) static Record* getter(const Vo##name* wrapper);
#define PARENT(name, Parent) static Parent* parentOf(const Vo##name* wrapper);
#define PART(name, types, Record, Parent, need) PARENT(name, Parent)
#include "api/core/wrappers.def"

    static VoHashKey getHashKey(const VoHashable* wrapper) {
        return wrapper ? wrapper->m_key : VoHashKey();
    }
    static bool isValid(const VoHashable* wrapper) {
        return wrapper && wrapper->isValid();
    }
    static bool areEqual(const VoHashable* a, const VoHashable* b) {
        return a && b && a->m_key == b->m_key;
    }

    /// The polygons are on another node from now on.
    template <class Wrapper>
    static void setParent(Wrapper* wrapper, Dag_node* node) {
        wrapper->m_parent = node;
    }

    static Dag_node* getSurfaceDagNode(const VoSurface* surface);
    static zq_surface* getSurfacePtr(const VoSurface* surface);
    static zq_shell* getShellPtr(const VoShell* shell);
    static Dag_node* getCurveDagNode(const VoCurve* curve);
    static zq_spline* getSplinePtr(const VoCurve* curve);
    static Dag_node* getCoSDagNode(const VoCurveOnSurface* curve);
    static zq_spline* splineOf(const VoCurveOnSurface* curve);  ///< in the surface's parameter space
    static zq_spline* splineOf(const VoTrimCurve* curve);       ///< likewise
    /// The first region of the trimmed surface or shell that a region belongs to.
    static zq_face* firstRegionOf(const VoTrimRegion* region);
    /// False for null.
    static bool userPickData(const VoUserPickItem* item, int& kind, void*& data, Dag_node*& node);

    static double (*getMatrix(VoTM& matrix))[4];
    static const double (*getMatrix(const VoTM& matrix))[4];
    /// What stands behind one of the abilities (VoPickable and its like): its kind as picked items have it, the record
    /// and its parent. False for null and for an invalid wrapper.
    template <class Ability>
    static bool extractType(Ability* ability, int& kind, void*& record, void*& parent) {
        return ability && ability->extractType(kind, record, parent);
    }

    // ---- Records

    /// Puts another spline into a curve. The one before stays its owner's.
    static void setSplinePtr(const VoCurve* curve, zq_spline* spline);

    // The spline of a trim edge in the surface's parameter space is made once and belongs to a table of the library. It
    // goes with the edge.
    static zq_spline* createSplineOnTEdge(zq_tedge* edge);
    static VoStatusCode deleteSplineOnTEdge(const zq_tedge* edge);
    /// Takes the spline over, in place of the edge's own.
    static void setSplinePtr(const VoTrimCurve* curve, zq_spline* spline);
    static VoPtrTable* getVoUniverseTrimCurveTable();

    /// 0 for the handle at the point that a light looks at, 1 for the one above it.
    static bool isHandleType(const Dag_node* node, int kind);
    /// A light's own node or one of its handles.
    static bool isLightNode(const Dag_node* node);
    static int createLayerIDForSetData(int layer) {
        return layer + 1;
    }
    /// Makes a node for a wrapper that has none. kAlreadyCreated, kFailure without a scene, kNotCreated.
    static VoStatusCode createDagNode(VoObject* wrapper);

    /// Let a wrapper stand for something else. Answer 1, or 0 when there is no universe.
    static int setHashKey(VoHashable* wrapper, const VoHashKey& key) {
        return wrapper->setData(key);
    }
    template <class... Words>
    static int setDataOf(VoHashable* wrapper, Words... words) {
        return wrapper->setData(words...);
    }

    // ---- What happens to records

    /// Calls the iterator for every wrapper of the current universe filed under the key, until it answers something
    /// else than 0. -1 without a universe.
    static int applyToAll(const VoHashKey& key, VoDictionaryIterator& iterator);
    /// The record is being deleted: all its wrappers turn invalid, those of other universes too.
    static void invalidateAll(const VoHashKey& key);

    /// From the first of these calls to the last of those, wrappers turn invalid with their records.
    static void initMessages();
    static void finiMessages();
    /// See VoMessage.
    static void* setPostFunction(VoMessageType type, void* function);

    // ---- Errors

    /// Files an error with VoStatusHandler; guards.h has the form for operations.
    static void setStatusHandler(VoStatusCode status, int errorNumber);

 private:
    struct Inside;
};

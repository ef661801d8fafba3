// The records of the scene graph. They are read and changed through the null-safe functions of this room;
// only the room itself writes fields.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/uuid.h"
#include "nurbs/fwd.h"

struct AR_ObjectInfo;
struct Dag_node;
struct Hanger;
struct MO_Curve_on_Surface;
struct NodeMatrices;
struct TrimStage;

namespace qxDMD {
class DagNode;
}

enum DagType : uint32_t {
    DAG_GROUP_EMPTY = 0,
    DAG_GROUP = 1,
    DAG_CURVE = 2,
    DAG_SURFACE = 3,
    DAG_FACE = 4,
    DAG_LIGHT = 5,
    DAG_SURFACE_WITH_CURVES = 12,
    DAG_SURFACE_TRIMMED = 13,
    DAG_CAMERA_EYE = 14,
    DAG_CAMERA_VIEW = 15,
    DAG_CAMERA_UP = 16,
    DAG_CURVE_2 = 17,
    DAG_CLUSTER = 26,
    DAG_TEXTURE = 27,
    DAG_HANDLE = 28,
    DAG_POLYSET = 30,
    DAG_SHELL = 31,
    DAG_IK_HANDLE = 32,
    DAG_NO_TYPE = 0xFFFFFFFF,
};

/// The local transformation: points are row vectors, taken through the scale, then the rotation about x, y
/// and z, then the translation, each about its pivot.
struct DagTransform {
    double translation[3] = {0, 0, 0};
    double rotation[3] = {0, 0, 0};  ///< degrees
    double scale[3] = {1, 1, 1};
    double negRotatePivot[3] = {0, 0, 0};
    double rotatePivotPlusTranslation[3] = {0, 0, 0};
    double negScalePivot[3] = {0, 0, 0};
    double scalePivotPlusTranslation[3] = {0, 0, 0};

    bool operator==(const DagTransform&) const = default;
};

/// The colour of diagnostic shading.
struct DagColourInfo {
    float red = 0.8F;
    float green = 0.8F;
    float blue = 0.8F;
    float alpha = 1.0F;
    float transparency = 0.0F;
    float specularity = 0.1F;

    bool operator==(const DagColourInfo&) const = default;
};

/// One node of the scene graph: a group, or a leaf that carries geometry, a light, a camera, a cluster or a
/// handle. A scene can have a million: what few of them need lies elsewhere.
struct Dag_node {
    // What walks read comes first: these 48 bytes share a cache line.
    Dag_node* next = nullptr;
    void* down = nullptr;        ///< by type: first child, geometry record, light ...; all instances share it
    Dag_node* parent = nullptr;  ///< children of an instanced group point to the group's first instance
    Dag_node* prevInstance = nullptr;
    uint32_t typeWord = 0;  ///< type code, and bit 30 for templates
    int32_t layer = 0;
    uint32_t state = 0;
    uint32_t displayFlags = 0;

    Dag_node* prev = nullptr;
    Dag_node* nextInstance = nullptr;
    Dag_node* lastChild = nullptr;  ///< of a group's first instance; null: to be found by walking
    uint32_t pickWord = 0;
    uint32_t version = 0;
    uint16_t extraFlags = 0;
    bool modified = false;

    uint64_t lastUndoUse = 0;  ///< the newest undo group that needs the node

    std::string name;  ///< empty: unnamed

    Hanger* hangers = nullptr;               ///< owned, sorted by type and index
    std::unique_ptr<NodeMatrices> matrices;  ///< made when a matrix is first asked for
    std::unique_ptr<DagColourInfo> colour;
    qxDMD::DagNode* object = nullptr;  ///< made when somebody first listens to the node

    std::unique_ptr<DagTransform> ownTransform;  ///< null: the identity. Read it with DAG_transform_ptr
    qxOS::Uuid uuid;

    Dag_node();
    ~Dag_node();
    Dag_node(const Dag_node&) = delete;
    Dag_node& operator=(const Dag_node&) = delete;
};

/// What the display room keeps beside a drawn record. Whoever changes the record drops it.
struct DAG_DrawCache {
    virtual ~DAG_DrawCache() = default;
};

/// The trimmed faces of a surface and how they came about, stage by stage. It owns all of them.
struct Trim_info {
    Trim_info();
    ~Trim_info();
    Trim_info(const Trim_info&) = delete;
    Trim_info& operator=(const Trim_info&) = delete;

    zq_face* face =
        nullptr;  ///< first face of the ring that the current stage shows; null: all of the surface, or nothing
    std::vector<std::shared_ptr<const TrimStage>> stages;
    int32_t currentStage = 0;  ///< counts from 1
    int32_t flags = 0;
};

/// The geometry of a curve, surface, face or shell node, with everything kept beside it.
struct Spline_surface {
    Spline_surface* next = nullptr;  ///< only face nodes have more than one
    Spline_surface* prev = nullptr;
    zq_ob* geometry = nullptr;  ///< owned: spline, surface or shell by the node's type
    Dag_node* node = nullptr;
    uint16_t precisionU = 2;
    uint16_t precisionV = 2;
    uint16_t drawFlags = 0x800;
    uint8_t tangentLocked = 0;
    uint8_t switches[3] = {0, 0, 0};  ///< stored with the record, read by nobody yet
    AR_ObjectInfo* renderInfo = nullptr;
    MO_Curve_on_Surface* curvesOnSurface = nullptr;  ///< owned, in the order they were made
    std::unique_ptr<Trim_info> trimInfo;             ///< made when first asked for
    Hanger* hangers = nullptr;
    std::unique_ptr<DAG_DrawCache> drawCache;
};

/// A curve in a surface's parameter space, listed on the node it lies on.
struct MO_Curve_on_Surface {
    uint32_t flags = 0;  ///< COS_ bits
    uint32_t pickWord = 0;
    uint32_t displayValue = 15;
    Dag_node* surfaceNode = nullptr;  ///< null while the record is out of the scene
    void* ownerKey = nullptr;         ///< the command that made the curve, null for the user's own
    zq_spline* spline = nullptr;      ///< owned
    std::unique_ptr<DAG_DrawCache> drawCache;
    uint32_t precision[2] = {3, 3};
    double points[2][3] = {};  ///< these and the next are kept for their makers and files
    double uvPoint[2] = {};
    uint32_t trimStage = 0;  ///< how many trim stages the surface had when the curve came to it
    MO_Curve_on_Surface* prev = nullptr;
    MO_Curve_on_Surface* next = nullptr;
    Hanger* hangers = nullptr;
};

// The kinds of nodes, a row for each. The compiler names a kind that has none.
#include "scene/contents.h"
#include "scene/records.h"

// Each stands in the room that makes such contents.
extern const DAG_Contents DAG_splineContents;   // scene/shapes/geometry_edits.cpp
extern const DAG_Contents DAG_polygonContents;  // scene/shapes/polysets.cpp
extern const DAG_Contents DAG_cameraContents;   // scene/viewing/cameras.cpp
extern const DAG_Contents DAG_lightContents;    // scene/viewing/lights.cpp
extern const DAG_Contents DAG_handleContents;
extern const DAG_Contents DAG_clusterContents;   // animation/clusters/clusters.cpp
extern const DAG_Contents DAG_ikHandleContents;  // animation/skeletons/handles.cpp

DAG_NodeKind kindOfNode(DagType type) {
    switch (type) {
        case DAG_GROUP_EMPTY:
        case DAG_GROUP:
            return {};
        case DAG_CURVE:
        case DAG_CURVE_2:
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
        case DAG_FACE:
        case DAG_SHELL:
            return {.isGeometry = true, .contents = &DAG_splineContents};
        case DAG_POLYSET:
            return {.isGeometry = true, .contents = &DAG_polygonContents};
        case DAG_LIGHT:
            return {.name = "light", .contents = &DAG_lightContents};
        case DAG_HANDLE:
            return {.name = "handle", .hasDisplayToggles = true, .contents = &DAG_handleContents};
        case DAG_CAMERA_EYE:
            return {.name = "eye", .contents = &DAG_cameraContents};
        case DAG_CAMERA_VIEW:
            return {.name = "view", .contents = &DAG_cameraContents};
        case DAG_CAMERA_UP:
            return {.name = "up", .contents = &DAG_cameraContents};
        case DAG_CLUSTER:
            return {.name = "cluster", .hasDisplayToggles = true, .contents = &DAG_clusterContents};
        case DAG_TEXTURE:
            return {.name = "texture", .hasDisplayToggles = true};
        case DAG_IK_HANDLE:
            return {.name = "ik_handle", .hasDisplayToggles = true, .contents = &DAG_ikHandleContents};
        case DAG_NO_TYPE:
            break;
    }
    return {};
}

// Cameras: a record, and three nodes that show it in the scene, for the eye, the point it looks at and the point above
// it. The record goes with the last of them.
#pragma once
#include <string>

#include "base/fields.h"
#include "scene/node.h"

struct AR_camera_info {
    enum Kind : int32_t { Perspective = 1, Orthographic = 2 };

    int32_t kind = Perspective;
    Hanger* hangers = nullptr;
    uint16_t flags = 0;
    std::string name;  ///< in the name space of nodes and shaders
    Dag_node* eyeNode = nullptr;
    Dag_node* viewNode = nullptr;
    Dag_node* upNode = nullptr;

    float eye[3] = {0, 0, 0};
    float view[3] = {0, 0, 0};
    float up[3] = {0, 0, 0};
    float upDirection[3] = {0, 1, 0};  ///< this and the next follow from the three positions
    float rightDirection[3] = {1, 0, 0};
    float viewDirection[3] = {0, 0, -1};
    float upDistance = 100;
    float twist = 0;  ///< degrees

    float screenWindow[8] = {};
    float aspect = 0;
    float filmBack[2] = {0.4F, 0.285F};  ///< inches, as the next
    float filmOffset[2] = {0, 0};
    float placementShift = 0;
    int32_t placementFitCode = 0;
    float focalLength[2] = {12.5734415F,
                            12.5734415F};  ///< millimetres, as the angle has it; both are always equal
    int32_t lensCode = 13;
    int32_t lensSet = 1;
    float fStop[2] = {3.5F, 3.5F};
    int32_t fStopCode = 9;
    int32_t fStopSet = 1;
    float angleOfView = 44;  ///< degrees, horizontal
    int32_t autoFocus = 0;
    float focusDistance = 12;
    double nearClip = 0.1F;  // as files have always stored it
    double farClip = 10000;
    // What the renderer makes of what it sees: 0 nothing, 1 or 2 a file
    int32_t imageOutput = 2;
    int32_t maskOutput = 0;
    int32_t depthOutput = 0;
    int32_t depthOfField = 0;
    int32_t motionBlur = 0;
    int32_t stereo = 0;
    float stereoOffset = 1;
    int32_t auxSwitch = 1;
    float scalingFactor = 1;
    float perspectiveGain = 10;
    int32_t orthographicMark = 0;
};

template <class Io>
void fields(Io& io, AR_camera_info& c) {
    io("hangers", c.hangers, ByHand);
    io("eyeNode", c.eyeNode, ByHand);
    io("viewNode", c.viewNode, ByHand);
    io("upNode", c.upNode, ByHand);

    io("kind", c.kind);
    io("flags", c.flags);
    io("name", c.name, NotCopied);
    io("eye", c.eye);
    io("view", c.view);
    io("up", c.up);
    io("upDirection", c.upDirection);
    io("rightDirection", c.rightDirection);
    io("viewDirection", c.viewDirection);
    io("upDistance", c.upDistance);
    io("twist", c.twist);
    io("screenWindow", c.screenWindow);
    io("aspect", c.aspect);
    io("filmBack", c.filmBack);
    io("filmOffset", c.filmOffset);
    io("placementShift", c.placementShift);
    io("placementFitCode", c.placementFitCode);
    io("focalLength", c.focalLength);
    io("lensCode", c.lensCode);
    io("lensSet", c.lensSet);
    io("fStop", c.fStop);
    io("fStopCode", c.fStopCode);
    io("fStopSet", c.fStopSet);
    io("angleOfView", c.angleOfView);
    io("autoFocus", c.autoFocus);
    io("focusDistance", c.focusDistance);
    io("nearClip", c.nearClip);
    io("farClip", c.farClip);
    io("imageOutput", c.imageOutput);
    io("depthOfField", c.depthOfField);
    io("motionBlur", c.motionBlur);
    io("stereo", c.stereo);
    io("stereoOffset", c.stereoOffset);
    io("auxSwitch", c.auxSwitch);
    io("scalingFactor", c.scalingFactor);
    io("perspectiveGain", c.perspectiveGain, AtLeast(0));
    io("orthographicMark", c.orthographicMark);
    io("maskOutput", c.maskOutput, Since(2));
    io("depthOutput", c.depthOutput, Since(2));
}

/// Sends "camera_modified".
void announceChange(AR_camera_info* camera);

/// A camera without nodes, with the perspective gain that the options ask for.
AR_camera_info* DAG_new_camera_record();

/// False for one that has been deleted, or whose making has been undone.
bool CAM_is_in_scene(const AR_camera_info* camera);

/// Null for nodes that aren't a camera's.
AR_camera_info* DAG_get_camera(const Dag_node* node);

Dag_node* DAG_new_camera_eye(AR_camera_info* camera, const char* name = nullptr);
Dag_node* DAG_new_camera_view(AR_camera_info* camera, const char* name = nullptr);
Dag_node* DAG_new_camera_up(AR_camera_info* camera, const char* name = nullptr);

/// There is a camera without perspective among the nodes of the branch.
bool DU_branch_has_parallel_camera(const Dag_node* node);

/// Frees the record. Its nodes stay, as empty groups.
void DAG_delete_camera(AR_camera_info* camera);
/// Takes the camera out of the scene, with its nodes and the groups that hold nothing else. Undoable.
void CAM_delete(AR_camera_info* camera);

/// Takes a free name like this one, without characters that file names can't have. Null and empty ones stand for "camera".
/// Undoable.
void CAM_set_name(AR_camera_info* camera, const char* name);

/// The old camera's nodes show the new one from then on, and the old camera is freed. Both need all three nodes.
void DAG_replace_camera(AR_camera_info* old, AR_camera_info* replacement);

/// Ends the copying of nodes: a camera whose eye was copied gets what other nodes it lacks, beside the original's.
void DAG_complete_camera_copies();

// Bounding boxes for whoever asks often, as drawing and picking do: of each node and of the whole scene. Only what
// has changed is computed anew.
#pragma once
#include "meshes/bounding_box.h"
#include "scene/places/bounding_boxes.h"
#include "universe/managers.h"

struct Dag_node;

namespace qxDMD {

class RefFile;
class RefFileset;
class RefLayer;
class RefObject;

class BBmgr : public PerUniverseManager {
 public:
    /// Of the current universe; null without one.
    static BBmgr* instance();

    // In the world. What is empty keeps the box it had. The answers stay where they are until the next question.

    /// Everything, and the origin.
    virtual const qxGeom::BoundingBox& sceneBox() = 0;
    virtual const qxGeom::BoundingBox& nodesBox() = 0;
    virtual const qxGeom::BoundingBox& geometryNodesBox() = 0;
    /// Of cameras, lights and all else that is neither geometry nor a group.
    virtual const qxGeom::BoundingBox& otherNodesBox() = 0;

    // Of other scenes that this one shows, in the world as well
    virtual const qxGeom::BoundingBox& referenceBox() = 0;
    virtual const qxGeom::BoundingBox& refFilesetBox(const RefFileset& fileset) = 0;
    virtual const qxGeom::BoundingBox& refFileBox(const RefFile& file) = 0;
    virtual const qxGeom::BoundingBox& refLayerBox(const RefLayer& layer) = 0;
    virtual const qxGeom::BoundingBox& refObjectBox(const RefObject& object) = 0;

    /// In the node's own space.
    virtual const qxGeom::BoundingBox& nodeBox(Dag_node* node) = 0;
    /// The same as MO_bbox_update has it. Not for null.
    virtual const MO_KeptBoxes::Kept& withoutCameras(Dag_node* node) = 0;
};

}  // namespace qxDMD

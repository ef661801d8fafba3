#include "display/views/drawable.h"

#include "images/image_planes.h"
#include "options/global.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"

namespace {

/// A camera without perspective shows nothing of itself, unless an image plane lies in its view: then its eye says so.
bool isUnseenCamera(const Dag_node* node) {
    const AR_camera_info* camera = DAG_type_is_camera(DAG_get_type(node)) ? DAG_get_camera(node) : nullptr;
    return camera && camera->kind != AR_camera_info::Perspective &&
           (camera->eyeNode != node || IMG_of_camera(camera).empty());
}

}  // namespace

bool DI_is_node_drawable(const Dag_node* node) {
    if (!node || DAG_get_type(node) == DAG_IK_HANDLE || isUnseenCamera(node)) return false;
    // Nearly everything is visible, and asking for an option costs more than the rest.
    return !DU_is_unselectable(node) ||
           (!DAG_is_trimmed_away(node) && tuiIntegerOption("mo_sbd_showinvisible") != 0);
}

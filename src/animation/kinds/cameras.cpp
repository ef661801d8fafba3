// Cameras with perspective: their lens, clipping planes and film. Where they stand is a matter of their nodes.
#include "scene/viewing/cameras.h"

#include "animation/kinds/kinds.h"
#include "application/change.h"
#include "scene/viewing/lens.h"
#include "universe/windows.h"

namespace {

// read() and writeField() work out the half of a pair from these numbers, so y has to follow x
// directly: 13 is the film offset in y, 15 the film back in y.
enum Field : int32_t {
    AngleOfView = 0,
    NearClip = 1,
    FarClip = 2,
    StereoOffset = 3,
    FStop = 4,
    FocalDistance = 6,
    Stereo = 8,
    DepthOfField = 9,
    MotionBlur = 10,
    ScalingFactor = 11,
    FilmOffset = 12,  ///< x, and y behind it
    FilmBack = 14,
};

// The number in front ties a row to read() and writeField(), so the rows can stand in another
// order than the numbers. Of a pair, the first row carries 1 and the label for both, the second
// one 2.
constexpr AI_Field kFields[] = {
    {AngleOfView, "Angle of View", "Angle of View (Focal Len.)", AI_Type::Float},
    {NearClip, "Clip near", "Clip Near/Far", AI_Type::Double, 1},
    {FarClip, "Clip far", "", AI_Type::Double, 2},
    {Stereo, "Stereo", "", AI_Type::Int},
    {StereoOffset, "Stereo Eye Offset", "", AI_Type::Double},
    {DepthOfField, "Depth of Field", "", AI_Type::Int},
    {FStop, "FStop", "", AI_Type::Double},
    {FocalDistance, "Focal Distance", "", AI_Type::Double},
    {MotionBlur, "Motion Blur", "", AI_Type::Int},
    {ScalingFactor, "Scaling Factor", "", AI_Type::Double},
    {FilmOffset, "Film offset x", "Film offset x/y", AI_Type::Double, 1},
    {FilmOffset + 1, "Film offset y", "", AI_Type::Double, 2},
    {FilmBack, "Film back x", "Film back x/y", AI_Type::Double, 1},
    {FilmBack + 1, "Film back y", "", AI_Type::Double, 2},
};

AR_camera_info* cameraOf(const AI_Item& item) {
    return static_cast<AR_camera_info*>(item.record);
}

// The comma assigns first and then answers true: every field of the table has a value.
bool read(const AI_Item& item, int32_t field, double& value) {
    const AR_camera_info& camera = *cameraOf(item);
    switch (field) {
        case AngleOfView:
            return value = camera.angleOfView, true;
        case NearClip:
            return value = camera.nearClip, true;
        case FarClip:
            return value = camera.farClip, true;
        case StereoOffset:
            return value = camera.stereoOffset, true;
        case FStop:
            return value = camera.fStop[0], true;
        case FocalDistance:
            return value = camera.focusDistance, true;
        case Stereo:
            return value = camera.stereo, true;
        case DepthOfField:
            return value = camera.depthOfField, true;
        case MotionBlur:
            return value = camera.motionBlur, true;
        case ScalingFactor:
            return value = camera.scalingFactor, true;
        case FilmOffset:
        case FilmOffset + 1:
            return value = camera.filmOffset[field - FilmOffset], true;
        // Whatever isn't named above lands here and becomes an index, so only 14 and 15 may come
        // this far: 15 - 14 reads filmBack[1].
        default:
            return value = camera.filmBack[field - FilmBack], true;
    }
}

/// One of two numbers; the other one stays.
void setOf(AR_camera_info* camera, float (AR_camera_info::*pair)[2], int which, double value) {
    // change() gets the pair as a whole, so both numbers are copied first. With {1, 2}, which = 1
    // and the value 5, the camera gets {1, 5}.
    float both[2] = {(camera->*pair)[0], (camera->*pair)[1]};
    both[which] = static_cast<float>(value);
    change(camera, pair, both);
}

void writeField(AR_camera_info* camera, int32_t field, double value) {
    // The three switches are stored as 1 or 0, whatever number came in.
    const int32_t isOn = AI_whole_number(value) != 0;
    switch (field) {
        case AngleOfView:
            return CAM_set_angle_of_view(camera, value);
        case NearClip:
            return CAM_set_near_clip(camera, value);
        case FarClip:
            return CAM_set_far_clip(camera, value);
        case FStop:
            return CAM_set_fstop(camera, value);
        case FocalDistance:
            return CAM_set_focus_distance(camera, value);
        case ScalingFactor:
            return CAM_set_scaling_factor(camera, value);
        case StereoOffset:
            // Set in the record directly, so the value is narrowed to its float here and not by a
            // function of the camera.
            change(camera, &AR_camera_info::stereoOffset, static_cast<float>(value));
            return;
        case Stereo:
            change(camera, &AR_camera_info::stereo, isOn);
            return;
        case DepthOfField:
            change(camera, &AR_camera_info::depthOfField, isOn);
            return;
        case MotionBlur:
            change(camera, &AR_camera_info::motionBlur, isOn);
            return;
        case FilmOffset:
        case FilmOffset + 1:
            return setOf(camera, &AR_camera_info::filmOffset, field - FilmOffset, value);
        default:
            return setOf(camera, &AR_camera_info::filmBack, field - FilmBack, value);
    }
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    for (AI_Value& each : values) {
        writeField(cameraOf(item), each.field, each.value);
        // The caller gets back what the camera holds now, which can differ from what was asked: a
        // switch reads 1 for any number that turned it on. Each value is read before the next one
        // is written.
        read(item, each.field, each.value);
    }
}

}  // namespace

// The extern declaration in `kinds.h` makes the row known outside; without it, const would keep
// the name in this file. setName and shown aren't given and keep the defaults of AI_Kind.
constinit const AI_Kind AI_cameras = {
    .kind = ITEM_CAMERA,
    .name = "Camera",
    .fields = kFields,
    .read = read,
    .write = write,
    .nodeOf = [](const AI_Item& item) { return cameraOf(item)->eyeNode; },
    .nameOf = [](const AI_Item& item) { return cameraOf(item)->name; },
    // The camera of a magnified view follows that of its window.
    .canBeAnimated =
        [](const AI_Item& item) {
            // Other kinds of camera are refused before the windows are searched.
            return cameraOf(item)->kind == AR_camera_info::Perspective &&
                   !VO_findMarkedWindowOfCamera(cameraOf(item));
        },
    .walk =
        [](const AI_Item& item, AI_Way way) {
            // Up leads to the eye node, where the row of nodes goes on. The other ways, and a
            // camera without that node, end in an empty item.
            Dag_node* const eye = way == AI_Way::Up ? cameraOf(item)->eyeNode : nullptr;
            return eye ? AI_Item{ITEM_NODE, eye} : AI_Item();
        },
};

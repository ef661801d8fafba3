/*
 * Drives the frame number of an image plane, or of its mask, by a keyframe curve. The two entry
 * points work out keys from the plane's source and hand them to one helper, which deletes the
 * field's former channel and links a new curve in its place. Unsuitable sources are turned down
 * before the helper runs, because the former channel is gone once it has started.
 */
#include "animation/frame_sequences.h"

#include <vector>

#include "animation/item_channels.h"
#include "images/frames.h"
#include "images/image_planes.h"

namespace {

struct Key {
    float time;
    double value;
};

const IMG_Source& sourceOf(const VW_Image& plane, AI_Frames which) {
    return which == AI_Frames::Mask ? plane.mask : plane.picture;
}

bool animate(VW_Image& plane, AI_Frames which, const std::vector<Key>& keys, Aa_TangentType in,
             Aa_TangentType out) {
    constexpr int32_t kFrame = 0, kMaskFrame = 17;
    const AI_Item item{ITEM_IMAGE_PLANE, &plane};
    const int32_t field = which == AI_Frames::Mask ? kMaskFrame : kFrame;
    if (Aa_Channel* former = AI_find_channel_for_field(item, field)) Aa_channel_delete(former);
    Aa_ParamCurve* const action = Aa_action_create();
    if (!action) return false;
    Aa_action_set_name(action, "frame_sequence");
    for (const Key& key : keys)
        Aa_set_tangent_types_and_neighbours(action, Aa_add_key(action, key.time, key.value),
                                            Aa_tangent_flags(in, out));
    return Aa_channel_link(AI_channel_for_field(item, field), action) == AA_Status::Ok;
}

}  // namespace

bool AI_animate_frames(VW_Image& plane, AI_Frames which) {
    const auto& [file, first, last, step, offset] = sourceOf(plane, which);
    if (step == 0 || !IMG_frame(file)) return false;
    const float start = float(first) + offset;
    // With first 1, last 10, step 3 and offset 0 the keys are (1, 1) and (4, 10), so the line
    // between them gains 3 frames per unit of time.
    return animate(
        plane, which,
        {{start, double(first)}, {start + (float(last) - float(first)) / float(step), double(last)}},
        AN_TAN_LINEAR_IN, AN_TAN_LINEAR_OUT);
}

bool AI_animate_frames_on_disk(VW_Image& plane, AI_Frames which) {
    std::vector<Key> keys;
    // The offset moves the time and not the value: file 12 with offset 5 gives value 12 at time
    // 17.
    for (const int32_t frame : IMG_frames_on_disk(sourceOf(plane, which).file))
        keys.push_back({float(frame) + sourceOf(plane, which).offset, double(frame)});
    return !keys.empty() && animate(plane, which, keys, AN_TAN_STEP, AN_TAN_STEP);
}

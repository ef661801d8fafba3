#include "vorel/VoAnimatableExt.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "animation/channels.h"
#include "animation/data.h"
#include "animation/frame.h"
#include "api/animation/items.h"
#include "base/linear/matrix.h"
#include "scene/places/world_matrices.h"

using Frame = VoAnimatableExt::FrameParameters;

VoAnimatableExt::AnimationParameters::~AnimationParameters() = default;

namespace {

struct Frames final : VoAnimatableExt::AnimationParameters {
    Frame& frame(int index) override { return frames[index]; }
    std::vector<Frame> frames;
};

/// Null for fields that are no part of the transform.
double* memberFor(Frame& frame, int field) {
    double* const triples[] = {frame.translation, frame.rotation, frame.scale};
    return field >= 0 && field < 9 ? &triples[field / 3][field % 3] : nullptr;
}

std::set<float> keyTimes(const AI_AnimNode& node) {
    std::set<float> times;
    for (const auto& channel : node.channels)
        if (const Aa_ParamCurve* curve = Ae_get_channel_editable_action(channel.get(), true))
            for (size_t i = 0; i < curve->keys.count(); ++i) times.insert(curve->keys.at(i).time);
    return times;
}

void sample(const AI_AnimNode& node, std::vector<Frame>& frames) {
    const AN_FrameKeeper keeper;
    for (Frame& frame : frames) {
        AN_set_current_frame(static_cast<float>(frame.time));
        for (const auto& channel : node.channels) {
            const double before = channel->value;
            double* member = channel->field ? memberFor(frame, channel->field->id) : nullptr;
            if (member && Aa_channel_evaluate(channel.get())) *member = channel->value;
            channel->value = before;
        }
    }
}

}  // namespace

VoAnimatableExt::AnimationParameters* VoAnimatableExt::animationParameters(const VoAnimatable* object) {
    auto* result = new Frames;
    const AI_Item item = api::itemOf(object);
    if (item.kind != ITEM_NODE) return result;
    if (const AI_AnimNode* node = AI_anim_node(item)) {
        for (const float time : keyTimes(*node)) result->frames.push_back({.time = time});
        sample(*node, result->frames);
    }
    result->frameCount = static_cast<long>(result->frames.size());
    result->animated = !result->frames.empty();
    const auto* record = static_cast<const Dag_node*>(item.record);
    std::copy_n(MO_rotate_pivot_through(record, qxLinear::AffineMatrix()).data(), 3, result->rotatePivot);
    std::copy_n(MO_scale_pivot_through(record, MO_local_affine(record)).data(), 3, result->scalePivot);
    return result;
}

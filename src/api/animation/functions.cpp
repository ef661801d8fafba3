/*
 * Evaluates actions, lists channels, reports frame settings and keeps lists of keys. The free
 * functions turn wrappers into records, ask the animation code and put resulting actions and
 * channels into wrappers. An Aa_KeyframeList owns its Aa_Keys from construction to destruction,
 * and its lookups give AA_NO_KEY when nothing matches.
 */
#include "vorel/animationFunctions.h"

#include <utility>

#include "animation/channels.h"
#include "animation/data.h"
#include "animation/keyframes.h"
#include "animation/motion_path.h"
#include "animation/playback.h"
#include "api/animation/items.h"
#include "api/core/guards.h"
#include "vorel/VoChannel.h"
#include "vorel/VoMotionAction.h"
#include "vorel/VoParamAction.h"

namespace {

/// A new wrapper as what the action is; null for null.
template <class Wrapper>
Wrapper* wrapperOf(Aa_Action* action) {
    return static_cast<Wrapper*>(VoFriend::constructAction(action));
}

}  // namespace

// ---- Actions and channels

bool AI_evaluate_param_crv(const VoAction* action, float time, double& value) {
    const Aa_ParamCurve* const curve = Aa_param_curve(recordOf<Aa_Action>(action));
    return curve && curve->evaluate(time, 1, value);
}
bool AI_evaluate_motion_path(const VoAction* action, float time, double& x, double& y, double& z) {
    const Aa_MotionPath* const path = Aa_motion_path(recordOf<Aa_Action>(action));
    double place[3];
    // The place goes into a local array first, so x, y and z keep their values when this fails.
    if (!path || !path->placeAt(time, place)) return false;
    x = place[0], y = place[1], z = place[2];
    return true;
}

VoMotionAction* AI_get_motion_path_action(const VoChannel* channel) {
    const auto* const record = recordOf<Aa_Channel>(channel);
    // Only the channel's first action is looked at, so a motion path further on isn't found.
    return wrapperOf<VoMotionAction>(record ? Aa_motion_path(Aa_channel_first_action(record)) : nullptr);
}
VoParamAction* Ae_get_channel_editable_action(const VoChannel* channel, bool allowMotionPath) {
    // The inner call isn't recursion: the Aa_Channel pointer picks the overload of the same name
    // that works on records.
    return wrapperOf<VoParamAction>(
        Ae_get_channel_editable_action(recordOf<Aa_Channel>(channel), allowMotionPath));
}
int AI_anim_node_get_channels(const VoAnimatable* object, std::vector<VoChannel*>& channels) {
    const AI_AnimNode* const node = AI_anim_node(api::itemOf(object));
    int count = 0;
    if (!node) return count;
    // Channels are added behind what the vector already holds, and only those are counted. With 2
    // in the vector and 5 on the node, one of them resting, the result is 4 and the vector ends
    // with 6.
    for (const auto& channel : node->channels)
        if (!Aa_channel_is_resting(channel.get()))
            channels.push_back(VoFriend::constructChannel(channel.get())), ++count;
    return count;
}

// ---- Frames

AN_Anim_UIdata& AN_get_anim_ui_data() {
    return AN_play_settings();
}
void AN_get_frame_range(float& start, float& end, float& step) {
    const AN_FrameRange range = AN_get_frame_range();
    start = range.from, end = range.to, step = range.by;
}

bool AN_isPlaybackRunning() {
    return false;
}
void AN_playback_stop() {}

static AN_Callback playbackCallback = nullptr;

AN_Callback An_setVoPlayBackCallBack(AN_Callback callback) {
    // Gives back the callback that was set before, null the first time, so that a caller can put
    // it back later.
    return std::exchange(playbackCallback, callback);
}

// ---- Keys

Aa_KeyframeList::Aa_KeyframeList() : m_keys(new Aa_Keys()) {}
Aa_KeyframeList::Aa_KeyframeList(const VoParamAction* action) {
    const Aa_ParamCurve* const curve = Aa_param_curve(recordOf<Aa_Action>(action));
    m_keys = curve ? new Aa_Keys(curve->keys) : new Aa_Keys();
}
// A copy needs its own Aa_Keys, because each destructor deletes the one it points to.
Aa_KeyframeList::Aa_KeyframeList(const Aa_KeyframeList& other) : m_keys(new Aa_Keys(*other.m_keys)) {}
Aa_KeyframeList::~Aa_KeyframeList() {
    delete m_keys;
}

uint32_t Aa_KeyframeList::count() const {
    return static_cast<uint32_t>(m_keys->count());
}
uint32_t Aa_KeyframeList::operator[](uint32_t index) const {
    return (*m_keys)[index];
}

bool Aa_KeyframeList::addKey(uint32_t key) {
    if (!Aa_keyframe_record(key)) return false;
    // The list takes a duplicate, so removing and freeing it later leaves the caller's key alone.
    m_keys->addKey(Aa_keyframe_duplicate(key));
    return true;
}
bool Aa_KeyframeList::addKeys(const uint32_t* keys, int count) {
    bool areAll = keys != nullptr;
    // A key that is refused doesn't stop the loop: the others are still added, and the result is
    // false. With no keys to add the result is true unless the pointer is null.
    for (int i = 0; keys && i < count; ++i) areAll &= addKey(keys[i]);
    return areAll;
}

bool Aa_KeyframeList::neighbours(float time, uint32_t& before, uint32_t& after) const {
    if (m_keys->isEmpty()) return false;
    const auto placeOf = [&](size_t place) {
        // Places outside the list become AA_NO_KEY. With 3 keys, place 3 is past the end; and when
        // firstBehind gives 0, taking 1 off wraps to the largest size_t, which is outside too.
        return place < m_keys->count() ? static_cast<uint32_t>(place) : AA_NO_KEY;
    };
    after = placeOf(m_keys->firstFrom(time));
    before = placeOf(m_keys->firstBehind(time) - 1);
    return true;
}
bool Aa_KeyframeList::neighbourKeys(float time, uint32_t& before, uint32_t& after) const {
    if (!neighbours(time, before, after)) return false;
    before = (*m_keys)[before], after = (*m_keys)[after];
    return true;
}
uint32_t Aa_KeyframeList::findKeyByTime(float time) const {
    return static_cast<uint32_t>(m_keys->findKeyByTime(time).value_or(AA_NO_KEY));
}
uint32_t Aa_KeyframeList::findKey(uint32_t key) const {
    // The match is by time, not by identity. The original of a key that addKey duplicated can
    // therefore still be used to find its duplicate here.
    return Aa_keyframe_record(key) ? findKeyByTime(Aa_keyframe_time(key)) : AA_NO_KEY;
}

bool Aa_KeyframeList::removeKeyIndex(uint32_t index) {
    const uint32_t key = (*m_keys)[index];
    // The key is freed only once the list has let go of it, so the list never keeps a freed key.
    if (!m_keys->detach(key)) return false;
    Aa_keyframe_free(key);
    return true;
}
bool Aa_KeyframeList::removeKeyframe(uint32_t key) {
    return removeKeyIndex(findKey(key));
}
int Aa_KeyframeList::removeKeyRange(float from, float to) {
    return static_cast<int>(m_keys->removeKeyRange(from, to));
}

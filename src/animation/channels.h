// Channels: what drives one field of one item. Either actions do, through keyframes or along a path, or an expression.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "animation/actions.h"
#include "animation/items.h"

struct AI_AnimNode;
struct RR_ExpNode;

/// An action at work in a channel, and which component of a path counts.
struct Aa_Applied {
    Aa_Action* action = nullptr;
    int component = 1;
};

/// Mostly one, which needs no memory of its own then.
class Aa_AppliedList {
 public:
    Aa_Applied* begin() { return m_several.empty() ? &m_only : m_several.data(); }
    const Aa_Applied* begin() const { return m_several.empty() ? &m_only : m_several.data(); }
    Aa_Applied* end() { return begin() + size(); }
    const Aa_Applied* end() const { return begin() + size(); }
    size_t size() const { return m_several.empty() ? m_only.action != nullptr : m_several.size(); }
    bool empty() const { return size() == 0; }
    Aa_Applied& front() { return *begin(); }
    const Aa_Applied& front() const { return *begin(); }
    Aa_Applied& operator[](size_t place) { return begin()[place]; }
    const Aa_Applied& operator[](size_t place) const { return begin()[place]; }

    void push_back(const Aa_Applied& applied) {
        if (empty()) return void(m_only = applied);
        if (m_several.empty()) m_several.push_back(std::exchange(m_only, {}));
        m_several.push_back(applied);
    }
    /// All behind this many.
    void cut(size_t count) {
        if (m_several.empty() && count == 0) m_only = {};
        if (count < m_several.size()) m_several.resize(count);
    }

 private:
    Aa_Applied m_only;
    std::vector<Aa_Applied> m_several;
};

/// What an evaluation needs comes first, in one line of the cache: a scene can have many channels.
struct alignas(64) Aa_Channel {
    enum Data { Nothing, Keyframed, Expression };

    Aa_Channel(uint64_t serial, AnimationData* scene);
    ~Aa_Channel();

    /// The first gives the value. Each one behind it bends the time of the one before: the last is asked at the current frame.
    Aa_AppliedList applied;
    std::unique_ptr<RR_ExpNode> expression;
    double value = 0;  ///< of the last evaluation

    AI_Item item;                     ///< none while the channel drives nothing
    const AI_Field* field = nullptr;  ///< none then either
    AI_AnimNode* home = nullptr;
    AnimationData* scene;
    std::optional<double> baseValue;  ///< what the field held when it was last bound or written

    uint64_t serial;                   ///< the order in which channels were made
    int64_t order = 0;                 ///< among the expressions of the scene
    std::vector<const void*> watched;  ///< items that the expression reads, or may
    bool dependsOnTime = false;
    bool isRelative = false;
    bool hasMissed = false;  ///< an evaluation, because what it reads or drives was deleted
    int updateSerial = 0;    ///< the update in which the expression was last evaluated, and how often
    int evaluations = 0;

    Data data() const { return expression ? Expression : applied.empty() ? Nothing : Keyframed; }
};

enum class AA_Status : uint32_t {
    Ok = 0,
    BadArgument = 1,
    Refused = 2,
    NoValue = 5,
    WrongData = 7,
    Cycle = 8,
    ReadsItself = 9,
    ReadEachOther = 10,  ///< the shortest of cycles
    CannotBeAnimated = 12,
    Taken = 25,  ///< another channel drives the field
};

/// Told of channels as they change. Silenced while commands rebuild what channels drive.
enum class AN_Change { Deleted, Modified, Created, Attached, Leaving };
void AN_notify_channel_change(Aa_Channel* channel, AN_Change change);
bool AN_swap_update_enabled(bool enabled);

/// Without an item it drives nothing yet. Null when the field can't be animated or has a channel. One that rests makes way.
Aa_Channel* Aa_channel_create(const AI_Item& item, int32_t field, AA_Status* status = nullptr);
/// With `freeActions`, the actions that no other channel needs go too.
void Aa_channel_delete(Aa_Channel* channel, bool freeActions = true);
/// Drives another field from now on, or nothing.
AA_Status Aa_channel_reattach(Aa_Channel* channel, const AI_Item& item, int32_t field);
/// A channel like this one on another field, in the place of the one there. It shares the actions or gets its own.
Aa_Channel* Aa_channel_copy_to_item(const Aa_Channel* channel, const AI_Item& item, int32_t field,
                                    bool ownActions);
/// Item, colon, field.
std::string Aa_channel_name(const Aa_Channel* channel);

// ---- What drives it

/// Takes the value from an action, whatever it came from before.
AA_Status Aa_channel_link(Aa_Channel* channel, Aa_Action* action, int component = 1);
/// The action says at which time the others are asked.
AA_Status Aa_channel_apply_warp(Aa_Channel* channel, Aa_Action* action, int component = 1);
AA_Status Aa_channel_remove_warp(Aa_Channel* channel, Aa_Action* action);
/// Without the action that gives its value, the channel goes.
AA_Status Aa_channel_remove_action(Aa_Channel* channel, Aa_Action* action);
/// Nothing drives the field any more.
void Aa_channel_clear(Aa_Channel* channel, bool freeActions = true);

AA_Status Aa_channel_add_key(Aa_Channel* channel, float time, double value);
/// Later by so many frames.
AA_Status Aa_channel_shift(Aa_Channel* channel, float frames);
/// Puts one curve with a key for each sample in the place of whatever drives the channel.
AA_Status Aa_channel_bake(Aa_Channel* channel, float from, float to, float step);

// ---- Questions

/// At the current frame. False, and the value stays, where there is none.
bool Aa_channel_evaluate(Aa_Channel* channel);
Aa_Action* Aa_channel_first_action(const Aa_Channel* channel);
/// The one curve whose keys users edit; with `onPath`, also the one that says when the item is where on its path. Null for anything
/// more complicated.
Aa_ParamCurve* Ae_get_channel_editable_action(const Aa_Channel* channel, bool onPath);
/// What it drives, or what that follows from, was deleted. Undo can bring it back, and the channel waits.
bool Aa_channel_is_resting(const Aa_Channel* channel);
/// Every action that it depends on, each once.
std::vector<Aa_Action*> Aa_channel_actions(const Aa_Channel* channel);
/// The frames between which something happens. False without any.
bool Aa_channel_time_range(const Aa_Channel* channel, float& from, float& to);

// ---- The channels of an item

AI_AnimNode* AI_anim_node(const AI_Item& item);
Aa_Channel* AI_find_channel_for_field(const AI_Item& item, int32_t field);
void AI_anim_node_delete_channels(const AI_Item& item);
/// In the place of those that the other item had. Both are of one kind.
bool AI_anim_node_copy_channels(const AI_Item& from, const AI_Item& to, bool ownActions);
bool AI_anim_node_move_animation(const AI_Item& from, const AI_Item& to);

/// The channels of the current scene: those with keyframes first, those of an item together, and at the end those that drive
/// nothing.
Aa_Channel* Aa_first_channel();
Aa_Channel* Aa_next_channel(const Aa_Channel* channel);

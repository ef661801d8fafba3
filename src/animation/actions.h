// Actions: named curves over time that channels take their values from. One can drive any number of fields.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "animation/keyframes.h"

struct Aa_Channel;
struct AnimationData;

/// What an action does before its first and behind its last key.
enum Aa_OutOfRange : uint8_t {
    AA_OSCILLATE = 1,  ///< again and again, every other time backwards
    AA_CONSTANT = 2,
    AA_CYCLE = 4,
    AA_LINEAR = 8,     ///< on along the tangent
    AA_IDENTITY = 16,  ///< a frame more, one more
    AA_CYCLE_WITH_OFFSET = 32,
};

/// Channels in the order in which they were made.
class Aa_ChannelList {
 public:
    bool add(Aa_Channel* channel);           ///< false when it is there already
    bool remove(const Aa_Channel* channel);  ///< false when it isn't
    size_t size() const { return m_channels.size() - m_free; }
    bool empty() const { return size() == 0; }
    Aa_Channel* operator[](size_t place) const { return m_channels[m_free + place]; }

 private:
    std::span<Aa_Channel*> places() { return std::span(m_channels).subspan(m_free); }

    std::vector<Aa_Channel*> m_channels;
    size_t m_free = 0;  ///< places in front, of channels that went
};

/// The cubic between two keys.
struct Aa_Piece {
    float from = 0;
    float to = 0;       ///< the next piece begins here
    double factors[4];  ///< of the powers of the way from key to key, which goes from 0 to 1
    uint64_t edits;     ///< of keys, when it was made

    bool holds(float time) const { return from <= time && time < to && edits == Aa_keyframe_edits; }
    double at(double time) const {
        const double way = (time - from) / (static_cast<double>(to) - from);
        return factors[0] + way * (factors[1] + way * (factors[2] + way * factors[3]));
    }
};

/// Its first line in the cache has all that most evaluations need: a scene can have many actions.
struct alignas(64) Aa_Action {
    enum Kind : uint8_t { ParamCurve, MotionPath };

    explicit Aa_Action(Kind kind) : kind(kind) {}
    virtual ~Aa_Action() = default;
    Aa_Action(const Aa_Action&) = delete;
    Aa_Action& operator=(const Aa_Action&) = delete;

    /// The value at a time: of a path, the component 1, 2 or 3 of the place. False where there is none.
    bool evaluate(float time, int component, double& value) const {
        if (!m_lastPiece.holds(time)) return find(time, component, value);
        value = m_lastPiece.at(time);
        return true;
    }
    struct Range {
        float from, to;
        double lowest, highest;
    };
    /// False without keys.
    virtual bool limits(Range& range) const = 0;
    /// Not in any scene yet. With `deep`, a path gets a curve of its own.
    virtual Aa_Action* copy(bool deep) const = 0;
    /// It joins its scene, or leaves it.
    virtual void beFiled(bool) {}
    /// Channels that drive something take the action into use, or the last of them lets go.
    virtual void beUsed(bool) {}

 protected:
    virtual bool find(float time, int component, double& value) const = 0;
    mutable Aa_Piece m_lastPiece;  ///< of a curve: time mostly goes on in small steps

 public:
    const Kind kind;
    Aa_OutOfRange before = AA_CONSTANT;
    Aa_OutOfRange after = AA_CONSTANT;
    std::string name;  ///< in the name space of nodes and shaders
    std::string comment;

    Aa_ChannelList channels;  ///< that take their value from it
    AnimationData* scene = nullptr;
    Aa_Action* next = nullptr;  ///< in the scene, the newest first
    Aa_Action* prev = nullptr;
};

/// A curve through keyframes.
struct Aa_ParamCurve final : Aa_Action {
    Aa_ParamCurve() : Aa_Action(ParamCurve) {}
    bool limits(Range& range) const override;
    Aa_Action* copy(bool deep) const override;

    Aa_Keys keys;

 protected:
    bool find(float time, int component, double& value) const override;
};

/// Null for anything but a curve through keyframes.
Aa_ParamCurve* Aa_param_curve(Aa_Action* action);

// ---- Life

/// A curve without keys in the current scene, "param_curve" or a name like it.
Aa_ParamCurve* Aa_action_create();
/// Brings an action into the current scene, under its name or one like it.
void Aa_action_insert(Aa_Action* action);
/// The channels that it drives go too, and those that it only bends in time lose that.
void Aa_action_delete(Aa_Action* action);
/// Deletes it when no channel needs it.
void Aa_action_release(Aa_Action* action);

/// What isn't a letter, a digit, '#', '.' or '_' becomes '_', and the name is made unique. A blank name changes nothing.
void Aa_action_set_name(Aa_Action* action, const std::string& name);
Aa_Action* Aa_action_find_by_name(const std::string& name);
/// Of the current scene.
Aa_Action* Aa_first_action();

// ---- Keys

/// Adds a key in the place of one at the same time. It gets the default tangents, its neighbours adapt theirs.
void Aa_add_key(Aa_ParamCurve* curve, uint32_t key);
uint32_t Aa_add_key(Aa_ParamCurve* curve, float time, double value);
/// Frees a key. The curve goes with its last one.
void Aa_delete_key(Aa_ParamCurve* curve, uint32_t key);
/// Frees those in a range of times, both ends included. The curve stays.
void Aa_delete_keys(Aa_ParamCurve* curve, float from, float to);
/// By frames and units: each key with its tangents.
void Aa_offset_keys(Aa_ParamCurve* curve, float time, double value);
/// About a time and a value. A negative factor turns the curve round. False for factors of 0 and what isn't a number.
bool Aa_scale_keys(Aa_ParamCurve* curve, float timeFactor, double valueFactor, float timePivot,
                   double valuePivot);

// ---- Tangents

/// For new keys; smooth at first.
uint32_t Aa_default_tangent_types();
void Aa_set_default_tangent_types(uint32_t flags);
/// A new key takes over the tangents of the one whose place it takes. Off at first; answers what was set.
bool Aa_set_keep_replaced_tangents(bool keep);

/// Gives a key types, as in its flags, and the tangents that follow from them and from its neighbours.
void Aa_set_tangent_types(Aa_ParamCurve* curve, size_t place, uint32_t flags);
/// The same, and the neighbours follow.
void Aa_set_tangent_types_and_neighbours(Aa_ParamCurve* curve, uint32_t key, uint32_t flags);
/// The keys in a range of times adapt to each other.
void Aa_recompute_tangents(Aa_ParamCurve* curve, float from, float to);
/// All keys do. It costs what has changed since the last time.
void Aa_recompute_tangents(Aa_ParamCurve* curve);

// ---- Questions

/// The slopes on both sides of a time; between keys by the difference over `step`.
struct Aa_Slopes {
    double left = 0;
    double right = 0;
};
Aa_Slopes Aa_slopes_at(const Aa_ParamCurve& curve, float time, float step);

enum class Aa_Constancy { Varies, Constant, ConstantBetweenKeys };
Aa_Constancy Aa_action_constancy(const Aa_ParamCurve& curve);

/// Puts as few keys as it can in the place of those in a range, and stays within the tolerance at each step. False when that
/// saves no key; the curve is then as it was.
bool Aa_reduce_keys(Aa_ParamCurve* curve, float from, float to, float step, double tolerance);

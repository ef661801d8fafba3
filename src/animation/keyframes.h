// Keyframes: a time, a value, and how the curve arrives and leaves. Everybody knows them by their number: it stays the same
// wherever a key moves, and files, programs and listeners name keys by it.
#pragma once
#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "vorel/animationFunctions.h"

/// How one side of a key gets its tangent. The sides of a key have one each.
enum Aa_TangentType : uint32_t {
    AN_TAN_SMOOTH = 1,
    AN_TAN_LINEAR_IN = 2,
    AN_TAN_LINEAR_OUT = 4,
    AN_TAN_SLOW_IN = 8,
    AN_TAN_SLOW_OUT = 16,
    AN_TAN_IN_OUT = 32,
    AN_TAN_FAST_IN = 64,
    AN_TAN_FAST_OUT = 128,
    AN_TAN_FLAT = 256,
    AN_TAN_STEP = 512,    ///< the value holds until the next key
    AN_TAN_FIXED = 1024,  ///< as it was set, whatever happens around it
};

// The flags of a key hold both types and these bits, in files too.
inline constexpr uint32_t AA_KEYFRAME_ANCHOR = 1;  ///< programs may not change the key
inline constexpr uint32_t AA_KEYFRAME_FLAG_PICKED = 1U << 29;
inline constexpr uint32_t AA_KEYFRAME_FLAG_IN_PICKED = 1U << 30;
inline constexpr uint32_t AA_KEYFRAME_FLAG_OUT_PICKED = 1U << 31;
inline constexpr uint32_t AA_KEYFRAME_PICKED_BITS = 7U << 29;
inline constexpr uint32_t AA_KEYFRAME_IN_TYPE = 0x3FFFU << 15;
inline constexpr uint32_t AA_KEYFRAME_OUT_TYPE = 0x3FFFU << 1;

constexpr uint32_t Aa_tangent_flags(uint32_t in, uint32_t out) {
    return in << 15 | out << 1;
}

struct Aa_Keyframe {
    double value = 0;
    float time = 0;         ///< frames
    float in[2] = {-1, 0};  ///< the direction in which the curve arrives, seen backwards: x is never above 0
    float out[2] = {1, 0};
    uint32_t flags = Aa_tangent_flags(AN_TAN_FIXED, AN_TAN_FIXED);

    uint32_t inType() const { return (flags & AA_KEYFRAME_IN_TYPE) >> 15; }
    uint32_t outType() const { return (flags & AA_KEYFRAME_OUT_TYPE) >> 1; }
    void setIn(float x, float y);  ///< whatever the sign of x, it points backwards; the next one forwards
    void setOut(float x, float y);
};

uint32_t Aa_keyframe_alloc();
/// A copy that isn't picked.
uint32_t Aa_keyframe_duplicate(uint32_t key);
void Aa_keyframe_free(uint32_t key);
/// Null for a number that no key has. The record stays where it is until it is freed.
const Aa_Keyframe* Aa_keyframe_record(uint32_t key);
/// The same, to be changed at once: nothing may be evaluated in between.
Aa_Keyframe* Aa_keyframe_edit(uint32_t key);
/// Counts the edits of keys and of their lists. What was worked out from keys holds as long as this stays the same.
extern uint64_t Aa_keyframe_edits;

/// The keys of one curve in the order of their times, no two at the same. It owns them.
class Aa_Keys {
 public:
    Aa_Keys() = default;
    Aa_Keys(const Aa_Keys& other);  ///< with copies of the keys
    Aa_Keys& operator=(const Aa_Keys&) = delete;
    ~Aa_Keys();

    std::span<const uint32_t> keys() const { return m_keys; }
    size_t count() const { return m_keys.size(); }
    bool isEmpty() const { return m_keys.empty(); }
    uint32_t operator[](size_t index) const { return index < m_keys.size() ? m_keys[index] : AA_NO_KEY; }
    /// There has to be one.
    const Aa_Keyframe& at(size_t index) const;

    /// Frees the key that stood at its time.
    void addKey(uint32_t key);
    /// Many at once, in whatever order.
    void addKeys(std::span<const uint32_t> keys);

    /// The first key at or after a time; `count()` behind the last one.
    size_t firstFrom(float time) const;
    size_t firstBehind(float time) const;
    /// Its place, when a key has exactly that time.
    std::optional<size_t> findKeyByTime(float time) const;
    std::optional<size_t> findKey(uint32_t key) const;

    /// Takes a key out without freeing it. False when it isn't here.
    bool detach(uint32_t key);
    /// Frees the keys in a range of times, both ends included, and answers how many there were.
    size_t removeKeyRange(float from, float to);
    /// False, and nothing moves, where a key has that time already.
    bool moveKey(uint32_t key, float time);
    /// Every time becomes what the routine says. Of keys that fall on one time the last one stays.
    template <class Map>
    void mapTimes(Map map) {
        for (const uint32_t key : m_keys) Aa_keyframe_edit(key)->time = map(Aa_keyframe_time(key));
        sort();
    }
    /// Hands them over to the caller.
    std::vector<uint32_t> release() {
        ++Aa_keyframe_edits;
        return std::exchange(m_keys, {});
    }
    void swap(Aa_Keys& other) {
        ++Aa_keyframe_edits;
        m_changed = other.m_changed = everything();
        m_keys.swap(other.m_keys);
    }

    /// The times between which keys came, went or changed.
    struct Changed {
        float from = -std::numeric_limits<float>::infinity();
        float to = std::numeric_limits<float>::infinity();
    };
    static std::vector<Changed> everything() { return std::vector<Changed>(1); }
    /// Who changes the value of a key says so. One that moves changes two places, and nothing between them.
    void noteChange(float from, float to) {
        if (m_changed.size() < 2) return m_changed.push_back({from, to});
        Changed& last = m_changed.back();
        last = {std::min(last.from, from), std::max(last.to, to)};
    }
    /// Since it was last asked.
    std::vector<Changed> takeChanged() { return std::exchange(m_changed, {}); }

 private:
    void sort();

    std::vector<uint32_t> m_keys;
    std::vector<Changed> m_changed = everything();
    mutable size_t m_lastPlace = 0;  ///< found the last time: mostly, time goes on in small steps
};

/*
 * Keeps the records of keys in one store under their numbers, and the sorted lists of numbers that
 * make up curves. The free functions lead from a number to its record; a list holds numbers, reads
 * their times through these functions and frees its keys when it ends. Searches rely on the order
 * of times, so moveKey() changes a time while the key is out of the list, and mapTimes() sorts
 * afterwards. Edits raise one shared counter, and each list notes where it changed until the notes
 * are taken.
 */
#include "animation/keyframes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

namespace {

/// Keys in blocks that never move. Freed numbers are given out again.
class Store {
 public:
    /// No key is number 0: programs know an action by its record and 0, and a key by the action's record and its number.
    Store() { m_isUsed[take()] = false; }

    // Freed numbers go first, the last one freed before the others, and giveBack() has reset their
    // records. Otherwise m_used is the next number: 1024 is the first that needs a second block.
    uint32_t take() {
        if (m_free.empty()) {
            if (m_used == m_blocks.size() * kBlock) m_blocks.push_back(std::make_unique<Block>());
            m_isUsed.push_back(true);
            return m_used++;
        }
        const uint32_t key = m_free.back();
        m_free.pop_back();
        m_isUsed[key] = true;
        return key;
    }
    void giveBack(uint32_t key) {
        // Numbers without a key, 0 and freed ones among them, are passed over: one that stood in
        // m_free twice would go to two keys.
        if (!at(key)) return;
        *at(key) = {};
        m_isUsed[key] = false;
        m_free.push_back(key);
    }
    Aa_Keyframe* at(uint32_t key) { return key < m_used && m_isUsed[key] ? &known(key) : nullptr; }
    /// For numbers that are in use.
    Aa_Keyframe& known(uint32_t key) { return (*m_blocks[key / kBlock])[key % kBlock]; }

 private:
    static constexpr uint32_t kBlock = 1024;
    using Block = std::array<Aa_Keyframe, kBlock>;
    std::vector<std::unique_ptr<Block>> m_blocks;
    std::vector<uint32_t> m_free;
    std::vector<bool> m_isUsed;
    uint32_t m_used = 0;
};

/// It outlives the lists of whoever ends after it.
Store& store() {
    static Store& instance = *new Store;
    return instance;
}

}  // namespace

constinit uint64_t Aa_keyframe_edits = 0;

void Aa_Keyframe::setIn(float x, float y) {
    in[0] = -std::abs(x);
    in[1] = y;
}

void Aa_Keyframe::setOut(float x, float y) {
    out[0] = std::abs(x);
    out[1] = y;
}

uint32_t Aa_keyframe_alloc() {
    return store().take();
}

uint32_t Aa_keyframe_duplicate(uint32_t key) {
    const Aa_Keyframe* original = store().at(key);
    if (!original) return AA_NO_KEY;
    // `original` stays good, since a new block moves no old one.
    const uint32_t copy = store().take();
    *store().at(copy) = *original;
    store().at(copy)->flags &= ~AA_KEYFRAME_PICKED_BITS;
    return copy;
}

void Aa_keyframe_free(uint32_t key) {
    store().giveBack(key);
}

const Aa_Keyframe* Aa_keyframe_record(uint32_t key) {
    return store().at(key);
}

Aa_Keyframe* Aa_keyframe_edit(uint32_t key) {
    ++Aa_keyframe_edits;
    return store().at(key);
}

float Aa_keyframe_time(uint32_t key) {
    const Aa_Keyframe* record = store().at(key);
    return record ? record->time : 0;
}

double Aa_keyframe_value(uint32_t key) {
    const Aa_Keyframe* record = store().at(key);
    return record ? record->value : 0;
}

Aa_Keys::Aa_Keys(const Aa_Keys& other) {
    m_keys.reserve(other.count());
    for (const uint32_t key : other.m_keys) m_keys.push_back(Aa_keyframe_duplicate(key));
}

Aa_Keys::~Aa_Keys() {
    for (const uint32_t key : m_keys) Aa_keyframe_free(key);
}

// A key at exactly the same time is replaced and freed. The new one must not be in this list yet:
// it would find itself and be freed.
void Aa_Keys::addKey(uint32_t key) {
    ++Aa_keyframe_edits;
    const float time = Aa_keyframe_time(key);
    noteChange(time, time);
    const size_t place = firstFrom(time);
    if (place < count() && Aa_keyframe_time(m_keys[place]) == time)
        Aa_keyframe_free(std::exchange(m_keys[place], key));
    else
        m_keys.insert(m_keys.begin() + place, key);
}

// The new ones go behind the old ones, so that sort() lets them win at equal times.
void Aa_Keys::addKeys(std::span<const uint32_t> keys) {
    m_keys.insert(m_keys.end(), keys.begin(), keys.end());
    sort();
}

void Aa_Keys::sort() {
    ++Aa_keyframe_edits;
    m_changed = everything();
    // Stable, so of keys at one time the last to come is the one that stays. Keys a, b, c, d at 1,
    // 2, 2, 3 become a, c, d, and b is freed.
    std::ranges::stable_sort(m_keys, {}, Aa_keyframe_time);
    size_t kept = 0;
    for (const uint32_t key : m_keys) {
        if (kept > 0 && Aa_keyframe_time(m_keys[kept - 1]) == Aa_keyframe_time(key))
            Aa_keyframe_free(m_keys[--kept]);
        m_keys[kept++] = key;
    }
    m_keys.resize(kept);
}

const Aa_Keyframe& Aa_Keys::at(size_t index) const {
    return store().known(m_keys[index]);
}

size_t Aa_Keys::firstFrom(float time) const {
    const auto isRight = [&](size_t place) {
        return place <= count() && (place == 0 || at(place - 1).time < time) &&
               (place == count() || at(place).time >= time);
    };
    // Two guesses spare the search: the place behind the last one found, then that one again. Both
    // are checked against their neighbours, as the list may have changed since.
    if (isRight(m_lastPlace + 1)) return ++m_lastPlace;
    if (isRight(m_lastPlace)) return m_lastPlace;
    return m_lastPlace = std::ranges::lower_bound(m_keys, time, {}, Aa_keyframe_time) - m_keys.begin();
}

size_t Aa_Keys::firstBehind(float time) const {
    // With keys at 1, 2 and 3, the time 2 gives place 2 here and place 1 in firstFrom().
    return firstFrom(std::nextafter(time, std::numeric_limits<float>::infinity()));
}

std::optional<size_t> Aa_Keys::findKeyByTime(float time) const {
    const size_t place = firstFrom(time);
    if (place == count() || Aa_keyframe_time(m_keys[place]) != time) return std::nullopt;
    return place;
}

std::optional<size_t> Aa_Keys::findKey(uint32_t key) const {
    // The key is looked up by its own time, so its record has to fit its place. A number without a
    // key counts as time 0 and fails the comparison of numbers.
    const std::optional<size_t> place = findKeyByTime(Aa_keyframe_time(key));
    return place && m_keys[*place] == key ? place : std::nullopt;
}

bool Aa_Keys::detach(uint32_t key) {
    ++Aa_keyframe_edits;
    const std::optional<size_t> place = findKey(key);
    if (!place) return false;
    noteChange(Aa_keyframe_time(key), Aa_keyframe_time(key));
    m_keys.erase(m_keys.begin() + *place);
    return true;
}

size_t Aa_Keys::removeKeyRange(float from, float to) {
    ++Aa_keyframe_edits;
    const auto first = m_keys.begin() + firstFrom(from);
    // Searched from `first` on, so nothing is removed when `from` lies behind `to`.
    const auto last = std::upper_bound(first, m_keys.end(), to,
                                       [](float time, uint32_t key) { return time < Aa_keyframe_time(key); });
    const size_t removed = last - first;
    if (removed > 0) noteChange(from, to);
    std::for_each(first, last, Aa_keyframe_free);
    m_keys.erase(first, last);
    return removed;
}

bool Aa_Keys::moveKey(uint32_t key, float time) {
    if (const auto place = findKey(key); place && at(*place).time == time) return true;
    // detach() comes last, as it is the one test that takes the key out: after a refusal the key
    // still has its place. A move from 10 to 20 then notes 10 here and 20 in addKey().
    if (!std::isfinite(time) || findKeyByTime(time) || !detach(key)) return false;
    Aa_keyframe_edit(key)->time = time;
    addKey(key);
    return true;
}

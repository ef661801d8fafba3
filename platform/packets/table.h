// A hash table from numbers or addresses to small values. Nobody who writes a file can foresee which keys
// will collide.
#pragma once
#include <bit>
#include <cstddef>
#include <cstdint>
#include <random>
#include <utility>
#include <vector>

namespace io_detail {

/// Keys are never 0. Values move when the table grows or when one is erased.
template <class Value>
class Table {
 public:
    Value* find(uint64_t key) {
        if (m_slots.empty()) return nullptr;
        Slot& slot = m_slots[placeOf(key)];
        return slot.key ? &slot.value : nullptr;
    }
    const Value* find(uint64_t key) const { return const_cast<Table*>(this)->find(key); }

    /// Makes an empty value for a new key.
    Value& operator[](uint64_t key) {
        if (m_count >= m_slots.size() / 4 * 3) grow();
        Slot& slot = m_slots[placeOf(key)];
        if (!slot.key) {
            slot.key = key;
            ++m_count;
        }
        return slot.value;
    }

    void erase(uint64_t key) {
        if (!find(key)) return;
        size_t hole = placeOf(key);
        // What was pushed behind the hole moves up, so that searches may stop at the first free slot.
        for (size_t at = next(hole); m_slots[at].key; at = next(at)) {
            const size_t wanted = home(m_slots[at].key);
            if (((at - wanted) & mask()) < ((at - hole) & mask())) continue;
            m_slots[hole] = std::move(m_slots[at]);
            hole = at;
        }
        m_slots[hole] = Slot();
        --m_count;
    }

    template <class Function>
    void forEach(Function function) {
        for (Slot& slot : m_slots)
            if (slot.key) function(slot.key, slot.value);
    }

 private:
    struct Slot {
        uint64_t key = 0;
        Value value{};
    };

    static uint64_t factor() {
        static const uint64_t chosen = (uint64_t{std::random_device()()} << 32 | std::random_device()()) | 1;
        return chosen;
    }
    size_t mask() const { return m_slots.size() - 1; }
    size_t next(size_t at) const { return (at + 1) & mask(); }
    /// Eight neighbours stay together, since files mostly mention them one after the other.
    size_t home(uint64_t key) const {
        const size_t group = ((key / 8) * m_factor) >> (67 - std::countr_zero(m_slots.size()));
        return group * 8 + key % 8;
    }
    size_t placeOf(uint64_t key) const {
        size_t at = home(key);
        while (m_slots[at].key && m_slots[at].key != key) at = next(at);
        return at;
    }
    void grow() {
        std::vector<Slot> old(m_slots.empty() ? 16 : m_slots.size() * 2);
        std::swap(old, m_slots);
        for (Slot& slot : old)
            if (slot.key) m_slots[placeOf(slot.key)] = std::move(slot);
    }

    std::vector<Slot> m_slots;
    size_t m_count = 0;
    uint64_t m_factor = factor();
};

/// The bits that differ between neighbours come last. Most of what packets refer to are nodes, one every 200 bytes or so.
inline uint64_t keyOf(const void* address) {
    return std::rotr(uint64_t{reinterpret_cast<uintptr_t>(address)}, 8);
}

}  // namespace io_detail

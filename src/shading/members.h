// The shaders that a layered or switch shader is made of, in their order, each once. Finding one costs the same however many there
// are. They have positions, too, which don't change when one is moved: whoever switches goes by them.
#pragma once
#include <cstdint>
#include <list>
#include <span>
#include <unordered_map>
#include <vector>

#include "shading/render_info.h"

class AR_ShaderMembers {
 public:
    using Slots = std::list<AR_ShaderSlot>;

    auto begin() const { return m_slots.begin(); }
    auto end() const { return m_slots.end(); }
    auto rbegin() const { return m_slots.rbegin(); }
    auto rend() const { return m_slots.rend(); }
    size_t size() const { return m_slots.size(); }
    bool empty() const { return m_slots.empty(); }
    const AR_ShaderSlot& front() const { return m_slots.front(); }
    const AR_ShaderSlot& back() const { return m_slots.back(); }

    bool contains(const AR_ShaderInfo* shader) const { return m_places.contains(shader); }
    /// The end for one that is none of them.
    Slots::const_iterator find(const AR_ShaderInfo* shader) const;
    /// The one in front of it; null for the first and for one that is none of them.
    AR_ShaderInfo* before(const AR_ShaderInfo* shader) const;

    /// Its position is the last one. False for null and for one that is a member.
    bool insert(Slots::const_iterator place, AR_ShaderInfo* shader, AR_LayeredShaderInfo* layered,
                AR_SwitchShaderInfo* switched);
    void erase(const AR_ShaderInfo* shader);
    /// Another one takes its place, or only removes it when that is a member already.
    void replace(const AR_ShaderInfo* shader, AR_ShaderInfo* by);
    /// It keeps its position, or all of these follow the new order.
    void moveToEnd(const AR_ShaderInfo* shader, bool positionsFollow);

    /// The members by their positions, as their numbers in the order.
    std::vector<int32_t> positions() const;
    /// False, with nothing changed, for numbers that aren't those of all members.
    bool setPositions(std::span<const int32_t> numbers);

 private:
    struct Place {
        Slots::iterator slot;
        int64_t position;
    };
    Slots m_slots;
    std::unordered_map<const AR_ShaderInfo*, Place> m_places;
    int64_t m_lastPosition = 0;
    bool m_isInOrder = true;  ///< by the positions, too
};

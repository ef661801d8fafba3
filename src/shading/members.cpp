#include "shading/members.h"

#include <algorithm>
#include <iterator>

#include "shading/shader_entries.h"
#include "shading/shaders.h"

/// Its deletion has taken it out of all that had it, and it doesn't come back.
static bool isGoing(const AR_ShaderInfo* shader) {
    return shader->entry && shader->entry->isGoing;
}

AR_ShaderMembers::Slots::const_iterator AR_ShaderMembers::find(const AR_ShaderInfo* shader) const {
    const auto found = m_places.find(shader);
    return found == m_places.end() ? m_slots.end() : Slots::const_iterator(found->second.slot);
}

AR_ShaderInfo* AR_ShaderMembers::before(const AR_ShaderInfo* shader) const {
    const auto found = find(shader);
    return found == end() || found == begin() ? nullptr : std::prev(found)->shader();
}

bool AR_ShaderMembers::insert(Slots::const_iterator place, AR_ShaderInfo* shader,
                              AR_LayeredShaderInfo* layered, AR_SwitchShaderInfo* switched) {
    if (!shader || contains(shader) || isGoing(shader)) return false;
    m_isInOrder = m_isInOrder && place == m_slots.end();
    m_places.emplace(shader,
                     Place{m_slots.emplace(place, nullptr, shader, layered, switched), ++m_lastPosition});
    return true;
}

void AR_ShaderMembers::erase(const AR_ShaderInfo* shader) {
    const auto found = m_places.find(shader);
    if (found == m_places.end()) return;
    m_slots.erase(found->second.slot);
    m_places.erase(found);
}

void AR_ShaderMembers::replace(const AR_ShaderInfo* shader, AR_ShaderInfo* by) {
    if (contains(by)) return erase(shader);
    auto place = m_places.extract(shader);
    if (!place) return;
    place.key() = by;
    place.mapped().slot->show(by);
    m_places.insert(std::move(place));
}

void AR_ShaderMembers::moveToEnd(const AR_ShaderInfo* shader, bool positionsFollow) {
    const auto found = m_places.find(shader);
    if (found == m_places.end() || found->second.slot == std::prev(m_slots.end())) return;
    const bool isEach = positionsFollow && !m_isInOrder;
    const std::vector<int32_t> before = isEach ? positions() : std::vector<int32_t>();
    m_slots.splice(m_slots.end(), m_slots, found->second.slot);
    if (isEach)
        setPositions(before);
    else if (positionsFollow)
        found->second.position = ++m_lastPosition;
    else
        m_isInOrder = false;
}

std::vector<int32_t> AR_ShaderMembers::positions() const {
    std::vector<std::pair<int64_t, int32_t>> sorted;
    for (const AR_ShaderSlot& slot : m_slots)
        sorted.emplace_back(m_places.at(slot.shader()).position, static_cast<int32_t>(sorted.size()));
    std::ranges::sort(sorted);
    std::vector<int32_t> numbers;
    for (const auto& [position, number] : sorted) numbers.push_back(number);
    return numbers;
}

bool AR_ShaderMembers::setPositions(std::span<const int32_t> numbers) {
    std::vector<int64_t> positions(size());
    int64_t last = 0;
    for (const int32_t number : numbers) {
        if (number < 0 || number >= std::ssize(positions) || positions[number]) return false;
        positions[number] = ++last;
    }
    if (numbers.size() != size()) return false;
    auto position = positions.begin();
    for (const AR_ShaderSlot& slot : m_slots) m_places.at(slot.shader()).position = *position++;
    m_lastPosition = last;
    m_isInOrder = std::ranges::is_sorted(positions);
    return true;
}

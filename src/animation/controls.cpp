/*
 * Keeps which fields of a kind are switched on, one flag for each field in the order of the kind's
 * table. Each known kind has one global set. An item gets a set of its own only when one is made
 * for it, kept in the animation data under its record; until then the unchanging defaults of its
 * kind answer for it.
 */
#include "animation/controls.h"

#include <algorithm>
#include <map>

#include "animation/data.h"
#include "universe/universe.h"

namespace {

// The kind must be one that AI_kind knows. A field that it lacks gives the number of fields, which
// isOn and set take as out of range.
size_t placeOf(int32_t kind, int32_t field) {
    const AI_Kind* row = AI_kind(kind);
    return std::ranges::find(row->fields, field, &AI_Field::id) - row->fields.begin();
}

const AI_Parm_ctrl& defaultLocal(int32_t kind) {
    static std::map<int32_t, AI_Parm_ctrl> all;
    return all.try_emplace(kind, kind).first->second;
}

}  // namespace

AI_Parm_ctrl::AI_Parm_ctrl(int32_t kind) : kind(kind) {
    if (const AI_Kind* row = AI_kind(kind))
        for (const AI_Field& field : row->fields) m_isOn.push_back(field.isOnAtFirst);
}

bool AI_Parm_ctrl::isOn(int32_t field) const {
    const size_t place = placeOf(kind, field);
    return place < m_isOn.size() && m_isOn[place];
}

int AI_Parm_ctrl::countOn() const {
    return static_cast<int>(std::ranges::count(m_isOn, true));
}

bool AI_Parm_ctrl::set(int32_t field, bool on) {
    const size_t place = placeOf(kind, field);
    if (place >= m_isOn.size()) return false;
    m_isOn[place] = on;
    return true;
}

void AI_Parm_ctrl::setAll(bool on) {
    m_isOn.assign(m_isOn.size(), on);
}

void AI_Parm_ctrl::toggleAll() {
    m_isOn.flip();
}

AI_Parm_ctrl* AI_parm_ctrl_global(int32_t kind) {
    static std::map<int32_t, AI_Parm_ctrl> all;
    return AI_kind(kind) ? &all.try_emplace(kind, kind).first->second : nullptr;
}

bool AI_is_field_on(const AI_Item& item, int32_t field, AI_Level level) {
    if (!item || !AI_get_field(item.kind, field)) return false;
    if (level == AI_Level::All) return true;
    if (level == AI_Level::Global) return AI_parm_ctrl_global(item.kind)->isOn(field);
    const AI_Parm_ctrl* own = AI_parm_ctrl_own(item);
    return (own ? *own : defaultLocal(item.kind)).isOn(field);
}

AI_Parm_ctrl* AI_parm_ctrl_own(const AI_Item& item) {
    AnimationData* data = VO_getAnimationData();
    if (!data || !item) return nullptr;
    const auto found = data->controls.find(item.record);
    return found == data->controls.end() ? nullptr : &found->second;
}

AI_Parm_ctrl* AI_parm_ctrl_make_own(const AI_Item& item) {
    AnimationData* data = item && AI_kind(item.kind) ? AN_data() : nullptr;
    // A set that is there already stays as it is. A new one starts as a copy of the defaults, so
    // no answer changes until a field is set.
    return data ? &data->controls.try_emplace(item.record, defaultLocal(item.kind)).first->second : nullptr;
}

void AI_parm_ctrl_remove_own(const AI_Item& item) {
    if (AnimationData* data = VO_getAnimationData()) data->controls.erase(item.record);
}

void AN_copy_item_parm_ctrl(const AI_Item& from, const AI_Item& to) {
    if (from.kind != to.kind || from == to || !to) return;
    if (const AI_Parm_ctrl* own = AI_parm_ctrl_own(from)) {
        // Copied first, so that adding an entry for the other item can't disturb what is read.
        const AI_Parm_ctrl copy = *own;
        *AI_parm_ctrl_make_own(to) = copy;
    } else {
        // Without a set of its own to copy, the other item goes back to the defaults as well.
        AI_parm_ctrl_remove_own(to);
    }
}

// Parameter controls: which fields of an item count when animation is looked at, set or copied. Each kind has a global control,
// which users change, and a local one for items that have none of their own.
#pragma once
#include <vector>

#include "animation/items.h"

struct AI_Parm_ctrl {
    /// With the fields that the kind has on at first.
    explicit AI_Parm_ctrl(int32_t kind);

    bool isOn(int32_t field) const;
    int countOn() const;
    /// False for fields that the kind doesn't have.
    bool set(int32_t field, bool on);
    void setAll(bool on);
    void toggleAll();

    int32_t kind;
    uint32_t timeLevels[2] = {0, 0};  ///< kept for files

 private:
    std::vector<bool> m_isOn;  ///< in the order of the kind's fields
};

/// Null for kinds that can't be animated.
AI_Parm_ctrl* AI_parm_ctrl_global(int32_t kind);

/// Which control decides.
enum class AI_Level { All = 0, Global = 1, Local = 2 };
bool AI_is_field_on(const AI_Item& item, int32_t field, AI_Level level);

/// The item's own control; null without one.
AI_Parm_ctrl* AI_parm_ctrl_own(const AI_Item& item);
/// Makes one like the kind's local control when the item has none.
AI_Parm_ctrl* AI_parm_ctrl_make_own(const AI_Item& item);
void AI_parm_ctrl_remove_own(const AI_Item& item);
/// The copy counts the same fields as its original.
void AN_copy_item_parm_ctrl(const AI_Item& from, const AI_Item& to);

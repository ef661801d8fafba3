// What objects of other scenes wear: the shaders of their own scenes, or of one that shows them, until the user gives them some of
// this one. None of this can be undone, as with nodes.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "references/placements.h"

struct AR_ObjectInfo;
struct IR_ShaderEntry;
struct Pick_item;

namespace qxDMD {

/// From the layer on top down. They belong to this scene, or to the data.
std::vector<IR_ShaderEntry*> REF_worn_shaders(const RefObject& object);

enum class RefLookEdit : bool { Anew, OnTop };
/// Changes what surfaces, shells and meshes wear that are picked, or lie in what is. Each file tells of it once. An edit that puts
/// something on top finds the other shaders in this scene, too.
void REF_edit_looks(const Pick_item* picked, RefLookEdit how,
                    const std::function<bool(AR_ObjectInfo&)>& edit);

// What objects wear that have shaders of this scene: all that are shown, or those that are picked.
std::vector<const AR_ObjectInfo*> REF_all_worn();
std::vector<const AR_ObjectInfo*> REF_picked_worn(const Pick_item* picked);

// ---- By names, as files have it

RefLook REF_describe_look(const AR_ObjectInfo& worn);
/// Null where the current scene has none of the shaders.
std::unique_ptr<AR_ObjectInfo> REF_find_look(const RefLook& look);
/// Of the objects that wear shaders of this scene.
std::vector<RefWorn> REF_describe_worn(const RefFile& file);
void REF_wear(RefFile& file, const std::vector<RefWorn>& worn);
/// An instance wears the same.
void REF_copy_worn(const RefFile& from, RefFile& to);

// ---- Shaders of data that come into this scene

/// A look, and the data that have its shaders.
struct RefDataLook {
    const RefLook* look = nullptr;  ///< null for what wears nothing, and where this scene's shaders are worn
    std::shared_ptr<const RefData> data;
};
RefDataLook REF_data_look(const RefObject& object);

/// Equal shaders are there already and aren't doubled.
class RefLooksHere {
 public:
    /// Of the objects, in one go.
    explicit RefLooksHere(const std::vector<const RefObject*>& objects);
    /// Null for what wears nothing.
    const AR_ObjectInfo* find(const RefObject& object) const;

 private:
    void bring(const RefData& data, const std::vector<const RefLook*>& looks);

    std::map<const RefLook*, std::unique_ptr<AR_ObjectInfo>> m_worn;
};

}  // namespace qxDMD

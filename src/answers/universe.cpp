// Who answers what universes ask, and who makes what they hold.
#include "universe/asks.h"

#include "animation/channels.h"
#include "animation/clusters/attachments.h"
#include "animation/item_life.h"
#include "clouds/clouds.h"
#include "commands/commands.h"
#include "construction/blends/blend_curves.h"
#include "construction/dependence.h"
#include "display/entities/displayables.h"
#include "display/views/hardware_shading.h"
#include "scene/layers/categories.h"
#include "shading/shader_entries.h"

constinit const UniverseAsks universeAsks = {
    .environmentIn = IR_first_environment,
    .shaderName = [](const IR_ShaderEntry* entry) -> const char* {
        const bool isShader = entry->kind == IR_RenderInfoType::Shader ||
                              entry->kind == IR_RenderInfoType::LayeredShader ||
                              entry->kind == IR_RenderInfoType::SwitchShader;
        return isShader ? Ir_get_entry_name(entry) : nullptr;
    },
    .seedReservedNames = IR_seed_reserved_names,
    .isAnimated =
        [](int kind, const void* item) {
            return AI_anim_node({kind, const_cast<void*>(item)}) != nullptr;
        },
    .replaceKeyframes =
        [](int kind, void* item, int channel, double from, double to) {
            return AI_replace_key_values({kind, item}, channel, from, to);
        },
};

/// The room makes the member itself, when there is something to keep.
static constexpr NoAnswer madeByItsRoom;

constinit const NewMembers newMembers = {
    .shaders = madeByItsRoom,
    .sets = madeByItsRoom,
    .clusters = [] { return std::make_shared<Cluster>(); },
    .animation = madeByItsRoom,
    .dependence = [] { return std::make_shared<Dependence>(); },
    .commands = MO_new_command_list,
    .displayables = [] { return std::make_shared<DisplayableList>(); },
    .cameras = madeByItsRoom,
    .attachments = [] { return std::make_shared<AttachmentList>(); },
    .clouds = CD_new_list,
    .categories = [] { return std::make_shared<CategoryList>(); },
    .embeddedFiles = madeByItsRoom,
    .environmentSettings = madeByItsRoom,
    .hardwareShading = [] { return std::make_shared<HardwareShadeOptions>(); },
    .blends = [] { return std::make_shared<MO_Blend_Lists>(); },
};

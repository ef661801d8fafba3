// Copies show the images that textures have for their originals alone.
#include <string>
#include <utility>
#include <vector>

#include "base/signals.h"
#include "scene/copies/copies.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "shading/combined_shaders.h"
#include "shading/deep_walk.h"
#include "shading/render_info.h"
#include "shading/shaders.h"

void Ir_listen();

namespace {

/// Nodes of the copy that is being made, each behind its original. They get their names last.
std::vector<std::pair<const Dag_node*, Dag_node*>> copied;

void showSameImages(const AR_ObjectInfo& object, const std::string& from, const std::string& to) {
    const auto inShader = [&](const AR_ShaderInfo* shader) {
        if (!shader || !shader->entry) return;  // none while all shaders are being deleted
        Ir_walk_deep(shader->entry, [&](AR_ObjectImages& images) {
            if (!images.first()) return;
            if (const AR_ObjectImage* own = images.find(from)) images.put(to, std::string(own->image));
        });
    };
    for (const AR_ShaderSlot& slot : object.shaders) {
        inShader(slot.shader());
        if (slot.switched)
            for (const AR_ShaderSlot& member : slot.switched->members) inShader(member.shader());
    }
    for (const auto& part : object.parts) showSameImages(*part, from, to);
}

}  // namespace

void Ir_listen() {
    DAG_signal_node_copied().connect([](const Dag_node* from, Dag_node* to, const MO_DupOptions*) {
        if (DAG_get_render_info(to, false)) copied.emplace_back(from, to);
    });
    DAG_signal_copy_made().connect([](const Dag_node*, Dag_node*, const MO_DupOptions*) {
        for (const auto& [from, to] : std::exchange(copied, {}))
            if (const AR_ObjectInfo* object = DAG_get_render_info(to, false))
                showSameImages(*object, DAG_get_name(from), DAG_get_name(to));
    });
}

/*
 * Makes, copies and frees the look, which is what shading adds to a light of the scene. A look
 * comes into being when it is first asked for and points back to its light. Its links to objects
 * are made and undone by the link functions and not by copying the list, because objects have
 * lists too. make_light builds the nodes first, without undo or messages, then records the
 * finished branch, and last puts it into the world and files its entry.
 */
#include "shading/lights.h"

#include "application/undo.h"
#include "base/os/memory.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/textures/textures.h"
#include "system/nesting.h"
#include "universe/universe.h"

// Sets the pointer back to the light at every call and not just for a new look, so it is right
// after this whatever it was before.
AR_LightLook* Ir_light_look(AR_LightInfo* light) {
    if (!light->look) light->look = new AR_LightLook;
    light->look->light = light;
    return light->look;
}

void announceChange(AR_LightLook* look) {
    announceChange(look->light);
}

void Ir_copy_light_look(const AR_LightInfo* from, AR_LightInfo* to) {
    // A source without a look leaves the other light as it is, and no look is made for it.
    if (!from->look) return;
    qx::copyFields(*from->look, *Ir_light_look(to));
    // The list of objects is marked ByHand and has to be linked one by one, which gives the copy
    // links of its own.
    for (const AR_ObjectLink& link : from->look->objects) IR_link_object_light(link.object, to);
}

void Ir_free_light_look(AR_LightInfo* light) {
    // Comes first, while the look that holds the entry still exists.
    Ir_unfile_light(light);
    // Takes the last link again and again, since unlinking changes the very list that is being
    // emptied. The loop ends because each call removes the link it is given.
    while (light->look && !light->look->objects.empty())
        IR_unlink_object_light(light->look->objects.back().object, light);
    // Has to come before the delete, so that undo doesn't hold on to memory that is gone.
    qxHearthBase::undoForget(light->look);
    delete std::exchange(light->look, nullptr);
}

const char* Ir_light_type_name(AR_LightType type) {
    // Indexed by the number of the type, so the order must be that of AR_LightType: Ambient is 3
    // and finds "ambient". There is no check for other numbers.
    static constexpr const char* kNames[] = {"point", "spot",   "directional", "ambient",
                                             "area",  "linear", "volume"};
    return kNames[static_cast<int>(type)];
}

namespace {

// Multiplies what is there, so it is for a new look and runs once: at a scale of 10 the long side
// {2, 0, 0} becomes {20, 0, 0}, and a second call would make it 200.
void scaleEnds(AR_LightLook& look, float scale) {
    for (auto* end : {&look.longSide, &look.shortSide, &look.otherEnd})
        for (float& way : *end) way *= scale;
}

/// The group of a new light with its nodes, at that place of the user's world.
Dag_node* newLightGroup(AR_LightInfo* light, const std::string& type, const qxLinear::Point& at) {
    const double scale = Ir_default_scale_factor();
    Dag_node* group = DAG_new_node(DAG_lightGroupName);
    Dag_node* node = DAG_new_light_node(light, (type + "Light").c_str());
    const double view[3] = {-2 * scale, 0, -2 * scale}, up[3] = {0, 0, 10 * scale};
    // The light goes in first, as the handles are placed beside it. Its next node is then the
    // view, and the up handle goes beside that.
    DAG_insert_below(group, node);
    DAG_insert_beside(node, DAG_new_light_handle((type + "view").c_str(), light, view, "Lightview"));
    DAG_insert_beside(DAG_get_next(node), DAG_new_light_handle((type + "up").c_str(), light, up, "Lightup"));

    const qxLinear::Point place = MO_cplane_to_local_point(at);
    const qxLinear::Vector turned = MO_cplane_to_local_angles(qxLinear::Vector());
    // Reads the transform before changing it, so that whatever it holds besides place and turn
    // stays. Both come from the construction plane, so the light stands on that plane and turns
    // with it.
    DagTransform transform = DAG_transform_get(group);
    for (int i = 0; i < 3; ++i) transform.translation[i] = place[i], transform.rotation[i] = turned[i];
    DAG_transform_set(group, transform);
    return group;
}

}  // namespace

AR_LightInfo* make_light(AR_LightType type, double x, double y, double z) {
    // Asked before anything is made, so there is nothing to clean up.
    if (!VO_getWorld()) return nullptr;
    auto* light = qx::newRecord<AR_LightInfo>();
    AR_LightLook* look = Ir_light_look(light);
    look->type = type;
    if (type == AR_LightType::Ambient) look->intensity = 0.4F;
    scaleEnds(*look, static_cast<float>(Ir_default_scale_factor()));

    const qxHearthBase::RecordsStay stay;
    Dag_node* group = nullptr;
    {
        // These two last for this block alone. The recording below has to come after their end, or
        // it would fall under them as well.
        const qxHearthBase::Unrecorded unrecorded;
        const nesting::Silence silence;
        group = newLightGroup(light, Ir_light_type_name(type), {x, y, z});
    }
    // Fetched now, because message handlers may run later and delete the light; the check at the
    // end then has a node to ask and needn't touch the light.
    const DAG_LightNodes nodes = DAG_get_light_handles(light->node);
    DAG_record_new_branch({group, nodes.light, nodes.view, nodes.up});
    {
        // Holds messages back until the light is both in the world and in the list of shaders, so
        // a handler doesn't meet it without its entry.
        const nesting::Postponed messages;
        DAG_insert_beside(VO_getWorld(), group);
        Ir_get_shader_entry_for_light(light);
    }
    return DAG_is_deleted(nodes.light) ? nullptr : light;  // a message handler deleted it
}

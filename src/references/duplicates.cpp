#include "references/duplicates.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "geometry/meshes/meshes.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "picking/pick_lists.h"
#include "references/data.h"
#include "references/placements.h"
#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/reference_kinds.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "shading/records.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shapes/faces.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace qxDMD {

namespace {

// ---- Shaders

/// What objects of one data file wear, with shaders of the current scene.
class Looks {
 public:
    Looks(const RefData& data, const std::vector<int32_t>& wanted) {
        const std::unique_ptr<SR_OwnScene> scene = data.copyShaders();
        if (!scene) return;
        VO_Universe* const current = VO_getUniverse();
        const nesting::Silence silence;
        VO_setUniverse(scene->universe);
        Ir_drop_shader_entries({IR_RenderInfoType::Environment, IR_RenderInfoType::Light});
        for (const int32_t look : wanted) wear(look, data.contents.looks[static_cast<size_t>(look)]);
        dropUnworn();
        VO_setUniverse(current);
        // Whoever wears a shader wears the one that takes its place.
        mergeUniverseInto(scene->universe, current);
    }
    const AR_ObjectInfo* find(int32_t look) const {
        const auto found = m_worn.find(look);
        return found == m_worn.end() ? nullptr : found->second.get();
    }

 private:
    void wear(int32_t number, const RefLook& look) {
        AR_LayeredShaderInfo* layered = nullptr;
        AR_SwitchShaderInfo* switched = nullptr;
        for (TiteratorShaderList each(false); each.notAtEnd() && !look.combined.empty(); each.next()) {
            if (look.combined != Ir_get_entry_name(each.current())) continue;
            if (each.layeredShader()) layered = each.layeredShader();
            if (each.switchShader()) switched = each.switchShader();
        }
        auto worn = std::make_unique<AR_ObjectInfo>();
        for (const std::string& name : look.shaders)
            if (AR_ShaderInfo* shader = Ir_find_shader_by_name(name))
                worn->shaders.emplace_back(worn.get(), shader, layered, switched);
        if (!worn->shaders.empty()) m_worn.emplace(number, std::move(worn));
    }

    /// Layered and switch shaders first: what is a member of one that stays has to stay, too.
    void dropUnworn() {
        std::vector<IR_ShaderEntry*> combined, single;
        for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
            (each.shader() ? single : combined).push_back(each.current());
        for (IR_ShaderEntry* entry : combined)
            if (!isWornThrough(entry->record)) Ir_delete_shader_entry(entry);
        for (IR_ShaderEntry* entry : single) {
            const auto* shader = static_cast<AR_ShaderInfo*>(entry->record);
            if (!shader->wearers && !shader->memberships) Ir_delete_shader_entry(entry);
        }
    }
    bool isWornThrough(const void* combined) const {
        return std::ranges::any_of(m_worn, [&](const auto& each) {
            const AR_ShaderSlot& slot = each.second->shaders.front();
            return slot.layered == combined || slot.switched == combined;
        });
    }

    std::map<int32_t, std::unique_ptr<AR_ObjectInfo>> m_worn;
};

// ---- Layers

class Layers {
 public:
    int of(RefLayer& layer) {
        if (const auto known = m_made.find(&layer); known != m_made.end()) return known->second;
        const bool isFolder = layer.data().isFolder;
        const int made = isFolder ? LY_create_folder() : LY_create(false);
        m_made.emplace(&layer, made);
        if (made <= 0) return 0;
        LY_set_name(made, (layer.name() + "_refLayer").c_str());
        if (const auto colour = layer.colour()) LY_set_custom_color_of(made, &*colour);
        if (layer.symmetry() != RefSymmetry::None) {
            const LayerPlane& plane = layer.data().plane;
            LY_set_symmetry_plane(made, plane.origin, plane.normal);
            LY_set_symmetric_of(made, true);
        }
        RefLayer* const folder = layer.folder();
        LY_set_parent(folder ? of(*folder) : ofFile(*layer.file), made);
        return made;
    }

 private:
    int ofFile(const RefFile& file) {
        const auto [place, isNew] = m_made.try_emplace(&file, 0);
        if (isNew && (place->second = LY_create_folder()) > 0)
            LY_set_name(place->second, file.name().c_str());
        return place->second;
    }

    std::map<const void*, int> m_made;
};

// ---- Nodes

Dag_node* newCurveNode(const zq_curve& curve, const std::string& name) {
    Dag_node* node = nullptr;
    int left = curve.pieces;
    for (const zq_spline* piece = curve.first; piece && left > 0; piece = piece->next, --left) {
        ZqOwned<zq_spline> copy(zq_bs_copy(piece));
        if (!node)
            node = curve.pieces == 1 ? DAG_new_spline_node(copy.release(), name.c_str())
                                     : DAG_new_face_node(copy.release(), name.c_str());
        else if (DAG_add_zq_spline(node, copy.get()))
            (void)copy.release();
    }
    return node;
}

Dag_node* newSurfaceNode(ZqOwnedFaces faces, const std::string& name) {
    Dag_node* const node = DAG_new_surface_node(zq_srf_share(faces->surface), name.c_str());
    zq_face* ring = faces.release();
    zq_empty_ring(ring, [&](zq_face* face) { DAG_add_zq_face(node, face); });
    return node;
}

/// Where the object is shown.
Dag_node* newShapeNode(const RefObject& object) {
    const qxLinear::AffineMatrix matrix = object.worldMatrix();
    const std::string name(object.name());
    if (object.kind() == RefKind::Mesh) {
        const auto picture = object.picture();
        if (!picture) return nullptr;
        qxGeom::CompactMesh mesh = picture->mesh;
        meshTransform(mesh, qxLinear::AffineMatrixFlt(matrix));
        return DAG_new_mesh(MO_meshCreate(std::move(mesh)), (name + "_refMesh").c_str());
    }

    const auto shape = object.file->source->data->shape(object.index);
    if (!shape) return nullptr;
    zq_ob* const geometry = shape->geometry.get();
    Dag_node* node = nullptr;
    if (geometry->kind == ZqKind::Curve) {
        const ZqOwned<zq_curve> copy(zq_copy(static_cast<const zq_curve*>(geometry)));
        MO_transform_zq_curve(matrix, copy.get());
        return newCurveNode(*copy, name + "_refCrv");
    }
    if (geometry->kind == ZqKind::Surface) {
        ZqOwned<zq_surface> copy(zq_copy(static_cast<const zq_surface*>(geometry)));
        MO_transform_zq_surface(matrix, copy.get());
        node = DAG_new_surface_node(copy.release(), (name + "_refSrf").c_str());
    } else if (geometry->kind == ZqKind::Face) {
        ZqOwnedFaces copy(TR_face_list_copy(static_cast<zq_face*>(geometry)));
        const ZqOwned<zq_surface> surface(zq_copy(copy->surface));
        MO_transform_zq_surface(matrix, surface.get());
        TR_setFaceSurface(copy.get(), surface.get());
        MO_transform_face_list_curves(matrix, copy.get(), true);
        node = newSurfaceNode(std::move(copy), name + "_refTrim");
    } else {
        ZqOwned<zq_shell> copy(zq_copy(static_cast<const zq_shell*>(geometry)));
        MO_transform_zq_shell(qxLinear::ProjMatrix(matrix).array(), copy.get());
        node = DAG_new_shell_node(copy.release(), (name + "_refShell").c_str());
    }
    DAG_set_surface_orientation(node, shape->isTurned != (matrix.det3x3() < 0));
    return node;
}

class Duplicates {
 public:
    explicit Duplicates(const RefDuplicateOptions& options) : m_options(options) {}

    std::vector<Dag_node*> of(const Pick_item* picked) {
        for (; picked; picked = picked->next) collect(*picked);
        std::map<const RefData*, std::vector<int32_t>> wanted;
        for (const Found& found : m_found)
            if (const int32_t look = lookOf(*found.object); look >= 0)
                wanted[found.object->file->source->data.get()].push_back(look);
        std::map<const RefData*, Looks> looks;
        for (auto& [data, all] : wanted) {
            std::ranges::sort(all);
            all.erase(std::ranges::unique(all).begin(), all.end());
            looks.try_emplace(data, *data, all);
        }

        for (const Found& found : m_found) {
            Dag_node* const node = newShapeNode(*found.object);
            if (!node) continue;
            const auto worn = looks.find(found.object->file->source->data.get());
            if (worn != looks.end()) wear(node, worn->second.find(lookOf(*found.object)));
            insert(node, m_options.keepHierarchy ? groupOf(found) : nullptr);
            DAG_assign_layer(
                node, m_options.keepLayers ? m_layers.of(*found.object->layer()) : LY_current_layer_number());
        }
        return std::move(m_tops);
    }

 private:
    struct Found {
        RefObject* object;
        const void* top;                  ///< what was picked: groups lead up to it
        const RefLayer* layer = nullptr;  ///< the same, when it is one
    };

    void collect(const Pick_item& item) {
        void* const thing = item.object();
        const auto addShown = [&](RefObject& object) {
            if (object.isShown())
                m_found.push_back({&object, thing,
                                   item.kind() == ITEM_REF_LAYER ? static_cast<RefLayer*>(thing) : nullptr});
        };
        if (item.kind() == ITEM_REF_FILE) eachObject(*static_cast<RefFile*>(thing), false, addShown);
        if (item.kind() == ITEM_REF_FILESET) eachObject(*static_cast<RefFileset*>(thing), false, addShown);
        if (item.kind() == ITEM_REF_LAYER) eachObject(*static_cast<RefLayer*>(thing), false, addShown);
        if (item.kind() != ITEM_REF_OBJECT) return;
        auto& object = *static_cast<RefObject*>(thing);
        if (object.kind() != RefKind::Group) return m_found.push_back({&object, thing});
        const RefContents& contents = *object.file->contents();
        std::vector<bool> isInside(contents.numObjects());
        isInside[object.index] = true;
        for (size_t i = object.index + 1; i < isInside.size(); ++i) {
            isInside[i] = contents.groupOf[i] >= 0 && isInside[static_cast<size_t>(contents.groupOf[i])];
            if (isInside[i] && contents.kind(i) != RefKind::Group) addShown(*object.file->object(i));
        }
    }

    static int32_t lookOf(const RefObject& object) {
        return object.kind() == RefKind::Curve ? -1 : object.file->contents()->lookOf[object.index];
    }
    static void wear(Dag_node* node, const AR_ObjectInfo* worn) {
        if (!worn) return;
        const bool isTurned = DAG_get_surface_orientation(node);
        AR_ObjectInfo* const copy = IR_copyRenderInfo(worn);
        copy->subdivision = IR_usual_subdivision(node);
        IR_set_render_owner(copy, node);
        DAG_set_render_info(node, copy);
        DAG_set_surface_orientation(node, isTurned);
    }

    void insert(Dag_node* node, Dag_node* group) {
        if (group) return DAG_insert_below(group, node);
        DAG_insert_beside(m_tops.empty() ? VO_getWorld() : m_tops.back(), node);
        m_tops.push_back(node);
    }

    /// With those around it that aren't there yet.
    Dag_node* groupOf(const Found& found) {
        const auto& [object, top, layer] = found;
        std::vector<std::pair<const void*, std::string>> missing;
        Dag_node* group = nullptr;
        const auto isDone = [&](const void* thing, const std::string& name) {
            const auto known = m_groups.find({top, thing});
            if (known != m_groups.end())
                group = known->second;
            else
                missing.emplace_back(thing, name);
            return group || thing == top;
        };
        const auto walk = [&] {
            if (object == top) return;
            for (const RefObject* each = object->group(); each; each = each->group())
                if (isDone(each, std::string(each->name()) + "_refGroup")) return;
            if (layer) return (void)isDone(layer, layer->name() + "_refLayer");
            for (const RefFile* file = object->file; file; file = file->parent)
                if (isDone(file, file->name())) return;
            isDone(object->file->fileset, object->file->fileset->name);
        };
        walk();
        for (; !missing.empty(); missing.pop_back()) {
            Dag_node* const made = DAG_new_node(missing.back().second.c_str());
            insert(made, group);
            group = m_groups[{top, missing.back().first}] = made;
        }
        return group;
    }

    const RefDuplicateOptions m_options;
    Layers m_layers;
    std::vector<Found> m_found;
    std::vector<Dag_node*> m_tops;
    std::map<std::pair<const void*, const void*>, Dag_node*>
        m_groups;  ///< by what was picked, and what they stand for
};

}  // namespace

std::vector<Dag_node*> REF_duplicate(const Pick_item* picked, const RefDuplicateOptions& options) {
    const nesting::Postponed messages;
    return Duplicates(options).of(picked);
}

}  // namespace qxDMD

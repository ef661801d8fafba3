#include "references/duplicates.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/in_order.h"
#include "bodies/subdiv.h"
#include "geometry/meshes/meshes.h"
#include "modelling/cage_files.h"
#include "modelling/cage_shapes.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "references/data.h"
#include "references/looks.h"
#include "references/picked.h"
#include "references/world_shapes.h"
#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "shading/render_info.h"
#include "shapes/faces.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace qxDMD {

namespace {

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

Dag_node* newCurveNode(const zq_curve& curve, bool isFace, const std::string& name) {
    Dag_node* node = nullptr;
    int left = curve.pieces;
    for (const zq_spline* piece = curve.first; piece && left > 0; piece = piece->next, --left) {
        ZqOwned<zq_spline> copy(zq_bs_copy(piece));
        if (!node)
            node = isFace ? DAG_new_face_node(copy.release(), name.c_str())
                          : DAG_new_spline_node(copy.release(), name.c_str());
        else if (DAG_add_zq_spline(node, copy.get()))
            (void)copy.release();
    }
    return node;
}

Dag_node* newSurfaceNode(ZqOwnedFaces faces, const std::string& name) {
    Dag_node* const node = DAG_new_surface_node(TR_own_surface(faces.get()), name.c_str());
    zq_face* ring = faces.release();
    zq_empty_ring(ring, [&](zq_face* face) { DAG_add_zq_face(node, face); });
    return node;
}

Dag_node* newShapeNode(const RefObject& object) {
    const std::string name(object.name());
    if (object.kind() == RefKind::Mesh) {
        auto mesh = REF_world_mesh(object);
        return mesh ? DAG_new_mesh(MO_meshCreate(std::move(*mesh)), (name + "_refMesh").c_str()) : nullptr;
    }

    RefShape shape = REF_world_shape(object);
    zq_ob* const geometry = shape.geometry.get();
    if (!geometry) return nullptr;
    if (geometry->kind == ZqKind::Curve)
        return newCurveNode(*static_cast<zq_curve*>(geometry), shape.isFace, name + "_refCrv");
    (void)shape.geometry.release();
    Dag_node* node = nullptr;
    if (geometry->kind == ZqKind::Surface)
        node = DAG_new_surface_node(static_cast<zq_surface*>(geometry), (name + "_refSrf").c_str());
    else if (geometry->kind == ZqKind::Face)
        node = newSurfaceNode(ZqOwnedFaces(static_cast<zq_face*>(geometry)), name + "_refTrim");
    else
        node = DAG_new_shell_node(static_cast<zq_shell*>(geometry), (name + "_refShell").c_str());
    DAG_set_surface_orientation(node, shape.isTurned);
    return node;
}

class Duplicates {
 public:
    explicit Duplicates(const RefDuplicateOptions& options) : m_options(options) {}

    std::vector<Dag_node*> of(const Pick_item* picked) {
        for (; picked; picked = picked->next) collect(*picked);
        std::vector<const RefObject*> dressed;
        for (const Found& found : m_found)
            if (found.object->kind() != RefKind::Curve) dressed.push_back(found.object);
        const RefLooksHere looks(dressed);

        makeBodies(looks);
        for (const Found& found : m_found) {
            Dag_node* const node = m_isInBody.contains(found.object) ? nullptr : newShapeNode(*found.object);
            if (!node) continue;
            if (found.object->kind() != RefKind::Curve) wear(node, looks.find(*found.object));
            insert(node, m_options.keepHierarchy ? groupOf(found) : nullptr);
            DAG_assign_layer(
                node, m_options.keepLayers ? m_layers.of(*found.object->layer()) : LY_current_layer_number());
        }
        assignGroups();
        return std::move(m_tops);
    }

 private:
    struct Found {
        RefObject* object;
        const void* top;            ///< what was picked: groups lead up to it
        RefLayer* layer = nullptr;  ///< the same, when it is one
    };

    /// A picked object counts even where it is hidden.
    void collect(const Pick_item& item) {
        void* const thing = item.object();
        auto* const layer = item.kind() == ITEM_REF_LAYER ? static_cast<RefLayer*>(thing) : nullptr;
        eachObject(item, [&](RefObject& object) {
            if (&object == thing || object.isShown()) m_found.push_back({&object, thing, layer});
        });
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

    /// The subdivision body that the object is a surface of. Null for others.
    RefObject* bodyOf(const RefObject& object) {
        const RefData& data = *object.file->source->data;
        for (RefObject* group = object.group(); group; group = group->group()) {
            const auto [cage, isNew] = m_cages.try_emplace(group);
            if (isNew) cage->second = data.cage(group->index);
            if (!cage->second.empty()) return group;
        }
        return nullptr;
    }
    static size_t countSurfaces(const RefObject& body) {
        const RefContents& contents = *body.file->contents();
        size_t count = 0;
        for (size_t i = body.index + 1; i < contents.numObjects(); ++i) {
            if (contents.groupOf[i] < static_cast<int32_t>(body.index)) break;
            count += contents.kind(i) != RefKind::Group;
        }
        return count;
    }

    /// Where all surfaces of a subdivision body are wanted, and look alike, it stays one.
    void makeBodies(const RefLooksHere& looks) {
        MapInOrder<std::pair<RefObject*, const void*>, std::vector<Found>> bodies;
        for (const Found& found : m_found)
            if (RefObject* body = bodyOf(*found.object)) bodies[{body, found.top}].push_back(found);
        for (const auto& [which, surfaces] : bodies) {
            RefObject* const body = which.first;
            const AR_ObjectInfo* const look = looks.find(*surfaces.front().object);
            const auto isLikeFirst = [&](const Found& each) { return looks.find(*each.object) == look; };
            if (surfaces.size() != countSurfaces(*body) || !std::ranges::all_of(surfaces, isLikeFirst))
                continue;
            std::vector<Subdiv::Cage> cages;
            if (!qxDGD::readCages(m_cages.at(body), cages) || cages.size() != 1) continue;
            qxDGD::placeCage(cages[0], body->worldMatrix());
            const Subdiv* made = createSubdiv(cages[0]);
            if (!made) continue;
            Dag_node* const node = made->dagNode();
            DAG_set_name(node, (std::string(body->name()) + "_refGroup").c_str());
            const int layer = m_options.keepLayers ? m_layers.of(*surfaces.front().object->layer())
                                                   : LY_current_layer_number();
            DAG_assign_layer(node, layer);
            made->eachFace([&](const SubdivFace& face) {
                for (Dag_node* patch : face.patches) wear(patch, look), DAG_assign_layer(patch, layer);
            });
            insert(node,
                   m_options.keepHierarchy ? groupOf({body, which.second, surfaces.front().layer}) : nullptr);
            for (const Found& surface : surfaces) m_isInBody.insert(surface.object);
        }
    }

    void insert(Dag_node* node, Dag_node* group) {
        if (group) return DAG_insert_below(group, node);
        DAG_insert_beside(m_tops.empty() ? VO_getWorld() : m_tops.back(), node);
        m_tops.push_back(node);
    }

    /// With those around it that aren't there yet.
    Dag_node* groupOf(const Found& found) {
        const auto& [object, top, layer] = found;
        struct Missing {
            const void* thing;
            std::string name;
            RefLayer* layer;
        };
        std::vector<Missing> missing;
        Dag_node* group = nullptr;
        const auto isDone = [&](const void* thing, const std::string& name, RefLayer* its = nullptr) {
            const auto known = m_groups.find({top, thing});
            if (known != m_groups.end())
                group = known->second;
            else
                missing.push_back({thing, name, its});
            return group || thing == top;
        };
        const auto walk = [&] {
            if (object == top) return;
            for (const RefObject* each = object->group(); each; each = each->group())
                if (isDone(each, std::string(each->name()) + "_refGroup", each->layer())) return;
            if (layer) return (void)isDone(layer, layer->name() + "_refLayer", layer);
            for (const RefFile* file = object->file; file; file = file->parent)
                if (isDone(file, file->name())) return;
            isDone(object->file->fileset, object->file->fileset->name);
        };
        walk();
        for (; !missing.empty(); missing.pop_back()) {
            const Missing& next = missing.back();
            Dag_node* const made = DAG_new_node(next.name.c_str());
            insert(made, group);
            group = m_groups[{top, next.thing}] = made;
            if (next.layer) m_groupLayers.emplace_back(made, next.layer);
        }
        return group;
    }

    /// A group is on its layer where all that it holds is. Those within others have come later.
    void assignGroups() {
        if (!m_options.keepLayers) return;
        for (const auto& [group, layer] : m_groupLayers | std::views::reverse) {
            const int number = layer->data().isFolder ? 0 : m_layers.of(*layer);
            bool areOnIt = number > 0;
            for (const Dag_node* each = DAG_get_first_child(group); each; each = DAG_get_next(each))
                areOnIt = areOnIt && DAG_get_layer_id(each) == number;
            if (areOnIt) DAG_assign_layer(group, number);
        }
    }

    const RefDuplicateOptions m_options;
    Layers m_layers;
    std::vector<Found> m_found;
    std::unordered_map<const RefObject*, std::string> m_cages;  ///< empty for groups that are no bodies
    std::unordered_set<const RefObject*> m_isInBody;
    std::vector<Dag_node*> m_tops;
    std::map<std::pair<const void*, const void*>, Dag_node*>
        m_groups;  ///< by what was picked, and what they stand for
    std::vector<std::pair<Dag_node*, RefLayer*>> m_groupLayers;
};

}  // namespace

std::vector<Dag_node*> REF_duplicate(const Pick_item* picked, const RefDuplicateOptions& options) {
    const nesting::Postponed messages;
    return Duplicates(options).of(picked);
}

}  // namespace qxDMD

/*
 * Copies the joints that a set of handles moves from the scene into flat arrays, and writes a
 * solved pose back. IK_make_group splits a node's matrix into a fixed part, three angles and a
 * translation, and collects the axes that may move. Freedoms and pose run side by side: pose[i] is
 * the value of freedoms[i], and a joint owns the stretch that begins at firstFreedom. Solvers
 * change the pose, after which IK_write_pose lays it over the copied values. Joints refer to
 * earlier ones by index, so the order of the arrays must stay as it is.
 */
#include "animation/skeletons/ik/group.h"

#include <algorithm>
#include <unordered_map>

#include "animation/skeletons/joints.h"
#include "animation/skeletons/skeletons.h"
#include "base/minimise/limits.h"
#include "scene/node.h"
#include "scene/places/local_axes.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"

using qxLinear::AffineMatrix;
using qxLinear::toDegrees;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

struct Part {
    Dag_node* node;
    bool turns = false, shifts = false;
};

int depthOf(const Dag_node* node) {
    int depth = 0;
    while ((node = DAG_get_parent(node))) ++depth;
    return depth;
}

/// The joints that take part, those above first.
std::vector<Part> partsOf(std::vector<TikHandle> handles, TikMotion motion) {
    std::vector<Part> parts;
    std::unordered_map<const Dag_node*, size_t> places;
    const auto add = [&](Dag_node* node) -> Part& {
        // Keyed by the first instance, so that a node reached by two paths or two chains gets a
        // single part. The reference returned holds until the next push_back.
        const auto [place, isNew] = places.try_emplace(DAG_get_first_instance(node), parts.size());
        if (isNew) parts.push_back({node});
        return parts[place->second];
    };
    // What lies above a root belongs to a chain that starts higher up.
    std::ranges::stable_sort(handles, {}, [](const TikHandle& handle) { return depthOf(handle.root); });
    for (const TikHandle& handle : handles) {
        const std::vector<Dag_node*> chain = AN_joint_chain(handle.root, handle.end);
        if (chain.empty()) return {};
        for (Dag_node* node : chain) {
            Part& part = add(node);
            // Flags are added and not replaced: a joint that ends one chain but lies inside
            // another still turns.
            part.turns |= motion != TikMotion::None;
            part.shifts |= motion == TikMotion::All;
        }
        add(handle.end).shifts |= motion == TikMotion::All;
    }
    return parts;
}

/// Where the node turns: in its own frame up to then, and in its group's from then on.
void copyPlace(Tjoint& joint) {
    DagTransform transform = DAG_transform_get(joint.node);
    joint.pivot = Vector(transform.rotatePivotPlusTranslation);
    joint.translation = Vector(transform.translation);
    for (int i = 0; i < 3; ++i) joint.rotation[i] = toRadians(transform.rotation[i]);
    // With these set to zero in the local copy, its matrix is the part that stays fixed while
    // solving. TikPose::set applies it first, then the turns, then pivot plus translation.
    for (auto triple :
         {&DagTransform::rotatePivotPlusTranslation, &DagTransform::translation, &DagTransform::rotation})
        std::fill_n(transform.*triple, 3, 0.0);
    joint.inner = MO_local_affine(joint.node, transform);
}

void copyAxes(Tjoint& joint) {
    const AffineMatrix axes = mo_lcl_axes_compute(joint.node);
    const AffineMatrix fromWorld = MO_inverse_global_affine(joint.node, false);
    for (int i = 0; i < 2; ++i) {
        // Takes the world direction back into the space where the node turns, so that
        // TikPose::axis can carry it out again through toWorld for whatever pose is tried.
        joint.axes[static_cast<size_t>(i)] = axes.axis(i) * fromWorld;
        joint.axes[static_cast<size_t>(i)].normalize();
    }
}

void addFreedoms(TikHandleGroup& group, Tjoint& joint, const AN_JointRange& range, bool isRotation) {
    const AN_Joint& data = *AN_get_joint(joint.node);
    for (int axis = 0; axis < 3; ++axis) {
        // Rotations use bits 0 to 2 and translations bits 3 to 5, so z translation is 1 << 5, or
        // 32.
        const uint32_t bit = 1U << (isRotation ? axis : axis + 3);
        const bool isLimited = data.limited & bit;
        // Limits that meet leave no room, so the axis counts as fixed. This also keeps lower below
        // upper in limited freedoms, which std::clamp relies on later.
        const bool isLocked = isLimited && range.min[axis] >= range.max[axis];
        if (!(data.moves & bit) || isLocked || range.stiffness[axis] >= 100) continue;
        const double unit = isRotation ? toRadians(1) : 1;
        // Stiffness turns from percent into a share: 25 becomes 0.25 and negative values become 0.
        // The check above keeps it below 1.
        group.freedoms.push_back({.axis = axis,
                                  .isRotation = isRotation,
                                  .isLimited = isLimited,
                                  .lower = unit * range.min[axis],
                                  .upper = unit * range.max[axis],
                                  .rest = unit * range.rest[axis],
                                  .stiffness = std::max(range.stiffness[axis], 0) / 100.0});
        group.pose.push_back(isRotation ? joint.rotation[axis] : joint.translation[axis]);
        ++joint.freedomCount;
    }
}

}  // namespace

TikHandleGroup IK_make_group(std::vector<TikHandle> handles, TikMotion motion) {
    TikHandleGroup group;
    std::unordered_map<const Dag_node*, int> places;
    for (const Part& part : partsOf(handles, motion)) {
        Tjoint joint;
        joint.node = part.node;
        joint.firstFreedom = group.freedoms.size();
        copyPlace(joint);
        // Nodes between two joints of the group stay put during solving, so their matrices are
        // gathered in toAbove once. The matrix of the joint found is left out, since it depends on
        // the pose.
        for (Dag_node* above = DAG_get_parent(part.node); above; above = DAG_get_parent(above)) {
            const auto place = places.find(DAG_get_first_instance(above));
            if (place != places.end()) {
                joint.above = place->second;
                break;
            }
            joint.toAbove.postMult(MO_local_affine(above));
        }
        // The product gathered on the way up is dropped here, as the top joints lead straight to
        // the world.
        if (joint.above < 0) joint.toAbove = MO_global_affine(part.node, false);
        if (const AN_Joint* data = AN_get_joint(part.node)) {
            if (part.turns) addFreedoms(group, joint, data->rotation, true);
            if (part.shifts) addFreedoms(group, joint, data->translation, false);
        }
        places.emplace(DAG_get_first_instance(part.node), static_cast<int>(group.joints.size()));
        group.joints.push_back(joint);
    }
    // partsOf sorted a copy of its own, so the handles keep the caller's order here.
    group.handles = std::move(handles);
    for (TikHandle& handle : group.handles) {
        const auto place = places.find(DAG_get_first_instance(handle.end));
        if (place == places.end()) continue;
        handle.endJoint = place->second;
        copyAxes(group.joints[static_cast<size_t>(place->second)]);
    }
    return group;
}

void IK_write_pose(const TikHandleGroup& group) {
    for (const Tjoint& joint : group.joints) {
        Vector rotation = joint.rotation, translation = joint.translation;
        // Axes without a freedom keep the value that was copied from the scene.
        for (size_t i = joint.firstFreedom; i < joint.firstFreedom + joint.freedomCount; ++i)
            (group.freedoms[i].isRotation ? rotation : translation)[group.freedoms[i].axis] = group.pose[i];

        const DagTransform before = DAG_transform_get(joint.node);
        DagTransform transform = before;
        for (int axis = 0; axis < 3; ++axis) {
            // Angles that stay keep their bits.
            if (rotation[axis] != toRadians(before.rotation[axis]))
                transform.rotation[axis] = toDegrees(rotation[axis]);
            transform.translation[axis] = translation[axis];
        }
        for (size_t i = joint.firstFreedom; i < joint.firstFreedom + joint.freedomCount; ++i) {
            const TikFreedom& freedom = group.freedoms[i];
            if (!freedom.isRotation || !freedom.isLimited) continue;
            // Rounding takes no angle beyond its limit.
            const AN_JointRange& range = AN_get_joint(joint.node)->rotation;
            // This runs for unchanged angles too, so a limited one that stood outside its range is
            // brought in.
            double& angle = transform.rotation[freedom.axis];
            angle = std::clamp(angle, range.min[freedom.axis], range.max[freedom.axis]);
        }
        if (transform != before) DAG_transform_set(joint.node, transform);
    }
}

// Gives two entries for a limited freedom, tied to the pose by index: if freedom 4 runs from -1 to
// 2, they are {-1, 4, false} and {2, 4, true}.
std::vector<TvarLimit> IK_limits(const TikHandleGroup& group) {
    std::vector<TvarLimit> limits;
    for (size_t i = 0; i < group.freedoms.size(); ++i) {
        const TikFreedom& freedom = group.freedoms[i];
        if (!freedom.isLimited) continue;
        limits.push_back({freedom.lower, static_cast<int>(i), false});
        limits.push_back({freedom.upper, static_cast<int>(i), true});
    }
    return limits;
}

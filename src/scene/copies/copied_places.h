// An appearance of what lies below a group, an instance or the one that reflects a leaf, has become nodes of its own.
#pragma once
#include <unordered_map>

#include "scene/places/instance.h"

struct MO_Curve_on_Surface;

/// What a point lies on.
struct PointGround {
    DagNodeInstance place;
    MO_Curve_on_Surface* curve = nullptr;  ///< on its surface, where it lies on one
};
template <class Visit>
void eachRecord(const PointGround& ground, const Visit& visit) {
    visit(ground.place.node());
    if (ground.place.path())
        for (Dag_node* group : ground.place.path()->nodes) visit(group);
    if (ground.curve) visit(ground.curve);
}

struct CopiedPlaces {
    const Dag_node* group;  ///< it may no longer be an instance
    const std::unordered_map<const Dag_node*, Dag_node*>& copies;

    /// The place was picked there.
    bool have(const Dag_node* node, const Dag_path* path) const;
    bool have(const DagNodeInstance& place) const { return have(place.node(), place.path()); }
    /// By the way that is left of the former one.
    DagNodeInstance onCopy(const DagNodeInstance& place) const;
    PointGround onCopy(const PointGround& ground) const;
};

/// The one that a copy of its surface has. Null for a curve that was deleted, and for a command's own.
MO_Curve_on_Surface* MO_curve_on_copy(const MO_Curve_on_Surface* curve, const Dag_node* copy);

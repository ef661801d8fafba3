/*
 * Checks that the copy of a node and of what lies below it matches the original without sharing
 * its records. expectCopy walks both trees, pairs the nodes by their place in the walk and hands
 * each pair to compareNode, which goes on to contents, trims and curves. It then checks that the
 * links between the copies mirror those between the originals. bothThere guards the pairs of
 * records: it reports a missing or shared one and tells whether there is something to compare.
 */
#include "compare.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "geometry/trims/trim_records.h"
#include "nurbs/records.h"
#include "scene/described/curve_attributes.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"

namespace scene_test {

namespace {

using Nodes = std::vector<const Dag_node*>;

Nodes nodesBelow(const Dag_node* top) {
    Nodes nodes;
    DAG_for_each_below(const_cast<Dag_node*>(top), [&](const Dag_node* node) { nodes.push_back(node); });
    return nodes;
}

/// Both null, or two records.
template <class Record>
bool bothThere(const Record* a, const Record* b) {
    // As a loop condition this ends at the shorter of two lists, and the EXPECT reports that the
    // lengths differ. ASSERT cannot be used in a function that returns a value.
    EXPECT_EQ(!a, !b);
    EXPECT_TRUE(!a || a != b) << "shared with the original";
    return a && b;
}

void compareGeometry(const zq_ob* a, const zq_ob* b) {
    if (!bothThere(a, b)) return;
    // The casts below rest on equal kinds, so a difference must stop the function. Kinds other
    // than these two are compared by kind alone.
    ASSERT_EQ(a->kind, b->kind);
    if (a->kind == ZqKind::Spline) {
        const auto &s = static_cast<const zq_spline&>(*a), &t = static_cast<const zq_spline&>(*b);
        EXPECT_TRUE(s.degree == t.degree && s.form == t.form && s.knots == t.knots && s.cvs == t.cvs);
    } else if (a->kind == ZqKind::Surface) {
        const auto &s = static_cast<const zq_surface&>(*a), &t = static_cast<const zq_surface&>(*b);
        EXPECT_TRUE(s.u.knots == t.u.knots && s.v.knots == t.v.knots && s.cvs == t.cvs);
    }
}

/// The faces of a surface lie on it, in the copy too.
void compareFaces(const zq_face* a, const zq_face* b, const zq_surface* surface) {
    if (!bothThere(a, b)) return;
    const zq_face *first = a, *firstCopy = b;
    do {
        EXPECT_EQ(a->flipNormal, b->flipNormal);
        EXPECT_TRUE(!surface || b->surface == surface);
        bothThere(a->outer, b->outer);
        // The faces form rings. The loop ends when either is back at its start, and both must be:
        // with three faces against two, b gets there after two steps while a does not.
        a = a->next, b = b->next;
    } while (a != first && b != firstCopy);
    EXPECT_TRUE(a == first && b == firstCopy) << "another number of faces";
}

void compareTrims(const Trim_info* a, const Trim_info* b, const zq_surface* surface) {
    if (!bothThere(a, b)) return;
    EXPECT_EQ(a->currentStage, b->currentStage);
    compareFaces(a->face, b->face, surface);
    ASSERT_EQ(a->stages.size(), b->stages.size());
    for (int stage = 1; stage <= static_cast<int>(a->stages.size()); ++stage)
        EXPECT_EQ(MO_trim_record_stage_points(a, stage), MO_trim_record_stage_points(b, stage));
}

void compareRecord(const Spline_surface* a, const Spline_surface* b) {
    EXPECT_EQ(a->precisionU, b->precisionU);
    EXPECT_EQ(a->drawFlags, b->drawFlags);
    EXPECT_EQ(a->tangentLocked, b->tangentLocked);
    compareGeometry(a->geometry, b->geometry);
    compareTrims(a->trimInfo.get(), b->trimInfo.get(), DAG_ss_get_zq_surface(b));

    const MO_Curve_on_Surface *c = a->curvesOnSurface, *d = b->curvesOnSurface;
    for (; bothThere(c, d); c = c->next, d = d->next) {
        // COS_CHANGED is set on both sides, so that this flag alone may differ.
        EXPECT_EQ(c->flags | COS_CHANGED, d->flags | COS_CHANGED);
        EXPECT_EQ(d->surfaceNode, b->node);
        compareGeometry(c->spline, d->spline);
    }
}

void compareContents(const Dag_node* a, const Dag_node* b) {
    bothThere(DAG_get_camera(a), DAG_get_camera(b));
    bothThere(DAG_get_light(a), DAG_get_light(b));
    EXPECT_EQ(DAG_light_has_handles(a), DAG_light_has_handles(b));
    const Spline_surface *s = DAG_get_spline_surface(a), *t = DAG_get_spline_surface(b);
    for (; bothThere(s, t); s = s->next, t = t->next) {
        // The record names the first instance, and b may be a later one.
        EXPECT_EQ(t->node, DAG_get_first_instance(const_cast<Dag_node*>(b)));
        compareRecord(s, t);
    }
}

/// What the geometry was built as, piece by piece.
void compareAttributes(const Attributes* a, const Attributes* b) {
    for (; bothThere(a, b); a = a->next, b = b->next) {
        EXPECT_EQ(a->kind, b->kind);
        const Keypoint *k = a->keyPoints, *l = b->keyPoints;
        for (; bothThere(k, l); k = k->next, l = l->next)
            EXPECT_TRUE(k->id == l->id && std::ranges::equal(k->position, l->position));
    }
}

void compareNode(const Dag_node* a, const Dag_node* b) {
    const uint32_t type = DAG_get_type(a);
    // A DAG_CURVE_2 is copied as a DAG_CURVE; other types stay.
    EXPECT_EQ(type == DAG_CURVE_2 ? uint32_t(DAG_CURVE) : type, DAG_get_type(b));
    EXPECT_EQ(DAG_get_templated(a), DAG_get_templated(b));
    EXPECT_EQ(DAG_get_disp_invisible(a), DAG_get_disp_invisible(b));
    EXPECT_EQ(DAG_get_scan_data(a), DAG_get_scan_data(b));
    EXPECT_EQ(a->layer, b->layer);
    EXPECT_TRUE(*DAG_transform_ptr(a) == *DAG_transform_ptr(b));
    EXPECT_EQ(MO_local_affine(a), MO_local_affine(b));
    // When one side is missing, bothThere has reported it already, so the comparison is skipped
    // and passes.
    EXPECT_TRUE(!bothThere(a->colour.get(), b->colour.get()) || *a->colour == *b->colour);
    const MO_PlaneRecord *plane = MO_cplane_record(a), *planeOfCopy = MO_cplane_record(b);
    EXPECT_TRUE(!bothThere(plane, planeOfCopy) || plane->rotation[2] == planeOfCopy->rotation[2]);
    EXPECT_NE(a->uuid, b->uuid);
    EXPECT_NE(a->name, b->name);
    compareContents(a, b);
    compareAttributes(MO_get_curve_attributes(a), MO_get_curve_attributes(b));
}

}  // namespace

void expectCopy(const Dag_node* original, const Dag_node* copy) {
    ASSERT_TRUE(original && copy);
    const Nodes originals = nodesBelow(original), copies = nodesBelow(copy);
    ASSERT_EQ(originals.size(), copies.size());
    std::map<const Dag_node*, const Dag_node*> copyOf;
    // Equal places in the two walks belong together. Looking up null or a node outside the tree
    // gives null, so a copy must not be linked to anything that the original has outside.
    for (size_t i = 0; i < copies.size(); ++i) copyOf[originals[i]] = copies[i];

    for (size_t i = 0; i < copies.size(); ++i) {
        const Dag_node *a = originals[i], *b = copies[i];
        SCOPED_TRACE(a->name + " and its copy " + b->name);
        compareNode(a, b);
        // The top nodes have neighbours and parents outside the trees, which need not correspond.
        if (a == original) continue;
        EXPECT_EQ(copyOf[a->prevInstance], b->prevInstance);
        EXPECT_EQ(copyOf[a->next], b->next);
        // A parent with the same children as original is let through, as it may be another
        // instance of it; any other must map to the parent of the copy.
        EXPECT_TRUE(a->parent->down == original->down || copyOf[a->parent] == b->parent);
    }
}

}  // namespace scene_test

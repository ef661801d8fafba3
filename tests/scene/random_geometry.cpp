// What nodes carry takes part in the random edits, and shows in the dump that undo has to restore.
#include <ostream>

#include "base/os/memory.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "shapes.h"

using namespace scene_test;

namespace {

void dumpNumbers(std::ostream& out, const std::vector<double>& numbers) {
    // dumpScene sets 17 digits on this stream, enough to tell any two doubles apart, so undo has
    // to bring numbers back to the last bit.
    for (const double x : numbers) out << ' ' << x;
}

// Geometry that is neither spline nor surface adds nothing to the text, whereas a missing one is
// written as such.
void dumpGeometry(std::ostream& out, const zq_ob* geometry) {
    if (!geometry) {
        out << " nothing";
    } else if (geometry->kind == ZqKind::Spline) {
        const auto* spline = static_cast<const zq_spline*>(geometry);
        out << " spline " << spline->degree;
        dumpNumbers(out, spline->knots);
        dumpNumbers(out, spline->cvs);
    } else if (geometry->kind == ZqKind::Surface) {
        const auto* surface = static_cast<const zq_surface*>(geometry);
        out << " surface";
        dumpNumbers(out, surface->u.knots);
        dumpNumbers(out, surface->cvs);
    }
}

void dumpHangers(std::ostream& out, const Hanger* list) {
    // Hangers are written in list order, so undo has to restore their order as well.
    for (; list; list = list->next) out << " hanger " << list->type << ' ' << list->index;
}

void dumpRecords(std::ostream& out, const Dag_node* node) {
    dumpHangers(out, node->hangers);
    // The three nodes are written as 0 or 1 and not as addresses: a camera with an eye and a view
    // but no up node gives "110".
    if (const AR_camera_info* camera = DAG_get_camera(node))
        out << " camera " << !!camera->eyeNode << !!camera->viewNode << !!camera->upNode;
    if (DAG_get_light(node)) out << " light " << DAG_light_has_handles(node);
    for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) {
        // Instances share what is below them, so a record may name another instance than the one
        // being dumped. Comparing down allows for that, where comparing the nodes would not.
        EXPECT_EQ(ss->node->down, node->down);
        out << " [";
        dumpGeometry(out, ss->geometry);
        dumpHangers(out, ss->hangers);
        for (const MO_Curve_on_Surface* cos = ss->curvesOnSurface; cos; cos = cos->next) {
            EXPECT_EQ(cos->surfaceNode, ss->node);
            // COS_CHANGED is masked out, so two states that differ in this flag alone count as the
            // same.
            out << " curve " << (cos->flags & ~COS_CHANGED);
            dumpGeometry(out, cos->spline);
        }
        out << ']';
    }
}

/// A node that can hold splines, or null.
Dag_node* curveIn(RandomScene& scene) {
    Dag_node* node = scene.node();
    // Callers get null for an empty scene and for a group alike, and pass it on as it is.
    return DAG_is_not_group(node) ? node : nullptr;
}

zq_spline* randomSpline(RandomScene& scene) {
    // below() starts at 0, hence the 1 + in front: the first argument is 1 to 3, the second 1 or
    // 2.
    return newSpline(1 + scene.below(3), 1 + scene.below(2), scene.number());
}

void makeLeaf(RandomScene& scene) {
    Dag_node* node = scene.below(2) ? DAG_new_spline_node(randomSpline(scene))
                                    : DAG_new_surface_node(newSurface(1 + scene.below(2), scene.number()));
    DAG_insert_below(scene.group(), node);
}

void addSpline(RandomScene& scene) {
    zq_spline* spline = randomSpline(scene);
    // The spline changes hands when the call returns true. Otherwise it is still ours and has to
    // be freed, or the block count in TearDown would not come out even.
    if (!DAG_add_zq_spline(curveIn(scene), spline)) zq_delete(&spline);
}

void replaceSpline(RandomScene& scene) {
    zq_spline* spline = randomSpline(scene);
    // The number counts from 1 and is drawn without asking how many records the node has. Where
    // the call returns false, the spline is freed here.
    if (!DAG_replace_zq_spline_n(curveIn(scene), 1 + scene.below(2), spline)) zq_delete(&spline);
}

void replaceSurface(RandomScene& scene) {
    Dag_node* node = scene.node();
    // Asking first means that no surface is made without a node to take it.
    if (DAG_get_zq_surface(node))
        DAG_replace_zq_surface(node, newSurface(1 + scene.below(2), scene.number()));
}

void deleteRecord(RandomScene& scene) {
    DAG_delete_spline_surface_n(curveIn(scene), 1 + scene.below(2));
}

void editCurvesOnSurface(RandomScene& scene) {
    Dag_node* node = scene.node();
    const int n = 1 + scene.below(3);
    // The spline is made before the choice falls. The two paths that hand it over return at once;
    // the others end at the zq_delete below.
    zq_spline* spline = randomSpline(scene);
    switch (scene.below(4)) {
        case 0:
            DAG_delete_curve_on_surface_n(node, n);
            break;
        case 1:
            if (DAG_get_curve_on_surface_n(node, n)) return DAG_replace_curve_on_surface_n(node, n, spline);
            break;
        default:
            if (DAG_create_curve_on_surface(node, spline)) return;
    }
    zq_delete(&spline);
}

void makeCamera(RandomScene& scene) {
    AR_camera_info* camera = DAG_new_camera_record();
    // The three nodes share one record but may land in different groups. The null has to be
    // spelled out, because default arguments don't work through a function pointer.
    for (const auto makeNode : {DAG_new_camera_eye, DAG_new_camera_view, DAG_new_camera_up})
        DAG_insert_below(scene.group(), makeNode(camera, nullptr));
}

void makeLight(RandomScene& scene) {
    auto* light = qx::newRecord<AR_LightInfo>();
    const double point[3] = {scene.number(), 0, 0};
    // The light and its two handles refer to the same record, and each is put below a group drawn
    // anew.
    DAG_insert_below(scene.group(), DAG_new_light_node(light));
    for (const char* kind : {"pointview", "pointup"})
        DAG_insert_below(scene.group(), DAG_new_light_handle(kind, light, point));
}

void editHangers(RandomScene& scene) {
    Dag_node* node = scene.node();
    if (!node) return;
    // Two draws in three add a hanger, with an index from 0 to 3, so they pile up faster than the
    // third draw removes them.
    if (scene.below(3))
        DAG_add_hanger(node, HL_BOUNDING_BOX, scene.below(4), nullptr);
    else
        DAG_delete_hanger(node, DAG_find_hanger(node, HL_BOUNDING_BOX));
}

const bool added = [] {
    // The dump has to know these contents too, or undo could lose them unnoticed. These edits join
    // the common list, so they also mix with those of bare nodes.
    addContentsToDump(dumpRecords);
    for (const auto& edit : {makeLeaf, makeLeaf, addSpline, replaceSpline, replaceSurface, deleteRecord,
                             editCurvesOnSurface, editCurvesOnSurface, makeCamera, makeLight, editHangers})
        addRandomEdit(edit);
    return true;
}();

}  // namespace

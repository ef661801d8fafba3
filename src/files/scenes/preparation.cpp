// Nodes as they come from a file, made fit for use: what older or damaged files hold in another way is put right here, so
// that nobody else has to ask.
#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "application/redraw.h"
#include "application/tolerances.h"
#include "files/native/retrieve.h"
#include "files/translation/dt_options.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "scene/flags.h"
#include "scene/places/matrices.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/regions/shells.h"
#include "shapes/surfaces.h"
#include "shapes/weights.h"
#include "universe/universe.h"

namespace {

// ---- Numbers. One that is none would spoil all that is computed with it.

template <class Numbers>
bool makeFinite(Numbers& numbers, double otherwise = 0) {
    bool wereFinite = true;
    for (double& number : numbers) {
        if (std::isfinite(number)) continue;
        number = otherwise;
        wereFinite = false;
    }
    return wereFinite;
}

void prepareTransform(Dag_node* node) {
    DagTransform t = DAG_transform_get(node);
    makeFinite(t.scale, 1);
    for (auto* row : {&t.translation, &t.rotation, &t.negRotatePivot, &t.rotatePivotPlusTranslation,
                      &t.negScalePivot, &t.scalePivotPlusTranslation})
        makeFinite(*row);
    DAG_transform_put(node, t);
    MO_update_node_float_matrices(node);
}

// ---- Geometry

/// Ascending, and nowhere more copies than the degree allows.
bool areKnotsSound(const std::vector<double>& knots, int degree) {
    const auto count = static_cast<size_t>(degree);
    for (size_t i = 1; i < knots.size(); ++i)
        if (knots[i] < knots[i - 1] || (i >= count && knots[i] <= knots[i - count])) return false;
    return true;
}

/// What can't stay lets go of its control nodes first: selection sets may hold some that go.
void prepareSpline(Dag_node* node, zq_spline* spline) {
    const bool areFinite = makeFinite(spline->cvs) & makeFinite(spline->knots);
    if (!areFinite || !areKnotsSound(spline->knots, spline->degree) || !MC_all_weights_positive(spline)) {
        DAG_release_spline_cvs(node, spline);
        MC_verify_spline(spline);
    }
    if (spline->form == ZQ_FORM_PERIODIC)
        zq_set_form_bs(spline);
    else
        zq_set_form_bs_value(spline, zq_q_bsp(spline, get_knot_tolerance(), get_bspline_tolerance()));
    DAG_prepare_zq_spline(spline);
}

void prepareSurface(Dag_node* node, zq_surface* surface) {
    const bool areFinite =
        makeFinite(surface->cvs) & makeFinite(surface->u.knots) & makeFinite(surface->v.knots);
    if (!areFinite || !areKnotsSound(surface->u.knots, surface->u.degree) ||
        !areKnotsSound(surface->v.knots, surface->v.degree)) {
        DAG_release_surface_cvs(node, surface);
        MS_verify_surface(surface);
    }
    if (!areFinite) MS_fix_non_positive_weights(surface, false);
    zq_set_formuv(surface);
    DAG_prepare_zq_surface(surface);
}

/// A face needs the curves of its edges on the surface.
bool isBounded(const zq_face* face) {
    return !zq_find_in_ring(face->outer, [](const zq_boundary* loop) {
        return !loop->first ||
               zq_find_in_ring(loop->first, [](const zq_tedge* edge) { return !zq_pedge_of_te(edge); });
    });
}

/// Faces that can't be kept go. True when there were any, or boundaries.
bool prepareFaces(zq_face*& faces) {
    zq_face* kept = nullptr;
    bool changed = false;
    zq_empty_ring(faces, [&](zq_face* face) {
        const bool lostSome = MO_face_remove_marked_loops(face);
        const bool stays = isBounded(face) && !(lostSome && !face->outer);
        changed = changed || lostSome || !stays;
        if (stays) return zq_join_ring(kept, face);
        zq_delete(&face);
    });
    faces = kept;
    return changed;
}

void prepareShell(Dag_node* node, zq_shell* shell) {
    if (prepareFaces(shell->first)) MO_shell_fix_null_twin(shell);
    zq_for_ring(shell->first, [&](zq_face* face) { prepareSurface(node, face->surface); });
}

void prepareTrims(Dag_node* node, Spline_surface* ss) {
    if (!ss->trimInfo && !ss->curvesOnSurface) return;
    const bool changed = ss->trimInfo && prepareFaces(ss->trimInfo->face);
    DAG_update_trim_info(node);
    if (changed) create_itermats(node);
}

void prepareGeometry(Dag_node* node) {
    for (Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) {
        DAG_ss_set_dag_node_raw(ss, node);
        switch (ss->geometry->kind) {
            case ZqKind::Spline:
                prepareSpline(node, DAG_ss_get_zq_spline(ss));
                break;
            case ZqKind::Surface:
                prepareSurface(node, DAG_ss_get_zq_surface(ss));
                prepareTrims(node, ss);
                break;
            case ZqKind::Shell:
                prepareShell(node, DAG_ss_get_zq_shell(ss));
                break;
            default:
                break;
        }
    }
}

// ---- Nodes

/// A reflection and its original are instances of each other. One alone can't be kept up.
bool isHalfOfPair(const Dag_node* node) {
    const bool isLeft = DAG_get_left_symmetric(node) && DAG_get_right_symmetric(node->nextInstance);
    const bool isRight = DAG_get_right_symmetric(node) && DAG_get_left_symmetric(node->prevInstance);
    return DAG_get_symmetric(node) && !isLeft && !isRight;
}

/// Some scenes were stored with nodes that had one surface between them, and changed with each other.
void takeOwnSurface(Dag_node* node, std::unordered_set<const zq_surface*>& taken) {
    zq_surface* const surface = DAG_get_zq_surface(node);
    if (!surface || taken.insert(surface).second) return;
    Spline_surface* const ss = DAG_get_spline_surface(node);
    zq_surface* const own = zq_srf_copy(surface);
    MO_trim_record_set_surface(ss->trimInfo.get(), own);
    ss->geometry = own;
    zq_ob* shared = surface;
    zq_delete(&shared);
}

/// The reader's mark, taken off without a word: nobody looks at the node yet.
constexpr uint32_t kFreshlyRead = 0x200000;

void prepareNode(Dag_node* node) {
    node->displayFlags &= ~kFreshlyRead;
    prepareTransform(node);
    DAG_set_disp_skeleton(node, true);
    if (node->prevInstance || DAG_is_group_type(node)) return;
    DAG_set_disp_draw_model(node, true);
    DAG_set_draw_flag_1000(node, false);
    prepareGeometry(node);
}

}  // namespace

bool SR_prepareNodes(SR_WireFileAttributes& file) {
    if (!file.read->world) return false;
    std::vector<Dag_node*> halves;
    std::unordered_set<const zq_surface*> taken;
    DAG_for_each_behind(file.read->world, [&](Dag_node* node) {
        if (node->displayFlags & kFreshlyRead) prepareNode(node);
        if (!node->prevInstance) takeOwnSurface(node, taken);
        if (isHalfOfPair(node)) halves.push_back(node);
    });
    for (Dag_node* half : halves) DAG_set_symmetric(half, false);
    DAG_settle_hidden_reflections(file.read->world);
    if (DT_getImportFlag()) DAG_for_each_behind(file.read->world, MO_convert_curve_to_scan_data);
    return true;
}

/*
 * Takes the scene, or chosen items of it, to a given frame. The overloads gather what is to move
 * into a list, and both forms of show() end in AN_Player followed by an update. Curves and
 * surfaces are given as their control vertices, one item for each.
 */
#include "vorel/VoViewFrame.h"

#include <cmath>
#include <utility>
#include <vector>

#include "animation/frame.h"
#include "api/animation/items.h"
#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "nurbs/records.h"
#include "scene/item_kinds.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"
#include "vorel/VoCurve.h"
#include "vorel/VoSurface.h"
#include "vorel/VoUniverse.h"

namespace {

/// What depends on it follows now, or when the program switches updates on again.
VoStatusCode show(const AN_Selection& selection, double frame) {
    // Tested as a float because that is what the player gets: 1e300 is finite as a double, but not
    // as a float.
    if (!std::isfinite(static_cast<float>(frame))) return kInvalidArgument;
    AN_Player(selection).viewFrame(static_cast<float>(frame), false);
    performUpdate();
    return kSuccess;
}

VoStatusCode show(std::vector<AI_Item> items, double frame, VoViewFrame::Options options) {
    // The options are cast straight to Reach below, so both enums must keep the same order, and
    // values outside the range must stop here.
    if (options < VoViewFrame::kAlone || options > VoViewFrame::kAboveAndBelow) return kInvalidArgument;
    AN_Selection selection;
    selection.which = AN_Selection::Listed;
    selection.reach = static_cast<AN_Selection::Reach>(options);
    selection.list = std::move(items);
    return show(selection, frame);
}

}  // namespace

VoStatusCode VoViewFrame::viewFrame(double frame) {
    if (!VoUniverse::isInitialized()) return fail(55000);
    if (!VO_getUniverse()) return fail(55001);
    // A selection as it is by default, neither listed nor given a reach.
    return show(AN_Selection(), frame);
}

VoStatusCode VoViewFrame::viewFrame(const VoAnimatable* object, double frame, Options options) {
    const AI_Item item = api::itemOf(object);
    return item ? show({item}, frame, options) : kFailure;
}

// Control vertices that nobody has asked for have no nodes, and no animation.

VoStatusCode VoViewFrame::viewFrame(const VoCurve* curve, double frame, Options options) {
    const auto* record = recordOf<Spline_surface>(curve);
    if (!record) return kFailure;
    std::vector<AI_Item> vertices;
    zq_spline* spline = DAG_ss_get_zq_spline(record);
    // Without nodes the list stays empty, yet show() is still called, so options and frame are
    // checked all the same.
    if (spline && spline->nodes)
        for (zq_cnode* cv = startt_node(spline); cv; cv = cv->next) vertices.push_back({ITEM_CURVE_CV, cv});
    return show(std::move(vertices), frame, options);
}

VoStatusCode VoViewFrame::viewFrame(const VoSurface* surface, double frame, Options options) {
    const auto* record = recordOf<Spline_surface>(surface);
    if (!record) return kFailure;
    std::vector<AI_Item> vertices;
    zq_surface* shape = DAG_ss_get_zq_surface(record);
    // Goes up the rows by nextv from the corner, and along each row by nextu. Four rows of five
    // vertices give 20 items.
    if (shape && shape->nodes)
        for (zq_snode* row = zq_corner_node(shape); row; row = row->nextv)
            for (zq_snode* cv = row; cv; cv = cv->nextu) vertices.push_back({ITEM_SURFACE_CV, cv});
    return show(std::move(vertices), frame, options);
}

// The copies of a divided patchwork stay like it: its patches, the curves on them, and the trims from before.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "bodies/patchwork_pieces.h"
#include "bodies/patchworks.h"
#include "bodies/subdiv.h"
#include "commands/trim/divided_piece.h"
#include "commands/trim/trim_patchwork.h"
#include "commands/trim/trim_surface.h"
#include "events/events.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/trim_records.h"
#include "scene/copies/clone_map.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxDMD::MultiSurface;
using qxDMD::Subdiv;

namespace {

using CurvePairs = std::vector<std::pair<MO_Curve_on_Surface*, MO_Curve_on_Surface*>>;

const Dag_node* patchworkOf(const Dag_node* patch) {
    const auto* attribute = qxDMD::MultiSurfacePatch::find(patch);
    const MultiSurface* whole = attribute ? attribute->owner() : nullptr;
    return whole ? whole->dagNode() : nullptr;
}

/// It goes on following its curves, though copies of trims belong to no command.
void followCurvesOfTrims(Dag_node* patch) {
    if (!MO_trim_boundaries(patch).empty()) MO_trim_cmd_ensure(patch);
}

}  // namespace

Dag_node* TrimPatchwork::copyWhole() {
    const std::vector<Dag_node*> originals = MultiSurface::find(whole)->getPatchNodes();
    dag_copy_registry_acquire();
    Dag_node* copy = DAG_copy_node(whole);
    qxDMD::AttributeCloneMap* copies = qxDMD::getAttributeCloneMap();
    for (Dag_node* patch : originals)  // they may lie elsewhere
        if (copy && !copies->find(patch))
            if (Dag_node* its = DAG_copy_node(patch)) DAG_insert_below(copy, its);
    const qxDMD::MsfNodeMap found = copies->nodeMap();
    qxDMD::endAttributeCloneMap();
    if (!copy) return nullptr;
    DAG_insert_beside(whole, copy);
    DAG_set_name(copy, (whole->name + "_trimdivide").c_str());
    for (Dag_node* patch : originals) {
        const auto its = found.find(patch);
        if (its == found.end() || !its->second) continue;
        patches.push_back({patch, its->second});
        for (const auto& [curve, copied] :
             MO_cos_counterparts(DAG_get_spline_surface(patch), DAG_get_spline_surface(its->second)))
            drawn.push_back({curve, copied});
        followCurvesOfTrims(its->second);
    }
    letCopiesWait();
    return copy;
}

/// While the curves that they stand for do.
void TrimPatchwork::letCopiesWait() {
    for (const auto& [curve, copy] : drawn)
        if (curve.value && copy.value)
            copy->flags =
                MSF_is_waiting(**curve) ? copy->flags | COS_IN_NO_STAGE : copy->flags & ~COS_IN_NO_STAGE;
}

std::vector<MO_Curve_on_Surface*> TrimPatchwork::curvesOn(const Dag_node* piece) const {
    std::unordered_set<const MO_Curve_on_Surface*> cutting;
    for (const MO_Curve_on_Surface* curve : cuttingCurves()) cutting.insert(curve);
    std::vector<MO_Curve_on_Surface*> its;
    for (const auto& [curve, copy] : drawn)
        if (cutting.contains(curve) && patchworkOf(copy->surfaceNode) == piece) its.push_back(copy);
    return its;
}

void TrimPatchwork::dropLostPairs() {
    const auto isLost = [](const auto& its) { return its.isLost(); };
    std::erase_if(patches, isLost), std::erase_if(drawn, isLost);
}

// ---- Staying alike

void TrimPatchwork::follow(Dag_node* piece) {
    MO_take_over_place(whole, piece);
    followPatches(piece);
    followCurves(piece);
    followEarlierTrims(piece);
}

void TrimPatchwork::followPatches(Dag_node* piece) {
    MultiSurface *from = MultiSurface::find(whole), *to = MultiSurface::find(piece);
    if (!from || !to) return;
    std::unordered_map<const Dag_node*, Dag_node*> copies;
    const auto isOfPiece = [=](const Dag_node* copy) { return patchworkOf(copy) == piece; };
    Subdiv *body = Subdiv::get(whole), *its = Subdiv::get(piece);
    if (body && its) {  // the cage says it all
        body->update();
        if (!(body->getControlCage() == its->getControlCage())) its->setControlCage(body->getControlCage());
        if (!(body->symmetry() == its->symmetry())) its->setSymmetry(body->symmetry());
        its->update();
        body->eachFace([&](const qxDMD::SubdivFace& face) {
            const qxDMD::SubdivFace* same = its->getFace(face.id);
            for (size_t i = 0; same && i < std::min(face.patches.size(), same->patches.size()); ++i)
                copies[face.patches[i]] = same->patches[i];
        });
    } else {
        for (const auto& [patch, copy] : patches)
            if (isOfPiece(copy)) copies[patch] = copy;
        bool isLayoutNew = false;
        for (Dag_node* patch : from->getPatchNodes()) {
            Dag_node*& copy = copies[patch];
            if (!copy) {
                copy = DAG_copy_node(patch);
                DAG_insert_below(piece, copy);
                isLayoutNew = true;
            } else if (!MO_is_same_shape(*DAG_get_zq_surface(patch), *DAG_get_zq_surface(copy))) {
                MO_take_over_shape(patch, copy);
                DAG_transform_set(copy, DAG_transform_get(patch));
            }
            isLayoutNew |=
                from->getTopology().isPatchModified(patch) != to->getTopology().isPatchModified(copy);
        }
        if (isLayoutNew || copies.size() != to->getPatchNodes().size())
            to->setTopology(*MSF_remap_topology(from->getTopology(), copies));
    }
    // Other pairs are of other pieces.
    std::erase_if(patches, [&](const auto& patch) { return isOfPiece(patch.copy); });
    dropLostPairs();
    for (Dag_node* patch : from->getPatchNodes())
        if (const auto copy = copies.find(patch); copy != copies.end())
            patches.push_back({patch, copy->second});
}

void TrimPatchwork::followCurves(Dag_node* piece) {
    std::unordered_map<const MO_Curve_on_Surface*, MO_Curve_on_Surface*> copies;
    for (const auto& [curve, copy] : drawn)
        if (patchworkOf(copy->surfaceNode) == piece) copies[curve] = copy;
    for (const auto& [patch, patchCopy] : patches) {
        if (patchworkOf(patchCopy) != piece) continue;
        for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(patch); curve; curve = curve->next) {
            if (MO_cos_is_internal(curve) || !curve->spline) continue;
            const auto known = copies.find(curve);
            if (known == copies.end()) {
                MO_Curve_on_Surface* made = DAG_create_curve_on_surface(patchCopy, zq_copy(curve->spline));
                if (!made) continue;
                made->trimStage = curve->trimStage;
                MO_cos_set_sides(made, MO_cos_sides(curve));
                drawn.push_back({curve, made});
            } else if (!MO_is_same_shape(*curve->spline, *known->second->spline)) {
                DAG_replace_curve_on_surface(known->second, zq_copy(curve->spline), MO_cos_sides(curve));
            }
        }
    }
    letCopiesWait();
}

namespace {

/// Asked for the same, along curves that stand for each other.
bool areAlike(const TrimStage& a, const TrimStage& b, const CurvePairs& curves) {
    return a.side == b.side && std::ranges::equal(a.picks, b.picks, [&](const auto& p, const auto& q) {
               return std::ranges::equal(p.edges, q.edges, [&](const auto& e, const auto& f) {
                   return std::ranges::find(curves, CurvePairs::value_type(e.curve, f.curve)) != curves.end();
               });
           });
}

/// The copy's first stages become those of the original, and its later ones cut what they leave.
void takeStages(Dag_node* copy, const Dag_node* original, int count, const CurvePairs& curves) {
    const Trim_info *trims = DAG_get_trim_face(original), *its = DAG_get_trim_face(copy);
    bool areAll = its && std::ssize(its->stages) >= count;
    for (int s = 0; areAll && s < count; ++s) areAll = areAlike(*trims->stages[s], *its->stages[s], curves);
    if (areAll) return;
    const auto theirs = MO_trim_record_copy(trims, curves);
    TrimReplay replay(copy);
    for (int s = 1; s <= count; ++s) replay.replace(s, *theirs->stages[s - 1]);
    for (const auto& [curve, same] : curves)
        if (MO_cos_is_trim_boundary(curve) && static_cast<int>(curve->trimStage) < count)
            replay.roles.push_back({same, curve->flags, curve->trimStage});
    replay.cutTo(std::max(count, DAG_get_trim_face_list(copy)));
    replay.install();
    followCurvesOfTrims(copy);
}

}  // namespace

void TrimPatchwork::followEarlierTrims(const Dag_node* piece) {
    const auto& stageMap = MultiSurface::find(whole)->getTrimInfo().stages[stage - 1].stageMap;
    std::unordered_map<const Dag_node*, CurvePairs> curvesOnCopy;
    for (const auto& [curve, copy] : drawn) curvesOnCopy[copy->surfaceNode].emplace_back(curve, copy);
    for (const auto& [patch, copy] : patches) {
        const auto own = stageMap.find(patch);
        if (own == stageMap.end() || patchworkOf(copy) != piece) continue;
        const int count = std::min(own->second, DAG_get_trim_face_list(patch));
        if (count > 0) takeStages(copy, patch, count, curvesOnCopy[copy]);
    }
}

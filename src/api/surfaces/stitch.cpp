// VoStitchExt and VoNurbsPlaneIntersection
#include <memory>
#include <vector>

#include "api/core/guards.h"
#include "api/core/updates.h"
#include "api/look/worn.h"
#include "geometry/curves/uv_clip.h"
#include "geometry/surfaces/stitch.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/faces.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoNurbsPlaneIntersection.h"
#include "vorel/VoShader.h"
#include "vorel/VoStitchExt.h"

void VoStitchExt::stitchDagList(const std::list<VoDagNode*>& nodes, bool keepOriginals,
                                bool detachSingleCurveBoundaries, bool detachPeriodic,
                                bool useConstructionGap, double tolerance, std::list<VoDagNode*>& result) {
    std::vector<Dag_node*> surfaces;
    std::list<VoDagNode*> others;
    std::unique_ptr<VoShader> shader;  // the first that a surface wears
    for (VoDagNode* wrapper : nodes) {
        Dag_node* node = VoFriend::getDagNode(wrapper);
        if (!node) continue;
        if (!DAG_get_zq_surface(node)) {
            others.push_back(wrapper);
            continue;
        }
        surfaces.push_back(node);
        if (!shader) shader.reset(api::firstShader(api::infoOfGeometry(DAG_get_spline_surface(node))));
    }
    result = std::move(others);
    const StitchOptions options{keepOriginals, detachSingleCurveBoundaries, detachPeriodic,
                                useConstructionGap, tolerance};
    const std::vector<Dag_node*> shells = qxDMA::stitchSurfaces(surfaces, options);
    std::vector<VoDagNode*> made;
    for (Dag_node* shell : shells) made.push_back(VoFriend::constructDagNode(shell));
    for (VoDagNode* shell : made)
        if (shader) api::assignShader(VoFriend::getDagNode(shell), shader.get());
    result.insert(result.end(), made.begin(), made.end());
    if (!shells.empty()) performUpdate();
}

// ---- Sections with a plane

namespace {

/// Adds the section of a surface; of a face only what lies inside its boundaries. False when it couldn't be followed to its end.
bool addSection(const zq_surface* surface, const zq_face* face, const double* point, const double* normal,
                double tolerance, zq_curve* all) {
    zq_Hsegs sections;
    const int status = zq_srf_contour_2crv(surface, point, normal, tolerance, &sections);
    if (status != ZQ_SECTION_DONE) return status != ZQ_SECTION_UNFINISHED;
    for (const zq_xseg& section : sections.segments) {
        if (!section.space || !section.curve1) continue;
        if (!face || !face->outer) {
            zq_crv_app_bs(all, zq_bs_crv(section.space));
            continue;
        }
        ZqOwnedFaces alone(zq_face_copy(face));
        zq_for_ring(section.curve1->first, [&](const zq_spline* piece) {
            for (const CurveStretch& inside : MO_uv_stretches_in_faces(piece, alone.get()))
                if (const ZqOwned<zq_curve> part{zq_crv_trim(section.space, inside.from, inside.to)})
                    zq_crv_app_bs(all, zq_bs_crv(part.get()));
        });
    }
    return true;
}

}  // namespace

zq_curve* VoNurbsPlaneIntersection::intersect(const zq_ob* object, const double point[3],
                                              const double normal[3], double tolerance, int) {
    if (!object || !point || !normal || !(tolerance > 0)) return nullptr;
    ZqOwned<zq_curve> all(zq_bld_crv(3));
    bool isWhole = true;
    const auto add = [&](const zq_surface* surface, const zq_face* face) {
        isWhole = isWhole && addSection(surface, face, point, normal, tolerance, all.get());
    };
    const auto addFace = [&](const zq_face* face) { add(face->surface, face); };
    if (object->kind == ZqKind::Surface)
        add(static_cast<const zq_surface*>(object), nullptr);
    else if (object->kind == ZqKind::Face)
        addFace(static_cast<const zq_face*>(object));
    else if (object->kind == ZqKind::Shell)
        zq_for_ring(static_cast<const zq_shell*>(object)->first, addFace);
    return isWhole && all->first ? all.release() : nullptr;
}

#include "vorel/VoStitchExt.h"

#include <memory>
#include <vector>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/look/worn.h"
#include "application/undo.h"
#include "geometry/edits/stitch.h"
#include "scene/shapes/geometry.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoShader.h"

void VoStitchExt::stitchDagList(const std::list<VoDagNode*>& nodes, bool keepOriginals,
                                bool detachSingleCurveBoundaries, bool detachPeriodic,
                                bool useConstructionGap, double tolerance, std::list<VoDagNode*>& result) {
    const qxHearthBase::RecordsStay stay;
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
        if (shader && VoIsValid(shell)) api::assignShader(VoFriend::getDagNode(shell), shader.get());
    result.insert(result.end(), made.begin(), made.end());
    if (!shells.empty()) performUpdate();
}

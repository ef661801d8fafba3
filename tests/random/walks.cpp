// What random programs do while they are shown one thing after the other: the walk goes on, or ends.
#include <memory>

#include "program.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUniverse.h"

namespace {

/// Deletes what it is shown, or changes something else.
class Visitor : public VoIterator {
 public:
    explicit Visitor(Program& program) : m_program(program) {}
    int func(VoObject* object) override {
        if (!m_program.below(8)) object->deleteObject();
        if (!m_program.below(4)) m_program.edit();
        return !m_program.below(12);
    }

 private:
    Program& m_program;
};

Program* current = nullptr;
void visitNode(VoDagNode* node) {
    Visitor(*current).func(node);
}

/// Walks along the parts of a thing, if there is one.
template <class Whole, class Parts>
void walk(Program& p, const Whole& whole, Parts parts) {
    Visitor visitor(p);
    int result = 0;
    if (whole) ((*whole).*parts)(&visitor, result);
}

}  // namespace

const std::vector<Program::Action> Program::walks = {
    [](Program& p) {
        static constexpr VoStatusCode (*all[])(VoIterator*, int&) = {
            VoUniverse::applyIteratorToDagNodes,    VoUniverse::applyIteratorToSets,
            VoUniverse::applyIteratorToLayers,      VoUniverse::applyIteratorToWindows,
            VoUniverse::applyIteratorToShaders,     VoUniverse::applyIteratorToActions,
            VoUniverse::applyIteratorToChannels,    VoUniverse::applyIteratorToClusters,
            VoUniverse::applyIteratorToLocators,    VoUniverse::applyIteratorToClouds,
            VoUniverse::applyIteratorToBlendCurves,
        };
        Visitor visitor(p);
        int result = 0;
        all[p.below(std::size(all))](&visitor, result);
    },
    [](Program& p) {
        VoDagNode* root = p.anyNode();
        if (!root) return;
        current = &p;
        p.below(2) ? VoDagNodeExt::iteratorDagNode(*root, visitNode)
                   : VoDagNodeExt::iteratorDagEachNodeOnce(*root, visitNode);
    },
    [](Program& p) { walk(p, p.any(&VoObject::asGroupNodePtr), &VoGroupNode::applyIteratorToChildren); },
    [](Program& p) { walk(p, p.anyCurve(), &VoCurve::applyIteratorToCVs); },
    [](Program& p) {
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        const std::unique_ptr<VoSurfaceCV> first(surface ? surface->firstCV() : nullptr);
        walk(p, first,
             p.below(2) ? &VoSurfaceCV::applyIteratorToCVsInU : &VoSurfaceCV::applyIteratorToCVsInV);
    },
    [](Program& p) {
        const auto* node = p.any(&VoObject::asPolysetNodePtr);
        const std::unique_ptr<VoPolyset> polyset(node ? node->polyset() : nullptr);
        walk(p, polyset,
             p.below(2) ? &VoPolyset::applyIteratorToVertices : &VoPolyset::applyIteratorToPolygons);
    },
    [](Program& p) { walk(p, p.anyPart(&VoObject::asPolygonPtr), &VoPolygon::applyIteratorToVertices); },
    [](Program& p) { walk(p, p.anyPart(&VoObject::asSetPtr), &VoSet::applyIteratorToMembers); },
    [](Program& p) {
        const auto* node = p.any(&VoObject::asClusterNodePtr);
        const std::unique_ptr<VoCluster> cluster(node ? node->cluster() : nullptr);
        walk(p, cluster, &VoCluster::applyIteratorToMembers);
    },
    [](Program& p) { walk(p, p.anyNode(), &VoDagNode::applyIteratorToClusters); },
    [](Program& p) { walk(p, p.anyNode(), &VoDagNode::applyIteratorToSets); },
    [](Program& p) {
        walk(p, p.anyPart(&VoObject::asTrimRegionPtr), &VoTrimRegion::applyIteratorToBoundaries);
    },
    [](Program& p) {
        walk(p, p.anyPart(&VoObject::asTrimBoundaryPtr), &VoTrimBoundary::applyIteratorToCurves);
    },
};

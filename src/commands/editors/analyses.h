// Numbers at the vertices of what is shown, which displays turn into colours. They lie beside the triangles (geometry/meshes/shown.h),
// and are there anew when something has changed.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/reference_inputs.h"
#include "commands/tolerances.h"
#include "meshes/contact.h"

/// An analysis of surfaces, shells and meshes. It reads their triangles, and makes no things of its own.
template <class Kind>
struct AnalysisOf : CommandOf<Kind> {
    void declare() override;
};

/// How far one object lies from the nearest of others: above 0 on their outer sides.
struct DeviationMap final : AnalysisOf<DeviationMap> {
    static constexpr int kNumber = 48;

    Input<DagNodeInstance> tested;
    std::vector<Input<DagNodeInstance>> references;
    std::vector<Input<qxDMD::RefObject*>> objects;  ///< of other scenes, as further references

    template <class Io>
    void fields(Io& io) {
        io("tested", tested);
        io("references", references);
        io("objects", objects, MayGo, Since(2));
    }
    int validate() const override {
        return references.empty() && objects.empty() ? -1 : CommandOf::validate();
    }
    int run() override;

    /// The largest of these numbers, whatever its sign. Nothing where there are none.
    std::optional<double> largest() const;
};
extern template class CommandOf<DeviationMap>;

/// What a ball touches that rolls over all objects together: `kTouchesEdge` and its neighbours in meshes/contact.h.
struct ContactAnalysis final : AnalysisOf<ContactAnalysis> {
    static constexpr int kNumber = 56;

    std::vector<Input<DagNodeInstance>> nodes;
    double ballRadius = qxGeom::ContactLimits().ballRadius;
    double edgeRadius = qxGeom::ContactLimits().edgeRadius;
    double gapAngle = qxGeom::ContactLimits().gapAngle;
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("nodes", nodes);
        io("ballRadius", ballRadius, AtLeast(1e-3));
        io("edgeRadius", edgeRadius, AtLeast(1e-3));
        io("gapAngle", gapAngle, Range(0., 3.2));
        io("tolerances", tolerances, Since(2));
    }
    int validate() const override { return nodes.empty() ? -1 : CommandOf::validate(); }
    int run() override;
};
extern template class CommandOf<ContactAnalysis>;

/// Asks all analyses of a kind for a run: when the display wants their numbers again.
void MO_renew_analyses(int number);
/// The contact analysis of these nodes, or one that shares some of them where either has several. Null where there is none.
MO_Command* MO_find_contact_analysis(const std::vector<DagNodeInstance>& nodes);

// Which cell of what is drawn on a patchwork a place lies in. What is drawn from the same thing encloses it, or doesn't, wherever that has
// gone since.
#pragma once
#include <list>
#include <span>
#include <utility>
#include <vector>

#include "bodies/patchwork_pieces.h"

struct Dag_node;
struct MO_Curve_on_Surface;

class PatchworkCells {
 public:
    /// By what there was before a stage that is cut along these.
    PatchworkCells(Dag_node* whole, int stage, std::span<MO_Curve_on_Surface* const> curves);

    /// Everything that is drawn encloses something, and comes from somewhere.
    bool areKnown() const { return m_areKnown; }
    /// The things that enclose the place, in an order that they keep for as long as this lives.
    std::vector<Dag_node*> around(Dag_node* patch, double u, double v);

 private:
    struct Drawing {
        Drawing(std::vector<Dag_node*> its, Dag_node* whole, MsfBefore alone)
            : sources(std::move(its)), inside(DagNodeInstance(whole), std::move(alone)) {}
        std::vector<Dag_node*> sources;
        MsfPaintRegions inside;
    };
    std::list<Drawing> m_drawings;
    bool m_areKnown = true;
};

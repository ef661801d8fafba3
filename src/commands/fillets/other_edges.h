// Another body has taken the place of one that was met, as a round pin that of a square boss: who went along the edges of that one goes along
// those of the new one.
#pragma once
#include <vector>

#include "base/in_order.h"
#include "commands/command.h"
#include "commands/drawn_sources.h"
#include "nurbs/build.h"

class EdgesOfBody {
 public:
    using Outputs = std::vector<Output<MO_Curve_on_Surface*>>;
    /// Before the new one's lines are drawn. The sources are the faces that were met until now.
    EdgesOfBody(const Outputs& drawn, DrawnSources faces);
    /// Who went along all of them on a surface goes along all that is drawn there now. Who went along some goes on along those in their
    /// places, if there are as many. Else nothing tells, and it keeps what it had.
    void goOnAs(const Outputs& drawn, const std::vector<Dag_node*>& faces) const;

 private:
    struct Edge {
        MO_Curve_on_Surface* curve;
        ZqOwned<zq_spline> shape;  ///< the curve may be another edge from now on
    };
    MapInOrder<Dag_node*, std::vector<Edge>> m_onEach;
    DrawnSources m_faces;
};

/// Its command has drawn it from a face that it doesn't read any more, and nothing is drawn there now.
bool MO_is_left_by_body(const MO_Curve_on_Surface* edge);

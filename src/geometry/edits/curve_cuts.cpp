#include "geometry/edits/curve_cuts.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <vector>

#include "commands/history.h"
#include "events/events.h"
#include "geometry/asks.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/graph.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/undo.h"
#include "system/nesting.h"
#include "system/user_messages.h"

namespace {

/// Where a vertex is at home in the parameters.
double placeOf(const zq_spline& spline, int vertex) {
    const double* knots = &spline.knots[vertex];
    return std::accumulate(knots, knots + spline.degree, 0.0) / spline.degree;
}

int vertexNextTo(const zq_spline& spline, double place) {
    int nearest = 0;
    for (int i = 1; i < spline.cvCount(); ++i)
        if (std::abs(placeOf(spline, i) - place) < std::abs(placeOf(spline, nearest) - place)) nearest = i;
    return nearest;
}

/// Vertices in a set that lie behind a parameter, or the curve itself.
struct Members {
    Set* set;
    bool isWhole;
    std::vector<double> places;
};

std::vector<Members> membersBehind(Dag_node* curve, double t) {
    const zq_spline& spline = *DAG_get_zq_spline(curve);
    std::vector<Members> found;
    for (Set* set = ST_firstSet(); set; set = ST_nextSet(set)) {
        Members members{set, ST_itemInSet(set, ST_NODE, curve, nullptr), {}};
        for (const SetItem& part : ST_partsInSet(set, curve)) {
            if (part.type != ST_CURVE_CV) continue;
            for (int i = 0; i < spline.cvCount(); ++i)
                if (zq_cv_node(DAG_get_zq_spline(curve), i) == part.item && placeOf(spline, i) > t)
                    members.places.push_back(placeOf(spline, i));
        }
        if (members.isWhole || !members.places.empty()) found.push_back(std::move(members));
    }
    return found;
}

/// What moves the curve or its vertices moves the part behind the cut as well.
class Heirs {
 public:
    explicit Heirs(Dag_node* curve)
        : m_whole(zq_copy(DAG_get_zq_spline(curve))), m_ofNode(geometryAsks.legacyOf(ITEM_NODE, curve)) {
        zq_spline* spline = DAG_get_zq_spline(curve);
        if (!spline->nodes) return;  // nobody knows any
        for (int i = 0; i < spline->cvCount(); ++i)
            if (auto pass = geometryAsks.legacyOf(ITEM_CURVE_CV, zq_cv_node(spline, i)))
                m_vertices.emplace(i, std::move(pass));
    }

    void comeInto(Dag_node* piece, double from) const {
        if (m_ofNode) m_ofNode(piece, true);
        zq_spline* its = DAG_get_zq_spline(piece);
        for (int i = 0; its && !m_vertices.empty() && i < its->cvCount(); ++i) {
            const int former = vertexNextTo(*m_whole, from + placeOf(*its, i));
            const auto found = m_vertices.find(former);
            if (found == m_vertices.end()) continue;
            const double gap = distance(nurbs::controlPoint(*its, i), nurbs::controlPoint(*m_whole, former));
            found->second(zq_cv_node(its, i), gap <= ZQ_tol_dist);
        }
    }

 private:
    const ZqOwned<zq_spline> m_whole;
    const std::function<void(void*, bool)> m_ofNode;
    std::map<int, std::function<void(void*, bool)>> m_vertices;
};

}  // namespace

Dag_node* MO_detach_curve_at(Dag_node* curve, double t) {
    const zq_spline* spline = DAG_get_zq_spline(curve);
    if (!nurbs::isSound(spline)) return nullptr;
    ZqOwned<zq_spline> whole(zq_copy(spline));
    ZqOwned<zq_spline> behind(zq_bs_split_keep(whole.get(), t));
    if (!behind) return api_error_printf("Can only detach at interior edit points"), nullptr;
    MO_cmd_delete_history_of(curve, true);
    const nesting::Postponed messages;
    const std::vector<Members> members = membersBehind(curve, t);
    const Heirs heirs(curve);
    zq_bs_re_par(0, behind.get());

    Dag_node* made = nullptr;
    {
        const nesting::Silence silence;
        const qxHearthBase::Unrecorded unrecorded;
        made = DAG_new_spline_node(behind.release(), DAG_get_name(curve));
        DAG_copy_attributes(curve, made);
    }
    DAG_edit_zq_spline(DAG_get_spline_surface(curve), Vertices::Follow, [&](zq_spline* changed) {
        zq_spline* kept = whole.release();
        return zq_bs_transfer(&kept, changed) == 0;
    });
    MSG_send_dag_modified_geometry(curve);  // clusters that move it take in the vertices at its new end
    DAG_record_new_branch({made});
    DAG_insert_beside(curve, made);
    zq_spline* its = DAG_get_zq_spline(made);
    for (const Members& each : members) {
        std::vector<SetItem> items;
        if (each.isWhole) items.push_back({nullptr, made, ST_NODE});
        for (const double place : each.places)
            items.push_back({made, zq_cv_node(its, vertexNextTo(*its, place - t)), ST_CURVE_CV});
        ST_addMembersUndoable(each.set, std::move(items));
    }
    heirs.comeInto(made, t);
    return made;
}

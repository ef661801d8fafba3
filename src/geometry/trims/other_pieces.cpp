#include "geometry/trims/other_pieces.h"

#include <algorithm>
#include <climits>
#include <set>
#include <tuple>

#include "base/in_order.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/counted_stages.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/drawings.h"
#include "geometry/trims/replay.h"
#include "nurbs/boxes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

using Curves = std::vector<MO_Curve_on_Surface*>;

/// All curves that were drawn with one thing.
struct Pieces {
    Curves curves = {};
    zq_mmbox box{};
    bool areSomeFree = false;
    int stage = 0;  ///< that has taken some of them

    void add(MO_Curve_on_Surface* curve) {
        if (curves.empty()) zq_set_box_init(&box, 2);
        zq_box_box_join(&box, zq_box(curve->spline), &box, 2);
        curves.push_back(curve);
        MO_cos_is_trim_boundary(curve) ? stage = static_cast<int>(curve->trimStage) + 1 : areSomeFree = true;
    }
    bool arePartlyCut() const { return areSomeFree && stage > 0; }
};

class DrawnPieces {
 public:
    explicit DrawnPieces(const Curves& curves) {
        for (MO_Curve_on_Surface* curve : curves) m_all[keyOf(curve)].add(curve);
    }
    const Pieces& of(const MO_Curve_on_Surface* curve) { return m_all[keyOf(curve)]; }
    /// Those that may part what was drawn around the points. None where all of that is whole.
    Curves around(UvPoints points) const {
        zq_mmbox near;
        zq_set_box_init(&near, 2);
        bool isAnyCut = false;
        for (const auto& [key, its] : m_all) {
            const auto isWithin = [&box = its.box](const auto& at) {
                return at.first >= box.min[0] && at.first <= box.max[0] && at.second >= box.min[1] &&
                       at.second <= box.max[1];
            };
            if (std::ranges::none_of(points, isWithin)) continue;
            zq_box_box_join(&near, &its.box, &near, 2);
            isAnyCut |= its.arePartlyCut();
        }
        Curves around;
        for (const auto& [key, its] : m_all)
            if (isAnyCut && zq_box_box_meet(&near, &its.box, 2))
                around.insert(around.end(), its.curves.begin(), its.curves.end());
        return around;
    }

 private:
    using Key = std::tuple<const MO_Command*, const DrawnSource*, const MO_Curve_on_Surface*>;
    Key keyOf(const MO_Curve_on_Surface* curve) {
        const CurveDrawing its = m_drawings.of(curve);
        return {its.drawer, its.source, its.drawer ? nullptr : curve};
    }
    CurveDrawings m_drawings;
    MapInOrder<Key, Pieces> m_all;
};

/// Somebody has picked the surface as the stage left it. Who draws on it meets all that is there.
bool isCounted(const Dag_node* surface, int stage, const Curves& drawn) {
    std::set<const MO_Command*> drawers;
    for (const MO_Curve_on_Surface* curve : drawn) drawers.insert(MO_cos_drawer(curve));
    return std::ranges::any_of(MO_cmd_users(surface, NodeUse::Read), [&](const MO_Command* reader) {
        auto* const its = dynamic_cast<CountsStages*>(reader->object.get());
        return its && !drawers.contains(reader) &&
               std::ranges::any_of(its->stagesCounted(surface),
                                   [=](const int32_t* counted) { return *counted >= stage; });
    });
}

bool mayGoOn(const Dag_node* surface, const MeantStages& meant) {
    for (int stage = meant.first; stage <= meant.last; ++stage) {
        const TrimStage& its = *MO_trim_record_stage(DAG_get_trim_face(surface), stage);
        if (its.side != TrimSide::Discard || its.owner != 0 || its.isForGood) return false;
    }
    return true;
}

}  // namespace

std::optional<MeantStages> MO_stages_of_other_pieces(Dag_node* surface, UvPoints points, const Curves& free) {
    if (std::ranges::all_of(free, MO_is_drawn_alone)) return std::nullopt;
    Curves all = MO_trim_boundaries(surface);
    all.insert(all.end(), free.begin(), free.end());
    DrawnPieces pieces(all);
    const Curves around = pieces.around(points);
    if (around.empty()) return std::nullopt;
    const TrimCut cut(surface, nullptr, around);
    MeantStages meant{INT_MAX, 0, {}};
    for (const auto& [u, v] : points) {
        const auto region = cut.regionAt(u, v);
        if (!region) return std::nullopt;
        for (const size_t bound : cut.boundsOf(*region)) {
            const std::vector<size_t> inside = cut.regionsInside(bound);
            if (MO_cos_is_trim_boundary(around[bound]) || std::ranges::find(inside, *region) == inside.end())
                return std::nullopt;
            meant.further.push_back(around[bound]);
            if (const int stage = pieces.of(around[bound]).stage; stage > 0)
                meant.first = std::min(meant.first, stage), meant.last = std::max(meant.last, stage);
        }
    }
    const bool isMeant = meant.last > 0 && mayGoOn(surface, meant) && !isCounted(surface, meant.first, all);
    return isMeant ? std::optional(meant) : std::nullopt;
}

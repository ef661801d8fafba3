#include "commands/construction/scan_locators.h"

#include "commands/construction/scans.h"
#include "commands/surfaces/shapes_below.h"
#include "display/measures/minmax.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"

namespace {

template <class Visit>
void forEachPair(const FitScan& fit, Visit visit) {
    std::vector<Dag_node*> results;
    for (const FitScan::Start& start : fit.starts) results.push_back(start.result);
    results.push_back(fit.betweenCorners);
    for (const DagNodeInstance& scan : fit.scans)
        for (const DagNodeInstance& part : MO_scans_below(scan))
            for (Dag_node* result : results) {
                if (!result) continue;
                DISP_MinMaxSide side{{}, part.node()};
                if (DAG_get_zq_spline(part.node())) side = {MoContact(part)};
                visit(side, DISP_MinMaxSide{{}, result});
            }
}

}  // namespace

void MO_show_scan_distances(const FitScan& fit, bool onlyMissing) {
    forEachPair(fit, [=](const DISP_MinMaxSide& scan, const DISP_MinMaxSide& surface) {
        if (!onlyMissing || !DISP_find_minmax(scan, surface))
            DISP_add_to_list(DISP_create_minmax(scan, surface));
    });
}

void MO_hide_scan_distances(const FitScan& fit) {
    forEachPair(fit, [](const DISP_MinMaxSide& scan, const DISP_MinMaxSide& surface) {
        while (DISP_MinMax* locator = DISP_find_minmax(scan, surface)) DISP_delete(locator);
    });
}

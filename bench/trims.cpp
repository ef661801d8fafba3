// Trims of a sheet, stage upon stage: holes cut one by one, as users do, and the curve of the last one moved. What a stage costs is to
// grow with what it cuts and hardly with the stages before it.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "events/events.h"
#include "geometry/trims/stages.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

/// A square sheet with its own size as parameters.
class Sheet {
 public:
    // The holes lie in a square grid of cells one unit wide, so the side is the root rounded up:
    // 100 holes need 10, and 101 would need 11.
    explicit Sheet(int holes) : m_side(static_cast<int>(std::ceil(std::sqrt(holes)))) {
        const double size = m_side, corners[][3] = {{0, 0, 0}, {size, 0, 0}, {0, size, 0}};
        zq_surface* plane = zq_srf_pln(corners[0], corners[1], corners[2]);
        // With parameters equal to lengths, the centre and radius of a hole can be given in units
        // of the sheet.
        zq_srf_chv_lnu(plane, 0, size), zq_srf_chv_lnv(plane, 0, size);
        m_node = DAG_new_surface_node(plane, "sheet");
        DAG_insert_below(VO_getWorld(), m_node);
        for (int i = 0; i < holes; ++i) cut(i);
    }
    ~Sheet() {
        // The commands are freed while the universe still exists.
        MO_cmd_free_all();
        VO_freeUniverse(&m_universe, false);
    }
    // Swaps in a new circle around the same centre, reports the curve as modified and sends the
    // update, all within the time measured.
    void moveLast(double radius) {
        DAG_replace_curve_on_surface(m_last, circle(m_place, radius));
        MSG_send_cos_modified(m_last);
        MSG_send_update();
    }
    // Counts the boundaries in the list of the first trim region. The walk ends at a null link or
    // when the next one is the first again, so it copes with an open list and with a ring. Without
    // a region the count is 0.
    int boundaries() const {
        int count = 0;
        const zq_face* face = DAG_get_first_trim_region(m_node);
        for (const zq_boundary* each = face ? face->outer : nullptr; each; each = each->next) {
            ++count;
            if (each->next == face->outer) break;
        }
        return count;
    }

 private:
    static zq_spline* circle(const std::pair<double, double>& at, double radius) {
        const double centre[] = {at.first, at.second, 0}, up[] = {0, 0, 1};
        return zq_bs_cir_CrN(centre, radius, up);
    }
    void cut(int i) {
        qxUndo::getInstalledManager()->openGroup("hole");
        // The middle of cell i: with a side of 10, hole 23 lies at 3.5, 2.5. A radius of 0.3
        // leaves 0.4 between neighbours.
        m_place = {i % m_side + 0.5, i / m_side + 0.5};
        m_last = DAG_create_curve_on_surface(m_node, circle(m_place, 0.3));
        // The pick is the centre of the circle just drawn, so the inside is what gets discarded.
        mo_trim_node_with_picks(m_node, TrimSide::Discard, {&m_place, 1});
        MSG_send_update();
        qxUndo::getInstalledManager()->closeGroup();
    }

    // Stands first among the members, so the universe exists before the constructor's body asks
    // for its world.
    VO_Universe* m_universe = VO_createUniverse_nostage();
    int m_side;
    Dag_node* m_node;
    MO_Curve_on_Surface* m_last = nullptr;
    std::pair<double, double> m_place;
};

void HolesOneByOne(benchmark::State& state) {
    int boundaries = 0;
    for (auto _ : state) {
        const Sheet sheet(static_cast<int>(state.range(0)));
        // Read while the sheet is alive, as its destructor frees the universe.
        boundaries = sheet.boundaries();
    }
    state.counters["boundaries"] = boundaries;
}

void MoveTheLastHole(benchmark::State& state) {
    Sheet sheet(static_cast<int>(state.range(0)));
    double radius = 0.3;
    // Swings between 0.3 and 0.4, so each pass really changes the curve, and the circle stays
    // within its cell, where 0.5 would touch the edge.
    for (auto _ : state) sheet.moveLast(radius = 0.7 - radius);
}

BENCHMARK(HolesOneByOne)->Arg(100)->Arg(400)->Arg(1600)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(MoveTheLastHole)->Arg(100)->Arg(400)->Unit(benchmark::kMillisecond);

}  // namespace

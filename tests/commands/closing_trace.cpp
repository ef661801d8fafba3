// What users are shown of how their curves come to part a surface.
#include "geometry/trims/closing_trace.h"

#include "../shapes/drawn_curves.h"
#include "application/tolerances.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

class ClosingTrace : public WithCommands {
 protected:
    /// A side panel that was moved and turned up.
    void addPanel() {
        panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
        DagTransform transform;
        transform.translation[0] = 500;
        transform.rotation[0] = 90;
        DAG_transform_set(panel, transform);
    }
    void draw(const std::vector<Point>& corners) {
        DAG_create_curve_on_surface(panel, shapes_test::polyline(corners));
    }
    /// Of the panel, by its parameters.
    static Point inWorld(double u, double v) { return {500 + 100 * u, 0, 100 * v}; }
    static Point pointOf(const zq_cpl& line, int i) { return Point(line.point(i)); }
    Dag_node* panel = nullptr;
};

TEST_F(ClosingTrace, ShowsLinesOverGaps) {
    for (const double share : {0.8, 3.}) {
        addPanel();
        const double gap = share * get_cos_gap() / 100, low = 0.5 - gap / 2, high = 0.5 + gap / 2;
        draw({{0.2, low, 0}, {0.2, 0.2, 0}, {0.8, 0.2, 0}, {0.8, low, 0}});
        draw({{0.2, high, 0}, {0.2, 0.8, 0}, {0.8, 0.8, 0}, {0.8, high, 0}});
        const std::string before = dumpScene();
        const std::vector<zq_cpl> lines = MO_trace_closing(panel);
        EXPECT_EQ(dumpScene(), before);
        const bool isClosed = share < 1;
        ASSERT_EQ(lines.size(), isClosed ? 2 : 0) << share;
        for (const zq_cpl& line : lines) {
            ASSERT_EQ(line.count(), 50);
            const double u = pointOf(line, 0)[0] < 550 ? 0.2 : 0.8;
            const Point ends[] = {inWorld(u, low), inWorld(u, high)};
            const bool isUpwards = pointOf(line, 0)[2] < pointOf(line, 49)[2];
            EXPECT_LT(distance(pointOf(line, 0), ends[!isUpwards]), 1e-9);
            EXPECT_LT(distance(pointOf(line, 49), ends[isUpwards]), 1e-9);
        }
        const std::pair window(0.5, 0.5);
        EXPECT_EQ(mo_trim_node_with_picks(panel, TrimSide::Discard, {&window, 1}), isClosed);
        EXPECT_TRUE(MO_trace_closing(panel).empty()) << "nothing is left to close";
    }
}

TEST_F(ClosingTrace, ShowsWhereWindowsTouch) {
    addPanel();
    draw({{0.2, 0.2, 0}, {0.5, 0.2, 0}, {0.5, 0.8, 0}, {0.2, 0.8, 0}, {0.2, 0.2, 0}});
    draw({{0.5, 0.3, 0}, {0.8, 0.3, 0}, {0.8, 0.6, 0}, {0.5, 0.6, 0}, {0.5, 0.3, 0}});
    const std::vector<zq_cpl> lines = MO_trace_closing(panel);
    ASSERT_EQ(lines.size(), 1);
    const Point ends[] = {pointOf(lines[0], 0), pointOf(lines[0], 49)};
    EXPECT_LT(distance(ends[0], inWorld(0.5, 0.3)) + distance(ends[1], inWorld(0.5, 0.6)), 1e-6);
}

TEST_F(ClosingTrace, ShowsNoSeams) {
    const double low[] = {0, 0, 0}, high[] = {0, 0, 100}, up[] = {0, 0, 1};
    panel = add(zq_srf_cyl(low, high, 20));
    const zq_surface& pipe = *DAG_get_zq_surface(panel);
    const double seam[] = {pipe.u.start(), (pipe.v.start() + pipe.v.end()) / 2, 0};
    DAG_create_curve_on_surface(panel, zq_bs_cir_CrN(seam, 0.2, up));
    EXPECT_TRUE(MO_trace_closing(panel).empty());
    EXPECT_TRUE(MO_trace_closing(nullptr).empty());
}

}  // namespace

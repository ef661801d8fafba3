// Surfaces that close have no end where their seam is, for curves on them as for who edits them.
#include "application/change.h"
#include "commands/editors/shape_editor.h"
#include "commands/surfaces/offset.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/stages.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "patchwork_sheet.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/vertex_moves.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

constexpr double kCentre[] = {0, 0, 0}, kFoot[] = {0, 0, -5}, kTop[] = {0, 0, 5}, kUp[] = {0, 0, 1};

/// None of them is periodic.
const struct {
    const char* name;
    zq_surface* (*make)();
} shapes[] = {{"tube", [] { return zq_srf_cyl(kFoot, kTop, 2); }},
              {"ball", [] { return zq_srf_sph(kCentre, 4); }},
              {"torus", [] { return zq_srf_tor(kCentre, kUp, 5, 2); }}};

class OverSeams : public PatchworkTrims {
 protected:
    static Dag_node* show(zq_surface* surface) {
        Dag_node* node = DAG_new_surface_node(surface, "round");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    /// By shares of the surface's width and height.
    static std::pair<double, double> uv(Dag_node* node, double s, double t) {
        const zq_surface& its = *DAG_get_zq_surface(node);
        return {std::lerp(its.u.start(), its.u.end(), s), std::lerp(its.v.start(), its.v.end(), t)};
    }
    static MO_Curve_on_Surface* drawLine(Dag_node* node, std::pair<double, double> a,
                                         std::pair<double, double> b) {
        const double from[] = {a.first, a.second, 0}, to[] = {b.first, b.second, 0};
        return DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    }
};

/// A window is the same over a seam as a quarter of the way round.
TEST_F(OverSeams, CurvesAreAsTheyAreElsewhere) {
    for (const auto& shape : shapes) {
        double lost = 0, length = 0;
        for (const double at : {0.25, 0., 1.}) {
            SCOPED_TRACE(testing::Message() << shape.name << " at " << at);
            Dag_node* const node = show(shape.make());
            const double whole = areaOf(node);
            zq_spline* window = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1);
            const double corners[][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}, {-1, -1}};
            for (int i = 0; i < 5; ++i) {
                const auto [u, v] = uv(node, at + 0.1 * corners[i][0], 0.5 + 0.1 * corners[i][1]);
                window->cv(i)[0] = u, window->cv(i)[1] = v;
            }
            const MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, window);
            const auto drawn = MO_cos_build_3d_curve(curve, 1e-5, {});
            ASSERT_TRUE(drawn);
            const double itsLength = zq_len_crv(drawn.get(), 1e-5);
            for (const double t : {0.2, 0.8, 2.2, 2.8}) {  // on both sides of the seam
                const auto piece = MO_cos_piece_3d_at_param(curve, t, true, nullptr);
                const auto frame = MO_cos_frame_at(curve, t);
                ASSERT_TRUE(piece && frame) << t;
                double nearest[3], own;
                ASSERT_TRUE(zq_cls_pt_bs(piece.get(), frame->origin.data(), &own));
                zq_eval_bs_0(own, piece.get(), nearest);
                EXPECT_NEAR(distance(Point(nearest), frame->origin), 0, 5e-3) << t;
            }
            const auto pick = uv(node, at == 1 ? 0.97 : at + 0.03, 0.52);
            ASSERT_TRUE(mo_trim_node_with_picks(node, TrimSide::Discard, {&pick, 1}));
            const double itsLoss = whole - areaOf(node);
            if (at == 0.25) lost = itsLoss, length = itsLength;
            EXPECT_GT(itsLoss, 0.1);
            EXPECT_NEAR(itsLoss, lost, 1e-3);
            EXPECT_NEAR(itsLength, length, 1e-3);
        }
    }
}

/// One beside the seam, and one that goes over it.
TEST_F(OverSeams, OffsetsStayWhole) {
    for (const double lean : {0., 0.15}) {
        Dag_node* const tube = show(zq_srf_cyl(kFoot, kTop, 2));
        MO_Curve_on_Surface* const line = drawLine(tube, uv(tube, 0.02, 0.2), uv(tube, 0.02 + lean, 0.8));
        for (const double by : {0.5, -0.5}) {
            auto made = std::make_unique<Offset>();
            made->curves = {MoContact(DagNodeInstance(tube), line)};
            made->distance = by;
            const Offset& offset = install(std::move(made));
            double length = 0;
            for (const auto& part : offset.curves[0].onSurface) length += MO_cos_length(part);
            EXPECT_NEAR(length, MO_cos_length(line), 0.05) << lean << " by " << by;
        }
    }
}

/// An edit of the shape keeps it closed. Who moves a single vertex of the seam opens it, until that is undone.
TEST_F(OverSeams, StayClosedUntilSomebodyOpensThem) {
    for (const auto& shape : shapes) {
        SCOPED_TRACE(shape.name);
        Dag_node* const node = show(shape.make());
        const auto gap = [=] {
            double widest = 0;
            for (double t = 0; t <= 1; t += 0.05) {
                const auto [u, v] = uv(node, 0, t);
                const double other = DAG_get_zq_surface(node)->u.end();
                widest = std::max(widest,
                                  distance(Point(at(node, u, v).data()), Point(at(node, other, v).data())));
            }
            return widest;
        };
        auto made = std::make_unique<ShapeEditor>();
        made->node = node;
        const auto [u, v] = uv(node, 0.125, 0.4);
        made->addPoint(u, v).position += qxLinear::Vector(3, 0, 0);
        install(std::move(made));
        EXPECT_NEAR(gap(), 0, 1e-6);
        EXPECT_EQ(DAG_get_zq_surface(node)->u.form, ZQ_FORM_CLOSED);
        const int middle = DAG_get_zq_surface(node)->v.cvCount() / 2;
        const double away[] = {20, 0, 0, 1};
        edit([&] { DAG_move_surface_cv(node, 0, middle, away); });
        EXPECT_GT(gap(), 1);
        EXPECT_EQ(DAG_get_zq_surface(node)->u.form, ZQ_FORM_OPEN);
        undo();
        EXPECT_EQ(DAG_get_zq_surface(node)->u.form, ZQ_FORM_CLOSED);
    }
}

}  // namespace

// Walls at a draft angle along lines where a sheet parts a body.
#include "commands/fillets/draft.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/boxes.h"
#include "nurbs/surfaces/surface_measure.h"
#include "united_bodies.h"

namespace {

using namespace scene_test;

class DraftedBodies : public UnitedBodies {
 protected:
    static constexpr double kLevel = 16;

    void gather(const std::vector<Dag_node*>& parts) {
        body = make("body");
        for (Dag_node* const part : parts) DAG_group_general(body, part, true, true);
    }
    /// Where the other one has met them at that level.
    static std::vector<MoContact> linesOn(const std::vector<Dag_node*>& sheets) {
        std::vector<MoContact> lines;
        for (Dag_node* const sheet : sheets)
            for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(sheet); its; its = its->next) {
                const MoContact line(DagNodeInstance(sheet), its);
                const zq_mmbox& box = *zq_box(line.xyzCurve(true));
                if (std::abs(box.min[2] - kLevel) + std::abs(box.max[2] - kLevel) < 0.01)
                    lines.push_back(line);
            }
        return lines;
    }
    static double areaOf(const Draft& draft) {
        double area = 0;
        for (Dag_node* const wall : draft.walls) {
            const ZqOwned<zq_surface> shape = MO_copy_world_surface(wall);
            area += zq_mp_area_fac(ZqOwnedFaces(zq_face_srf(shape.get())).get(), 1e-6);
        }
        return area;
    }

    Dag_node* body = nullptr;
};

/// All of them, however each wall was drawn, and in which order its line was picked.
TEST_F(DraftedBodies, HaveWallsThatLeanOffThem) {
    // `turn`: by how much a ring is longer at half of a distance off it, over that distance.
    struct Case {
        const char* name;
        std::function<std::vector<Dag_node*>()> draw;
        double length, turn;
    };
    const Case cases[] = {
        {"a box",
         [&] {
             return childrenOf(draw(Box{{0, 0, 0}, {100, 60, 40}}));
         },
         320, 4},
        {"a wedge",
         [&] {
             prism({{0, 0, 0}, {120, 0, 0}, {0, 50, 0}}, 40);
             return faces;
         },
         300, 7.5},
        {"an angle",
         [&] {
             prism({{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}}, 40);
             return faces;
         },
         360, 4},
        {"a plate with a bore",
         [&] {
             const Box plate{{0, 0, 0}, {100, 60, 40}};
             const double from[] = {50, 30, -5}, to[] = {50, 30, 45};
             Dag_node *const whole = draw(plate), *const bore = draw(zq_srf_cyl(from, to, 12));
             meet(bore, whole);
             cut(whole, [](const Point& at) { return std::hypot(at[0] - 50, at[1] - 30) - 12; });
             cut(bore, plate, false);
             return std::vector{whole, bore};
         },
         320 + 24 * M_PI, 4 - M_PI}};
    for (const Case& its : cases)
        for (const bool isOnSheet : {false, true})
            for (const int order : {0, 1, 2}) {
                SCOPED_TRACE(std::string(its.name) + (isOnSheet ? ", on the sheet, " : ", on the walls, ") +
                             std::to_string(order));
                gather(its.draw());
                const std::vector<Dag_node*> sheets = faces;
                for (size_t i = order; order > 0 && i < sheets.size(); i += 2)
                    mo_srf_node_reverse_dir(sheets[i], UvChange::ReverseU);
                MSG_send_update();
                Dag_node* const level = sheet({-50, -50, kLevel}, {250, 0, 0}, {0, 250, 0});
                meet(body, level);
                std::vector<MoContact> lines = linesOn(isOnSheet ? std::vector{level} : sheets);
                // Neighbours don't follow each other.
                if (order > 0)
                    std::ranges::stable_partition(
                        lines, [&, i = order](const MoContact&) mutable { return ++i % 2 == 0; });

                auto made = std::make_unique<Draft>();
                made->curves.assign(lines.begin(), lines.end());
                made->angle.add(0, 30), made->height.add(0, 10);
                const Draft& draft = install(std::move(made));
                const double area = 10 * (its.length + 5 * its.turn);
                EXPECT_NEAR(areaOf(draft), area, 1e-4 * area);
                edit([&] { moveTo(body, {20, 10, 5}); });
                EXPECT_NEAR(areaOf(draft), area, 1e-4 * area) << "moved";
                edit(
                    [&] { mo_srf_node_reverse_dir(lines[0].node(), UvChange::ReverseU), MSG_send_update(); });
                EXPECT_NEAR(areaOf(draft), area, 1e-4 * area) << "turned round";
                EXPECT_EQ(draft.command()->status, 0);
                TearDown(), SetUp();
                faces.clear();
            }
}

}  // namespace

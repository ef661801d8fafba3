// What readers of other programs' files need: loose pieces put in order, and nodes gathered.
#include "files/translation/imported.h"

#include <random>

#include "../nurbs/face_fixtures.h"
#include "fixture.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "scene/flags.h"
#include "shapes/chains/pieces.h"

namespace {

using namespace iges_tests;

TEST(LoosePieces, BecomeAChain) {
    constexpr int kSides = 7;
    std::vector<zq_spline*> sides;
    for (int i = 0; i < kSides; ++i) {
        const auto corner = [](int k) { return std::array{std::cos(0.9 * k), std::sin(0.9 * k)}; };
        const auto from = corner(i), to = corner((i + 1) % kSides);
        sides.push_back(i % 2 ? zq_bs_line_2pt(to.data(), from.data(), 2)
                              : zq_bs_line_2pt(from.data(), to.data(), 2));
    }
    std::shuffle(sides.begin() + 1, sides.end(), std::mt19937(3));
    ZqOwned<zq_curve> curve(zq_bld_crv(2));
    for (zq_spline* side : sides) zq_crv_app_bs(curve.get(), side);
    DT_chainCurvePieces(curve.get(), false, 0);
    EXPECT_EQ(curve->pieces, kSides);
    double end[5], start[5];
    zq_for_ring(curve->first, [&](const zq_spline* piece) {
        zq_set_pt_soe_bs(piece, 1, end);
        zq_set_pt_soe_bs(piece->next, 0, start);
        EXPECT_EQ(start[0], end[0]);
    });
    EXPECT_FALSE(DT_loopHasNoArea(curve.get()));
    DT_chainCurvePieces(curve.get(), true, 1e-6);
    EXPECT_EQ(curve->pieces, 1);

    const ZqOwned<zq_curve> flat(makeLoop({{0, 0}, {5, 0}, {2, 0}}));
    EXPECT_TRUE(DT_loopHasNoArea(flat.get()));
}

class Imported : public IgesScene {};

TEST_F(Imported, NodesAreGathered) {
    add(DAG_new_node("old"));
    EXPECT_EQ(DT_groupImportedNodes("file"), nullptr) << "nothing came";
    Dag_node* second = add(DAG_new_node("second"));
    Dag_node* first = add(DAG_new_node("first"));
    for (Dag_node* node : {first, second}) DAG_set_xflag_8000(node, true);
    Dag_node* group = DT_groupImportedNodes("file");
    ASSERT_NE(group, nullptr);
    EXPECT_EQ(children(group), "first second");
    EXPECT_STREQ(DAG_get_name(DAG_get_next(group)), "old");
    EXPECT_FALSE(DAG_get_xflag_8000(first));
}

}  // namespace

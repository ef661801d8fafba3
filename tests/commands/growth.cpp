// What one more step costs where there are many things already. Times tell little on a busy machine: what steps record is counted.
#include "base/undo.h"
#include "commands/surfaces/project.h"
#include "geometry/trims/stages.h"
#include "patchwork_sheet.h"

namespace {

using namespace scene_test;

/// Nobody who drew one of the others has to do so again.
TEST_F(PatchworkTrims, AHoleMoreConcernsNoOther) {
    constexpr int kSide = 8;
    Dag_node* const panel = sheet({0, 0, 0}, {kSide, 0, 0}, {0, kSide, 0});
    std::vector<size_t> bytes;
    for (int i = 0; i < kSide * kSide; ++i) {
        const double x = i % kSide + 0.5, y = i / kSide + 0.5;
        const size_t before = qxUndo::getInstalledManager()->bytesUsed();
        edit([&] {
            const double centre[] = {x, y, 5}, up[] = {0, 0, 1};
            auto made = std::make_unique<Project>();
            made->curves = {on(add(zq_bs_cir_CrN(centre, 0.3, up)))};
            made->surface = panel;
            install(std::move(made));
            const std::pair pick(x / kSide, y / kSide);
            ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&pick, 1}));
            MSG_send_update();
        });
        bytes.push_back(qxUndo::getInstalledManager()->bytesUsed() - before);
    }
    EXPECT_NEAR(areaOf(panel), kSide * kSide * (1 - 0.09 * M_PI), 1e-2);
    EXPECT_LT(bytes.back(), 2 * bytes[kSide]);
}

}  // namespace

// Halves of symmetric products: one is drawn, and the other is its mirror image, the same surfaces at another place.
#include "application/change.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/revolve.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/copies/instances.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class MirroredHalves : public WithCommands {
 protected:
    /// Another instance of the node, across the plane of x and z. What both show lies below them.
    static Dag_node* mirror(Dag_node* half) {
        Dag_node* const image = DAG_instance_node(half, true);
        DagTransform place = DAG_transform_get(image);
        place.scale[1] = -1;
        DAG_transform_set(image, place);
        MSG_send_dag_modified(image);
        return image;
    }
};

/// Both sides of the fillet are one surface, which ends at one line.
TEST_F(MirroredHalves, AreRoundedAlongTheirRidge) {
    constexpr double kLength = 100, kWidth = 50;
    Dag_node *const drawn = sheet({0, 0, 0}, {kLength, 0, 0}, {0, kWidth, -kWidth}),
                    *const image = mirror(drawn), *const half = DAG_get_first_child(image);
    auto made = std::make_unique<FilletSrf>();
    made->first.emplace_back(DagNodeInstance(std::array{drawn, half}));
    made->second.emplace_back(DagNodeInstance(std::array{image, half}));
    made->isFirstFlipped = made->isSecondFlipped = true;
    made->settings.radius = 10, made->settings.trim = EndTrim::Surfaces;
    FilletSrf& fillet = install(std::move(made));
    for (const double radius : {10., 20., 5.}) {
        FilletSettings settings = fillet.settings;
        settings.radius = radius;
        change(&fillet, &FilletSrf::settings, settings);
        MSG_send_update();
        EXPECT_EQ(fillet.command()->status, 0) << radius;
        const double left = kWidth * std::sqrt(2) - radius;
        EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(half), 1e-4), kLength * left, 0.1) << radius;
    }
}

/// What a command doesn't make for a while is missing on both sides, and comes back on both.
TEST_F(MirroredHalves, HaveAllSurfacesAgain) {
    auto made = std::make_unique<Revolve>();
    made->profiles.emplace_back(on(line({{{10, 50, 0}}, {{10, 50, 20}}})));
    made->pieces = 3;
    Revolve& pipe = install(std::move(made));
    for (Dag_node* piece : pipe.surfaces()) mirror(piece);
    const std::vector<Dag_node*> pieces = pipe.surfaces();
    ASSERT_EQ(pieces.size(), 3u);
    for (const int count : {1, 3}) {
        change(&pipe, &Revolve::pieces, count);
        MSG_send_update();
    }
    EXPECT_EQ(pipe.surfaces(), pieces);
}

}  // namespace

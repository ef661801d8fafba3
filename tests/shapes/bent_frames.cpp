// Frames with mitres on a panel that bends.
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

constexpr double kWidth = 80, kDepth = 50;  ///< half of what the frame lies round

/// On a cylinder along y: `along` a side of the frame from -1 to 1, up to its mitres.
Point placeAt(int side, double along, double outside, double height) {
    constexpr double kRadius = 300;
    const double x = kWidth + outside, y = kDepth + outside;
    const double across = side % 2 == 0 ? x : -along * x, aside = side % 2 == 0 ? along * y : y;
    const double sign = side < 2 ? 1 : -1, angle = sign * across / kRadius;
    return {(kRadius + height) * std::sin(angle), sign * aside,
            (kRadius + height) * std::cos(angle) - kRadius};
}

ZqOwned<zq_spline> drawn(const std::function<Point(double)>& at) {
    nurbs::FittedFunction curve;
    curve.degree = 5;
    curve.value = [&](double t, double* place) {
        std::copy_n(at(t).data(), 3, place);
        return true;
    };
    return ZqOwned<zq_spline>(nurbs::asSpline(std::move(*nurbs::fitFunction(curve, 1e-5))));
}

/// The section stands on the panel, whether it is drawn in the mitres or only halfway between them.
TEST(BentFrames, CarryTheirSectionFromMitreToMitre) {
    struct Section {
        const char* name;
        std::function<Point(double)> at;  ///< outside, height
    };
    const Section sections[] = {
        {"a lip", [](double t) { return Point(14 * t, 32 * t * (1 - t), 0); }},
        {"a cove", [](double t) { return Point(10 * t * t, 10 * (1 - t) * (1 - t), 0); }}};
    for (const Section& section : sections)
        for (const double station : {-1., 0.}) {
            const auto at = [&](int side, double along, double t) {
                const Point its = section.at(t);
                return placeAt(side, along, its[0], its[1]);
            };
            Curves curves;
            for (int side = 0; side < 4; ++side) {
                for (const double rim : {0., 1.})
                    curves.push_back(drawn([&](double t) { return at(side, 2 * t - 1, rim); }));
                curves.push_back(drawn([&](double t) { return at(side, station, t); }));
            }
            std::vector<nurbs::SurfaceSearch> faces;
            const std::vector<NetworkFace> made = facesBetween(curves);
            for (const NetworkFace& face : made) faces.emplace_back(face.surface.get());
            double most = 0;
            for (int side = 0; side < 4; ++side)
                for (const double along : {-0.95, -0.5, 0., 0.3, 0.8})
                    for (const double t : {0.2, 0.5, 0.7}) {
                        double nearest = HUGE_VAL;
                        nurbs::SurfacePoint found;
                        for (const nurbs::SurfaceSearch& face : faces)
                            if (face.closest(at(side, along, t).data(), found, nearest))
                                nearest = found.distance;
                        most = std::max(most, nearest);
                    }
            EXPECT_LT(most, 0.1) << section.name << (station == 0 ? " between mitres" : " in mitres");
        }
}

}  // namespace

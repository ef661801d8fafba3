// Frames with mitres on a panel that bends.
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

constexpr double kWidth = 80, kDepth = 50;  ///< half of what the frame lies round

/// Along y.
Point onCylinder(double across, double along, double height) {
    constexpr double kRadius = 300;
    const double angle = across / kRadius;
    return {(kRadius + height) * std::sin(angle), along, (kRadius + height) * std::cos(angle) - kRadius};
}
/// `along` a side of the frame from -1 to 1, up to its mitres.
Point placeAt(int side, double along, double outside, double height) {
    const double x = kWidth + outside, y = kDepth + outside;
    const double across = side % 2 == 0 ? x : -along * x, aside = side % 2 == 0 ? along * y : y;
    const double sign = side < 2 ? 1 : -1;
    return onCylinder(sign * across, sign * aside, height);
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

/// Between sections in mitres each of their lines has its walls, whatever the angles at which these meet.
TEST(BentFrames, HaveAllWallsBetweenMitres) {
    using Corners = std::vector<std::array<double, 2>>;
    const Corners hexagon{{-80, 0}, {-40, -70}, {40, -70}, {80, 0}, {40, 70}, {-40, 70}},
        gable{{-100, -70}, {100, -70}, {100, 35}, {0, 115}, {-100, 35}};
    for (const Corners& inner : {hexagon, gable}) {
        const std::array<double, 2> section[] = {{1, 0}, {1, 11}, {1.2, 11}, {1.2, 0}};  // share, height
        Curves curves;
        const auto draw = [&](size_t corner, size_t on, size_t from, size_t to) {
            curves.push_back(drawn([&](double t) {
                const auto &a = inner[corner], &b = inner[(corner + on) % inner.size()];
                const double share = std::lerp(section[from][0], section[to][0], t);
                return onCylinder(share * std::lerp(a[0], b[0], t), share * std::lerp(a[1], b[1], t),
                                  std::lerp(section[from][1], section[to][1], t));
            }));
        };
        for (size_t corner = 0; corner < inner.size(); ++corner)
            for (size_t k = 0; k < std::size(section); ++k) {
                draw(corner, 1, k, k);
                if (k > 0) draw(corner, 0, k - 1, k);
            }
        EXPECT_EQ(facesBetween(curves).size(), 3 * inner.size());
    }
}

/// Both rims lie on the panel: no lid spans these, whether the crest between them is drawn or not.
TEST(BentFrames, LieOnceOnTheirPanel) {
    for (const double bend : {0., 1. / 600})
        for (const bool hasCrest : {false, true})
            for (const double radius : {0., 50.}) {
                const double width = kWidth - radius, depth = kDepth - radius;
                const auto onPanel = [&](Point place, double height) {
                    place[2] = height - bend * place[0] * place[0];
                    return place;
                };
                Curves curves;
                const auto draw = [&](const std::function<Point(double)>& at) {
                    curves.push_back(drawn(at));
                };
                for (int corner = 0; corner < 4; ++corner) {
                    const double x = corner == 0 || corner == 3 ? width : -width,
                                 y = corner < 2 ? depth : -depth, nextX = corner % 2 == 0 ? -x : x,
                                 nextY = corner % 2 == 0 ? y : -y;
                    const auto at = [&](double turn, double outside) {
                        const double angle = (corner + turn) * M_PI / 2, reach = radius + outside;
                        return radius > 0
                                   ? Point(x + reach * std::cos(angle), y + reach * std::sin(angle), 0)
                                   : Point(x + std::copysign(outside, x), y + std::copysign(outside, y), 0);
                    };
                    for (const double outside : {0., 6., 12.}) {
                        if (outside == 6 && !hasCrest) continue;
                        const double height = outside == 6 ? 6 : 0;
                        if (radius > 0) draw([&](double t) { return onPanel(at(t, outside), height); });
                        const Point end = at(1, outside), way(nextX - x, nextY - y, 0);
                        const double longer = radius > 0 ? 1 : 1 + 2 * outside / std::hypot(way[0], way[1]);
                        if (std::hypot(way[0], way[1]) > 0)
                            draw([&](double t) {
                                return onPanel(
                                    Point(end[0] + t * longer * way[0], end[1] + t * longer * way[1], 0),
                                    height);
                            });
                    }
                    for (const double half : {0., 1.})
                        draw([&](double t) {
                            const double angle = M_PI / 2 * (half + t);
                            return onPanel(at(0.5, 6 - 6 * std::cos(angle)), 6 * std::sin(angle));
                        });
                }
                const std::vector<NetworkFace> faces = facesBetween(curves);
                EXPECT_GE(faces.size(), 4);
                for (const NetworkFace& face : faces) {
                    double highest = -HUGE_VAL;
                    for (const double u : {0.3, 0.5, 0.7})
                        for (const double v : {0.3, 0.5, 0.7}) {
                            const zq_surface& s = *face.surface;
                            const Point place = nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), u),
                                                               std::lerp(s.v.start(), s.v.end(), v));
                            highest = std::max(highest, place[2] + bend * place[0] * place[0]);
                        }
                    EXPECT_GT(highest, 2)
                        << "bend " << bend << ", crest " << hasCrest << ", radius " << radius;
                }
            }
}

}  // namespace

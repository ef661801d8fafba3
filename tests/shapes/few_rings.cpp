// Bodies drawn by their outlines and some profiles, without a ring wherever these go on from a line into an arc.
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/transform.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

// Faces are made from lines drawn along the profile and a ring at its outer end, with no ring
// where a line goes over into an arc. Points on the faces are then measured against a section of
// the profile, which they leave if a round begins in the wrong place.
TEST(FewRings, ProfilesTellWhereRoundsBegin) {
    // kHalfway is the sine and cosine of 45 degrees and gives the middle point of each arc. The
    // hat's upper round of radius 14 turns about (-14, 26), so halfway it passes (-14 + 9.9, 26 +
    // 9.9) = (-4.1, 35.9), which is what the terms with 1 - kHalfway come to.
    constexpr double kHalfway = M_SQRT1_2, kRound = 14, kFoot = 5, kTray = 7.5;
    const Profile hat{
        {{-60, 40}, {-kRound, 40}},
        {{-kRound, 40}, {-kRound * (1 - kHalfway), 40 - kRound * (1 - kHalfway)}, {0, 40 - kRound}},
        {{0, 40 - kRound}, {0, kFoot}},
        {{0, kFoot}, {kFoot * (1 - kHalfway), kFoot * (1 - kHalfway)}, {kFoot, 0}},
        {{kFoot, 0}, {20, 0}}},
        tray{{{-kTray, 0}, {-kTray * (1 - kHalfway), kTray * (1 - kHalfway)}, {0, kTray}},
             {{0, kTray}, {0, 60}}};
    struct Case {
        const char* name;
        Outline outline;
        // Has to be a reference: the loop tells the tray from the hats by the address of its
        // profile, and a copy would never match &tray.
        const Profile& profile;
        double stretch = 1;
        bool isHalf = false;
    };
    for (const auto& [name, outline, profile, stretch, isHalf] : {Case{"round hat", {60, 60, 60}, hat},
                                                                  {"oval hat", {60, 60, 60}, hat, 1.5},
                                                                  {"half a hat", {60, 60, 60}, hat, 1, true},
                                                                  {"tray", {60, 60, 8}, tray}}) {
        SCOPED_TRACE(name);
        Curves curves = outline.ring(profile.back().back()[0], profile.back().back()[1]);
        if (isHalf) curves.resize(2);
        // The tray's profile begins on the floor at -7.5, so a second ring there has to bound the
        // floor.
        if (&profile == &tray) std::ranges::move(outline.ring(-kTray, 0), std::back_inserter(curves));
        for (int line = 0; line < (isHalf ? 3 : 4); ++line)
            std::ranges::move(drawn(profile,
                                    [&](double outside, double z) {
                                        return outline.at(line % 4, &profile == &tray ? 0.5 : 0, outside, z);
                                    }),
                              std::back_inserter(curves));
        double stretched[4][4] = {{stretch, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
        // Rings and lines are stretched together once they are drawn, so they still meet.
        for (const auto& curve : curves) zq_transform(curve.get(), stretched);

        // Lays the profile into the plane y = 0 with outside as x, so that a point from anywhere
        // round the body can be measured against this one section.
        const Curves section = drawn(profile, [](double outside, double z) { return Point(outside, 0, z); });
        double most = 0, widest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            // Takes the stretch back first: with 1.5, a point at x = 120 counts as x = 80.
            // Distances are therefore those of the unstretched body.
            const double outside = outline.outside({p[0] / stretch, p[1], p[2]});
            const Point place(outside, 0, p[2]);
            // The hats pass here too, but that far inside they are 38 to 40 high, so the distance
            // to their section is the smaller one and wins below.
            double off = outside < -kTray ? std::abs(p[2]) : HUGE_VAL;  // the tray's floor
            for (const auto& piece : section)
                if (nurbs::CurvePoint found; nurbs::CurveSearch(piece.get()).closest(place.data(), found))
                    off = std::min(off, found.distance);
            most = std::max(most, off), widest = std::max(widest, outside);
        });
        EXPECT_LT(most, 0.1);
        // Faces that end too early would still lie on the profile and pass the check above. So the
        // widest point must also reach the outer ring, at 20 for the hats and 0 for the tray.
        EXPECT_NEAR(widest, profile.back().back()[0], 0.01);
    }
}

/// Rings go round on the panel, however many profiles tell of them: on all of its sides they are as far from the outlines.
TEST(FewRings, LieOnBentPanels) {
    constexpr double kHalfway = M_SQRT1_2;
    const Profile hat{{{-5, 45}, {-5 + 5 * kHalfway, 40 + 5 * kHalfway}, {0, 40}},
                      {{0, 40}, {0, 5}},
                      {{0, 5}, {5 - 5 * kHalfway, 5 - 5 * kHalfway}, {5, 0}},
                      {{5, 0}, {20, 0}}},
        sink{{{-3, 0}, {-3 + 3 * kHalfway, 3 - 3 * kHalfway}, {0, 3}},
             {{0, 3}, {0, 12}},
             {{0, 12}, {3 - 3 * kHalfway, 12 + 3 * kHalfway}, {3, 15}},
             {{3, 15}, {13, 15}}};
    struct Case {
        const char* name;
        const Profile& profile;
        Outline outline;
        double radius, aside;  ///< of the panel, and how far from its crest
        std::vector<double> lines;
    };
    const std::vector<double> corners{0.5}, middles{0}, both{0, 0.5};
    for (const auto& [name, profile, outline, radius, aside, lines] :
         {Case{"hat, lines at its corners", hat, {80, 60, 15}, 800, 0, corners},
          {"sink, lines at its corners", sink, {75, 60, 20}, 300, -60, corners},
          {"sink, lines at its sides", sink, {75, 60, 20}, 300, -60, middles},
          {"sink, lines at both", sink, {75, 60, 20}, 300, -60, both},
          {"round sink", sink, {60, 60, 60}, 300, 0, corners}}) {
        // Rolls the flat drawing onto a cylinder along y whose crest is at z = 0. x + aside
        // becomes arc length and z goes out along the normal: with radius 300 and aside -60, (0,
        // 0, 15) has the angle -0.2 and lands at about (-62.6, 0, 8.7).
        const auto onPanel = [&, radius = radius, aside = aside](const Point& place) {
            const double angle = (place[0] + aside) / radius, far = radius + place[2];
            return Point(far * std::sin(angle), place[1], far * std::cos(angle) - radius);
        };
        // A line of 0 stands for a side: its station is slid along the side to the middle, where y
        // is 0 for even corners and x is 0 for odd ones.
        const auto stationAt = [&, outline = outline](int corner, double line, double outside, double z) {
            const Point place = outline.at(corner, line, outside, z);
            if (line != 0) return place;
            return corner % 2 == 0 ? Point(place[0], 0, z) : Point(0, place[1], z);
        };
        Curves flat = outline.ring(profile.front().front()[0], profile.front().front()[1]);
        std::ranges::move(outline.ring(profile.back().back()[0], profile.back().back()[1]),
                          std::back_inserter(flat));
        for (const double line : lines)
            for (int corner = 0; corner < 4; ++corner)
                std::ranges::move(drawn(profile,
                                        [&, line = line](double outside, double z) {
                                            return stationAt(corner, line, outside, z);
                                        }),
                                  std::back_inserter(flat));
        Curves curves;
        // Bends the flat curves by fitting new ones through onPanel. The function refers to the
        // loop's curve, so it has to be fitted before the next round.
        for (const auto& its : flat) {
            nurbs::FittedFunction bent;
            bent.degree = 5;
            bent.value = [&](double t, double* place) {
                const double at = std::lerp(its->start(), its->end(), t);
                std::copy_n(onPanel(nurbs::pointAt(*its, at)).data(), 3, place);
                return true;
            };
            curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(bent, 1e-5))));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        std::vector<nurbs::SurfaceSearch> searches;
        for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
        double most = 0;
        for (int corner = 0; corner < 2; ++corner)
            for (const double quarters : {0., 0.25})
                for (size_t i = 1; i < profile.size(); ++i) {
                    // Where one piece of the profile ends and the next begins there should be a
                    // ring, though none was drawn. For the sink these are (0, 3), (0, 12) and (3,
                    // 15).
                    const auto& [outside, z] = profile[i].front();
                    const Point place = onPanel(outline.at(corner, quarters, outside, z));
                    double least = HUGE_VAL;
                    // The least distance so far is handed on as a limit, so a later face counts if
                    // it is nearer.
                    for (const nurbs::SurfaceSearch& its : searches)
                        if (nurbs::SurfacePoint found; its.closest(place.data(), found, least))
                            least = found.distance;
                    most = std::max(most, least);
                }
        EXPECT_LT(most, 0.2) << name;
    }
}

/// On a bent panel arcs that meet there are fitted, and don't tell exactly where a ring bends. Yet it goes round all corners.
TEST(FewRings, GoRoundInnerCornersOnBentPanels) {
    constexpr double kPanel = 1200, kRound = 8, kHigh = 20, kBrim = 28;
    struct Corner {
        double x, y, radius;  ///< of its middle
        int start;            ///< in quarters of a turn
        bool isInner = false;
    };
    // An L-shaped outline, gone round counterclockwise. The brim of 28 still leaves the inner
    // corner a radius of 30 - 28 = 2.
    const Corner corners[] = {{75, -30, 15, 3}, {75, -15, 15, 0}, {30, 30, 30, 3, true},
                              {-15, 30, 15, 0}, {-75, 30, 15, 1}, {-75, -30, 15, 2}};
    constexpr size_t kCount = std::size(corners);
    using Place = std::array<double, 2>;
    // Inner corners turn backwards and shrink outwards, so that share runs on along the outline.
    // Corner 2 goes from (30, 0) to (0, 30), where corner 3 begins.
    const auto at = [&](size_t corner, double share, double outside) {
        const auto& [x, y, radius, start, isInner] = corners[corner % kCount];
        const double angle = (start + (isInner ? -share : share)) * M_PI / 2,
                     far = isInner ? radius - outside : radius + outside;
        return Place{x + far * std::cos(angle), y + far * std::sin(angle)};
    };
    // The panel is a sphere with its crest at the origin, and distances from there are kept as arc
    // length. It divides by length, so no place may lie at the origin; the nearest one drawn is
    // about 4.4 away, on the inner corner at -kRound.
    const auto onPanel = [](const Place& place, double height) {
        const double length = std::hypot(place[0], place[1]), angle = length / kPanel,
                     share = (kPanel + height) * std::sin(angle) / length;
        return Point(share * place[0], share * place[1], (kPanel + height) * std::cos(angle) - kPanel);
    };
    Curves curves;
    const auto draw = [&](const std::function<Point(double)>& placeAt) {
        nurbs::FittedFunction curve;
        curve.degree = 5;
        curve.value = [&](double t, double* place) {
            std::copy_n(placeAt(t).data(), 3, place);
            return true;
        };
        curves.emplace_back(nurbs::asSpline(std::move(*nurbs::fitFunction(curve, 1e-5))));
    };
    const auto quarter = [](double x, double z, double from, double t) {
        const double angle = (from + t) * M_PI / 2;
        return Place{x + kRound * std::cos(angle), z + kRound * std::sin(angle)};
    };
    // The pieces join end to end: (-8, 0) to (0, 8), up to (0, 12), round to (8, 20) and out to
    // (28, 20). The second arc runs clockwise, hence -t.
    const std::function<Place(double)> section[] = {
        [&](double t) { return quarter(-kRound, kRound, 3, t); },
        [](double t) {
            return Place{0, std::lerp(kRound, kHigh - kRound, t)};
        },
        [&](double t) { return quarter(kRound, kHigh - kRound, 2, -t); },
        [](double t) {
            return Place{std::lerp(kRound, kBrim, t), kHigh};
        }};
    for (size_t i = 0; i < kCount; ++i) {
        const auto besideAt = [&](double t, double outside) {
            const Place from = at(i, 1, outside), to = at(i + 1, 0, outside);
            return Place{std::lerp(from[0], to[0], t), std::lerp(from[1], to[1], t)};
        };
        const Place from = besideAt(0, 0), to = besideAt(1, 0);
        // Corners 2 and 3 touch, so there is no side between them, and a curve there would have no
        // length.
        const bool isSide = std::hypot(to[0] - from[0], to[1] - from[1]) > 1e-6;
        for (const auto& [outside, height] : {Place{-kRound, 0}, Place{kBrim, kHigh}}) {
            draw([&](double t) { return onPanel(at(i, t, outside), height); });
            if (isSide) draw([&](double t) { return onPanel(besideAt(t, outside), height); });
        }
        for (const auto& piece : section)
            if (isSide)
                draw([&](double t) {
                    const auto [outside, height] = piece(t);
                    return onPanel(besideAt(0.5, outside), height);
                });
    }
    const std::vector<NetworkFace> faces = facesBetween(curves);
    double most = 0;
    // The profile was drawn at the middles of the sides, so the middles of the corners are the
    // places farthest from what is known. They are tried halfway up the wall, at height 10, and
    // halfway out on the brim.
    for (size_t i = 0; i < kCount; ++i)
        for (const double outside : {0., kBrim / 2})
            most = std::max(most,
                            distanceTo(faces, onPanel(at(i, 0.5, outside), outside > 0 ? kHigh : kHigh / 2)));
    EXPECT_LT(most, 0.6);
}

}  // namespace

// Bodies drawn by their outlines and some profiles, without a ring wherever these go on from a line into an arc.
#include "nurbs/closest/closest.h"
#include "nurbs/transform.h"
#include "profiled_networks.h"

using namespace shapes_test;

namespace {

TEST(FewRings, ProfilesTellWhereRoundsBegin) {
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
        if (&profile == &tray) std::ranges::move(outline.ring(-kTray, 0), std::back_inserter(curves));
        for (int line = 0; line < (isHalf ? 3 : 4); ++line)
            std::ranges::move(drawn(profile,
                                    [&](double outside, double z) {
                                        return outline.at(line % 4, &profile == &tray ? 0.5 : 0, outside, z);
                                    }),
                              std::back_inserter(curves));
        double stretched[4][4] = {{stretch, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
        for (const auto& curve : curves) zq_transform(curve.get(), stretched);

        const Curves section = drawn(profile, [](double outside, double z) { return Point(outside, 0, z); });
        double most = 0, widest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = outline.outside({p[0] / stretch, p[1], p[2]});
            const Point place(outside, 0, p[2]);
            double off = outside < -kTray ? std::abs(p[2]) : HUGE_VAL;  // the tray's floor
            for (const auto& piece : section)
                if (nurbs::CurvePoint found; nurbs::CurveSearch(piece.get()).closest(place.data(), found))
                    off = std::min(off, found.distance);
            most = std::max(most, off), widest = std::max(widest, outside);
        });
        EXPECT_LT(most, 0.1);
        EXPECT_NEAR(widest, profile.back().back()[0], 0.01);
    }
}

}  // namespace

#include "shapes/patchworks/contact_lines.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"

namespace {

/// Round a post, from wherever it begins: whether places leap at the seam or run on beyond it, the lines end there.
TEST(ContactLines, EndAtSeams) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 50};
    const ZqOwned<zq_surface> post(zq_srf_cyl(foot, top, 10));
    const bool isRoundInV = post->v.form > ZQ_FORM_OPEN;
    const zq_surface::Direction &round = isRoundInV ? post->v : post->u, &up = isRoundInV ? post->u : post->v;
    const double period = round.end() - round.start();
    for (const bool leaps : {false, true})
        for (const bool isKnown : {false, true})
            for (const double start : {0., 0.3}) {
                ContactWay way;
                way.at = [&](double t) {
                    const double turn = leaps ? std::fmod(start + t, 1.) : start + t;
                    FacePlace place{0, {}};
                    place.uv[isRoundInV] = round.start() + turn * period;
                    place.uv[!isRoundInV] = std::lerp(up.start(), up.end(), 0.2 + 0.1 * t);
                    return place;
                };
                way.surface = [&](int) { return post.get(); };
                if (isKnown) way.passes.emplace();
                const ContactLines lines = MS_contact_lines(way);
                ASSERT_TRUE(lines.isWhole);
                ASSERT_EQ(lines.pieces.size(), start > 0 ? 2u : 1u) << leaps << isKnown;
                double last = 0;
                for (const FaceLine& piece : lines.pieces) {
                    EXPECT_NEAR(piece.line->start(), last, 1e-5);
                    last = piece.line->end();
                    for (int i = 0; i <= 10; ++i) {
                        const double t = std::lerp(piece.line->start(), piece.line->end(), i / 10.);
                        double uv[3], P[4], Q[4];
                        zq_eval_bs_0(t, piece.line.get(), uv);
                        EXPECT_GE(uv[isRoundInV], round.start() - 1e-6);
                        EXPECT_LE(uv[isRoundInV], round.end() + 1e-6);
                        const FacePlace there = *way.at(t);
                        double turn = there.uv[isRoundInV];
                        if (turn > round.end()) turn -= period;
                        zq_eval_srf_0(uv[0], uv[1], post.get(), P);
                        zq_eval_srf_0(isRoundInV ? there.uv[0] : turn, isRoundInV ? turn : there.uv[1],
                                      post.get(), Q);
                        EXPECT_LT(distance(qxLinear::Point(P), qxLinear::Point(Q)), 2e-3);
                    }
                }
                EXPECT_NEAR(last, 1, 1e-5);
            }
}

}  // namespace

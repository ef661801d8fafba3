// The parts that files are made of: numbers, lines of text, splines as powers.
#include <gtest/gtest.h>

#include <random>

#include "../nurbs/face_fixtures.h"
#include "files/translation/numbers.h"
#include "files/translation/power_basis.h"
#include "files/translation/text.h"
#include "files/translation/units.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"

namespace {

std::string number(double value, int digits = 12) {
    char text[kLongestNumber];
    return {text, DT_formatNumber(text, value, digits)};
}

TEST(IgesNumbers, AreShort) {
    const std::pair<double, const char*> cases[] = {
        {0, "0.0"},
        {-0.0, "0.0"},
        {1, "1.0"},
        {-5, "-5.0"},
        {0.5, "0.5"},
        {2.54, "2.54"},
        {1 / 3.0, "0.333333333333"},
        {-0.05, "-0.05"},
        {1.2345678e-10, "1.234568D-10"},
        {-1.2345678e-10, "-1.234568D-10"},
        {3e20, "3.000000000000D+20"},
        {1e-17, "1.000000000000D-17"},
        {1234567890123456, "1234567890123456.0"},
        {2.0000000000001, "2."},
        {0.0999999999999999999, "0.1"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(number(value), text);
    EXPECT_EQ(number(2.5, 6), "2.5");
    EXPECT_EQ(number(1 / 3.0, 99), "0.333333333333333");
    char text[kLongestNumber];
    EXPECT_EQ(std::string(text, DT_formatNumber(text, 1e20, 3, 'E')), "1.000E+20");
}

TEST(IgesNumbers, KeepTheirValue) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> digits(-10, 10), power(-15, 15);
    for (int i = 0; i < 100'000; ++i) {
        const double value = digits(random) * std::pow(10, power(random));
        std::string text = number(value);
        std::ranges::replace(text, 'D', 'E');
        ASSERT_LT(text.size(), 32);
        ASSERT_NEAR(std::stod(text), value, 0.51e-12 + 6e-16 * std::abs(value)) << text;
    }
}

TEST(Text, IsFoldedAtWords) {
    const struct {
        const char* text;
        int width, most;
        std::vector<std::string> lines;
        bool isWhole = true;
    } cases[] = {{"abc def ghi", 8, -1, {"abc def ", "ghi "}},
                 {"abc def ghi", 8, 1, {"abc def "}, false},
                 {"one\ntwo", 8, -1, {"one ", "two "}},
                 {"12345678901234567890", 8, -1, {"12345678", "90123456", "7890"}},
                 {"ab 12345678", 8, -1, {"ab      ", "12345678"}},
                 {"ab", 0, -1, {}},
                 {"ab", 8, 0, {}},
                 {"", 8, -1, {}}};
    for (const auto& c : cases) {
        std::vector<std::string> lines;
        EXPECT_EQ(
            DT_formatText(c.text, c.width, c.most, [&](std::string_view line) { lines.emplace_back(line); }),
            c.isWhole);
        EXPECT_EQ(lines, c.lines) << c.text;
    }
}

TEST(Units, HaveTheirLengths) {
    EXPECT_DOUBLE_EQ(DT_getRetrieveScaleFactor(1, 1), 1e-4);
    EXPECT_DOUBLE_EQ(DT_getStoreScaleFactor(1, 1), 1e4);
    for (const int inches : {0, 8, 11, -5}) EXPECT_DOUBLE_EQ(DT_getRetrieveScaleFactor(inches, 0.1F), 0.254);
    EXPECT_STREQ(DT_getUnitsName(4, false), "M");
    EXPECT_STREQ(DT_getUnitsName(0, true), "Inches");
}

// ---- Powers

/// Corners, an empty span and uneven knots.
ZqOwned<zq_spline> curveWithEverything() {
    ZqOwned<zq_spline> curve(zq_bld_bs(3, nullptr, nullptr, 0, 3, 6, 0, ZQ_FORM_OPEN));
    curve->knots = {0, 0, 0, 1, 1, 1, 1.5, 4, 4, 4, 4};
    curve->knots.resize(curve->knotCount(), 4);
    std::mt19937 random(2);
    for (double& value : curve->cvs) value = random() % 100 / 10.0;
    return curve;
}

TEST(Powers, AreTheSameCurve) {
    const ZqOwned<zq_spline> curve = curveWithEverything();
    for (const bool uniform : {false, true}) {
        DT_PowerCurve powers = DT_bsplineToPowerCurve(curve.get(), uniform);
        EXPECT_EQ(powers.breaks,
                  uniform ? std::vector<double>({0, 1, 2, 3}) : std::vector<double>({0, 1, 1.5, 4}));
        double end[3];
        zq_eval_bs_0(4, curve.get(), end);
        EXPECT_LT(zq_v_dist(powers.at(powers.pieces(), 0), end, 3), 1e-12)
            << "the point behind the last piece";
        if (uniform) powers.breaks = {0, 1, 1.5, 4}, DT_uniformSegmentsToLocal(powers);

        const ZqOwned<zq_spline> back(DT_powerToBsplineCurve(powers));
        ASSERT_TRUE(back);
        for (double t = 0; t < 4; t += 0.1) {
            double p[3], q[3], derivatives[12];
            zq_eval_bs_0(t, curve.get(), p);
            zq_eval_bs_0(t, back.get(), q);
            DT_evalPowerCurve(powers, t, derivatives);
            EXPECT_LT(zq_v_dist(p, q, 3), 1e-12);
            EXPECT_LT(zq_v_dist(p, derivatives, 3), 1e-12);
        }
    }
}

TEST(Powers, LoseKnotsThatTheShapeDoesNotNeed) {
    // t^3 in two pieces
    DT_PowerCurve cubic{3, {0, 1, 2}, std::vector<double>(24)};
    const double terms[2][4] = {{0, 0, 0, 1}, {1, 3, 3, 1}};
    for (int piece = 0; piece < 2; ++piece)
        for (int k = 0; k <= 3; ++k) cubic.at(piece, k)[0] = terms[piece][k];
    EXPECT_EQ(ZqOwned<zq_spline>(DT_powerToBsplineCurve(cubic))->cvCount(), 7);
    EXPECT_EQ(ZqOwned<zq_spline>(DT_powerToBsplineCurve(cubic, true))->cvCount(), 5);
    for (const int degree : {0, 33}) EXPECT_EQ(DT_powerToBsplineCurve({degree, {0, 1}, {}}), nullptr);
}

TEST(Powers, AreTheSameSurface) {
    const Surface sheet = makeSheet(6, 10, [](double x, double y) { return std::sin(x) * y; });
    for (const bool uniform : {false, true}) {
        DT_PowerSurface powers = DT_bsplineToPowerSurface(sheet.get(), uniform);  // its knots are 0, 1, 2 ...
        const ZqOwned<zq_surface> back(DT_powerToBsplineSurface(powers));
        ASSERT_TRUE(back);
        for (double u = 0; u < 3; u += 0.4)
            for (double v = 0; v < 3; v += 0.3) {
                double p[3], pu[3], pv[3], q[3], derivatives[48];
                zq_eval2_1(u, v, sheet.get(), p, pu, pv);
                zq_eval2_0(u, v, back.get(), q);
                DT_evalPowerSurface(powers, u, v, derivatives);
                EXPECT_LT(zq_v_dist(p, q, 3), 1e-12);
                EXPECT_LT(zq_v_dist(p, derivatives, 3), 1e-12);
                EXPECT_LT(zq_v_dist(pv, derivatives + 3, 3), 1e-11);
                EXPECT_LT(zq_v_dist(pu, derivatives + 12, 3), 1e-11);
            }
    }
}

}  // namespace

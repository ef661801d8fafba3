// Pairs of surfaces in general and in special positions, with the length of what they have in common.
#include <gtest/gtest.h>

#include <chrono>
#include <map>
#include <sstream>

#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/vectors.h"
#include "pairs.h"
#include "rounds.h"

using namespace shapes;

namespace {

struct Found {
    int status = 0, touches = 0;
    double length = 0, off = 0, seconds = 0;
    std::string text;
};

Found meet(const Shape& a, const Shape& b) {
    Found found;
    const auto start = std::chrono::steady_clock::now();
    const auto header = zq_bld_ssxh(a.surface.get(), b.surface.get(), kTolerance);
    found.status = zq_x_srf_srf_eps(header.get());
    found.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    std::ostringstream out;
    for (const zq_xseg& s : header->segments) {
        if (!s.space) continue;
        double domain[2], length = 0;
        Point last;
        zq_domain(s.space, domain);
        constexpr int kSteps = 400;
        for (int i = 0; i <= kSteps; ++i) {
            const double t = domain[0] + (domain[1] - domain[0]) * i / kSteps;
            Point p;
            zq_eval1_0(t, s.space, p.data());
            found.off = std::max({found.off, std::abs(a.heightOf(p)), std::abs(b.heightOf(p))});
            if (i > 0) length += distance(p, last);
            last = p;
        }
        found.length += length;
        const auto &p = s.points.front(), &q = s.points.back();
        out << "\n    " << length << " from " << p.uv1[0] << " " << p.uv1[1] << " | " << p.uv2[0] << " "
            << p.uv2[1] << " to " << q.uv1[0] << " " << q.uv1[1] << " | " << q.uv2[0] << " " << q.uv2[1]
            << (s.closed ? " closed" : "") << (s.tangent ? " tangent" : "");
    }
    for (const zq_xtouch& t : header->touches)
        out << "\n    touch at " << t.uv1[0] << " " << t.uv1[1] << " | " << t.uv2[0] << " " << t.uv2[1];
    found.touches = static_cast<int>(header->touches.size());
    found.text = out.str();
    return found;
}

TEST(SurfacePairs, AsTheirShapesSay) {
    struct Count {
        int all = 0, bad = 0;
        double seconds = 0, longest = 0;
    };
    std::map<std::string, Count> counts;
    std::map<std::string, int> shown;
    std::ostringstream failures;
    int wrong = 0;
    const char* only = std::getenv("ONLY");
    for (int round = 0; round < rounds(300); ++round) {
        if (only && std::atoi(only) != round) continue;
        const Pair pair = PairMaker(round).make();
        for (const bool isSwapped : {false, true}) {
            const Found found = isSwapped ? meet(pair.b, pair.a) : meet(pair.a, pair.b);
            const Answer& answer = pair.answer;
            const bool isRight =
                answer.coincident
                    ? found.status == ZQ_SECTION_COINCIDENT
                    : found.status == 0 && found.touches == answer.touches && found.off <= 2 * kTolerance &&
                          std::abs(found.length - answer.length) <= 0.01 * answer.length + 0.03;
            Count& count = counts[pair.name];
            ++count.all, count.bad += !isRight, wrong += !isRight;
            count.seconds += found.seconds, count.longest = std::max(count.longest, found.seconds);
            if (!isRight && shown[pair.name]++ < 2)
                failures << "\n  " << pair.name << (isSwapped ? ", swapped" : "") << ", round " << round
                         << ": status " << found.status << ", length " << found.length << " for "
                         << answer.length << ", off " << found.off << ", " << found.seconds << " s"
                         << found.text;
        }
    }
    std::ostringstream table;
    for (const auto& [name, c] : counts)
        table << "\n  " << c.bad << " of " << c.all << "  " << name << ", " << 1e3 * c.seconds / c.all
              << " ms, at most " << 1e3 * c.longest;
    EXPECT_EQ(wrong, 0) << table.str() << failures.str();
    if (std::getenv("TIMES")) std::printf("%s\n", table.str().c_str());
}

}  // namespace

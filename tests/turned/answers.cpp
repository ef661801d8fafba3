/*
 * Turns what an operation made into things that can be compared: points sampled along curves and
 * surfaces, numbers with a power of length, and a failing status. The add and take methods collect
 * these, then differenceTo measures one answer against another. It takes its own points back
 * through the inverse of its place and divides its numbers by the scale, but uses the other answer
 * as it stands, so that one must come from a place that leaves drawings as drawn.
 */
#include <algorithm>
#include <cmath>
#include <sstream>

#include "operations.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSurfaceExt.h"

namespace turned {

namespace {

constexpr int kSamples = 256;

// Projects the point on each segment and keeps the nearest. The last index pairs a point with
// itself, so a line of one point works too; an empty line gives infinity. From (0, 0, 0) to (10,
// 0, 0), the point (3, 4, 0) gets share 30 / 100 = 0.3 and distance 4.
double distanceToLine(const Point& point, const std::vector<Point>& line) {
    double least = HUGE_VAL;
    for (size_t i = 0; i < line.size(); ++i) {
        const Point &from = line[i], &to = line[std::min(i + 1, line.size() - 1)];
        double along = 0, length2 = 0;
        for (int c = 0; c < 3; ++c) {
            along += (point[c] - from[c]) * (to[c] - from[c]);
            length2 += (to[c] - from[c]) * (to[c] - from[c]);
        }
        const double share = length2 > 0 ? std::clamp(along / length2, 0., 1.) : 0;
        double distance2 = 0;
        for (int c = 0; c < 3; ++c) {
            const double off = std::lerp(from[c], to[c], share) - point[c];
            distance2 += off * off;
        }
        // std::min keeps its first argument when the second is NaN, so a point with NaN
        // coordinates stays infinitely far and gets noticed.
        least = std::min(least, distance2);
    }
    return std::sqrt(least);
}

/// The point of some lines that lies furthest from others, or one that is near enough. Lines mostly have the same number in both.
std::pair<double, Point> furthest(const std::vector<std::vector<Point>>& lines,
                                  const std::vector<std::vector<Point>>& others, double nearEnough) {
    std::pair<double, Point> worst{0, {}};
    // Every eighth point is tried, which still reaches the last of 257, as 256 is a multiple of 8.
    for (size_t k = 0; k < lines.size(); ++k)
        for (size_t i = 0; i < lines[k].size(); i += 8) {
            double least = HUGE_VAL;
            // Begins with the line of the same index and goes round the others until one is near
            // enough. With no others, the distance stays infinite.
            for (size_t other = 0; other < others.size() && !(least <= nearEnough); ++other)
                least = std::min(least, distanceToLine(lines[k][i], others[(k + other) % others.size()]));
            if (!(least <= worst.first)) worst = {least, lines[k][i]};
        }
    return worst;
}

}  // namespace

// Success doesn't clear an earlier failure, so callers can pass on several statuses in a row; of
// several failures the last one counts.
bool Answer::succeeded(VoStatusCode status) {
    if (status != kSuccess) m_status = status;
    return status == kSuccess;
}

void Answer::add(const VoCurve& curve) {
    double domain[2];
    if (!succeeded(VoCurveExt::domain(&curve, domain))) return;
    auto& line = m_lines.emplace_back(kSamples + 1);
    for (int i = 0; i <= kSamples; ++i)
        curve.eval(std::lerp(domain[0], domain[1], 1. * i / kSamples), true, line[i].data(), nullptr);
    for (int i = 0; i < kSamples; ++i)
        m_length +=
            std::hypot(line[i + 1][0] - line[i][0], line[i + 1][1] - line[i][1], line[i + 1][2] - line[i][2]);
}

void Answer::add(const VoSurface& surface) {
    constexpr int kLines = 4;
    double domain[4];
    if (!succeeded(VoSurfaceExt::domain(&surface, domain))) return;
    // Five lines along u at v shares 0, 0.25, 0.5, 0.75 and 1, then five along v. The domain is
    // ordered u start, v start, u end, v end.
    for (const bool inV : {false, true})
        for (int k = 0; k <= kLines; ++k) {
            auto& line = m_lines.emplace_back(kSamples + 1);
            for (int i = 0; i <= kSamples; ++i) {
                const double along = 1. * i / kSamples, aside = 1. * k / kLines;
                surface.eval(std::lerp(domain[0], domain[2], inV ? aside : along),
                             std::lerp(domain[1], domain[3], inV ? along : aside), true, line[i].data(),
                             nullptr, nullptr, nullptr);
            }
        }
    double area = 0;
    // A failed area leaves the status alone but shows as a missing number in the comparison.
    if (surface.area(area, true, 1e-3) == kSuccess) add(area, 2);
}

void Answer::add(const VoCurveOnSurface& curve) {
    int count = 0;
    VoCurve** copies = nullptr;
    if (!succeeded(curve.worldSpace3DCopies(count, copies))) return;
    for (int i = 0; i < count; ++i) {
        add(*copies[i]);
        delete copies[i];
    }
    delete[] copies;
}

// Owns the curve it is given: null is noted as a failure, anything else is sampled and deleted.
void Answer::take(VoCurve* curve) {
    if (!succeeded(curve ? kSuccess : kFailure)) return;
    add(*curve);
    delete curve;
}
void Answer::take(VoSurface* surface) {
    if (!succeeded(surface ? kSuccess : kFailure)) return;
    add(*surface);
    delete surface;
}

// nextCurveOnSurface() runs before reset() deletes the wrapper it is called on.
void Answer::addCurvesOn(const VoSurface& surface) {
    for (std::unique_ptr<VoCurveOnSurface> curve(surface.firstCurveOnSurface()); curve;
         curve.reset(curve->nextCurveOnSurface()))
        if (!curve->inTrim()) add(*curve);
}

// Gives an empty text when both agree. Two answers that failed with the same status agree,
// whatever else they hold.
std::string Answer::differenceTo(const Answer& other, double accuracy, bool countsPieces) const {
    std::ostringstream told;
    if (m_status != other.m_status) {
        told << "status " << m_status << " for " << other.m_status;
        return told.str();
    }
    if (m_status != kSuccess) return {};
    if (m_lines.empty() != other.m_lines.empty() || (countsPieces && m_lines.size() != other.m_lines.size()))
        told << m_lines.size() << " pieces for " << other.m_lines.size() << "; ";
    // Taken back into the drawing's own coordinates, so accuracy means the same in a large place
    // as in a small one.
    auto lines = m_lines;
    const VoTM back = m_place.matrix.inverse();
    for (auto& line : lines)
        for (Point& point : line) back.transPoint(point[0], point[1], point[2]);
    // Both ways are needed: the first finds lines that the other answer lacks, the second those
    // missing here.
    for (const bool isMissing : {false, true}) {
        const auto [distance, at] =
            isMissing ? furthest(other.m_lines, lines, accuracy) : furthest(lines, other.m_lines, accuracy);
        if (distance <= accuracy || lines.empty() || other.m_lines.empty()) continue;
        told << (isMissing ? "nothing" : "something") << " at " << at[0] << ' ' << at[1] << ' ' << at[2]
             << " (" << distance << " off); ";
    }
    const auto expectNear = [&](double value, double wanted, double slack, const char* what) {
        // Negated so that NaN counts as a difference.
        if (!(std::abs(value - wanted) <= slack)) told << what << ' ' << value << " for " << wanted << "; ";
    };
    expectNear(m_length / m_place.scale, other.m_length, 4 * accuracy + 1e-3 * other.m_length, "length");
    if (m_numbers.size() != other.m_numbers.size())
        told << m_numbers.size() << " numbers for " << other.m_numbers.size();
    for (size_t i = 0; i < std::min(m_numbers.size(), other.m_numbers.size()); ++i) {
        const double wanted = other.m_numbers[i].value;
        // An area, of power 2, is divided by 1e6 at scale 1000. The slack grows with the wanted
        // value: for 100 at accuracy 0.01 it is 1.01.
        expectNear(m_numbers[i].value / std::pow(m_place.scale, m_numbers[i].power), wanted,
                   accuracy * (1 + std::abs(wanted)), "number");
    }
    return told.str();
}

}  // namespace turned

#include "shapes/scans/scan_windows.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <span>

#include "nurbs/numbers/median.h"

namespace {

constexpr size_t kFewest = 8;  // points in a window
constexpr size_t kTerms = 3;   // of a plane

/// The plane through the heights in a window. It bends away from its points less than these do from the surface.
class Window {
 public:
    explicit Window(std::span<const ScanHeight> points) {
        Eigen::Matrix3d normal = normal.Zero();
        Eigen::Vector3d right = right.Zero();
        double squares = 0;
        m_origin = {points[0].x, points[0].y};
        for (const ScanHeight& p : points) {
            const Eigen::Vector3d terms = termsAt(p.x, p.y);
            normal += p.weight * terms * terms.transpose(), right += p.weight * p.height * terms;
            squares += p.weight * p.height * p.height;
        }
        const Eigen::FullPivLU<Eigen::Matrix3d> solver(normal);
        if (!solver.isInvertible()) return;
        m_inverse = solver.inverse(), m_plane = m_inverse * right;
        m_explained = right.dot(m_plane);
        m_noise2 = std::max(0., squares - m_explained) / double(points.size() - kTerms);
        const auto [left, rightmost] = std::ranges::minmax(points, {}, &ScanHeight::x);
        const auto [low, high] = std::ranges::minmax(points, {}, &ScanHeight::y);
        m_x = {left.x, rightmost.x}, m_y = {low.y, high.y};
        m_isUsable = true;
    }
    bool isUsable() const { return m_isUsable; }
    double noise2() const { return m_noise2; }
    double explained() const { return m_explained; }
    std::array<double, 2> middle() const { return {(m_x[0] + m_x[1]) / 2, (m_y[0] + m_y[1]) / 2}; }

    ScanOff most(double usualNoise2, double sure) const {
        ScanOff most{m_x[0], m_y[0], 0};
        for (const double x : m_x)
            for (const double y : m_y) {
                const Eigen::Vector3d terms = termsAt(x, y);
                const double share = terms.dot(m_inverse * terms), off = std::abs(terms.dot(m_plane));
                constexpr double kMostShare = 0.6;  // else a single point tells
                const double deviation = std::sqrt(share * std::max(m_noise2, usualNoise2));
                if (share < kMostShare && off > sure * deviation && off - deviation > most.much)
                    most = {x, y, off - deviation};
            }
        return most;
    }

 private:
    Eigen::Vector3d termsAt(double x, double y) const { return {1, x - m_origin[0], y - m_origin[1]}; }
    std::array<double, 2> m_origin, m_x, m_y;
    Eigen::Matrix3d m_inverse;
    Eigen::Vector3d m_plane;
    double m_noise2 = 0, m_explained = 0;
    bool m_isUsable = false;
};

/// The smallest windows in a larger one, taken together.
struct Leaves {
    size_t count = 0, points = 0;
    double explained = 0, level = 0;  ///< squares, by their planes and about them
    std::array<double, 2> worst = {};
    double most = 0;

    void add(const Leaves& other) {
        count += other.count, points += other.points, explained += other.explained, level += other.level;
        if (other.most > most) most = other.most, worst = other.worst;
    }
    /// None of their planes may tell anything for itself, and all of them do.
    ScanOff together(double usualNoise2, double sure) const {
        const double terms = double(kTerms * count), free = double(points) - terms;
        if (count < 2 || !(free > 0)) return {};
        const double noise2 = std::max(level / free, usualNoise2),
                     spread = std::sqrt(2 * terms * (1 + terms / free));
        const double surplus = explained - noise2 * (terms + sure * spread + sure * sure);
        constexpr double kCorner = 4;  // what a fit by squares leaves is so much more there than all over
        return {worst[0], worst[1], surplus > 0 ? kCorner * std::sqrt(surplus / double(points)) : 0};
    }
};

struct Windows {
    std::vector<Window> all;
    std::vector<double> noises;  ///< of the smallest
    std::vector<Leaves> groups;

    /// A window, and its quarters.
    Leaves add(std::span<ScanHeight> points, double x, double y, double size) {
        constexpr double kSmallest = 1e-4;
        if (points.size() < kFewest || size < kSmallest) return {};
        const Window window(points);
        if (window.isUsable()) all.push_back(window);
        const double half = size / 2;
        const auto right =
            std::ranges::partition(points, [=](const ScanHeight& p) { return p.x < x + half; });
        Leaves leaves;
        for (const bool isRight : {false, true}) {
            const std::span<ScanHeight> column =
                isRight ? std::span(right.begin(), right.end()) : std::span(points.begin(), right.begin());
            const auto upper =
                std::ranges::partition(column, [=](const ScanHeight& p) { return p.y < y + half; });
            leaves.add(add({column.begin(), upper.begin()}, x + isRight * half, y, half));
            leaves.add(add({upper.begin(), upper.end()}, x + isRight * half, y + half, half));
        }
        if (leaves.count > 0) {
            groups.push_back(leaves);
        } else if (window.isUsable()) {
            noises.push_back(window.noise2());
            leaves = {1,
                      points.size(),
                      window.explained(),
                      window.noise2() * double(points.size() - kTerms),
                      window.middle(),
                      window.explained()};
        }
        return leaves;
    }
};

}  // namespace

std::vector<ScanOff> scanOffs(std::vector<ScanHeight> heights) {
    std::erase_if(heights, [](const ScanHeight& p) { return !(p.weight > 0); });
    Windows windows;
    // Scans lie in rows, and with a row on a border, its noise says which points of a leaning surface lie on which side: it would seem to
    // bend.
    constexpr double kBeside = 0.0613;
    windows.add(heights, -kBeside, -kBeside, 1 + 2.3 * kBeside);
    if (windows.noises.empty()) return {};
    constexpr double kMedian = 0.87;  // of squares of few points, against their mean
    const double usual2 = nurbs::median(windows.noises) / kMedian;
    // So many deviations no corner of so many windows is off by chance.
    constexpr double kCorners = 4;
    const double sure = 1 + std::sqrt(2 * std::log(kCorners * double(windows.all.size())));
    std::vector<ScanOff> offs;
    for (const Window& window : windows.all)
        if (const ScanOff off = window.most(usual2, sure); off.much > 0) offs.push_back(off);
    for (const Leaves& group : windows.groups)
        if (const ScanOff off = group.together(usual2, sure); off.much > 0) offs.push_back(off);
    return offs;
}

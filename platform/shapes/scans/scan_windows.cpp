#include "shapes/scans/scan_windows.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <span>

#include "nurbs/numbers/median.h"

namespace {

constexpr size_t kFewest = 8;  // points in a window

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
        m_noise2 = std::max(0., squares - right.dot(m_plane)) / double(points.size() - 3);
        const auto [left, rightmost] = std::ranges::minmax(points, {}, &ScanHeight::x);
        const auto [low, high] = std::ranges::minmax(points, {}, &ScanHeight::y);
        m_x = {left.x, rightmost.x}, m_y = {low.y, high.y};
        m_isUsable = true;
    }
    bool isUsable() const { return m_isUsable; }
    double noise2() const { return m_noise2; }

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
    double m_noise2 = 0;
    bool m_isUsable = false;
};

/// A window, and its quarters.
void addWindows(std::span<ScanHeight> points, double x, double y, double size, std::vector<Window>& windows,
                std::vector<double>& noises) {
    constexpr double kSmallest = 1e-4;
    if (points.size() < kFewest || size < kSmallest) return;
    const Window window(points);
    if (window.isUsable()) windows.push_back(window);
    const size_t before = windows.size();
    const double half = size / 2;
    const auto right = std::ranges::partition(points, [=](const ScanHeight& p) { return p.x < x + half; });
    for (const bool isRight : {false, true}) {
        const std::span<ScanHeight> column =
            isRight ? std::span(right.begin(), right.end()) : std::span(points.begin(), right.begin());
        const auto upper =
            std::ranges::partition(column, [=](const ScanHeight& p) { return p.y < y + half; });
        addWindows({column.begin(), upper.begin()}, x + isRight * half, y, half, windows, noises);
        addWindows({upper.begin(), upper.end()}, x + isRight * half, y + half, half, windows, noises);
    }
    if (windows.size() == before && window.isUsable()) noises.push_back(window.noise2());
}

}  // namespace

std::vector<ScanOff> scanOffs(std::vector<ScanHeight> heights) {
    std::erase_if(heights, [](const ScanHeight& p) { return !(p.weight > 0); });
    std::vector<Window> windows;
    std::vector<double> noises;
    addWindows(heights, 0, 0, 1, windows, noises);
    if (noises.empty()) return {};
    const double usual2 = nurbs::median(noises);
    // So many deviations none of so many windows is off by chance.
    const double sure = std::sqrt(2 * std::log(double(windows.size())));
    std::vector<ScanOff> offs;
    for (const Window& window : windows)
        if (const ScanOff off = window.most(usual2, sure); off.much > 0) offs.push_back(off);
    return offs;
}

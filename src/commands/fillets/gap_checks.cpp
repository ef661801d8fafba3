// How wide a gap has become, seen from the wall between both panels.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "commands/fillets/panel_gap.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/offsets/calm_extension.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

Point middleOf(const zq_surface& flange, double share) {
    Point at;
    zq_eval_srf_0(std::midpoint(flange.u.start(), flange.u.end()),
                  std::lerp(flange.v.start(), flange.v.end(), share), &flange, at.data());
    return at;
}

/// The wall goes on as far as the middles of flanges lie above or below it, as on steep panels, or beyond its ends, as where panels end
/// aslant.
ZqOwned<zq_surface> reaching(const zq_surface& wall, std::initializer_list<const zq_surface*> flanges) {
    constexpr int kLooks = 100;
    constexpr double kMore = 0.1;
    const nurbs::SurfaceSearch search(&wall);
    const double height = wall.u.end() - wall.u.start();
    double from = wall.u.start(), to = wall.u.end(), first = wall.v.start(), last = wall.v.end();
    for (const zq_surface* flange : flanges)
        for (int i = 0; i <= kLooks; ++i) {
            const Point at = middleOf(*flange, double(i) / kLooks);
            nurbs::SurfacePoint foot;
            Point on;
            Vector up, along;
            if (!search.closest(at.data(), foot, HUGE_VAL) ||
                zq_eval2_1(foot.u, foot.v, &wall, on.data(), up.data(), along.data()) != 0)
                continue;
            const double u = foot.u + dot(at - on, up) / up.length2();
            from = std::min(from, u - kMore * height), to = std::max(to, u + kMore * height);
            const double v = foot.v + dot(at - on, along) / along.length2();
            first = std::min(first, v), last = std::max(last, v);
        }
    ZqOwned<zq_surface> longer(zq_copy(&wall));
    MS_extend_calmly(*longer, false, false, from), MS_extend_calmly(*longer, false, true, to);
    if (!nurbs::UvDomain(wall).closes(1))
        MS_extend_calmly(*longer, true, false, first), MS_extend_calmly(*longer, true, true, last);
    return longer;
}

struct OffWall {
    double share, distance;  ///< of the wall's way, and to the side of its normals
};

/// In ascending order, on rings beyond both ends.
std::vector<OffWall> alongWall(const zq_surface& flange, bool isRing, const auto& offWall) {
    constexpr int kPlaces = 400;
    std::vector<OffWall> all;
    for (int i = 0; i <= kPlaces; ++i)
        if (const auto off = offWall(middleOf(flange, double(i) / kPlaces))) all.push_back(*off);
    std::ranges::sort(all, {}, &OffWall::share);
    if (!isRing || all.empty()) return all;
    const OffWall first = all.front(), last = all.back();
    all.insert(all.begin(), {last.share - 1, last.distance});
    all.push_back({first.share + 1, first.distance});
    return all;
}

/// Beyond its ends it goes on straight.
double distanceAt(const std::vector<OffWall>& flange, double share) {
    const auto next = std::clamp(std::ranges::lower_bound(flange, share, {}, &OffWall::share),
                                 flange.begin() + 1, flange.end() - 1);
    const OffWall &a = next[-1], &b = next[0];
    return b.share > a.share ? std::lerp(a.distance, b.distance, (share - a.share) / (b.share - a.share))
                             : a.distance;
}

}  // namespace

std::vector<PanelGap::GapCheck> PanelGap::measured(const zq_surface& wall, const zq_surface& near,
                                                   const zq_surface& far, const FlangeLaw& asked) const {
    std::vector<GapCheck> found;
    if (checks == 0) return found;
    const ZqOwned<zq_surface> longer = reaching(wall, {&near, &far});
    const nurbs::SurfaceSearch search(longer.get());
    const auto offWall = [&](const Point& at) -> std::optional<OffWall> {
        nurbs::SurfacePoint foot;
        Point on;
        Vector normal;
        if (!search.closest(at.data(), foot, HUGE_VAL) ||
            zq_eval2_0normal(foot.u, foot.v, longer.get(), on.data(), normal.data()) != 0)
            return std::nullopt;
        return OffWall{(foot.v - wall.v.start()) / (wall.v.end() - wall.v.start()), dot(at - on, normal)};
    };
    const std::vector<OffWall> others = alongWall(far, wall.v.form != ZQ_FORM_OPEN, offWall);
    if (others.size() < 2) return found;
    for (int i = 0; i < checks; ++i) {
        GapCheck check;
        check.at = middleOf(near, (i + 0.5) / checks);
        const auto own = offWall(check.at);
        if (!own) continue;
        check.share = std::clamp(own->share, 0., 1.);
        check.found = std::abs(distanceAt(others, own->share) - own->distance);
        check.asked = asked(check.share);
        found.push_back(check);
    }
    return found;
}

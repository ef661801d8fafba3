#include "shapes/regions/touched_outline.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

#include "nurbs/boxes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/transform.h"
#include "shapes/regions/loops.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Image {
    ZqOwned<zq_spline> onSurface, onSheet;  ///< on the same parameters
    CosWall wall = CosWall::Unknown;        ///< so it is with what runs over both
    int outline = -1;  ///< the number of the one that runs there, if it is no more than that
};

ZqOwned<zq_spline> copyOf(const ZqOwned<zq_spline>& spline) {
    return ZqOwned<zq_spline>(zq_bs_copy(spline.get()));
}

class Images {
 public:
    Images(const zq_surface& surface, const zq_surface& sheet, const Vector& way, double tolerance)
        : m_surface(surface), m_way(way), m_near(10 * tolerance), m_length(sheet.u.end() - sheet.u.start()) {
        const zq_mmbox& box = *zq_box(&surface);
        m_nearAlong = std::sqrt(tolerance * distance(Point(box.min), Point(box.max)));
    }

    void add(ZqOwned<zq_spline> onSurface, ZqOwned<zq_spline> onSheet) {
        m_all.push_back({std::move(onSurface), std::move(onSheet)});
    }

    /// False where they touch nothing.
    bool part() {
        std::vector<std::vector<double>> changes;
        for (const Image& image : m_all) changes.push_back(changesOf(*image.onSurface));
        std::vector<Point> ends;  // of all that keeps to a wall
        for (size_t i = 0; i < m_all.size(); ++i) {
            const zq_spline& curve = *m_all[i].onSurface;
            for (const double t : changes[i]) ends.insert(ends.end(), 2, placeAt(curve, t));
            for (const double t : {curve.start(), curve.end()})
                if (std::abs(leanAt(curve, t)) < kOnOutline) ends.push_back(placeAt(curve, t));
        }
        // Where a curve goes beyond the outline, its image comes from one wall to the other, and nothing else ends there.
        const auto isTouched = [&](const Point& place) {
            return std::ranges::count_if(ends,
                                         [&](const Point& end) { return distance(end, place) < m_near; }) > 2;
        };
        if (std::ranges::none_of(ends, isTouched)) return false;
        for (size_t i = 0, count = m_all.size(); i < count; ++i) {
            const Image whole = std::move(m_all[i]);
            std::erase_if(changes[i], [&](double t) { return !isTouched(placeAt(*whole.onSurface, t)); });
            cut(whole, changes[i]);
        }
        std::erase_if(m_all, [](const Image& image) { return !image.onSurface; });
        endTogether(isTouched);
        return true;
    }

    void join() {
        // What runs along the outline bounds what lies on either wall, and on either side of a seam.
        const auto firstOutline =
            std::ranges::stable_partition(m_all, [](const Image& image) { return image.outline < 0; });
        std::vector<Image> outlines(std::make_move_iterator(firstOutline.begin()),
                                    std::make_move_iterator(firstOutline.end()));
        m_all.erase(firstOutline.begin(), firstOutline.end());
        std::vector<bool> areJoined(outlines.size(), false);
        for (size_t i = 0; i < outlines.size(); ++i)
            for (const CosWall wall : {CosWall::Against, CosWall::Along})
                for (ZqOwned<zq_spline>& its : onBothSides(*outlines[i].onSurface))
                    m_all.push_back({std::move(its), copyOf(outlines[i].onSheet), wall, static_cast<int>(i)});
        for (size_t i = 0; i < m_all.size(); ++i)
            for (size_t next = 0; next < m_all.size(); ++next) {
                if (!goesOnAs(m_all[i], m_all[next])) continue;
                for (const int outline : {m_all[i].outline, m_all[next].outline})
                    if (outline >= 0) areJoined[outline] = true;
                append(m_all[i], std::move(m_all[next]));
                m_all.erase(m_all.begin() + next);
                if (next < i) --i;
                next = SIZE_MAX;
            }
        std::erase_if(m_all, [](const Image& image) { return image.outline >= 0; });
        for (size_t i = 0; i < outlines.size(); ++i)
            if (!areJoined[i]) m_all.push_back(std::move(outlines[i]));
    }

    /// Both ways to a place that is touched may run so near to each other that they cross before it.
    void cutLoops() {
        for (Image& image : m_all) {
            const auto meetings = MC_self_meetings(image.onSurface.get());
            for (const zq_ccxd& meeting : meetings ? *meetings : std::vector<zq_ccxd>())
                if (!meeting.overlap &&
                    cutLoop(image, std::min(meeting.t1, meeting.t2), std::max(meeting.t1, meeting.t2)))
                    break;
        }
    }

    std::vector<Image>& all() { return m_all; }

 private:
    static constexpr double kEdgeOn = 1e-3, kOnOutline = 0.01;
    static constexpr double kTogether = 0.01, kOnSide = 1e-5;  ///< of a whole direction

    Point placeAt(const zq_spline& curve, double t) const {
        const Point uv = nurbs::pointAt(curve, t);
        return nurbs::pointAt(m_surface, uv[0], uv[1]);
    }
    /// Above 0 on one wall, and below on the other.
    double leanAt(const zq_spline& curve, double t) const {
        const Point uv = nurbs::pointAt(curve, t);
        return dot(nurbs::normalAt(m_surface, uv[0], uv[1]), m_way);
    }
    template <class See>
    static void forPlaces(const zq_spline& curve, See see) {
        constexpr int kSteps = 8;  // in a span
        for (size_t i = 0; i + 1 < curve.knots.size(); ++i) {
            const double from = std::max(curve.knots[i], curve.start()),
                         to = std::min(curve.knots[i + 1], curve.end());
            for (int k = 0; to > from && k < kSteps; ++k) see(std::lerp(from, to, (k + 0.5) / kSteps));
        }
    }
    bool isOutline(const zq_spline& curve) const {
        bool isEdgeOn = true;
        forPlaces(curve, [&](double t) { isEdgeOn = isEdgeOn && std::abs(leanAt(curve, t)) < kEdgeOn; });
        return isEdgeOn;
    }

    /// Where it comes to the other wall, other than at its ends.
    std::vector<double> changesOf(const zq_spline& curve) const {
        std::vector<double> found;
        if (isOutline(curve)) return found;
        double before = curve.start(), lean = 0;
        forPlaces(curve, [&](double t) {
            const double here = leanAt(curve, t);
            if (here * lean < 0) {
                double low = before, high = t;
                while (high - low > 1e-12 * (curve.end() - curve.start())) {
                    const double middle = std::midpoint(low, high);
                    (leanAt(curve, middle) * lean > 0 ? low : high) = middle;
                }
                found.push_back(std::midpoint(low, high));
            }
            before = t, lean = here;
        });
        const Point ends[] = {placeAt(curve, curve.start()), placeAt(curve, curve.end())};
        std::erase_if(found, [&](double t) {
            const Point place = placeAt(curve, t);
            return distance(place, ends[0]) < m_near || distance(place, ends[1]) < m_near;
        });
        return found;
    }

    void cut(const Image& whole, std::vector<double> places) {
        const zq_spline& curve = *whole.onSurface;
        places.push_back(curve.end());
        double from = curve.start();
        for (const double to : places) {
            Image part{ZqOwned<zq_spline>(zq_bs_trim(from, to, &curve)),
                       ZqOwned<zq_spline>(zq_bs_trim(from, to, whole.onSheet.get()))};
            from = to;
            if (!part.onSurface || !part.onSheet) continue;
            if (nurbs::pointAt(*part.onSheet, part.onSheet->start())[0] >
                nurbs::pointAt(*part.onSheet, part.onSheet->end())[0]) {
                zq_bs_rev_dir(part.onSurface.get());
                zq_bs_rev_dir(part.onSheet.get());
            }
            part.outline = isOutline(*part.onSurface) ? 0 : -1;
            if (part.outline < 0 && changesOf(*part.onSurface).empty()) {
                double lean = 0;
                forPlaces(*part.onSurface, [&](double t) { lean += leanAt(*part.onSurface, t); });
                part.wall = lean < 0 ? CosWall::Against : CosWall::Along;
            }
            m_all.push_back(std::move(part));
        }
    }

    /// Each was traced by itself. On both sides of a seam, too, all that ends in a place that is touched ends in the same one.
    template <class IsTouched>
    void endTogether(IsTouched isTouched) {
        for (const Image& image : m_all)
            for (const bool isEnd : {false, true}) {
                zq_spline& curve = *image.onSurface;
                const double t = isEnd ? curve.end() : curve.start();
                const Point place = placeAt(curve, t), uv = nurbs::pointAt(curve, t);
                if (!isTouched(place)) continue;
                auto known = std::ranges::find_if(
                    m_touched, [&](const auto& its) { return distance(its.first, place) < m_near; });
                if (known == m_touched.end()) known = m_touched.insert(known, {place, uv});
                double* const cv = curve.cv(isEnd ? curve.cvCount() - 1 : 0);
                for (const int c : {0, 1}) {
                    const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
                    const double period = direction.end() - direction.start(),
                                 off = std::remainder(uv[c] - known->second[c], period);
                    double at = std::abs(off) < kTogether * period ? uv[c] - off : uv[c];
                    for (const double side : {direction.start(), direction.end()})
                        if (std::abs(at - side) < kOnSide * period) at = side;
                    cv[c] = at * curve.weightOf(cv);
                }
                zq_boxdel(&curve);
            }
    }

    /// As it is, and where it runs along a seam as it is on the other side.
    std::vector<ZqOwned<zq_spline>> onBothSides(const zq_spline& curve) const {
        std::vector<ZqOwned<zq_spline>> all;
        all.emplace_back(zq_bs_copy(&curve));
        const double middle = std::midpoint(curve.start(), curve.end());
        const Point uv = nurbs::pointAt(curve, middle);
        for (const int c : {0, 1}) {
            const zq_surface::Direction& direction = c ? m_surface.v : m_surface.u;
            const double period = direction.end() - direction.start();
            const bool isAtStart = std::abs(uv[c] - direction.start()) < kOnSide * period;
            if (!isAtStart && std::abs(uv[c] - direction.end()) > kOnSide * period) continue;
            ZqOwned<zq_spline> other(zq_bs_copy(&curve));
            double way[2] = {};
            way[c] = isAtStart ? period : -period;
            zq_tr_bs_trn(other.get(), way);
            if (distance(placeAt(*other, middle), placeAt(curve, middle)) < m_near)
                all.push_back(std::move(other));
        }
        return all;
    }

    bool cutLoop(Image& image, double from, double to) const {
        const zq_spline& curve = *image.onSurface;
        const double start = curve.start(), end = curve.end();
        const Point place = placeAt(curve, from);
        if (std::ranges::none_of(m_touched,
                                 [&](const auto& its) { return distance(its.first, place) < m_nearAlong; }))
            return false;
        const auto isSmall = [&](double a, double b) {
            constexpr int kPlaces = 4;
            for (int i = 0; i <= kPlaces; ++i)
                if (distance(placeAt(curve, std::lerp(a, b, double(i) / kPlaces)), place) > m_nearAlong)
                    return false;
            return true;
        };
        const bool isWithin = isSmall(from, to), isAround = isSmall(start, from) && isSmall(to, end);
        if (isWithin == isAround) return false;
        const std::vector<CurveStretch> kept = isWithin ? std::vector<CurveStretch>{{start, from}, {to, end}}
                                                        : std::vector<CurveStretch>{{from, to}};
        ZqOwned<zq_spline> onSurface = MC_join_stretches(curve, kept, isAround),
                           onSheet = MC_join_stretches(*image.onSheet, kept, false);
        if (!onSurface || !onSheet) return false;
        image.onSurface = std::move(onSurface), image.onSheet = std::move(onSheet);
        return true;
    }

    /// One ends where the other begins, and on the same side of a seam.
    bool doMeet(const zq_spline& curve, const zq_spline& next) const {
        const Point end = nurbs::pointAt(curve, curve.end()), start = nurbs::pointAt(next, next.start());
        const auto isNear = [&](int c, const zq_surface::Direction& direction) {
            return std::abs(end[c] - start[c]) < kTogether * (direction.end() - direction.start());
        };
        return isNear(0, m_surface.u) && isNear(1, m_surface.v) &&
               distance(placeAt(curve, curve.end()), placeAt(next, next.start())) < m_near;
    }
    bool goesOnAs(const Image& image, const Image& next) const {
        if (&image == &next || image.wall == CosWall::Unknown || image.wall != next.wall ||
            (image.outline >= 0 && next.outline >= 0))
            return false;
        const double from = nurbs::pointAt(*image.onSheet, image.onSheet->end())[0],
                     to = nurbs::pointAt(*next.onSheet, next.onSheet->start())[0];
        return std::abs(from - to) < kTogether * m_length && doMeet(*image.onSurface, *next.onSurface);
    }
    static void append(Image& image, Image next) {
        zq_spline *onSurface = next.onSurface.release(), *onSheet = next.onSheet.release();
        if (zq_bs_merge(image.onSurface.get(), &onSurface) != 0) zq_delete(&onSurface);
        if (zq_bs_merge(image.onSheet.get(), &onSheet) != 0) zq_delete(&onSheet);
        image.outline = -1;
    }

    const zq_surface& m_surface;
    const Vector m_way;
    const double m_near, m_length;
    double m_nearAlong;  ///< so far from the place that is touched, both ways to it may still cross
    std::vector<Image> m_all;
    std::vector<std::pair<Point, Point>> m_touched;  ///< places in space, and in the parameters
};

}  // namespace

void MO_keep_to_walls(const zq_surface& surface, const zq_surface& sheet, const Vector& way, double tolerance,
                      UvCurves& found, UvCurves& onSheet) {
    Images images(surface, sheet, way, tolerance);
    for (size_t i = 0; i < found.size(); ++i) images.add(copyOf(found[i].spline), copyOf(onSheet[i].spline));
    if (!images.part()) return;
    images.join();
    images.cutLoops();
    found.clear(), onSheet.clear();
    for (Image& image : images.all()) {
        found.push_back({std::move(image.onSurface)});
        onSheet.push_back({std::move(image.onSheet)});
    }
}

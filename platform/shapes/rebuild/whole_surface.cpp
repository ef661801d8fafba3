/*
 * Lays one surface without trims over faces whose outline has four corners. MS_whole_surface finds
 * the corners, maps the outline to the sides of a square and the faces to its inside, and lets Fit
 * run on ever finer spans. Each run makes a new surface: first its four borders, which then stay,
 * then the inside, which is pulled onto the faces. At last it measures itself, and what it notes
 * in Spans decides where makeFiner cuts next. This ends when the tolerances are met, too little is
 * gained or there would be too many spans.
 */
#include "shapes/rebuild/whole_surface.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/os/tasks.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/pull.h"
#include "shapes/rebuild/square_layout.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// ---- Corners

struct FoundCorners {
    std::array<double, 4> at = {};  ///< on the outline
    bool runBackwards = false;
    WholeStatus status = WholeStatus::Done;
};

FoundCorners cornersOf(const FaceOutline& outline, std::span<const Point> wanted) {
    constexpr double kLeast = 10 * std::numbers::pi / 180, kMost = std::numbers::pi - kLeast;
    constexpr double kNear = 0.01;  // of the outline: so far from a corner may the point be that means it
    std::vector<FaceOutline::Corner> corners = outline.corners();
    FoundCorners found;
    const auto failed = [&](WholeStatus status) { return found.status = status, found; };
    if (wanted.empty()) {
        if (corners.size() < 4) return failed(WholeStatus::NoCorners);
        // The four sharpest corners are wanted, but then in the order of the outline again, or the
        // sides of the square would cross.
        std::ranges::stable_sort(corners, std::greater(), &FaceOutline::Corner::turn);
        corners.resize(4);
        std::ranges::sort(corners, {}, &FaceOutline::Corner::at);
    } else {
        if (wanted.size() != 4) return failed(WholeStatus::NoCorners);
        std::vector<FaceOutline::Corner> chosen;
        for (const Point& point : wanted) {
            const double at = outline.nearest(point);
            const auto apart = [&](const FaceOutline::Corner& corner) {
                // The outline is closed, so the shorter way round counts: on a length of 100,
                // places 1 and 99 are 2 apart.
                const double way = std::abs(corner.at - at);
                return std::min(way, outline.length() - way);
            };
            const auto corner = std::ranges::min_element(corners, {}, apart);
            if (corner == corners.end() || apart(*corner) > kNear * outline.length())
                return failed(WholeStatus::FlatCorner);
            chosen.push_back(*corner);
        }
        corners = std::move(chosen);
    }
    int ascents = 0, descents = 0;
    for (int i = 0; i < 4; ++i) {
        if (!(corners[i].turn >= kLeast && corners[i].turn <= kMost)) return failed(WholeStatus::FlatCorner);
        found.at[i] = corners[i].at;
        ascents += corners[(i + 1) % 4].at > corners[i].at;
        descents += corners[(i + 1) % 4].at < corners[i].at;
    }
    // One step has to wrap: 10, 30, 60, 90 has three ascents and one descent, and the reverse has
    // three descents. 10, 60, 30, 90 has two of each and lies crosswise; equal neighbours count as
    // neither and leave fewer than four.
    found.runBackwards = descents == 3;
    // Crosswise, or two are the same.
    return ascents + descents == 4 && std::max(ascents, descents) == 3 ? found
                                                                       : failed(WholeStatus::NoCorners);
}

// ---- One surface on given knots

/// Where spans begin and end, from 0 to 1, and how far off each of them is: 1 for as far as it may be.
struct Spans {
    std::vector<double> breaks, off;

    explicit Spans(int count) {
        for (int i = 0; i <= count; ++i) breaks.push_back(double(i) / count);
    }
    int count() const { return int(breaks.size()) - 1; }
    void setKnots(int degree, std::vector<double>& knots) const {
        // With degree 3 and breaks 0, 0.5, 1, the seven knots become 0 0 0 0.5 1 1 1. Ends
        // repeated as often as the degree make the borders begin and end in their outer control
        // points.
        for (int i = 0; i < int(knots.size()); ++i) knots[i] = breaks[std::clamp(i - degree + 1, 0, count())];
    }
};

class Fit {
 public:
    // Keeps references only, so all four objects have to outlive the Fit.
    Fit(const FaceGround& ground, const SquareSides& sides, const SquareLayout& layout, const WholeTask& task,
        bool showsOtherSide)
        : m_ground(ground), m_sides(sides), m_layout(layout), m_task(task), m_side(showsOtherSide ? -1 : 1) {}

    /// Goes on from another surface, if there is one.
    void run(Spans& u, Spans& v, const zq_surface* before) {
        // Frees the surface of the last run, so `before` has to be owned elsewhere.
        surface.reset(zq_bld_srf(3, m_task.degreeU, m_task.degreeV, u.count(), v.count(), 0, ZQ_FORM_OPEN,
                                 ZQ_FORM_OPEN));
        u.setKnots(surface->u.degree, surface->u.knots), v.setKnots(surface->v.degree, surface->v.knots);
        u.off.assign(u.count(), 0), v.off.assign(v.count(), 0);
        deviation = angle = 0, folds = false;
        // Borders come first, since fitInside holds them and bends only what lies between.
        for (int side = 0; side < 4; ++side) fitSide(side, side % 2 ? v : u);
        fitInside(before);
        measure(u, v);
    }

    ZqOwned<zq_surface> surface;
    double deviation = 0, angle = 0;
    bool folds = false;

 private:
    double* controlPoint(int side, int i) {
        const int lastU = surface->u.cvCount() - 1, lastV = surface->v.cvCount() - 1;
        return side % 2 ? surface->cv(side == 1 ? lastU : 0, i) : surface->cv(i, side == 2 ? lastV : 0);
    }

    /// Least squares for places along the side, each of which then moves to the nearest point of the curve.
    void fitSide(int side, Spans& spans) {
        constexpr int kRounds = 8;
        const zq_surface::Direction& along = side % 2 ? surface->v : surface->u;
        // With 5 spans, degree 3 gets 30 intervals and degree 5 gets 60; few spans still get 12.
        const int count = std::max(12, (along.degree > 3 ? 12 : 6) * along.spans);
        std::vector<Point> points;
        std::vector<const double*> places;
        std::vector<double> parameters;
        for (int i = 0; i <= count; ++i) points.push_back(m_sides.at(side, double(i) / count));
        // Only once `points` is full, since growing would move what these pointers point to.
        for (int i = 0; i <= count; ++i)
            places.push_back(points[i].data()), parameters.push_back(double(i) / count);
        const ZqOwned<zq_spline> curve(
            zq_bld_bs(3, nullptr, nullptr, 0, along.degree, along.spans, 0, ZQ_FORM_OPEN));
        // The same knots as the surface has along this side, so that the control points can be
        // copied to its border one to one.
        curve->knots = along.knots;
        const ZqHeldEnds ends{.startPoint = places.front(), .endPoint = places.back()};
        std::vector<double> off(count + 1);
        for (int round = 0; round < kRounds; ++round) {
            zq_bs_lsq_fit_1(curve.get(), count + 1, places.data(), parameters.data(), ends);
            // Going up from 1, each place is kept past the one before it, which has already moved
            // in this round. Both ends keep 0 and 1.
            for (int i = 1; i < count; ++i)
                off[i] = stepToFoot(*curve, points[i], parameters[i - 1], parameters[i]);
        }
        for (int i = 0; i < curve->cvCount(); ++i) std::copy_n(curve->cv(i), 3, controlPoint(side, i));
        for (int i = 1; i < count; ++i) {
            deviation = std::max(deviation, off[i]);
            double& worst =
                spans.off[nurbs::findSpan(along.knots.data(), along.degree, along.spans, parameters[i])];
            worst = std::max(worst, off[i] / m_task.tolerance);
        }
    }

    /// Answers how far away it is there. Places never pass each other.
    static double stepToFoot(const zq_spline& curve, const Point& point, double least, double& t) {
        constexpr int kSteps = 3;
        constexpr double kApart = 1e-6;
        double place[3], along[3];
        for (int step = 0; step < kSteps; ++step) {
            zq_eval_bs_1(t, &curve, place, along);
            const double speed2 = Vector(along).length2();
            if (!(speed2 > 0)) break;
            // The gap along the tangent gives the step: at a speed of 2, with the point 0.1 ahead,
            // t grows by 0.2 / 4 = 0.05.
            t = std::clamp(t + dot(point - Point(place), Vector(along)) / speed2,
                           std::min(least + kApart, 1.0), 1.0);
        }
        zq_eval_bs_0(t, &curve, place);
        return distance(point, Point(place));
    }

    struct Pulled {
        nurbs::Pull pull;
        GroundPlace place;
        Point from;
    };

    std::vector<Pulled> pulled(const zq_surface* before) const {
        constexpr int kFewest = 3, kAcross = 16;
        const auto placesAlong = [=](const zq_surface::Direction& d) {
            // A single span gets 16 places, four spans get 4 each, and from five on each gets 3.
            const int inSpan = std::max(kFewest, kAcross / d.spans);
            std::vector<double> places;
            for (int span = 0; span < d.spans; ++span)
                for (int i = 0; i < inSpan; ++i)
                    places.push_back(std::lerp(d.knots[d.degree - 1 + span], d.knots[d.degree + span],
                                               (i + 0.5) / inSpan));
            return places;
        };
        std::vector<Pulled> all;
        for (const double v : placesAlong(surface->v))
            for (const double u : placesAlong(surface->u)) {
                Pulled next{{u, v, {}, {}}, m_layout.at(u, v), {}};
                if (next.place.face < 0) continue;
                next.from = next.place.point;
                if (before) zq_eval_srf_0(u, v, before, next.from.data());
                all.push_back(next);
            }
        return all;
    }

    /// Places look for what is nearest to them, the surface follows along the normals, and again. Where there are holes it starts
    /// without any bending, so that it bends as little as it can where there is nothing to lie on.
    void fitInside(const zq_surface* before) {
        const int rounds = before ? 2 : 3;
        const int countU = surface->u.cvCount(), countV = surface->v.cvCount();
        std::vector<char> held(size_t(countU) * countV, true);
        // The mean of its knots is the parameter at which a control point is at home: with degree
        // 3 and 0 0 0 0.5 1 1 1, number 2 gets (0 + 0.5 + 1) / 3 = 0.5.
        const auto middle = [](const zq_surface::Direction& d, int i) {
            double sum = 0;
            for (int k = 0; k < d.degree; ++k) sum += d.knots[i + k];
            return sum / d.degree;
        };
        for (int j = 1; j + 1 < countV; ++j)
            for (int i = 1; i + 1 < countU; ++i) {
                held[size_t(j) * countU + i] = false;
                const double u = middle(surface->u, i), v = middle(surface->v, j);
                const Point start = m_layout.hasHoles() ? m_sides.between(u, v) : m_layout.at(u, v).point;
                std::copy_n(start.data(), 3, surface->cv(i, j));
            }
        // Without inner control points the borders are the whole surface.
        if (countU < 3 || countV < 3) return;
        std::vector<Pulled> all = pulled(before);
        std::vector<nurbs::Pull> pulls(all.size());
        for (int round = 0; round < rounds; ++round) {
            // Each task writes only to its own entries of `all` and `pulls`. They all read the
            // surface, which may change only after the last of them is done.
            qxUtil::parallelFor(all.size(), 32, [&](size_t i) {
                Pulled& each = all[i];
                if (round > 0) zq_eval_srf_0(each.pull.u, each.pull.v, surface.get(), each.from.data());
                each.pull.weight = m_ground.lay(each.from, each.place, each.pull.normal);
                each.pull.to = each.place.point;
                // The first round of a fresh start counts the distance sideways in full. Later
                // rounds nearly let go of it, so that places can slide along the faces.
                each.pull.aside = round == 0 && !before ? 1 : 0.01;
                pulls[i] = each.pull;
            });
            // On failure no more rounds follow, but run still measures what is there.
            if (!nurbs::pullOnto(*surface, pulls, held)) return;
        }
    }

    /// At places of its own. What is off counts for the direction in which it changes more.
    void measure(Spans& u, Spans& v) {
        constexpr int kSteps = 4;
        struct Cell {
            double off = 0, deviation = 0, angle = 0, alongU = 0, alongV = 0;
            bool folds = false;
        };
        std::vector<Cell> cells(size_t(u.count()) * v.count());
        // Cells are filled in parallel but merged afterwards in one thread, as several share a
        // span. With 5 spans in u, cell 7 is span 2 in u and span 1 in v.
        qxUtil::parallelFor(cells.size(), 4, [&](size_t number) {
            Cell& cell = cells[number];
            const int spanU = int(number) % u.count(), spanV = int(number) / u.count();
            double heights[kSteps + 1][kSteps + 1] = {};
            for (int j = 0; j <= kSteps; ++j)
                for (int i = 0; i <= kSteps; ++i) {
                    const double atU = std::lerp(u.breaks[spanU], u.breaks[spanU + 1], double(i) / kSteps),
                                 atV = std::lerp(v.breaks[spanV], v.breaks[spanV + 1], double(j) / kSteps);
                    double point[3], Pu[3], Pv[3];
                    GroundPlace place = m_layout.at(atU, atV);
                    Normal normal;
                    if (place.face < 0 || zq_eval2_1(atU, atV, surface.get(), point, Pu, Pv) != 0 ||
                        !m_ground.lay(Point(point), place, normal))
                        continue;
                    const Vector off = Point(point) - place.point;
                    heights[j][i] = dot(off, normal);
                    cell.deviation = std::max(cell.deviation, off.length());
                    // Corners that run backwards turn the cross product to the other side; m_side
                    // turns it back before it is compared with the faces.
                    const Normal own(m_side * cross(Vector(Pu), Vector(Pv)));
                    const double cosine = dot(own, normal);
                    // More than about 84 degrees away from the faces' normal counts as folded, and
                    // so does NaN.
                    cell.folds = cell.folds || !(cosine > 0.1);
                    cell.angle = std::max(cell.angle, std::acos(std::clamp(cosine, -1.0, 1.0)));
                }
            for (int i = 0; i <= kSteps; ++i)
                for (int k = 0; k < kSteps; ++k) {
                    cell.alongU += std::pow(heights[i][k + 1] - heights[i][k], 2);
                    cell.alongV += std::pow(heights[k + 1][i] - heights[k][i], 2);
                }
            cell.off = cell.deviation / m_task.tolerance;
            // Both are shares of what is allowed, so the worse one counts: 0.02 at a tolerance of
            // 0.01 gives 2. An angle of 0 or less switches this part off.
            if (m_task.angle > 0) cell.off = std::max(cell.off, cell.angle / m_task.angle);
        });
        for (size_t i = 0; i < cells.size(); ++i) {
            const Cell& cell = cells[i];
            double &offU = u.off[i % u.count()], &offV = v.off[i / u.count()];
            if (cell.alongU >= cell.alongV) offU = std::max(offU, cell.off);
            if (cell.alongV >= cell.alongU) offV = std::max(offV, cell.off);
            deviation = std::max(deviation, cell.deviation), angle = std::max(angle, cell.angle);
            folds = folds || cell.folds;
        }
    }

    const FaceGround& m_ground;
    const SquareSides& m_sides;
    const SquareLayout& m_layout;
    const WholeTask& m_task;
    const double m_side;
};

/// Halves the spans that are further off than that, or cuts them in three where half won't do and there may be as many. False where there
/// are none.
bool makeFiner(Spans& spans, double least, int most) {
    // Cutting in three is open only where all spans cut so would stay within `most`: with 20
    // allowed, 5 spans may be, but 7 may not.
    const double far = 3 * spans.count() <= most ? 40 : HUGE_VAL;
    std::vector<double> finer;
    for (int i = 0; i < spans.count(); ++i) {
        finer.push_back(spans.breaks[i]);
        // With `least` at -1 all are cut, even those that are 0 off.
        const int parts = spans.off[i] > far ? 3 : spans.off[i] > least ? 2 : 1;
        for (int k = 1; k < parts; ++k)
            finer.push_back(std::lerp(spans.breaks[i], spans.breaks[i + 1], double(k) / parts));
    }
    finer.push_back(1);
    const bool isFiner = finer.size() > spans.breaks.size();
    // `off` still belongs to the old spans, until the next Fit::run sizes it anew.
    spans.breaks = std::move(finer);
    return isFiner;
}

}  // namespace

WholeSurface MS_whole_surface(const zq_face* faces, const WholeTask& task) {
    WholeSurface result;
    // What has been filled in by then, such as the corners, goes along with the status.
    const auto failed = [&](WholeStatus status) { return result.status = status, std::move(result); };
    const FaceOutline outline(faces);
    if (!outline || !(task.tolerance > 0)) return failed(WholeStatus::NoOutline);
    const FoundCorners corners = cornersOf(outline, task.corners);
    if (corners.status != WholeStatus::Done) return failed(corners.status);
    const SquareSides sides(outline, corners.at, corners.runBackwards);
    for (int i = 0; i < 4; ++i) result.corners[i] = sides.corner(i);
    const SquareLayout layout(faces, sides);
    if (!layout) return failed(WholeStatus::NoOutline);
    const FaceGround ground(faces);

    // More spans than mostSpans may be asked for to begin with, and then they are the limit.
    const int most = std::max({task.mostSpans, task.spansU, task.spansV});
    Spans u(std::max(task.spansU, 1)), v(std::max(task.spansV, 1));
    Fit fit(ground, sides, layout, task, corners.runBackwards);
    fit.run(u, v, nullptr);
    const auto worst = [&] { return std::max(std::ranges::max(u.off), std::ranges::max(v.off)); };
    double before = HUGE_VAL, beforeThat = HUGE_VAL;  // how far off it was
    while (fit.folds || worst() > 1) {
        double least = -1;  // of a surface that folds all spans are halved
        if (!fit.folds) {
            const double now = worst();
            // Two refinements together have to gain a tenth: 10, then 9.8, then 9.5 ends it, as
            // 9.5 is more than 9.
            if (now > 0.9 * beforeThat) break;
            // From 5 to 4 is little gain, as 4 is more than 3.5, so spans more than 0.3 off are
            // cut as well.
            least = now > 0.7 * before ? 0.3 : 1;  // what holds it back may lie beside it
            beforeThat = std::exchange(before, now);
        }
        // Copies, so that giving up leaves u and v in step with the surface in `fit`.
        Spans finerU = u, finerV = v;
        const bool isFinerU = makeFiner(finerU, least, most), isFinerV = makeFiner(finerV, least, most);
        if ((!isFinerU && !isFinerV) || finerU.count() > most || finerV.count() > most) break;
        // Taken out because run replaces the surface, and kept alive until that is done. A folded
        // one is no start for the next, and this has to be asked before run resets `folds`.
        const ZqOwned<zq_surface> last = std::move(fit.surface);
        const bool goesOn = !fit.folds;
        u = std::move(finerU), v = std::move(finerV);
        fit.run(u, v, goesOn ? last.get() : nullptr);
    }
    result.deviation = fit.deviation, result.angle = fit.angle;
    if (fit.folds) return failed(WholeStatus::Folds);
    result.surface = std::move(fit.surface);
    // TooFar still hands over the surface, while Folds gives none.
    if (worst() > 1) result.status = WholeStatus::TooFar;
    return result;
}

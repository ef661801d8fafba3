#include "shapes/fillets/ball_contacts.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "nurbs/meeting/sign_net.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kInside = 1e-7;

Eigen::Vector3d eigen(const Vector& v) {
    return {v[0], v[1], v[2]};
}

double sizeAt(const BallTask& task, double share) {
    return task.law ? task.law(std::clamp(share, 0., 1.)) : 1;
}

/// The task for balls of one size.
BallTask sized(const BallTask& task, double radius, double width) {
    return {task.first, task.second, radius, width, {}, task.leastRadius, task.reach, task.runsOn};
}

double beyond(const BallTask& task, const BallContact& contact, int side) {
    return task.side(side).beyond(contact.faces[side], contact.uv[side], contact.feet[side]);
}
bool isInside(const BallTask& task, const BallContact& contact) {
    return beyond(task, contact, 0) < kInside && beyond(task, contact, 1) < kInside;
}

// ---- One ball

/// P + r n is the same place for both feet, and their middle lies in the plane: four equations for four parameters.
bool touch(const BallTask& task, const CrossPlane& plane, double radius, BallContact& contact) {
    constexpr int kMostSteps = 30;
    constexpr double kExact = 1e-9, kNearly = 1e-7;     // of the radius
    constexpr double kLongestStep = 0.25, kLost = 0.5;  // of the domain
    double last = HUGE_VAL;
    for (int step = 0; step < kMostSteps; ++step) {
        for (const int i : {0, 1})
            if (!task.side(i).footAt(contact.faces[i], contact.uv[i], contact.feet[i])) return false;
        const Foot &a = contact.feet[0], &b = contact.feet[1];
        const Point middle = a.at + (b.at - a.at) / 2;
        Eigen::Vector4d off;
        off.head<3>() = eigen((a.at + radius * a.normal) - (b.at + radius * b.normal));
        off[3] = dot(middle - plane.at, plane.normal);

        Eigen::Matrix4d slopes;
        for (const int i : {0, 1}) {
            const Foot& foot = contact.feet[i];
            const Vector ways[] = {foot.du, foot.dv}, turns[] = {foot.normalU, foot.normalV};
            for (const int c : {0, 1}) {
                slopes.col(2 * i + c).head<3>() = (i ? -1 : 1) * eigen(ways[c] + radius * turns[c]);
                slopes(3, 2 * i + c) = dot(ways[c], plane.normal) / 2;
            }
        }
        const Eigen::PartialPivLU<Eigen::Matrix4d> solver(slopes);
        const double away = off.norm() / radius;
        if (away < kExact || (away < kNearly && away > 0.3 * last)) {
            const Eigen::Vector4d way = solver.solve(Eigen::Vector4d(0, 0, 0, 1));
            contact.middle = middle;
            contact.ahead = way[0] * a.du + way[1] * a.dv + way[2] * b.du + way[3] * b.dv;
            contact.radius = radius;
            constexpr double kLeast = 0.1;  // it has to cross the plane rather than to run along it
            return contact.ahead.normalize() && dot(contact.ahead, plane.normal) > kLeast;
        }
        last = away;
        const Eigen::Vector4d move = solver.solve(-off);
        if (!move.allFinite()) return false;
        double share = 1;
        for (int k = 0; k < 4; ++k) {
            const FaceSide& side = task.side(k / 2);
            const int face = contact.faces[k / 2];
            const double size = side.domainEnd(face)[k % 2] - side.domainStart(face)[k % 2];
            if (std::abs(move[k]) > 0) share = std::min(share, kLongestStep * size / std::abs(move[k]));
        }
        for (int k = 0; k < 4; ++k) {
            const FaceSide& side = task.side(k / 2);
            const int face = contact.faces[k / 2];
            double& t = contact.uv[k / 2][k % 2];
            t += share * move[k];
            const double start = side.domainStart(face)[k % 2], end = side.domainEnd(face)[k % 2];
            if (!side.isClosed(face, k % 2) &&
                (t < start - kLost * (end - start) || t > end + kLost * (end - start)))
                return false;
        }
    }
    return false;
}

/// The ball of the wanted size; a width takes a few radii.
bool settle(const BallTask& task, const CrossPlane& plane, double share, BallContact& contact) {
    const double factor = sizeAt(task, share);
    if (!(factor > 0)) return false;
    if (!(task.width > 0)) return touch(task, plane, factor * task.radius, contact);
    const double wanted = factor * task.width;
    double radius = contact.radius > 0 ? contact.radius : task.radius;
    constexpr int kMostTries = 30;
    for (int i = 0; i < kMostTries; ++i) {
        if (!touch(task, plane, radius, contact)) return false;
        const double width = contact.width();
        if (std::abs(width - wanted) < 1e-9 * wanted) return true;
        if (!(width > 0)) return false;
        const double next = std::max(task.leastRadius, radius * std::clamp(wanted / width, 0.5, 2.));
        if (next == radius) return true;
        radius = next;
    }
    return false;
}

enum class Went { On, Over, End };

/// The ball in the next plane. Where a foot leaves its face it goes on with the nearest other one.
Went place(const BallTask& task, const CrossPlane& plane, double share, BallContact& contact) {
    const auto hasRoom = [&] {
        return contact.feet[0].hasRoomFor(contact.radius) && contact.feet[1].hasRoomFor(contact.radius);
    };
    if (!settle(task, plane, share, contact) || !hasRoom()) return Went::End;
    bool isOver = false;
    constexpr int kMostFaces = 4;  // on one step
    for (int k = 0; k < kMostFaces; ++k) {
        const double away[] = {beyond(task, contact, 0), beyond(task, contact, 1)};
        if (away[0] < kInside && away[1] < kInside) return isOver ? Went::Over : Went::On;
        const int i = away[0] >= away[1] ? 0 : 1;
        const auto next =
            task.side(i).nearest(contact.feet[i].onFace, task.reach + 0.2 * away[i], contact.faces[i]);
        if (!next) return away[i] < task.runsOn ? (isOver ? Went::Over : Went::On) : Went::End;
        BallContact there = contact;
        there.faces[i] = next->face, there.uv[i][0] = next->uv[0], there.uv[i][1] = next->uv[1];
        if (!settle(task, plane, share, there)) return Went::End;
        contact = there, isOver = true;
        const double now = beyond(task, contact, i);
        if (now > kInside && now < task.reach) return Went::Over;  // in the crack between both
    }
    return isOver ? Went::Over : Went::End;
}

double angleBetween(const BallContact& a, const BallContact& b) {
    return std::max(cross(a.feet[0].normal, b.feet[0].normal).length(),
                    cross(a.feet[1].normal, b.feet[1].normal).length());
}

/// Halves a stretch until both ends are as near; `isGood` holds at the first one.
template <class IsGood>
double lastGood(double good, double bad, double exact, const IsGood& isGood) {
    while (std::abs(bad - good) > exact) {
        const double middle = (good + bad) / 2;
        if (middle == good || middle == bad) break;
        (isGood(middle) ? good : bad) = middle;
    }
    return good;
}

// ---- Rolling

class Roll {
 public:
    Roll(const BallTask& task, const BallContact& start) : m_task(task), m_start(start) {}

    BallPath run() {
        BallPath ahead = half(1);
        if (ahead.isClosed) return ahead;
        const BallPath behind = half(-1);
        BallPath whole;
        const double way = behind.stops.back().way;
        for (size_t i = behind.stops.size(); i-- > 1;) {
            whole.stops.push_back({way - behind.stops[i].way, behind.stops[i].contact});
            whole.stops.back().contact.ahead = -behind.stops[i].contact.ahead;
        }
        for (size_t i = behind.changes.size(); i-- > 0;) {
            const BallPath::Change& change = behind.changes[i];
            whole.changes.push_back({way - change.way, change.angle, change.after, change.before});
        }
        for (BallPath::Stop stop : ahead.stops) stop.way += way, whole.stops.push_back(stop);
        for (BallPath::Change change : ahead.changes) change.way += way, whole.changes.push_back(change);
        return whole;
    }

 private:
    static constexpr int kMostStops = 20000;

    BallPath half(int direction) {
        BallPath path;
        BallContact here = m_start;
        here.ahead = direction * m_start.ahead;
        const Vector startsTo = here.ahead;
        double way = 0, step = 0.2 * here.width(), toBorder = 0;
        const double size = here.width();
        path.stops.push_back({0, here});
        while (path.stops.size() < kMostStops && step > 1e-7 * size) {
            const auto planeAfter = [&](double by) {
                return CrossPlane{here.middle + by * here.ahead, here.ahead};
            };
            BallContact next = here;
            const Went went = place(m_task, planeAfter(step), 0, next);
            const double turn = dot(next.ahead, here.ahead), moved = distance(next.middle, here.middle);
            constexpr double kRough = 0.995, kSmooth = 0.9988;  // cosines: 0.1 and 0.05 rad
            const bool isRough = went != Went::End && (turn < kRough || moved > 1.3 * step);
            if (isRough) {
                step /= 2;
                continue;
            }
            const double border = went == Went::Over ? whereFacesEnd(here, step) : 0;
            // A stop at the border tells what lies before it from what lies behind, as a wall from a round.
            constexpr double kStraight = 0.99999;
            if (went == Went::Over && step != toBorder &&
                (turn < kStraight || passesMore(here, next, border))) {
                step = toBorder = std::min(step, border + 1e-5 * size);
                continue;
            }
            if (went == Went::End) {
                if (step > 0.02 * size) {  // until it is plain that nothing but the border ends it
                    step /= 2;
                    continue;
                }
                BallContact last = here;
                const double by = lastGood(0, step, 1e-9 * size, [&](double middle) {
                    BallContact there = here;
                    const bool isGood = place(m_task, planeAfter(middle), 0, there) == Went::On;
                    if (isGood) last = there;
                    return isGood;
                });
                if (by > 1e-6 * size) path.stops.push_back({way + distance(last.middle, here.middle), last});
                break;
            }
            const double left = dot(m_start.middle - here.middle, here.ahead);
            if (direction > 0 && way > 2 * step && left > 0 && left <= step &&
                distance(m_start.middle, next.middle) < 1.01 * step && dot(next.ahead, startsTo) > 0.9) {
                const BallContact start = startBeside(here);
                if (!std::ranges::equal(start.faces, here.faces))
                    addChange(path, here, start, way, whereFacesEnd(here, left));
                way += arcBetween(here, start);
                path.stops.push_back({way, start});
                path.isClosed = true;
                break;
            }
            if (went == Went::Over) addChange(path, here, next, way, border);
            way += arcBetween(here, next);
            path.stops.push_back({way, next});
            here = next;
            if (turn > kSmooth) step *= 1.5;
        }
        return path;
    }

    static double arcBetween(const BallContact& a, const BallContact& b) {
        return distance(a.middle, b.middle) * (1 + (1 - std::min(1., dot(a.ahead, b.ahead))) / 12);
    }

    /// The start again. On closed surfaces parameters have gone on by whole periods.
    BallContact startBeside(const BallContact& here) const {
        BallContact start = m_start;
        for (const int i : {0, 1})
            for (const int c : {0, 1}) {
                const FaceSide& side = m_task.side(i);
                const int face = start.faces[i];
                if (face != here.faces[i] || !side.isClosed(face, c)) continue;
                const double period = side.domainEnd(face)[c] - side.domainStart(face)[c];
                start.uv[i][c] += period * std::round((here.uv[i][c] - start.uv[i][c]) / period);
            }
        return start;
    }

    bool settleAfter(const BallContact& here, double by, BallContact& contact) const {
        return settle(m_task, {here.middle + by * here.ahead, here.ahead}, 0, contact);
    }
    double whereFacesEnd(const BallContact& here, double step) const {
        return lastGood(0, step, 1e-7 * step, [&](double middle) {
            BallContact there = here;
            return settleAfter(here, middle, there) && isInside(m_task, there);
        });
    }
    /// On both sides at once, as people draw them, or one after the other; or a narrow face lies between both.
    bool passesMore(const BallContact& here, const BallContact& next, double border) const {
        if (next.faces[0] != here.faces[0] && next.faces[1] != here.faces[1]) return true;
        BallContact there = next;
        return settleAfter(here, border, there) &&
               std::max(beyond(m_task, there, 0), beyond(m_task, there, 1)) > m_task.reach;
    }
    void addChange(BallPath& path, const BallContact& here, const BallContact& next, double way, double by) {
        BallContact before = here, after = next;
        if (settleAfter(here, by, before) && settleAfter(here, by, after))
            path.changes.push_back(
                {way + arcBetween(here, before), angleBetween(before, after), before, after});
    }

    const BallTask& m_task;
    const BallContact m_start;
};

// ---- Sizes that vary

/// Balls in the planes of a guide, wherever they fit.
class Followed {
 public:
    Followed(const BallTask& task, std::shared_ptr<const BallPath> guide)
        : m_task(task), m_guide(std::move(guide)), m_length(m_guide->length()) {}

    std::vector<BallPath> run() {
        constexpr int kParts = 200;
        const double step = m_length / kParts;
        std::vector<BallPath> paths;
        BallContact last;
        bool isOpen = false;
        for (int i = 0; i <= kParts; ++i) {
            const double way = i == kParts ? m_length : i * step;
            BallContact here = last;
            const bool fits = isOpen ? reach(way, here) || start(way, here) : start(way, here);
            if (fits && !isOpen) {
                paths.emplace_back().guide = m_guide;
                if (i > 0) {
                    BallContact end = here;
                    const double at = border(way, way - step, end);
                    if (at < way) paths.back().stops.push_back({at, end});
                }
                paths.back().stops.push_back({way, here});
            } else if (fits) {
                if (here.faces[0] != last.faces[0] || here.faces[1] != last.faces[1])
                    addChange(paths.back(), last, here, way - step, way);
                paths.back().stops.push_back({way, here});
            } else if (isOpen) {
                BallContact end = last;
                const double at = border(way - step, way, end);
                if (at > way - step) paths.back().stops.push_back({at, end});
            }
            isOpen = fits, last = here;
        }
        std::erase_if(paths, [](const BallPath& path) { return path.stops.size() < 2; });
        if (paths.size() == 1 && m_guide->isClosed && paths[0].from() == 0 && paths[0].to() == m_length)
            paths[0].isClosed = distance(paths[0].stops.front().contact.middle,
                                         paths[0].stops.back().contact.middle) < 1e-6 * m_length;
        return paths;
    }

 private:
    /// From a ball of another size, in steps.
    bool reach(double way, BallContact& contact) const {
        const double share = way / m_length, wanted = sizeAt(m_task, share), before = contact.radius;
        if (!(wanted > 0)) return false;
        const double goal = m_task.width > 0 ? before : wanted * m_task.radius;
        double done = 0, step = 1;
        while (done < 1) {
            const double next = std::min(1., done + step);
            const BallTask task =
                sized(m_task, std::lerp(before, goal, next), next == 1 ? wanted * m_task.width : 0);
            BallContact there = contact;
            const Went went = place(task, m_guide->planeAt(way), 0, there);
            const double leap = 0.5 * std::max(there.radius, contact.radius) + 0.1 * m_length;
            if (went == Went::End || distance(there.middle, contact.middle) > leap) {
                step /= 2;
                if (step < 1. / 256) return false;
                continue;
            }
            contact = there, done = next;
        }
        return true;
    }
    bool start(double way, BallContact& contact) const {
        const auto away = [way](const BallPath::Stop& stop) { return std::abs(stop.way - way); };
        contact = std::ranges::min_element(m_guide->stops, {}, away)->contact;
        return reach(way, contact);
    }
    double border(double good, double bad, BallContact& contact) const {
        return lastGood(good, bad, 1e-8 * m_length, [&](double middle) {
            BallContact there = contact;
            if (!reach(middle, there)) return false;
            contact = there;
            return true;
        });
    }
    void addChange(BallPath& path, const BallContact& last, const BallContact& next, double from,
                   double to) const {
        const auto at = [&](double way, BallContact& contact) {
            return settle(m_task, m_guide->planeAt(way), way / m_length, contact);
        };
        const double way = lastGood(from, to, 1e-9 * m_length, [&](double middle) {
            BallContact there = last;
            return at(middle, there) && isInside(m_task, there);
        });
        BallContact before = last, after = next;
        if (at(way, before) && at(way, after))
            path.changes.push_back({way, angleBetween(before, after), before, after});
    }

    const BallTask& m_task;
    const std::shared_ptr<const BallPath> m_guide;
    const double m_length;
};

// ---- Where balls touch both sides

/// A box around the centres of balls on a face. Between the samples they can lie further out: hence the margin.
zq_mmbox centresOn(const FaceSide& side, int face, double radius) {
    constexpr int kSamples = 6;
    constexpr double kMargin = 0.1;
    zq_mmbox box;
    std::fill_n(box.min, 4, HUGE_VAL), std::fill_n(box.max, 4, -HUGE_VAL);
    for (int i = 0; i <= kSamples; ++i)
        for (int j = 0; j <= kSamples; ++j) {
            const double *from = side.domainStart(face), *to = side.domainEnd(face);
            const double uv[] = {std::lerp(from[0], to[0], double(i) / kSamples),
                                 std::lerp(from[1], to[1], double(j) / kSamples)};
            Foot foot;
            if (!side.footAt(face, uv, foot)) continue;
            const Point centre = foot.at + radius * foot.normal;
            for (int c = 0; c < 3; ++c)
                box.min[c] = std::min(box.min[c], centre[c]), box.max[c] = std::max(box.max[c], centre[c]);
        }
    const double margin =
        kMargin * std::hypot(box.max[0] - box.min[0], box.max[1] - box.min[1], box.max[2] - box.min[2]);
    for (int c = 0; c < 3; ++c) box.min[c] -= margin, box.max[c] += margin;
    return box;
}

/// Over each face of the first side, the height of P + r n above the second one, less r: its zero lines are contact lines.
class ContactSearch {
 public:
    explicit ContactSearch(const BallTask& task) : m_task(task), m_radius(task.radius * sizeAt(task, 0.5)) {}

    /// One ball for every stretch where they touch both sides; of some there may be several.
    std::vector<BallContact> run() {
        std::vector<zq_mmbox> onSecond;
        for (int i = 0; i < m_task.second.count(); ++i)
            onSecond.push_back(centresOn(m_task.second, i, m_radius));
        for (int i = 0; i < m_task.first.count(); ++i) {
            const zq_mmbox own = centresOn(m_task.first, i, m_radius);
            m_near.clear();
            for (int j = 0; j < m_task.second.count(); ++j)
                if (overlap(own, onSecond[j])) m_near.push_back(j);
            if (!m_near.empty()) search(i);
        }
        return std::move(m_found);
    }

 private:
    static bool overlap(const zq_mmbox& a, const zq_mmbox& b) {
        for (int c = 0; c < 3; ++c)
            if (!(a.min[c] <= b.max[c] && b.min[c] <= a.max[c])) return false;
        return true;
    }

    struct Height {
        FaceSide::Place place;
        double off = 0;
    };
    std::optional<Height> heightAt(int face, double u, double v) const {
        const double uv[] = {u, v};
        Foot foot, other;
        if (!m_task.first.footAt(face, uv, foot)) return std::nullopt;
        const Point centre = foot.at + m_radius * foot.normal;
        const auto place = m_task.second.nearestOf(m_near, centre);
        if (!place || !m_task.second.footAt(place->face, place->uv, other)) return std::nullopt;
        return Height{*place, dot(centre - other.at, other.normal) - m_radius};
    }

    void search(int face) {
        nurbs::ZeroLineTask task;
        task.surface = m_task.first[face].surface;
        task.depth = 1;
        task.value = [&](double u, double v) {
            const auto height = heightAt(face, u, v);
            return height ? height->off : std::nan("");
        };
        for (const auto& line : nurbs::SignNet(task).lines()) walk(face, line);
    }

    /// In steps of half a radius: where the ball leaves a side and comes back there are several paths.
    void walk(int face, const std::vector<nurbs::UvPoint>& line) {
        std::vector<BallContact> run;
        const auto close = [&] {
            if (!run.empty()) m_found.push_back(run[run.size() / 2]);
            run.clear();
        };
        for (size_t k = 0; k + 1 < line.size(); ++k) {
            Foot a, b;
            if (!m_task.first.footAt(face, line[k].data(), a) ||
                !m_task.first.footAt(face, line[k + 1].data(), b))
                continue;
            const int parts = std::clamp(int(distance(a.at, b.at) / (0.5 * m_radius)) + 1, 1, 1000);
            const bool isLast = k + 2 == line.size();
            for (int i = 0; i < parts + isLast; ++i) {
                const double share = double(i) / parts;
                if (const auto contact = contactAt(face, std::lerp(line[k][0], line[k + 1][0], share),
                                                   std::lerp(line[k][1], line[k + 1][1], share)))
                    run.push_back(*contact);
                else
                    close();
            }
        }
        close();
    }

    std::optional<BallContact> contactAt(int face, double u, double v) const {
        const auto height = heightAt(face, u, v);
        if (!height) return std::nullopt;
        BallContact contact;
        contact.faces[0] = face, contact.faces[1] = height->place.face;
        contact.uv[0][0] = u, contact.uv[0][1] = v;
        std::copy_n(height->place.uv, 2, contact.uv[1]);
        for (const int i : {0, 1})
            if (!m_task.side(i).footAt(contact.faces[i], contact.uv[i], contact.feet[i])) return std::nullopt;
        const Foot &a = contact.feet[0], &b = contact.feet[1];
        Vector ahead = cross(a.normal, b.normal);
        constexpr double kSameSide = 1e-6;  // the ball would touch both in one place
        if (!(ahead.length() > kSameSide) || !ahead.normalize()) return std::nullopt;
        contact.radius = m_radius;
        if (!settle(m_task, {a.at + (b.at - a.at) / 2, ahead}, 0.5, contact) || !isInside(m_task, contact) ||
            !a.hasRoomFor(contact.radius) || !b.hasRoomFor(contact.radius))
            return std::nullopt;
        return contact;
    }

    const BallTask& m_task;
    const double m_radius;
    std::vector<int> m_near;
    std::vector<BallContact> m_found;
};

bool isOn(const BallPath& path, const BallContact& contact) {
    const double size = contact.width();
    for (size_t i = 1; i < path.stops.size(); ++i) {
        const Point& from = path.stops[i - 1].contact.middle;
        const Vector step = path.stops[i].contact.middle - from;
        const double length = step.length();
        if (!(length > 0)) continue;
        const double along = dot(contact.middle - from, step) / length;
        if (along < -1e-3 * size || along > length + 1e-3 * size) continue;
        const double way = path.stops[i - 1].way + along;
        if (distance(path.planeAt(way).at, contact.middle) < 0.05 * size) return true;
    }
    return false;
}

void addPaths(const BallTask& task, const BallContact& start, std::vector<BallPath>& rolled,
              std::vector<BallPath>& paths) {
    if (std::ranges::any_of(rolled, [&](const BallPath& path) { return isOn(path, start); })) return;
    // A law runs along the path, which is known only then: first with the size in its middle.
    const double size = sizeAt(task, 0.5);
    const BallTask even = sized(task, task.radius * size, task.width * size);
    BallPath path = Roll(even, start).run();
    if (path.stops.size() < 2) return;
    rolled.push_back(path);
    if (!task.law) {
        paths.push_back(std::move(path));
        return;
    }
    for (BallPath& part : Followed(task, std::make_shared<BallPath>(std::move(path))).run())
        paths.push_back(std::move(part));
}

}  // namespace

CrossPlane BallPath::planeAt(double way) const {
    if (guide) return guide->planeAt(way);
    const auto after = std::upper_bound(stops.begin() + 1, stops.end() - 1, way,
                                        [](double w, const Stop& stop) { return w < stop.way; });
    const BallContact &a = (after - 1)->contact, &b = after->contact;
    // A cubic through the stops, which runs on beyond the ends.
    const double step = after->way - (after - 1)->way, x = (way - (after - 1)->way) / step, y = 1 - x;
    const Vector between = b.middle - a.middle;
    const Point at = a.middle + x * x * (1 + 2 * y) * between + step * x * y * (y * a.ahead - x * b.ahead);
    Vector normal = 6 * x * y * between / step + y * (y - 2 * x) * a.ahead + x * (x - 2 * y) * b.ahead;
    normal.normalize();
    return {at, normal};
}

bool BallPath::contactAt(const BallTask& task, double way, BallContact& contact) const {
    // A start from a stop on the same side of all changes, so that the feet lie on the right faces.
    double from = -HUGE_VAL, to = HUGE_VAL, away = HUGE_VAL;
    const auto change = std::ranges::upper_bound(changes, way, {}, &Change::way);
    if (change != changes.begin()) {
        const Change& last = *(change - 1);
        from = last.way, contact = last.after, away = way - from;
    }
    if (change != changes.end()) {
        to = change->way;
        if (to - way < away) contact = change->before, away = to - way;
    }
    const auto next = std::lower_bound(stops.begin(), stops.end(), way,
                                       [](const Stop& stop, double w) { return stop.way < w; });
    constexpr int kAround = 3;
    for (auto stop = next - std::min<ptrdiff_t>(next - stops.begin(), kAround);
         stop != stops.end() && stop - next < kAround; ++stop)
        if (stop->way > from && stop->way < to && std::abs(stop->way - way) < away)
            away = std::abs(stop->way - way), contact = stop->contact;
    if (!(away < HUGE_VAL)) return false;

    // Between neighbours on the same faces a cubic is so near that one step is left to do.
    const Stop* around[4];
    int count = 0;
    for (auto stop = next - std::min<ptrdiff_t>(next - stops.begin(), 2);
         stop != stops.end() && stop - next < 2; ++stop)
        if (stop->way > from && stop->way < to && std::ranges::equal(stop->contact.faces, contact.faces))
            around[count++] = &*stop;
    if (count > 1 && way >= around[0]->way && way <= around[count - 1]->way) {
        std::ranges::fill(contact.uv[0], 0), std::ranges::fill(contact.uv[1], 0);
        for (int i = 0; i < count; ++i) {
            double share = 1;
            for (int k = 0; k < count; ++k)
                if (k != i) share *= (way - around[k]->way) / (around[i]->way - around[k]->way);
            for (int c = 0; c < 4; ++c)
                contact.uv[c / 2][c % 2] += share * around[i]->contact.uv[c / 2][c % 2];
        }
    }
    return settle(task, planeAt(way), way / length(), contact);
}

std::vector<BallPath> MS_ball_paths(const BallTask& task) {
    std::vector<BallPath> rolled, paths;
    if (!(task.radius > 0) || !std::isfinite(task.radius)) return paths;
    for (const BallContact& start : ContactSearch(task).run()) addPaths(task, start, rolled, paths);
    return paths;
}

std::vector<BallPath> MS_ball_paths_from(const BallTask& task, const Point& start) {
    std::vector<BallPath> rolled, paths;
    BallContact contact;
    for (const int i : {0, 1}) {
        const auto place = task.side(i).nearest(start, HUGE_VAL);
        if (!place || !task.side(i).footAt(place->face, place->uv, contact.feet[i])) return paths;
        contact.faces[i] = place->face;
        std::copy_n(place->uv, 2, contact.uv[i]);
    }
    const Vector &a = contact.feet[0].normal, &b = contact.feet[1].normal;
    Vector ahead = cross(a, b);
    const double size = task.radius * sizeAt(task, 0.5), open = 1 + dot(a, b);
    if (!(size > 0) || !(open > 1e-6) || !ahead.normalize()) return paths;
    // The ball between the tangent planes, and its feet there.
    const Point centre = start + size / open * (a + b);
    for (const int i : {0, 1}) {
        Foot& foot = contact.feet[i];
        const auto move = foot.along(centre - size * foot.normal - foot.at);
        for (const int c : {0, 1}) contact.uv[i][c] += move[c];
    }
    contact.radius = size;
    if (settle(task, {start, ahead}, 0.5, contact)) addPaths(task, contact, rolled, paths);
    return paths;
}

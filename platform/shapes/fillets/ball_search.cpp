#include "shapes/fillets/ball_search.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "base/finite.h"
#include "nurbs/meeting/sign_net.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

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

double sizeOf(const FaceSide& side) {
    double sum = 0;
    for (int i = 0; i < side.count(); ++i) {
        const zq_mmbox& box = side.box(i);
        sum += std::hypot(box.max[0] - box.min[0], box.max[1] - box.min[1], box.max[2] - box.min[2]);
    }
    return sum / side.count();
}

/// Over each face of one side, the height of P + r n above the other one, less r: its zero lines are contact lines.
class ContactSearch {
 public:
    ContactSearch(const BallTask& task, int own)
        : m_task(task),
          m_own(own),
          m_side(task.side(m_own)),
          m_other(task.side(1 - m_own)),
          m_radius(task.radius) {}

    /// One ball for every stretch where they touch both sides; of some there may be several.
    std::vector<BallContact> run() {
        std::vector<zq_mmbox> onOther;
        for (int i = 0; i < m_other.count(); ++i) onOther.push_back(centresOn(m_other, i, m_radius));
        for (int i = 0; i < m_side.count(); ++i) {
            const zq_mmbox own = centresOn(m_side, i, m_radius);
            m_near.clear();
            for (int j = 0; j < m_other.count(); ++j)
                if (overlap(own, onOther[j]) && !lieOnEachOther(i, j)) m_near.push_back(j);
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

    /// As when the same surface is on both sides: balls touch both in one place everywhere.
    bool lieOnEachOther(int own, int other) const {
        if (m_side[own].lift != m_other[other].lift) return false;
        constexpr double kSame = 1e-6;  // of the radius
        const double *from = m_side.domainStart(own), *to = m_side.domainEnd(own);
        int same = 0;
        constexpr int kPlaces = 3;
        for (int i = 0; i < kPlaces; ++i)
            for (int j = 0; j < kPlaces; ++j) {
                const double uv[] = {std::lerp(from[0], to[0], (i + 0.5) / kPlaces),
                                     std::lerp(from[1], to[1], (j + 0.5) / kPlaces)};
                Foot foot;
                same += m_side.footAt(own, uv, foot) && m_other.isOn(other, foot.at, kSame * m_radius);
            }
        return 2 * same > kPlaces * kPlaces;
    }

    struct Height {
        FaceSide::Place place;
        double off = 0;
    };
    std::optional<Height> heightAt(int face, double u, double v) const {
        const double uv[] = {u, v};
        Foot foot, other;
        if (!m_side.footAt(face, uv, foot)) return std::nullopt;
        const Point centre = foot.at + m_radius * foot.normal;
        const auto place = m_other.nearestOf(m_near, centre);
        if (!place || !m_other.footAt(place->face, place->uv, other)) return std::nullopt;
        return Height{*place, dot(centre - other.at, other.normal) - m_radius};
    }

    void search(int face) {
        nurbs::ZeroLineTask task;
        task.surface = m_side[face].surface;
        task.depth = 1;
        task.value = [&](double u, double v) {
            const auto height = heightAt(face, u, v);
            return height ? height->off : std::nan("");
        };
        for (const auto& line : nurbs::SignNet(task).lines()) walk(face, line);
    }

    /// In steps of half a radius, or less where the line is short: trims may have left only its middle. Where the ball leaves a side and
    /// comes back there are several paths. So there are where both sides touch on the way, as pipes of one size do: a path ends there, and
    /// the next one runs the other way.
    void walk(int face, const std::vector<nurbs::UvPoint>& line) {
        std::vector<BallContact> run;
        const auto close = [&] {
            if (!run.empty()) m_found.push_back(startOf(run));
            run.clear();
        };
        std::vector<double> lengths;
        for (size_t k = 0; k + 1 < line.size(); ++k) {
            Foot a, b;
            const bool areThere =
                m_side.footAt(face, line[k].data(), a) && m_side.footAt(face, line[k + 1].data(), b);
            lengths.push_back(areThere ? distance(a.at, b.at) : 0);
        }
        constexpr double kFewest = 16;
        const double step =
            std::min(0.5 * m_radius, std::accumulate(lengths.begin(), lengths.end(), 0.) / kFewest);
        for (size_t k = 0; k + 1 < line.size(); ++k) {
            if (!(lengths[k] > 0)) continue;
            const int parts = qx::wholeWithin(lengths[k] / step + 1, 1, 1000);
            const bool isLast = k + 2 == line.size();
            for (int i = 0; i < parts + isLast; ++i) {
                const double share = double(i) / parts;
                const auto contact = contactAt(face, std::lerp(line[k][0], line[k + 1][0], share),
                                               std::lerp(line[k][1], line[k + 1][1], share));
                if (!contact || (!run.empty() && areOpposed(run.back(), *contact))) close();
                if (contact) run.push_back(*contact);
            }
        }
        close();
    }

    /// In the middle of its longest part where the ball doesn't nearly fill a bend: there it hardly moves, and can't tell which way it
    /// rolls.
    static const BallContact& startOf(const std::vector<BallContact>& run) {
        const auto isRoomy = [](const BallContact& ball) {
            constexpr double kRoomy = 0.5;
            const auto bend = [&](int side) { return ball.feet[side].bendAlong(ball.ahead); };
            return ball.radius * std::max(bend(0), bend(1)) <= kRoomy;
        };
        size_t from = 0, most = 0, middle = run.size() / 2;
        for (size_t i = 0; i <= run.size(); ++i)
            if (i == run.size() || !isRoomy(run[i])) {
                if (i - from > most) most = i - from, middle = from + most / 2;
                from = i + 1;
            }
        return run[middle];
    }
    static bool areOpposed(const BallContact& a, const BallContact& b) {
        const Vector step = b.middle - a.middle;
        return dot(step, a.ahead) * dot(step, b.ahead) < 0;
    }

    std::optional<BallContact> contactAt(int face, double u, double v) const {
        const auto height = heightAt(face, u, v);
        if (!height) return std::nullopt;
        BallContact contact;
        contact.faces[m_own] = face, contact.faces[1 - m_own] = height->place.face;
        contact.uv[m_own][0] = u, contact.uv[m_own][1] = v;
        std::copy_n(height->place.uv, 2, contact.uv[1 - m_own]);
        for (const int i : {0, 1})
            if (!m_task.side(i).footAt(contact.faces[i], contact.uv[i], contact.feet[i])) return std::nullopt;
        const Foot &a = contact.feet[0], &b = contact.feet[1];
        Vector ahead = cross(a.normal, b.normal);
        constexpr double kSameSide = 1e-6;  // the ball would touch both in one place
        if (!(ahead.length() > kSameSide) || !ahead.normalize()) return std::nullopt;
        contact.radius = m_radius;
        if (!m_task.settle({a.at + (b.at - a.at) / 2, ahead}, 0.5, contact) || !m_task.isInside(contact) ||
            !a.hasRoomFor(contact.radius) || !b.hasRoomFor(contact.radius))
            return std::nullopt;
        return contact;
    }

    const BallTask& m_task;
    const int m_own;
    const FaceSide &m_side, &m_other;
    const double m_radius;
    std::vector<int> m_near;
    std::vector<BallContact> m_found;
};
}  // namespace

std::vector<BallContact> MS_find_balls(const BallTask& task) {
    // On a large sheet, a line round a stud may lie between all places where anybody looks, and so may one round a rung on a long leg. On
    // the other side it runs from border to border. What both find is rolled along once: from where the plainly smaller faces have it.
    const int first = 2 * sizeOf(task.second) < sizeOf(task.first);
    std::vector<BallContact> found = ContactSearch(task, first).run();
    std::ranges::move(ContactSearch(task, 1 - first).run(), std::back_inserter(found));
    return found;
}

std::optional<BallContact> MS_ball_near(const BallTask& task, const Point& start) {
    BallContact atEdge;
    for (const int i : {0, 1}) {
        const auto place = task.side(i).nearest(start, HUGE_VAL);
        if (!place || !task.side(i).footAt(place->face, place->uv, atEdge.feet[i])) return std::nullopt;
        atEdge.faces[i] = place->face;
        std::copy_n(place->uv, 2, atEdge.uv[i]);
    }
    const Vector &a = atEdge.feet[0].normal, &b = atEdge.feet[1].normal;
    Vector ahead = cross(a, b);
    const double open = 1 + dot(a, b);
    if (!(task.radius > 0) || !(open > 1e-6) || !ahead.normalize()) return std::nullopt;
    /// The ball between the tangent planes, and its feet there.
    const auto betweenPlanes = [&](double radius) {
        BallContact ball = atEdge;
        const Point centre = start + radius / open * (a + b);
        for (const int i : {0, 1}) {
            const Foot& foot = ball.feet[i];
            const auto move = foot.along(centre - radius * foot.normal - foot.at);
            for (const int c : {0, 1}) ball.uv[i][c] += move[c];
        }
        ball.radius = radius;
        return ball;
    };
    const CrossPlane across{start, ahead};
    const auto isThere = [&](const BallTask& its, BallContact& ball) {
        return its.settle(across, 0.5, ball) && its.place(across, 0.5, ball) != BallStep::End;
    };
    BallContact ball = betweenPlanes(task.radius);
    if (isThere(task, ball)) return ball;
    // Where sides meet at a flat angle, another ball beyond the edge may be as near. One that grows there stays on them.
    constexpr double kFirst = 0.1, kGrowth = 1.25;
    double share = kFirst;
    ball = betweenPlanes(share * task.radius);
    while (share < 1 && isThere(task.ofSize(share * task.radius, share * task.width), ball)) share *= kGrowth;
    return share >= 1 && isThere(task, ball) ? std::optional(ball) : std::nullopt;
}

#include "shapes/fillets/tubes.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "base/os/tasks.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/largest.h"
#include "shapes/drawn/builders.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/fillets/framed_line.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

ZqOwned<zq_spline> circleOf(const TubeSection& section) {
    return ZqOwned<zq_spline>(
        MO_circle_bs(1, section.spans, section.seam, section.seam + 2 * std::numbers::pi, section.degree));
}

/// Along the line, outwards, and up.
Point placeIn(const LineFrame& frame, const Vector& place) {
    return frame.at + place[0] * frame.along + place[1] * frame.outwards + place[2] * frame.normal;
}
Vector inFrame(const LineFrame& frame, const Vector& v) {
    return {dot(v, frame.along), dot(v, frame.outwards), dot(v, frame.normal)};
}

class Tube {
 public:
    Tube(const TubeSide& side, const TubeSection& section, const zq_spline& circle)
        : m_side(side), m_section(section), m_circle(circle), m_way(side.line, side.options.side) {
        for (int i = 0; i < circle.cvCount(); ++i) {
            // The seam lies where neither the line nor the surface often runs.
            const double size = std::numbers::sqrt2 / 2 / circle.weight(i), x = size * circle.cv(i)[0],
                         y = size * circle.cv(i)[1];
            m_round.emplace_back(0, section.aside + x - y, section.above + x + y);
        }
    }
    /// False where it doesn't fit into its line's bends.
    bool measure() { return m_way.measure() && narrowness() < 1; }

    /// The end of one and the start of the other get into the plane that halves their corner. False where they can't.
    static bool meet(Tube& first, Tube& second) {
        const auto last = first.m_way.at(1), next = second.m_way.at(0);
        if (!last || !next) return false;
        constexpr double kSmooth = 0.99985;  // the cosine of a degree
        if (dot(last->along, next->along) > kSmooth) return true;
        const Vector across = last->along + next->along;
        const Point corner = last->at + (next->at - last->at) / 2;
        std::vector<Move> ends, starts;
        for (size_t i = 0; i < first.m_round.size(); ++i) {
            const auto P = first.cutAt(1, i, corner, across), Q = second.cutAt(0, i, corner, across);
            constexpr double kApart = 0.1;  // radii: sides that bend otherwise each give way by a half of it
            if (!P || !Q || !(distance(P->at, Q->at) < kApart * first.m_side.radius(1))) return false;
            const Point both = P->at + (Q->at - P->at) / 2;
            ends.push_back({P->slide, inFrame(P->frame, both - P->at)});
            starts.push_back({Q->slide, inFrame(Q->frame, both - Q->at)});
        }
        first.m_end = std::move(ends), second.m_start = std::move(starts);
        return true;
    }
    void endSquare(bool atEnd) { (atEnd ? m_end : m_start).clear(); }

    /// Its ends move no section past another one, nor round a narrow bend just behind a corner.
    bool hasRoom() {
        if (endsSquare()) return true;
        findReaches();
        constexpr int kLooks = 32;
        constexpr double kBend = 0.1;  // radii
        std::vector<double> before(m_round.size(), -HUGE_VAL);
        for (int look = 0; look <= kLooks; ++look) {
            const double share = double(look) / kLooks;
            const auto frame = m_way.at(share);
            if (!frame) return false;
            for (size_t i = 0; i < m_round.size(); ++i) {
                const double slide = moveAt(share, i).slide, place = share + slide;
                const auto there = m_way.at(place);
                if (!there || !(place > before[i]) ||
                    distance(there->at, frame->at + slide * m_way.length() * frame->along) >
                        kBend * m_side.radius(share))
                    return false;
                before[i] = place;
            }
        }
        return true;
    }

    SheetAlong made() const {
        Sections sections{m_circle, [&](double share, double* points) {
                              auto frame = m_way.at(share);
                              const double radius = m_side.radius(share);
                              if (!frame || !(radius > 0)) return false;
                              for (size_t i = 0; i < m_round.size(); ++i) {
                                  const Move move = moveAt(share, i);
                                  if (!endsSquare()) frame = m_way.at(share + move.slide);
                                  if (!frame) return false;
                                  const Point place = placeIn(*frame, radius * m_round[i] + move.rest);
                                  std::copy_n(place.data(), 3, points + 3 * i);
                              }
                              return true;
                          }};
        FlangeOptions free = m_side.options;
        free.angle = 0;  // tubes have no edges that neighbours run on from
        return MS_fit_along(m_way, sections, free.gap, free);
    }

 private:
    /// What a corner does to a control point of the section that ends there.
    struct Move {
        double slide = 0;  ///< along the line, as a share of it
        Vector rest;       ///< in the frame of that place
    };
    bool endsSquare() const { return m_start.empty() && m_end.empty(); }

    struct Cut {
        Point at;
        double slide;
        LineFrame frame;
    };
    /// Where a control point of the last section gets into a plane as it goes along the line.
    std::optional<Cut> cutAt(double end, size_t i, const Point& corner, const Vector& across) const {
        constexpr int kMostSteps = 20;
        constexpr double kThere = 1e-5, kFar = 6;  // radii: far from the origin rounding allows no less
        const double radius = m_side.radius(end);
        double slide = 0;
        for (int step = 0; step < kMostSteps; ++step) {
            const auto frame = m_way.at(end + slide);
            if (!frame) return std::nullopt;
            const Point place = placeIn(*frame, radius * m_round[i]);
            const double left = dot(corner - place, across) / dot(frame->along, across);
            if (std::abs(left) < kThere * radius) return Cut{place, slide, *frame};
            slide += left / m_way.length();
            if (!(std::abs(slide) * m_way.length() < kFar * radius)) return std::nullopt;
        }
        return std::nullopt;
    }

    /// How much it fills the narrowest bend of its line: from 1 on its inner side would run backwards there.
    double narrowness() const {
        const FlangeOptions& options = m_side.options;
        std::vector<double> joints{options.from};
        for (const Crossing& leap : m_way.leaps(options))
            if (leap.share > options.from && leap.share < options.to) joints.push_back(leap.share);
        joints.push_back(options.to);
        const double step = 1e-3 * (options.to - options.from);
        return nurbs::largestOver(joints, 50, [&](double share) {
            const double from = std::clamp(share, options.from + step, options.to - 2 * step),
                         radius = m_side.radius(share);
            const auto here = m_way.at(from), next = m_way.at(from + step);
            if (!here || !next || !(radius > 0)) return HUGE_VAL;
            // The sides turn with the line, each by its own part of that: the tube's slowest lies where both come together.
            const double outwards = dot(next->outwards - here->outwards, here->along),
                         upwards = dot(next->normal - here->normal, here->along);
            return radius *
                   (std::hypot(outwards, upwards) - m_section.aside * outwards - m_section.above * upwards) /
                   dot(next->at - here->at, here->along);
        });
    }

    /// Sections stand square again where the line begins to bend otherwise, if that is far enough from the corner.
    void findReaches() {
        const auto farthest = [](const std::vector<Move>& moves) {
            double most = 0;
            for (const Move& move : moves) most = std::max(most, std::abs(move.slide));
            constexpr double kRoom = 3;
            return kRoom * most;
        };
        const double start = farthest(m_start), end = farthest(m_end);
        m_startsReach = m_endsReach = 1;
        for (const Crossing& leap : m_way.leaps(m_side.options)) {
            if (leap.smooth >= 2 || !(leap.share > 0 && leap.share < 1)) continue;
            if (m_startsReach == 1 && leap.share > start) m_startsReach = leap.share;
            if (1 - leap.share > end) m_endsReach = 1 - leap.share;
        }
    }
    static double partOf(double away, double reach) {
        const double part = std::max(0., 1 - away / reach);
        return reach < 1 ? part * part : part;
    }
    Move moveAt(double share, size_t i) const {
        Move move;
        const auto add = [&](const std::vector<Move>& moves, double part) {
            if (!moves.empty()) move.slide += part * moves[i].slide, move.rest += part * moves[i].rest;
        };
        add(m_start, partOf(share, m_startsReach)), add(m_end, partOf(1 - share, m_endsReach));
        return move;
    }

    const TubeSide& m_side;
    const TubeSection& m_section;
    const zq_spline& m_circle;
    FramedLine m_way;
    std::vector<Vector> m_round;                ///< a circle's control points in its frame, for a radius of 1
    std::vector<Move> m_start, m_end;           ///< what corners do to these; empty where they end square
    double m_startsReach = 1, m_endsReach = 1;  ///< so far along the line they move sections
};

}  // namespace

double TubeSection::deviation() const {
    const ZqOwned<zq_spline> circle = circleOf(*this);
    double most = 0;
    const int looks = 16 * spans;
    for (int i = 0; circle && i < looks; ++i) {
        double P[4] = {};
        zq_eval_bs_0(std::lerp(circle->start(), circle->end(), double(i) / looks), circle.get(), P);
        most = std::max(most, std::abs(std::hypot(P[0], P[1]) - 1));
    }
    return most;
}

std::vector<SheetAlong> MS_offset_tubes(std::span<const TubeSide> sides, bool isClosed,
                                        const TubeSection& section) {
    const size_t count = sides.size();
    std::vector<SheetAlong> made(count);
    const ZqOwned<zq_spline> circle = circleOf(section);
    if (!circle) return made;
    std::vector<std::optional<Tube>> tubes(count);
    qxUtil::parallelFor(count, 1, [&](size_t i) {
        if (sides[i].line) tubes[i].emplace(sides[i], section, *circle);
        if (tubes[i] && !tubes[i]->measure()) tubes[i].reset();
    });
    if (!std::ranges::all_of(tubes, [](const auto& tube) { return tube.has_value(); })) return made;
    const auto open = [&](size_t i) {
        const size_t next = (i + 1) % count;
        tubes[i]->endSquare(true), tubes[next]->endSquare(false);
        made[i].isOpen = made[next].isOpen = true;
    };
    const size_t corners = isClosed ? count : count - 1;
    for (size_t i = 0; i < corners; ++i)
        if (!sides[i].options.isClosed && !Tube::meet(*tubes[i], *tubes[(i + 1) % count])) open(i);
    for (size_t i = 0; i < count; ++i)
        if (!tubes[i]->hasRoom()) open(i), open((i + count - 1) % count);
    qxUtil::parallelFor(count, 1, [&](size_t i) {
        const bool isOpen = made[i].isOpen;
        made[i] = tubes[i]->made();
        made[i].isOpen = isOpen;
    });
    return made;
}

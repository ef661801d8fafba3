#include "nurbs/meeting/meetings.h"

#include <algorithm>

namespace nurbs {

double Partner::apart(const Place& a, const Place& b, bool overJoint) const {
    const Vector3 here = at(a);
    const double direct = length(at(b) - here);
    if (overJoint && isEnd(a) && isEnd(b)) return direct;
    return std::max(direct, length(at({0.5 * (a[0] + b[0]), 0.5 * (a[1] + b[1])}) - here));
}

void Findings::addPlace(double t, const std::array<double, 2>& other, double distance) {
    m_places.push_back({{t, other}, {t, other}, distance, false});
}

void Findings::addStretch(const Stretch::End& from, const Stretch::End& to) {
    m_stretches.push_back({from, to, 0, true});
}

Vector3 Findings::at(double t) const {
    const SplineView* piece = &m_pieces.back();
    for (const SplineView& p : m_pieces)
        if (t >= p.knots[p.degree - 1] && t <= p.knots[p.degree - 1 + p.spans]) {
            piece = &p;
            break;
        }
    Vector3 place = {};
    evaluate(*piece, t, 0, place.data());
    return place;
}

bool Findings::isEndOfCurve(double t) const {
    const SplineView &first = m_pieces.front(), &last = m_pieces.back();
    return t == first.knots[first.degree - 1] || t == last.knots[last.degree - 1 + last.spans];
}

std::vector<Stretch> Findings::result(const Partner& partner) {
    joinStretches(partner);
    // An arc that only reaches into a stretch comes nearest at its end.
    std::erase_if(m_places, [&](const Stretch& place) {
        return std::any_of(m_stretches.begin(), m_stretches.end(), [&](const Stretch& s) {
            const Vector3 here = at(place.from.t);
            return (place.from.t >= s.from.t && place.from.t <= s.to.t) ||
                   length(here - at(s.from.t)) <= 4 * m_tolerance ||
                   length(here - at(s.to.t)) <= 4 * m_tolerance;
        });
    });
    std::vector<Stretch> overlaps, places;
    for (const Stretch& stretch : m_stretches) {
        const Stretch found = judged(stretch, partner);
        (found.isOverlap ? overlaps : m_places).push_back(found);
    }
    const auto isBefore = [](const Stretch& a, const Stretch& b) { return a.from.t < b.from.t; };
    std::sort(m_places.begin(), m_places.end(), isBefore);
    for (const Stretch& place : m_places) {
        // The same place was found next to this one, or at the start of a closed curve.
        const size_t count = places.size();
        bool isKnown = false;
        for (size_t i = 0; i < count && !isKnown; ++i) {
            if (i >= 2 && i + 4 < count) i = count - 4;
            isKnown = isSame(places[i], place, partner);
            if (isKnown && place.distance < places[i].distance) places[i] = place;
        }
        if (!isKnown) places.push_back(place);
    }
    places.insert(places.end(), overlaps.begin(), overlaps.end());
    std::sort(places.begin(), places.end(), isBefore);
    return places;
}

void Findings::joinStretches(const Partner& partner) {
    std::sort(m_stretches.begin(), m_stretches.end(),
              [](const Stretch& a, const Stretch& b) { return a.from.t < b.from.t; });
    std::vector<Stretch> joined;
    for (const Stretch& next : m_stretches) {
        const auto before = std::find_if(joined.rbegin(), joined.rend(), [&](const Stretch& s) {
            return length(at(s.to.t) - at(next.from.t)) <= m_tolerance &&
                   partner.apart(s.to.other, next.from.other, false) <= 10 * m_tolerance;
        });
        if (before == joined.rend())
            joined.push_back(next);
        else if (next.to.t > before->to.t)
            before->to = next.to;
    }
    m_stretches.swap(joined);
}

/// An overlap keeps to its partner and leaves it at an end, or suddenly. In a touch the distance grows all the way from
/// one place, and that place stands for it.
Stretch Findings::judged(const Stretch& stretch, const Partner& partner) const {
    constexpr int kSamples = 32;
    const double from = stretch.from.t, to = stretch.to.t;
    const auto distance = [&](double t, std::array<double, 2>& other) {
        double d = 0;
        return partner.nearest(at(t), stretch, other, d) ? d : HUGE_VAL;
    };
    std::array<double, 2> other;
    double profile[kSamples + 1];
    int least = 0;
    bool alongEdge = false;  // of the partner, which then ends nowhere on the way
    double run = 0;
    Vector3 last = at(from);
    for (int i = 0; i <= kSamples; ++i) {
        const double t = from + (to - from) * i / kSamples;
        profile[i] = distance(t, other);
        if (profile[i] < profile[least]) least = i;
        if (i == kSamples / 2) alongEdge = partner.isEnd(other);
        const Vector3 here = at(t);
        run += length(here - last);
        last = here;
    }
    const auto climbsTo = [&](int side, const Stretch::End& end) {
        const int edge = side < 0 ? 0 : kSamples;
        const bool isEnd = isEndOfCurve(end.t) || partner.isEnd(end.other);
        if (isEnd && std::abs(least - edge) <= 2) return true;
        return profile[edge] >= 1e-3 * m_tolerance && profile[(least + edge) / 2] >= 0.02 * profile[edge];
    };
    const auto endsAt = [&](const Stretch::End& end, double reached) {
        const bool parts = reached > std::max(0.1 * m_tolerance, 2 * profile[least]);
        return isEndOfCurve(end.t) || (partner.isEnd(end.other) && !(alongEdge && parts));
    };
    const bool endsBothWays = endsAt(stretch.from, profile[0]) && endsAt(stretch.to, profile[kSamples]);
    if (run > 4 * m_tolerance && (endsBothWays || !climbsTo(-1, stretch.from) || !climbsTo(1, stretch.to)))
        return stretch;

    // Golden section around the lowest sample.
    constexpr double kGolden = 0.381966011250105;
    double low = from + (to - from) * std::max(0, least - 1) / kSamples;
    double high = from + (to - from) * std::min(kSamples, least + 1) / kSamples;
    double a = low + kGolden * (high - low), b = high - kGolden * (high - low);
    double atA = distance(a, other), atB = distance(b, other);
    for (int i = 0; i < 60 && high - low > 1e-12 * (std::abs(low) + std::abs(high)); ++i) {
        if (atA < atB) {
            high = b, b = a, atB = atA;
            atA = distance(a = low + kGolden * (high - low), other);
        } else {
            low = a, a = b, atA = atB;
            atB = distance(b = high - kGolden * (high - low), other);
        }
    }
    Stretch place;
    double t = from + (to - from) * least / kSamples;
    place.distance = distance(t, place.from.other);
    for (const double candidate : {from, to, 0.5 * (low + high)})
        if (const double d = distance(candidate, other); d < place.distance)
            t = candidate, place.distance = d, place.from.other = other;
    place.from.t = t;
    place.to = place.from;
    return place;
}

/// Places are one when the way between them keeps to the partner, or when a joint lies between them.
bool Findings::isSame(const Stretch& a, const Stretch& b, const Partner& partner) const {
    const double apart = length(at(a.from.t) - at(b.from.t));
    if (apart <= 4 * m_tolerance && isEndOfCurve(a.from.t) && isEndOfCurve(b.from.t) &&
        partner.apart(a.from.other, b.from.other, true) <= 4 * m_tolerance)
        return true;
    if (apart <= 4 * m_tolerance && partner.isEnd(a.from.other) && partner.isEnd(b.from.other) &&
        partner.apart(a.from.other, b.from.other, true) <= 4 * m_tolerance)
        return std::abs(a.from.t - b.from.t) <= 1e-6 * (std::abs(a.from.t) + std::abs(b.from.t)) ||
               apart == 0;

    // A curve always keeps to itself: two ways that share a part tell nothing.
    if (partner.isCurveItself &&
        std::max(a.from.t, b.from.t) >= std::min(a.from.other[0], b.from.other[0]))
        return false;

    constexpr int kSteps = 8;
    const Stretch between{a.from, b.from, 0, false};
    for (const int i : {4, 1, 7, 2, 6, 3, 5}) {
        Partner::Place other;
        double distance;
        const Vector3 point = at(a.from.t + (b.from.t - a.from.t) * i / kSteps);
        if (!partner.nearest(point, between, other, distance) || distance > m_tolerance) return false;
    }
    return true;
}

}  // namespace nurbs

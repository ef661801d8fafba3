#include "nurbs/meeting/meetings.h"

#include <algorithm>

namespace nurbs {

bool Partner::isOverJoint(const Place& from, const Place& to) const {
    return m_parameters[0].leaps(from[0], to[0]) || m_parameters[1].leaps(from[1], to[1]);
}

Partner::Place Partner::halfway(const Place& from, const Place& to) const {
    Place middle;
    for (int i = 0; i < 2; ++i) {
        const Parameter& p = m_parameters[i];
        const double half = 0.5 * (p.to - p.from);
        middle[i] = 0.5 * (from[i] + to[i]);
        if (p.leaps(from[i], to[i])) middle[i] += middle[i] < p.from + half ? half : -half;
    }
    return middle;
}

Partner::Place Partner::besideJoint(const Place& place, const Place& other) const {
    Place result = place;
    for (int i = 0; i < 2; ++i) {
        const Parameter& p = m_parameters[i];
        if ((place[i] == p.from || place[i] == p.to) && p.leaps(place[i], other[i]))
            result[i] = p.from + p.to - place[i];
    }
    return result;
}

/// A place on a stretch and what lies between the partners there.
struct Findings::Sample {
    Stretch::End end;
    double gap = HUGE_VAL, rise = 0;
    double run = 0;   ///< along the curve, from the start of the run
    size_t part = 0;  ///< of the run
};

void Findings::addPlace(double t, const Partner::Place& other, double distance) {
    m_places.push_back({{t, other}, {t, other}, distance, false});
}

void Findings::addStretch(std::vector<Stretch::End> places) {
    places.front().other = m_partner.besideJoint(places.front().other, places[1].other);
    places.back().other = m_partner.besideJoint(places.back().other, places[places.size() - 2].other);
    // Places on the joint have parameters on either side, and nothing lies between.
    const double least = 1e-9 * (places.back().t - places.front().t);
    const auto note = [&](const Stretch::End& from, const Stretch::End& to) {
        if (to.t - from.t > least) m_stretches.push_back({from, to, 0, true});
    };
    Stretch::End from = places.front();
    for (size_t i = 1; i < places.size(); ++i) {
        Stretch::End low = places[i - 1], high = places[i];
        if (!m_partner.isOverJoint(low.other, high.other)) continue;
        // Each side of the partner's joint has its own stretch.
        for (double t = 0.5 * (low.t + high.t); low.t < t && t < high.t; t = 0.5 * (low.t + high.t)) {
            Stretch::End middle{t, {}};
            double distance;
            if (!m_partner.nearest(m_curve.at(t), low.other, high.other, Partner::Way::Short, middle.other,
                                   distance))
                break;
            (m_partner.isOverJoint(low.other, middle.other) ? high : low) = middle;
        }
        note(from, low);
        from = high;
    }
    note(from, places.back());
}

namespace {

/// Of two that start together, the longer one.
bool isBefore(const Stretch& a, const Stretch& b) {
    return a.from.t < b.from.t || (a.from.t == b.from.t && a.to.t > b.to.t);
}

}  // namespace

std::vector<Stretch> Findings::result() {
    std::sort(m_places.begin(), m_places.end(), isBefore);
    std::sort(m_stretches.begin(), m_stretches.end(), isBefore);
    dropWithin();
    joinStretches();
    std::vector<Stretch> found;
    for (const Run& run : runs()) {
        for (const Stretch& part : run) dropBeside(part);
        constexpr int kSamples = 32;
        std::vector<Sample> samples;
        for (size_t k = 0; k < run.size(); ++k)
            for (int i = 0; i <= kSamples; ++i) {
                const double from = run[k].from.t, to = run[k].to.t;
                Sample sample = sampleAt(from + (to - from) * i / kSamples, run[k]);
                sample.part = k;
                if (!samples.empty())
                    sample.run = samples.back().run +
                                 length(m_curve.at(sample.end.t) - m_curve.at(samples.back().end.t));
                samples.push_back(sample);
            }
        if (isOverlap(run, samples))
            found.insert(found.end(), run.begin(), run.end());
        else
            found.push_back(touchIn(run, samples));
    }

    const size_t first = found.size();
    for (size_t k = 0; k < m_places.size(); ++k) {
        const Stretch& place = m_places[k];
        // The same place was found next to this one, or, for the last ones, at the start of a closed curve.
        const size_t count = found.size();
        const bool isLast = k + kNeighbours >= m_places.size();
        bool isKnown = false;
        for (size_t i = first; i < count && !isKnown; ++i) {
            if (i >= first + (isLast ? kNeighbours : 0) && i + kNeighbours < count) i = count - kNeighbours;
            isKnown = keepsTogether(found[i].from, place.from);
            if (isKnown && place.distance < found[i].distance) found[i] = place;
        }
        if (!isKnown) found.push_back(place);
    }
    std::sort(found.begin(), found.end(), isBefore);
    return found;
}

/// A crossing that the search solved within a stretch belongs to the same meeting. Both are sorted.
void Findings::dropWithin() {
    std::erase_if(m_places, [&](const Stretch& place) {
        auto part = std::upper_bound(m_stretches.begin(), m_stretches.end(), place, isBefore);
        for (int i = 0; i < kNeighbours && part != m_stretches.begin(); ++i)
            if ((--part)->to.t >= place.from.t && goesOn(*part, place)) return true;
        return false;
    });
}

/// So does one next to its ends.
void Findings::dropBeside(const Stretch& part) {
    const auto begin = m_places.begin(), end = m_places.end();
    auto low = std::lower_bound(begin, end, part, isBefore);
    auto high = std::find_if(low, end, [&](const Stretch& place) { return place.from.t > part.to.t; });
    low -= std::min<std::ptrdiff_t>(kNeighbours, low - begin);
    high += std::min<std::ptrdiff_t>(kNeighbours, end - high);
    const auto belongs = [&](const Stretch& place) {
        if (part.from.t < place.from.t && place.from.t < part.to.t) return false;
        return keepsTogether(place.from, part.from) || keepsTogether(place.from, part.to);
    };
    m_places.erase(std::remove_if(low, high, belongs), high);
    // The joint of a closed curve has its other side at the other end of the list.
    if (m_isClosed && !m_places.empty() && belongs(m_places.back())) m_places.pop_back();
    if (m_isClosed && !m_places.empty() && belongs(m_places.front())) m_places.erase(m_places.begin());
}

/// Whether a stretch goes on where another one ended, or lies within it.
bool Findings::goesOn(const Stretch& last, const Stretch& next) const {
    const double t = next.from.t;
    // Further round a closed curve they may keep together as well.
    if (t >= last.to.t)
        return t - last.to.t < 0.5 * (m_curve.end() - m_curve.start()) && keepsTogether(last.to, next.from);
    Stretch::End same{t, {}};
    double distance;
    return m_partner.nearest(m_curve.at(t), last.from.other, last.to.other, Partner::Way::Direct, same.other,
                             distance) &&
           keepsTogether(same, next.from);
}

/// Where a stretch ends only because the arcs were halved there, it goes on; at a joint of the partner a new one begins.
void Findings::joinStretches() {
    // Each with the part that it was last lengthened by: looking through all of it again and again would take long.
    std::vector<Stretch> joined, latest;
    for (const Stretch& next : m_stretches) {
        const size_t stop = joined.size() - std::min<size_t>(kNeighbours, joined.size());
        size_t i = joined.size();
        while (i > stop && !goesOn(latest[i - 1], next)) --i;
        const bool isKnown = i > stop;
        if (isKnown && next.to.t <= joined[i - 1].to.t) continue;
        if (!isKnown || m_partner.isOverJoint(joined[i - 1].to.other, next.from.other))
            joined.push_back(next), latest.push_back(next);
        else
            joined[i - 1].to = next.to, latest[i - 1] = next;
    }
    m_stretches.swap(joined);
}

std::vector<Findings::Run> Findings::runs() const {
    std::vector<Run> runs;
    for (const Stretch& next : m_stretches) {
        const auto last = runs.rbegin() + std::min<std::ptrdiff_t>(kNeighbours, runs.size());
        const auto before =
            std::find_if(runs.rbegin(), last, [&](const Run& run) { return goesOn(run.back(), next); });
        if (before == last)
            runs.push_back({next});
        else
            before->push_back(next);
    }
    // A closed curve's last stretch may go on at its start.
    if (m_isClosed && runs.size() > 1 && keepsTogether(runs.back().back().to, runs.front().front().from)) {
        runs.back().insert(runs.back().end(), runs.front().begin(), runs.front().end());
        runs.erase(runs.begin());
    }
    // On a joint or a pole the partner has other parameters for the same place.
    for (Run& run : runs) {
        const auto isPlace = [&](const Stretch& s) {
            return length(m_curve.at(s.to.t) - m_curve.at(s.from.t)) <= m_tolerance &&
                   s.to.t - s.from.t < 0.5 * (m_curve.end() - m_curve.start());
        };
        if (!std::all_of(run.begin(), run.end(), isPlace)) std::erase_if(run, isPlace);
    }
    return runs;
}

Findings::Sample Findings::sampleAt(double t, const Stretch& part) const {
    Sample sample;
    sample.end.t = t;
    if (m_partner.nearest(m_curve.at(t), part.from.other, part.to.other, Partner::Way::Direct,
                          sample.end.other, sample.gap))
        sample.rise = m_partner.rise(sample.end.other, unit(m_curve.at(t, 1)));
    return sample;
}

/// Nothing is left of a closed curve where the partners could part.
bool Findings::isAllRound(const Run& run) const {
    double covered = 0;
    for (const Stretch& part : run) covered += part.to.t - part.from.t;
    return m_isClosed && covered > 0.99 * (m_curve.end() - m_curve.start());
}

bool Findings::isOverlap(const Run& run, const std::vector<Sample>& samples) const {
    if (samples.back().run <= 4 * m_tolerance) return false;
    if (isAllRound(run)) return true;
    // What runs along an end of the partner isn't stopped by it.
    const bool isAlongEnd = m_partner.endsAt(samples[samples.size() / 2].end.other);
    const auto ends = [&](const Sample& s) {
        return endsAt(s.end.t) || (!isAlongEnd && m_partner.endsAt(s.end.other));
    };
    if (ends(samples.front()) && ends(samples.back())) return true;
    double least = HUGE_VAL, most = 0;
    for (const Sample& s : samples) least = std::min(least, s.gap), most = std::max(most, s.gap);
    // A touch of second order is this close for a thirtieth of its length, one of sixth order for a third.
    const double close = least + std::max(1e-3 * (most - least), accuracyOf(m_tolerance));
    double together = 0;
    for (size_t i = 1; i < samples.size(); ++i)
        if (samples[i - 1].gap <= close && samples[i].gap <= close)
            together += samples[i].run - samples[i - 1].run;
    return together > 0.5 * samples.back().run;
}

/// Where the partners are parallel, else where they are nearest: golden section around the best sample.
Stretch Findings::touchIn(const Run& run, const std::vector<Sample>& samples) const {
    const double wide = 0.5 * samples.back().run;
    const auto score = [&](const Sample& s) {
        return s.gap <= m_tolerance ? std::hypot(s.gap, wide * s.rise) : HUGE_VAL;
    };
    Sample best = samples[0];
    const auto offer = [&](const Sample& s) {
        if (score(s) < score(best)) best = s;
    };
    size_t least = 0;
    for (size_t i = 1; i < samples.size(); ++i)
        if (score(samples[i]) < score(samples[least])) least = i;
    best = samples[least];

    constexpr double kGolden = 0.381966011250105;
    for (const size_t i : {least, least + 1}) {
        if (i == 0 || i == samples.size() || samples[i - 1].part != samples[i].part) continue;
        const Stretch& part = run[samples[i].part];
        double low = samples[i - 1].end.t, high = samples[i].end.t;
        Sample a = sampleAt(low + kGolden * (high - low), part),
               b = sampleAt(high - kGolden * (high - low), part);
        for (int k = 0; k < 60 && high - low > 1e-13 * (std::abs(low) + std::abs(high)); ++k) {
            offer(a), offer(b);
            if (score(a) < score(b)) {
                high = b.end.t, b = a;
                a = sampleAt(low + kGolden * (high - low), part);
            } else {
                low = a.end.t, a = b;
                b = sampleAt(high - kGolden * (high - low), part);
            }
        }
    }
    return {best.end, best.end, best.gap, false};
}

bool Findings::keepsTogether(const Stretch::End& a, const Stretch::End& b) const {
    // A curve always keeps to itself: two ways that share a part tell nothing.
    if (m_partner.isCurveItself() && std::max(a.t, b.t) >= std::min(a.other[0], b.other[0])) return false;
    const double start = m_curve.start(), end = m_curve.end(), domain = end - start;
    double way = b.t - a.t;
    if (m_isClosed && !m_partner.isCurveItself() && std::abs(way) > 0.5 * domain)
        way += way < 0 ? domain : -domain;
    const auto isTogether = [&](double run) {
        double t = a.t + way * run;
        t = t < start ? t + domain : t > end ? t - domain : t;
        Partner::Place place;
        double distance;
        return m_partner.nearest(m_curve.at(t), a.other, b.other, Partner::Way::Short, place, distance) &&
               distance <= m_tolerance;
    };
    if (way != 0) {
        for (const int eighths : {4, 1, 7, 2, 6, 3, 5})
            if (!isTogether(eighths / 8.)) return false;
        // A long overlap on the way leaves the gap next to an end.
        const double size = std::abs(way) * std::max(length(m_curve.at(a.t, 1)), length(m_curve.at(b.t, 1)));
        for (double run = 1. / 16; run * size > m_tolerance; run *= 0.5)
            if (!isTogether(run) || !isTogether(1 - run)) return false;
    }
    // One place of the curve can be two of a partner that crosses itself there.
    return length(m_partner.at(m_partner.halfway(a.other, b.other)) - m_partner.at(a.other)) <=
           length(m_curve.at(a.t) - m_curve.at(b.t)) + 4 * m_tolerance;
}

}  // namespace nurbs

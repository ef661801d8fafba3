#include "nurbs/meeting/meetings.h"

#include <algorithm>

#include "nurbs/closest/closest.h"

namespace nurbs {

bool Partner::isOverJoint(const Place& from, const Place& to) const {
    return m_parameters[0].leaps(from[0], to[0]) || m_parameters[1].leaps(from[1], to[1]);
}

Partner::Place Partner::between(const Place& from, const Place& to, double run) const {
    Place place;
    for (int i = 0; i < 2; ++i) {
        const Parameter& p = m_parameters[i];
        const double size = p.to - p.from;
        double way = to[i] - from[i];
        if (p.leaps(from[i], to[i])) way += way < 0 ? size : -size;
        place[i] = from[i] + run * way;
        if (p.isClosed && place[i] < p.from) place[i] += size;
        if (p.isClosed && place[i] > p.to) place[i] -= size;
    }
    return place;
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
        if (!m_partner.isOverJoint(low.other, high.other)) {
            // No part may be so long that the other way round would be shorter.
            if (m_partner.isOverJoint(from.other, high.other)) note(from, low), from = low;
            continue;
        }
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

/// Sorted along the curve. Those that belong to something else are marked, and go in the end all at once.
struct Findings::Places {
    explicit Places(std::vector<Stretch> places) : list(std::move(places)), isKnown(list.size()) {
        std::sort(list.begin(), list.end(), isBefore);
    }
    std::vector<Stretch> left() const {
        std::vector<Stretch> places;
        for (size_t i = 0; i < list.size(); ++i)
            if (!isKnown[i]) places.push_back(list[i]);
        return places;
    }
    /// The first that isn't before t.
    std::ptrdiff_t next(double t) const {
        const auto isPast = [&](const Stretch& place) { return place.from.t < t; };
        return std::partition_point(list.begin(), list.end(), isPast) - list.begin();
    }

    std::vector<Stretch> list;
    std::vector<char> isKnown;
};

std::vector<Stretch> Findings::result() {
    std::sort(m_stretches.begin(), m_stretches.end(), isBefore);
    std::vector<Stretch> found, partings;
    Places solved(m_places);
    for (const Run& run : runs()) {
        dropWithin(run, solved);
        dropBeside(run.parts.front(), solved);
        dropBeside(run.parts.back(), solved);
        const std::vector<Sample> samples = samplesOf(run);
        if (isOverlap(run, samples))
            addOverlaps(run, found);
        else
            partings.push_back(touchIn(run, samples));
    }
    // Where several overlaps end together, what is left over looks like a touch.
    Places touches(partings);
    for (const Stretch& overlap : found) dropBeside(overlap, touches);

    std::vector<Stretch> places = solved.left(), left = touches.left();
    places.insert(places.end(), left.begin(), left.end());
    std::ranges::sort(places, isBefore);
    const size_t first = found.size();
    for (size_t k = 0; k < places.size(); ++k) {
        const Stretch& place = places[k];
        const auto isKnown = [&](Stretch& known) {
            if (!keepsTogether(known.from, place.from)) return false;
            if (place.distance < known.distance) known = place;
            return true;
        };
        // The same place was found next to this one, or, for the last ones, at the start of a closed curve.
        const auto isNear = [&](size_t i, std::ptrdiff_t steps) {
            return steps <= kNeighbours || areBeside(found[i].from.t, place.from.t);
        };
        bool isNew = true;
        const size_t count = found.size();
        for (size_t i = count; isNew && i > first && isNear(i - 1, count - i + 1); --i)
            isNew = !isKnown(found[i - 1]);
        if (m_isClosed && isNew &&
            (k + kNeighbours >= places.size() || areBeside(place.from.t, m_curve.end())))
            for (size_t i = first; isNew && i < count && isNear(i, i - first + 1); ++i)
                isNew = !isKnown(found[i]);
        if (isNew) found.push_back(place);
    }
    std::sort(found.begin(), found.end(), isBefore);
    return found;
}

std::vector<Findings::Run> Findings::runs() const {
    std::vector<Run> runs;
    std::vector<size_t> open;
    for (const Stretch& next : m_stretches) {
        forgetPassed(open, runs, next.from.t);
        const auto before =
            std::find_if(open.rbegin(), open.rend(), [&](size_t i) { return goesOn(runs[i], next); });
        if (before == open.rend()) {
            open.push_back(runs.size());
            runs.push_back({{next}, m_partner.senseOf(next.from.other, next.to.other)});
            continue;
        }
        Run& run = runs[*before];
        const Stretch::End end = run.parts.back().to;
        if (next.to.t <= end.t) continue;
        run.parts.push_back(next);
        if (next.from.t < end.t) run.parts.back().from = end;
        if (run.sense == 0) run.sense = m_partner.senseOf(next.from.other, next.to.other);
    }
    if (m_isClosed) joinOverJoint(runs);
    return runs;
}

/// What ends at the joint of a closed curve may go on at its start.
void Findings::joinOverJoint(std::vector<Run>& runs) const {
    const double joint = m_curve.start(), middle = 0.5 * (joint + m_curve.end());
    std::vector<size_t> before, after;
    for (size_t i = 0; i < runs.size(); ++i) {
        const double from = runs[i].parts.front().from.t, to = runs[i].parts.back().to.t;
        const bool starts = from < middle && areBeside(from, joint),
                   ends = to > middle && areBeside(to, joint);
        if (starts != ends) (ends ? before : after).push_back(i);
    }
    std::vector<size_t> joined;
    for (const size_t i : before) {
        const auto next = std::ranges::find_if(after, [&](size_t k) {
            return runs[i].sense * runs[k].sense >= 0 &&
                   keepsTogether(runs[i].parts.back().to, runs[k].parts.front().from);
        });
        if (next == after.end()) continue;
        const std::vector<Stretch>& parts = runs[*next].parts;
        runs[i].parts.insert(runs[i].parts.end(), parts.begin(), parts.end());
        joined.push_back(*next);
        after.erase(next);
    }
    std::ranges::sort(joined, std::greater());
    for (const size_t i : joined) runs.erase(runs.begin() + i);
}

/// Leaves the runs that may go on from here: those that haven't ended yet, that ended at this place, and the last few.
void Findings::forgetPassed(std::vector<size_t>& open, const std::vector<Run>& runs, double t) const {
    std::ptrdiff_t ended = 0;
    for (size_t i = open.size(); i > 0; --i) {
        const double end = runs[open[i - 1]].parts.back().to.t;
        if (end < t && ++ended > kNeighbours && !areBeside(end, t)) open.erase(open.begin() + (i - 1));
    }
}

/// Whether a stretch goes on where a run ended, or lies within it.
bool Findings::goesOn(const Run& run, const Stretch& next) const {
    if (run.sense * m_partner.senseOf(next.from.other, next.to.other) < 0) return false;
    const double t = next.from.t;
    const Stretch& last = run.parts.back();
    // Further round a closed curve they may keep together as well, and where this one runs back.
    if (t >= last.to.t)
        return t - last.to.t < 0.5 * (m_curve.end() - m_curve.start()) &&
               run.sense * m_partner.senseOf(last.to.other, next.from.other) >= 0 &&
               keepsTogether(last.to, next.from);
    const auto part = std::partition_point(run.parts.begin(), run.parts.end() - 1,
                                           [&](const Stretch& s) { return s.to.t < t; });
    return keepsTogether(sampleAt(t, *part).end, next.from);
}

/// A crossing that the search solved within a stretch belongs to the same meeting.
void Findings::dropWithin(const Run& run, Places& places) const {
    for (const Stretch& part : run.parts)
        for (size_t i = places.next(part.from.t); i < places.list.size(); ++i) {
            const Stretch::End& place = places.list[i].from;
            if (place.t > part.to.t) break;
            if (!places.isKnown[i]) places.isKnown[i] = keepsTogether(sampleAt(place.t, part).end, place);
        }
}

/// So does one next to its ends.
void Findings::dropBeside(const Stretch& part, Places& places) const {
    const auto drop = [&](std::ptrdiff_t i, int step, double t) {
        int count = 0;
        for (; i >= 0 && i < std::ssize(places.list); i += step) {
            if (places.isKnown[i]) continue;
            const Stretch::End& place = places.list[i].from;
            if (++count > kNeighbours && !areBeside(place.t, t)) return;
            places.isKnown[i] = keepsTogether(place, part.from) || keepsTogether(place, part.to);
        }
    };
    for (const double t : {part.from.t, part.to.t}) {
        const std::ptrdiff_t next = places.next(t);
        drop(next, 1, t);
        drop(next - 1, -1, t);
    }
    // The joint of a closed curve has its other side at the other end of the list.
    if (!m_isClosed) return;
    drop(0, 1, m_curve.start());
    drop(std::ssize(places.list) - 1, -1, m_curve.end());
}

/// One for each side of the joints of closed partners.
void Findings::addOverlaps(const Run& run, std::vector<Stretch>& found) const {
    std::vector<Stretch> overlaps;
    for (const Stretch& part : run.parts) {
        const bool isNew = overlaps.empty() || part.from.t < overlaps.back().to.t ||
                           m_partner.isOverJoint(overlaps.back().to.other, part.from.other);
        if (isNew)
            overlaps.push_back(part);
        else
            overlaps.back().to = part.to;
    }
    // On a joint or a pole the partner has other parameters for the same place.
    const auto isPlace = [&](const Stretch& s) {
        return std::ranges::all_of(std::array{0.31, 0.5, 1.}, [&](double run) {
            return areBeside(s.from.t, s.from.t + run * (s.to.t - s.from.t));
        });
    };
    if (!std::all_of(overlaps.begin(), overlaps.end(), isPlace)) std::erase_if(overlaps, isPlace);
    found.insert(found.end(), overlaps.begin(), overlaps.end());
}

double Findings::Run::size() const {
    double size = 0;
    for (const Stretch& part : parts) size += part.to.t - part.from.t;
    return size;
}

/// At the ends of every part, and evenly between.
std::vector<Findings::Sample> Findings::samplesOf(const Run& run) const {
    constexpr double kSamples = 32;
    const double size = run.size();
    std::vector<Sample> samples;
    for (size_t k = 0; k < run.parts.size(); ++k) {
        const Stretch& part = run.parts[k];
        const double from = part.from.t, to = part.to.t;
        const int count = 1 + static_cast<int>(kSamples * (to - from) / size);
        for (int i = 0; i <= count; ++i) {
            Sample sample = sampleAt(i == count ? to : from + (to - from) * i / count, part);
            sample.part = k;
            if (!samples.empty())
                sample.run =
                    samples.back().run + length(m_curve.at(sample.end.t) - m_curve.at(samples.back().end.t));
            samples.push_back(sample);
        }
    }
    return samples;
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
    return m_isClosed && run.size() > 0.99 * (m_curve.end() - m_curve.start());
}

/// One of the curves has a corner there. Those that touch or cross part little by little.
bool Findings::turnsOff(double t, double ahead) const {
    const double start = m_curve.start(), end = m_curve.end();
    double next = t + ahead;
    if (m_isClosed) next += next < start ? end - start : next > end ? start - end : 0;
    if (!m_partner.isCurve() || next < start || next > end) return false;
    Partner::Place place;
    double distance;
    return m_partner.nearest(m_curve.at(next), m_partner.start(), m_partner.end(), Partner::Way::Direct,
                             place, distance) &&
           distance > 4 * m_tolerance;
}

bool Findings::isOverlap(const Run& run, const std::vector<Sample>& samples) const {
    if (samples.back().run <= 4 * m_tolerance) return false;
    if (isAllRound(run)) return true;
    // What runs along an end of the partner isn't stopped by it.
    const bool isAlongEnd = m_partner.endsAt(samples[samples.size() / 2].end.other);
    const auto ends = [&](const Sample& s) {
        return endsAt(s.end.t) || (!isAlongEnd && m_partner.endsAt(s.end.other));
    };
    const double way = run.size() / 64;
    const bool isLong = samples.back().run / 64 >= 16 * m_tolerance;  // corners are known no better
    const auto stops = [&](const Sample& s, double ahead) {
        return ends(s) || (isLong && turnsOff(s.end.t, ahead));
    };
    if (stops(samples.front(), -way) && stops(samples.back(), way)) return true;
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
    // Where parts join there are two samples of one place.
    for (size_t i = std::max<size_t>(least, 2) - 1; i < std::min(least + 3, samples.size()); ++i) {
        if (samples[i - 1].part != samples[i].part) continue;
        const Stretch& part = run.parts[samples[i].part];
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

namespace {

/// Where ways are looked at. A curve of even parts may pass one place at all even fractions.
constexpr std::array kWay = {0.11, 0.23, 0.37, 0.51, 0.64, 0.77, 0.89};

}  // namespace

bool Findings::keepsTogether(const Stretch::End& a, const Stretch::End& b) const {
    // A curve always keeps to itself: two ways that share a part tell nothing.
    if (m_partner.isCurveItself() && std::max(a.t, b.t) >= std::min(a.other[0], b.other[0])) return false;
    // Where they cross steeply they part at once.
    if (!areBeside(a.t, b.t) && m_partner.rise(a.other, unit(m_curve.at(a.t, 1))) > 0.3) return false;
    const double start = m_curve.start(), end = m_curve.end(), domain = end - start;
    double way = b.t - a.t;
    if (m_isClosed && !m_partner.isCurveItself() && std::abs(way) > 0.5 * domain)
        way += way < 0 ? domain : -domain;
    const auto placeAt = [&](double run) {
        const double t = a.t + way * run;
        return m_curve.at(t < start ? t + domain : t > end ? t - domain : t);
    };
    const auto otherAt = [&](double run) { return m_partner.at(m_partner.between(a.other, b.other, run)); };
    const auto isTogether = [&](double run) {
        Partner::Place place;
        double distance;
        return m_partner.nearest(placeAt(run), a.other, b.other, Partner::Way::Short, place, distance) &&
               distance <= m_tolerance;
    };
    const bool isCurve = m_partner.isCurve();
    if (isCurve && (turnsBack(placeAt) || turnsBack(otherAt))) return false;
    // A curve may leave this one and come back.
    const auto isPartnerTogether = [&](double run) {
        const Vector3 place = otherAt(run);
        const double low = std::min(a.t, a.t + way), high = std::max(a.t, a.t + way);
        CurvePoint nearest{0, 4 * m_tolerance};
        return m_curve.comesNearer(place, std::max(low, start), std::min(high, end), nearest) ||
               (low < start && m_curve.comesNearer(place, low + domain, end, nearest)) ||
               (high > end && m_curve.comesNearer(place, start, high - domain, nearest));
    };
    if (isCurve && a.other != b.other && !std::ranges::all_of(kWay, isPartnerTogether)) return false;
    if (way != 0) {
        if (!std::ranges::all_of(kWay, isTogether)) return false;
        // A long overlap on the way leaves the gap next to an end.
        const double size = std::abs(way) * std::max(length(m_curve.at(a.t, 1)), length(m_curve.at(b.t, 1)));
        for (double run = 1. / 16; run * size > m_tolerance; run *= 0.5)
            if (!isTogether(run) || !isTogether(1 - run)) return false;
    }
    // One place of the curve can be two of a partner that crosses itself there.
    return isCurve || length(otherAt(0.5) - otherAt(0)) <= length(placeAt(1) - placeAt(0)) + 4 * m_tolerance;
}

/// Whether a way leads back to where it was: then it is no part of one meeting, even on one line.
template <class Way>
bool Findings::turnsBack(const Way& at) const {
    Vector3 last = at(0);
    double run = 0;
    const auto go = [&](const Vector3& next) { run += length(next - last), last = next; };
    for (const double part : kWay) go(at(part));
    go(at(1));
    return run > 1.6 * length(last - at(0)) + 8 * m_tolerance;
}

}  // namespace nurbs

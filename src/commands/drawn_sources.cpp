/*
 * Remembers which source each drawn curve came from, while sources are replaced, reordered, taken
 * away or brought back. The curves are grouped by surface, in the order in which the surfaces
 * first appear, and `counts` has a row for each surface with one number per source. Outputs,
 * counts and sources must therefore change together, as they do in `MO_follow_sources`. The
 * lookups read the same layout and answer nothing where the numbers don't add up.
 * `NumberedSources` gives sources numbers that stay with them through such changes.
 */
#include "commands/drawn_sources.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "commands/fillets/edge_parts.h"
#include "commands/inputs.h"
#include "construction/contacts/contact.h"
#include "geometry/trims/trim_records.h"
#include "scene/places/instance.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/fingerprint.h"

using Outputs = std::vector<Output<MO_Curve_on_Surface*>>;

// An invalid instance leaves the defaults. The place is made from the ids along the whole path, so
// one node that is reached by two paths gives two sources.
DrawnSource::DrawnSource(const DagNodeInstance& its) {
    if (!its.isValid()) return;
    node = its.node()->uuid.get();
    Fingerprint way;
    if (its.path())
        for (const Dag_node* above : its.path()->nodes)
            for (const uint32_t word : above->uuid.get()) way.add(word);
    place = way.value();
}
DrawnSource::DrawnSource(const MoContact& contact) : DrawnSource(contact.instance()) {
    const MO_CmdContact& its = contact.contact();
    // Mixed with the place of the instance, so that two edges of one node differ. Curve and edge
    // go in as plain pointers: which object it is counts, not what it holds.
    place = Fingerprint::of(place, its.type, static_cast<const void*>(its.curve),
                            static_cast<const void*>(its.edge), its.curveNumber, its.value, its.min, its.max);
}

DrawnSources MO_sources_of(const std::vector<Input<MoContact>>& curves) {
    DrawnSources sources;
    for (const Input<MoContact>& curve : curves) sources.emplace_back(curve.value);
    return sources;
}

namespace {

// One surface with its curves, in the order of the outputs.
struct OnSurface {
    const Dag_node* surface;
    Outputs curves;
};
std::vector<OnSurface> bySurface(const Outputs& outputs) {
    std::vector<OnSurface> all;
    std::unordered_map<const Dag_node*, size_t> numbers;
    for (const auto& output : outputs) {
        // Empty outputs belong to no surface, so `counts` must not include them.
        if (!output.value) continue;
        const auto [its, isNew] = numbers.try_emplace(output->surfaceNode, all.size());
        if (isNew) all.push_back({output->surfaceNode, {}});
        all[its->second].curves.push_back(output);
    }
    return all;
}

/// So many curves come from each source, surface by surface.
bool areKnown(const std::vector<OnSurface>& surfaces, const std::vector<int32_t>& counts,
              size_t sourceCount) {
    // With two surfaces and three sources there must be six counts. {1, 0, 2, 0, 1, 1} fits if
    // three curves lie on the first surface and two on the second.
    if (counts.size() != surfaces.size() * sourceCount) return false;
    auto first = counts.begin();
    return std::ranges::all_of(surfaces, [&](const OnSurface& its) {
        const auto end = first + ptrdiff_t(sourceCount);
        // `exchange` hands over the start of this row and moves `first` on to the next.
        return std::accumulate(std::exchange(first, end), end, size_t{0}) == its.curves.size();
    });
}

/// With the number of its source.
template <class Visit>
void forEachDrawn(const std::vector<OnSurface>& surfaces, const std::vector<int32_t>& counts,
                  size_t sourceCount, Visit visit) {
    // Walks without checking any bounds, so `areKnown` must have held for the same three
    // arguments.
    auto count = counts.begin();
    for (const OnSurface& its : surfaces) {
        auto curve = its.curves.begin();
        for (size_t source = 0; source < sourceCount; ++source)
            for (int32_t left = *count++; left > 0; --left) visit((*curve++).value, source);
    }
}

/// For each of these the number that it had before.
std::vector<std::optional<size_t>> formerNumbers(const DrawnSources& now, const DrawnSources& before) {
    std::vector<std::optional<size_t>> former(now.size());
    std::vector<bool> isTaken(before.size(), false);
    const auto take = [&](size_t i, size_t j) { former[i] = j, isTaken[j] = true; };
    // Same places go first: if one source is listed twice, each of the two keeps its own curves.
    for (size_t i = 0; i < std::min(now.size(), before.size()); ++i)
        if (now[i].isSame(before[i])) take(i, i);
    for (size_t i = 0; i < now.size(); ++i)
        for (size_t j = 0; j < before.size() && !former[i]; ++j)
            if (!isTaken[j] && now[i].isSame(before[j])) take(i, j);
    // As many as were listed before: what is left over has been replaced in its place. {A, B, C}
    // that became {A, D, C} gives D the number of B, while in {A, D, B} after {A, B} D is new. The
    // index stays in range, as there are at least as many former sources as listed ones.
    if (size_t(std::ranges::count(before, true, &DrawnSource::isListed)) == now.size())
        for (size_t i = 0; i < now.size(); ++i)
            if (!former[i] && !isTaken[i]) take(i, i);
    return former;
}

}  // namespace

std::vector<bool> MO_follow_sources(const DrawnSources& now, DrawnSources& sources,
                                    std::vector<int32_t>& counts, Outputs& outputs) {
    // Without remembered sources the counts are read as if they were made by the present ones.
    DrawnSources before = sources.empty() ? now : sources;
    sources = now;
    const std::vector<OnSurface> surfaces = bySurface(outputs);
    // An empty answer means that nothing is known about which are new. The outputs stay as they
    // are, and `sources` are already the present ones.
    if (!areKnown(surfaces, counts, before.size())) {
        counts.clear();
        return {};
    }
    std::vector<bool> areLeft(before.size(), false), areThere = areLeft, areCutOut = areLeft,
                                                     areAway = areLeft;
    forEachDrawn(surfaces, counts, before.size(), [&](const MO_Curve_on_Surface* curve, size_t source) {
        areLeft[source] = true;
        // Along a border there is nothing that anybody could cut out, or leave.
        if (MO_runs_along_border(curve) && !MO_cos_is_trim_boundary(curve)) return;
        (DAG_is_curve_waiting(curve) ? areAway : areThere)[source] = true;
        if (MO_cos_is_trim_boundary(curve)) areCutOut[source] = true;
    });
    for (size_t j = 0; j < before.size(); ++j) {
        // What it draws elsewhere meanwhile doesn't tell what becomes of it where it comes back.
        if (areAway[j] && !areCutOut[j]) areThere[j] = false;
        // Only what can be seen on the surface says anew whether a source is spared; otherwise the
        // former answer holds.
        if (areThere[j]) before[j].isSpared = !areCutOut[j];
    }

    std::vector<std::optional<size_t>> former = formerNumbers(now, before);
    for (size_t i = 0; i < now.size(); ++i) {
        if (!former[i]) continue;
        const DrawnSource& its = before[*former[i]];
        sources[i].isSpared = its.isSpared, sources[i].start = its.start, sources[i].end = its.end;
        sources[i].through = its.through;
        // Its curves have an heir now, so it isn't listed again behind the others.
        areLeft[*former[i]] = false;
    }
    // A source that is gone but still has curves is kept behind the present ones, as unlisted. Its
    // curves keep a column that way, and it is recognised if it comes back.
    for (size_t j = 0; j < before.size(); ++j) {
        if (!areLeft[j]) continue;
        former.emplace_back(j);
        sources.push_back(before[j]);
        sources.back().isListed = false;
    }
    Outputs ordered;
    std::vector<int32_t> orderedCounts;
    for (size_t k = 0; k < surfaces.size(); ++k) {
        if (!surfaces[k].surface) continue;  // it was deleted with what lay on it
        const auto own = counts.begin() + ptrdiff_t(k * before.size());
        std::vector<int32_t> behind(before.size());
        // Where each source's curves begin in this row: {2, 0, 3} gives {0, 2, 2}. With the former
        // numbers {2, 0, none} the new row is {3, 2, 0}, and the curves from 2 to 4 come before
        // those from 0 to 1.
        std::exclusive_scan(own, own + std::ssize(before), behind.begin(), 0);
        for (const std::optional<size_t>& j : former) {
            orderedCounts.push_back(j ? own[ptrdiff_t(*j)] : 0);
            if (!j) continue;
            const auto first = surfaces[k].curves.begin() + behind[*j];
            ordered.insert(ordered.end(), first, first + orderedCounts.back());
        }
    }
    outputs = std::move(ordered), counts = std::move(orderedCounts);
    std::vector<bool> areNew;
    // New is what had no former number, and also what had one but neither showed a curve that
    // counts nor was spared.
    for (const std::optional<size_t>& j : former)
        areNew.push_back(!j || !(areThere[*j] || before[*j].isSpared));
    return areNew;
}

void MO_name_sources(const DrawnSources& now, DrawnSources& sources) {
    if (sources.empty()) sources = now;
    const auto listed = std::ranges::count(sources, true, &DrawnSource::isListed);
    // Names are given by position, which only works if as many are listed as there are now.
    // Stretches and what was spared stay untouched.
    if (listed != std::ssize(now)) return;
    for (size_t i = 0; i < now.size(); ++i) sources[i].node = now[i].node, sources[i].place = now[i].place;
}

void NumberedSources::follow(const DrawnSources& now) {
    const std::vector<std::optional<size_t>> former = formerNumbers(now, sources);
    // New numbers go on above the highest one, including those of unlisted sources, so none is
    // given twice in this list. A and B with 7 and 9 that become B and C give B 9 and C 10, and A
    // stays behind them with 7.
    const uint64_t last = numbers.empty() ? MO_new_trim_owner() / 2 : std::ranges::max(numbers);
    NumberedSources next{now, {}};
    std::vector<bool> areListed(sources.size(), false);
    uint64_t newest = last;
    for (const std::optional<size_t>& j : former) {
        next.numbers.push_back(j ? numbers[*j] : ++newest);
        if (j) areListed[*j] = true;
    }
    // Kept without being listed, so that a source gets its old number when it returns.
    for (size_t j = 0; j < sources.size(); ++j) {
        if (areListed[j]) continue;
        next.sources.push_back(sources[j]), next.numbers.push_back(numbers[j]);
        next.sources.back().isListed = false;
    }
    *this = std::move(next);
}
void NumberedSources::nameAfterRead(const DrawnSources& now) {
    if (!numbers.empty()) MO_name_sources(now, sources);
    // Both lists run in parallel. If their lengths differ, no number can be assigned to its
    // source, and numbering starts afresh.
    if (!numbers.empty() && numbers.size() == sources.size()) return;
    *this = {};  // a damaged file has lost some
    follow(now);
}
uint64_t NumberedSources::numberOf(const DrawnSource& source) const {
    for (size_t i = 0; i < sources.size(); ++i)
        if (sources[i].isSame(source)) return numbers[i];
    // Zero stands for a source that isn't known here.
    return 0;
}

void MO_find_sources(const Outputs& outputs, const std::vector<int32_t>& counts, const DrawnSources& sources,
                     SourceOfCurve& found) {
    const std::vector<OnSurface> surfaces = bySurface(outputs);
    // With a single source there is nothing to tell apart. What is found points into `sources`, so
    // that list must outlive it and must not change in size.
    if (sources.size() < 2 || !areKnown(surfaces, counts, sources.size())) return;
    forEachDrawn(surfaces, counts, sources.size(), [&](const MO_Curve_on_Surface* curve, size_t source) {
        found.emplace(curve, &sources[source]);
    });
}

SourceCourse MO_course_along(const MO_Curve_on_Surface* curve, const Outputs& outputs,
                             const std::vector<int32_t>& counts, const DrawnSources& sources) {
    const std::vector<OnSurface> surfaces = bySurface(outputs);
    SourceCourse course;
    if (!areKnown(surfaces, counts, sources.size())) return course;
    std::optional<size_t> its;
    forEachDrawn(surfaces, counts, sources.size(), [&](const MO_Curve_on_Surface* drawn, size_t source) {
        if (drawn == curve) its = source;
    });
    // Without a stretch that runs forward there is no course, and the answer stays as it was made.
    if (!its || !(sources[*its].end > sources[*its].start)) return course;
    course.start = sources[*its].start, course.end = sources[*its].end;
    forEachDrawn(surfaces, counts, sources.size(), [&](MO_Curve_on_Surface* drawn, size_t source) {
        // Only parts that are drawn on the same surface and wall count. The curve itself is among
        // them unless it waits.
        if (source == *its && drawn->surfaceNode == curve->surfaceNode && !DAG_is_curve_waiting(drawn) &&
            MO_cos_sides(drawn).areOnWallOf(MO_cos_sides(curve)))
            course.parts.push_back(drawn);
    });
    return course;
}

#include "nurbs/meeting/sections.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <set>
#include <utility>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/meeting/crossings.h"
#include "nurbs/meeting/far_shapes.h"
#include "nurbs/meeting/given_parameters.h"
#include "nurbs/meeting/meetings.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/meeting/smooth_parts.h"
#include "nurbs/meeting/surface_pair.h"
#include "nurbs/meeting/surface_seeds.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/transform.h"

using namespace nurbs;

zq_xseg::zq_xseg() = default;
zq_xseg::zq_xseg(zq_xseg&& other) noexcept {
    *this = std::move(other);
}
zq_xseg& zq_xseg::operator=(zq_xseg&& other) noexcept {
    points.swap(other.points);
    std::swap(closed, other.closed);
    std::swap(tangent, other.tangent);
    std::swap(curve1, other.curve1);
    std::swap(curve2, other.curve2);
    std::swap(space, other.space);
    return *this;
}
zq_xseg::~zq_xseg() {
    for (zq_curve** curve : {&curve1, &curve2, &space}) zq_delete(curve);
}

namespace {

/// Surfaces that part along a ridge by less than this share of what they do across it may keep together there for long.
constexpr double kHardly = 0.05;

class Sections {
 public:
    explicit Sections(zq_Hsegs& header)
        : m_header(header), m_pair(*header.surface1, *header.surface2, header.tolerance), m_ridge(m_pair) {
        for (int i = 0; i < 4; ++i)
            for (const bool isLast : {false, true}) m_edges.emplace_back(m_pair, i, isLast);
    }

    int run() {
        Seeds seeds = findSeeds(*m_header.surface1, *m_header.surface2, m_pair,
                                [this](const PairPlace& x) { return isLost(x); });
        if (seeds.coincident) return ZQ_SECTION_COINCIDENT;
        const std::vector<double> widths = widthsOf(seeds.edges);
        for (size_t i = 0; i < seeds.edges.size(); ++i) {
            zq_xseg& edge = seeds.edges[i];
            // Two edges that lie on each other are one branch.
            const Frame frame = m_pair.frameAt(placeOf(edge.points[edge.points.size() / 2]));
            // A saddle's edge crosses a plane, and lies flat in it at one place.
            edge.tangent = std::ranges::all_of(edge.points, [&](const zq_xseg::Point& p) {
                const Frame there = m_pair.frameAt(placeOf(p));
                return there.sine <= steepest(there.x);
            });
            if (edge.tangent && isWidthOfTouch(edge, widths[i]))
                seeds.places.push_back(frame.x);
            else if (!isKnown(frame))
                m_header.segments.push_back(std::move(edge));
        }
        std::vector<Frame> crossings, nearly, tips;
        for (const PairPlace& x : seeds.places) {
            if (!m_isWhole) break;
            if (m_pair.isTip(x)) {
                tips.push_back(m_pair.frameAt(x));
                continue;
            }
            Frame frame;
            if (isTouch(x, frame)) {
                addTouch(frame);
                continue;
            }
            PairPlace onto = x;
            const bool isMet = m_pair.join(onto, m_pair.from(), m_pair.to()) <= 1e-3 * m_pair.tolerance();
            (isMet ? crossings : nearly).push_back(isMet ? m_pair.frameAt(onto) : frame);
        }
        // Branches end at an edge that was drawn twice, but none can set out from there: it has no normals.
        std::ranges::stable_partition(crossings, &Frame::crosses);
        for (const Frame& crossing : crossings)
            if (m_isWhole && !isKnown(crossing) && (isSteep(crossing) || !isNearTouch(crossing)))
                addCrossing(crossing);
        // An edge or a seam may come near a crossing that it doesn't reach, and the branch there is known by now.
        for (const Frame& place : nearly)
            if (m_isWhole && !isKnown(place) && !isBesideCrossing(place) &&
                (isSteep(place) || !isNearTouch(place)))
                addCrossing(place);
        removeCovered();
        // Surfaces that cross at a small angle keep together beside the branch, which looked like a touch.
        std::erase_if(m_header.touches, [&](const zq_xtouch& t) {
            const Frame touch = frameOf(t);
            return isKnown(touch) || std::ranges::any_of(m_header.segments, [&](const zq_xseg& s) {
                       Frame beside;
                       return nearestOn(locusOf(s), s, touch.place, beside) &&
                              m_pair.keepsTogether(touch, beside);
                   });
        });
        // No branch can start at a tip, which has no normal, or where only a corner reaches the other surface. Those that end there
        // were found elsewhere.
        tips.insert(tips.end(), m_specks.begin(), m_specks.end());
        for (const Frame& tip : tips)
            if (tip.distance <= m_pair.tolerance() && !isKnown(tip) && !isNearTouch(tip)) addPoint(tip);
        if (!m_isWhole || !seeds.complete) return ZQ_SECTION_UNFINISHED;
        partAll();
        const bool areDrawn =
            std::ranges::all_of(m_header.segments, [&](zq_xseg& s) { return fitCurves(locusOf(s), s); });
        return areDrawn ? ZQ_SECTION_DONE : ZQ_SECTION_UNFINISHED;
    }

 private:
    using Frame = Locus::Frame;

    /// The most that the normals differ where surfaces touch: by a larger sine they have parted by the tolerance, across the
    /// ridge or over their whole size.
    double steepest(const PairPlace& x) const {
        const double e = m_pair.tolerance();
        return std::sqrt(2 * e * std::abs(m_pair.partingAt(x).rates[0])) + e / m_pair.size();
    }
    /// Beside a touch they may bend apart more slowly than on it, but not by much.
    bool isSteep(const Frame& frame) const { return frame.sine > 4 * steepest(frame.x); }

    /// Whether the surfaces cross there, and the branch leads to where it can't be followed. What lies beside an edge may belong to that.
    bool isLost(const PairPlace& x) const {
        constexpr double kBeside = 1e-3;
        for (int i = 0; i < 4; ++i) {
            const double room = kBeside * (m_pair.to()[i] - m_pair.from()[i]);
            if (x[i] < m_pair.from()[i] + room || x[i] > m_pair.to()[i] - room) return false;
        }
        std::vector<zq_xseg> branches;
        return isSteep(m_pair.frameAt(x)) && !trace(m_pair, x, branches).isWhole();
    }

    /// Whether the surfaces keep together from a place to the ridge beside it. Then the frame is the ridge's.
    bool isTouch(PairPlace x, Frame& frame) const {
        frame = m_pair.frameAt(x);
        if (isSteep(frame)) return false;
        PairPlace top = x;
        if (!(m_ridge.join(top, m_pair.from(), m_pair.to()) <= m_pair.tolerance())) return false;
        // Where they part in every direction, one place is the top.
        if (partsAllAround(top) && !(m_ridge.climb(top) <= m_pair.tolerance())) return false;
        const Frame ridge = m_pair.frameAt(top);
        // Steeper than this they part along the ridge, sooner than across it.
        if (ridge.sine > steepest(top) || !m_pair.keepsTogether(frame, ridge)) return false;
        frame = ridge;
        return true;
    }

    /// How long stretches along edges are, with what follows them on the other sides of seams.
    static std::vector<double> widthsOf(const std::vector<zq_xseg>& edges) {
        const auto size = [](const zq_xseg& edge) {
            return zq_v_dist(edge.points.front().place, edge.points.back().place, 3);
        };
        const auto goesOn = [&](const zq_xseg& a, const zq_xseg& b) {
            const double close = 1e-6 * (size(a) + size(b));
            return zq_v_dist(a.points.back().place, b.points.front().place, 3) <= close ||
                   zq_v_dist(a.points.front().place, b.points.back().place, 3) <= close;
        };
        std::vector<double> widths;
        for (const zq_xseg& edge : edges) {
            std::vector<const zq_xseg*> all{&edge};
            double width = 0;
            for (size_t i = 0; i < all.size(); ++i) {
                width += size(*all[i]);
                for (const zq_xseg& other : edges)
                    if (std::ranges::find(all, &other) == all.end() && goesOn(*all[i], other))
                        all.push_back(&other);
            }
            widths.push_back(width);
        }
        return widths;
    }

    /// Where a touching line comes to an edge, that keeps to the other surface for a little on both sides of it.
    bool isWidthOfTouch(const zq_xseg& edge, double width) const {
        const zq_xseg::Point& middle = edge.points[edge.points.size() / 2];
        const SurfacePair::Parting parting = m_pair.partingAt(placeOf(middle));
        const double parted = std::abs(parting.rates[0]) * width * width / 8 / m_pair.tolerance();
        constexpr double kAcross = 0.5, kLeast = 0.01,
                         kMost = 2;  // surfaces that go on as each other don't part
        return std::abs(parting.rates[1]) <= kHardly * std::abs(parting.rates[0]) &&
               std::abs(dot(vectorOf(middle.direction), parting.directions[1])) <= kAcross &&
               parted >= kLeast && parted <= kMost;
    }

    bool partsAllAround(const PairPlace& x) const {
        const SurfacePair::Parting parting = m_pair.partingAt(x);
        return parting.rates[1] / parting.rates[0] > kHardly;
    }

    /// On a branch, or so near to a touching one that the surfaces keep together on the way there. They do so along a crossing, too, that
    /// leaves it.
    bool isKnown(const Frame& frame) const {
        const bool isCrossing = isSteep(frame);
        return std::any_of(m_header.segments.begin(), m_header.segments.end(), [&](const zq_xseg& s) {
            if (isOn(locusOf(s), s, frame)) return true;
            Frame beside;
            return s.tangent && !isCrossing && nearestOn(locusOf(s), s, frame.place, beside) &&
                   isAcross(frame, beside) && m_pair.keepsTogether(frame, beside);
        });
    }
    bool isAcross(const Frame& frame, const Frame& ridge) const {
        const Vector3 way = frame.place - ridge.place;
        return std::abs(dot(way, ridge.direction)) <= kSamePlace * m_pair.tolerance() + 0.1 * length(way);
    }
    const Locus& locusOf(const zq_xseg& s) const {
        const PairPlace start = placeOf(s.points.front());
        for (int i = 0; i < 4; ++i) {
            if (m_pair.isSeam(i) || (start[i] != m_pair.from()[i] && start[i] != m_pair.to()[i])) continue;
            const auto isAlong = [&](const zq_xseg::Point& p) { return placeOf(p)[i] == start[i]; };
            if (std::ranges::all_of(s.points, isAlong)) return m_edges[2 * i + (start[i] == m_pair.to()[i])];
        }
        return s.tangent ? static_cast<const Locus&>(m_ridge) : m_pair;
    }

    /// Where the surfaces are a little apart their crossing lies further off, the flatter it is.
    bool isBesideCrossing(const Frame& frame) const {
        return std::ranges::any_of(m_header.segments, [&](const zq_xseg& s) {
            Frame beside;
            return !s.tangent && nearestOn(locusOf(s), s, frame.place, beside) &&
                   length(beside.place - frame.place) * frame.sine <= 2 * frame.distance;
        });
    }

    /// On a branch, in the middle between two neighbouring points.
    zq_xseg::Point between(const zq_xseg& s, const zq_xseg::Point& from, const zq_xseg::Point& to) const {
        const PairPlace a = placeOf(from), b = placeOf(to);
        PairPlace x;
        for (int i = 0; i < 4; ++i) x[i] = std::midpoint(a[i], b[i]);
        locusOf(s).join(x, m_pair.from(), m_pair.to());
        const Frame frame = m_pair.frameAt(x);
        return m_pair.pointAt(frame, frame.direction);
    }

    /// Where branches cross, or end beside each other, one can be followed from several sides.
    void removeCovered() {
        std::vector<zq_xseg>& all = m_header.segments;
        for (size_t i = all.size(); i-- > 0;) {
            const std::vector<zq_xseg::Point>& points = all[i].points;
            const auto covers = [&](const zq_xseg& other, const zq_xseg::Point& p) {
                return &other != &all[i] && isOn(locusOf(other), other, m_pair.frameAt(placeOf(p)));
            };
            const auto isCovered = [&](const zq_xseg::Point& p) {
                return std::ranges::any_of(all, [&](const zq_xseg& other) { return covers(other, p); });
            };
            // A short one between two seams has no other points than its ends, and its neighbours have these, too.
            const auto isTwin = [&](const zq_xseg& other) {
                return covers(other, points.front()) && covers(other, points.back()) &&
                       covers(other, between(all[i], points.front(), points.back()));
            };
            // All points of a short one may lie next to its ends, where its neighbours begin.
            const auto isCoveredBetween = [&] {
                for (size_t k = 1; k < points.size(); ++k)
                    if (!isCovered(between(all[i], points[k - 1], points[k]))) return false;
                return true;
            };
            if (points.size() > 2 ? std::ranges::all_of(points, isCovered) && isCoveredBetween()
                                  : std::ranges::any_of(all, isTwin))
                all.erase(all.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }

    void partAll() {
        std::vector<zq_xseg> parts;
        for (zq_xseg& s : m_header.segments)
            if (&locusOf(s) == &m_pair)
                std::ranges::move(partedAtCrossings(m_pair, m_ridge, std::move(s)),
                                  std::back_inserter(parts));
            else
                parts.push_back(std::move(s));
        m_header.segments = std::move(parts);
    }

    void addCrossing(const Frame& frame) {
        std::vector<zq_xseg> branches;
        m_isWhole &= trace(m_pair, frame.x, branches).isWhole();
        const auto lengthOf = [](const zq_xseg& branch) {
            double length = 0;
            for (size_t i = 1; i < branch.points.size(); ++i)
                length += zq_v_dist(branch.points[i - 1].place, branch.points[i].place, 3);
            return length;
        };
        // Between two seams that all but meet there is nothing to follow: both ends would stand on either side of one.
        std::erase_if(branches, [&](const zq_xseg& branch) {
            constexpr double kNothing = 0.1;
            return lengthOf(branch) <= kNothing * m_pair.tolerance();
        });
        double length = 0;
        for (const zq_xseg& branch : branches) length += lengthOf(branch);
        if (length <= kSamePlace * m_pair.tolerance())
            m_specks.push_back(frame);
        else
            std::ranges::move(branches, std::back_inserter(m_header.segments));
    }

    Frame frameOf(const zq_xtouch& t) const {
        return m_pair.frameAt({t.uv1[0], t.uv1[1], t.uv2[0], t.uv2[1]});
    }
    bool isNearTouch(const Frame& frame) const {
        return std::any_of(m_header.touches.begin(), m_header.touches.end(),
                           [&](const zq_xtouch& t) { return m_pair.keepsTogether(frame, frameOf(t)); });
    }

    void addTouch(const Frame& frame) {
        if (isKnown(frame) || isNearTouch(frame)) return;
        // Where the surfaces part in every direction, they touch in a point. On a saddle branches cross, which are found for
        // themselves. Only where they hardly part along the ridge, it has to be followed.
        if (partsAllAround(frame.x)) return addPoint(frame);
        const SurfacePair::Parting parting = m_pair.partingAt(frame.x);
        const double ratio = parting.rates[1] / parting.rates[0];
        if (ratio < -kHardly) return;
        std::vector<zq_xseg> branches;
        const BranchEnds ends = trace(m_ridge, frame.x, branches);
        const bool isWhole = ends.ahead != BranchEnd::Parted && ends.back != BranchEnd::Parted;
        if (!branches.empty() && (isWhole || keepsOn(branches))) {
            m_isWhole &= ends.isWhole();
            for (zq_xseg& branch : branches) {
                branch.tangent = true;
                m_header.segments.push_back(std::move(branch));
            }
            return;
        }
        if (!(ratio < -1e-3)) addPoint(frame);
    }

    void addPoint(const Frame& frame) {
        zq_xtouch touch;
        std::copy_n(frame.x.data(), 2, touch.uv1);
        std::copy_n(frame.x.data() + 2, 2, touch.uv2);
        std::copy_n(frame.place.data(), 3, touch.point);
        m_header.touches.push_back(touch);
    }

    /// Surfaces that touch in a point part all the way from there, as curves do; along a branch they keep together.
    bool keepsOn(const std::vector<zq_xseg>& branches) const {
        double least = HUGE_VAL, most = 0, together = 0, whole = 0;
        std::vector<std::vector<double>> gaps;
        for (const zq_xseg& branch : branches) {
            std::vector<double>& list = gaps.emplace_back();
            for (const zq_xseg::Point& p : branch.points) {
                const double gap = list.emplace_back(m_pair.frameAt(placeOf(p)).distance);
                least = std::min(least, gap), most = std::max(most, gap);
            }
        }
        const double close = least + std::max(1e-3 * (most - least), 1e-4 * m_pair.tolerance());
        for (size_t k = 0; k < branches.size(); ++k)
            for (size_t i = 1; i < gaps[k].size(); ++i) {
                const auto& points = branches[k].points;
                const double run = zq_v_dist(points[i - 1].place, points[i].place, 3);
                whole += run;
                if (gaps[k][i - 1] <= close && gaps[k][i] <= close) together += run;
            }
        return together > 0.5 * whole;
    }

    zq_Hsegs& m_header;
    const SurfacePair m_pair;
    const Ridge m_ridge;
    std::vector<SharedEdge> m_edges;  ///< the first and the last one of each parameter
    std::vector<Frame> m_specks;      ///< crossings whose branch is no longer than a point
    bool m_isWhole = true;
};

bool isUsable(const zq_Hsegs* header) {
    return header && header->tolerance > 0 && std::isfinite(header->tolerance) &&
           isMeetable(header->surface1) && isMeetable(header->surface2);
}

}  // namespace

std::unique_ptr<zq_Hsegs> zq_bld_ssxh(const zq_surface* a, const zq_surface* b, double tolerance) {
    auto header = std::make_unique<zq_Hsegs>();
    header->surface1 = a, header->surface2 = b, header->tolerance = tolerance;
    return header;
}

namespace {

int meetWithin(zq_Hsegs& header) {
    zq_db_Hsegs_contents(&header);
    return Sections(header).run();
}

/// A branch that only just dips into a surface can get lost between its edge and the tolerance. With a finer one it doesn't.
int meetFiner(zq_Hsegs& header) {
    const double tolerance = header.tolerance;
    int status = meetWithin(header);
    for (const double finer : {0.1, 0.01}) {
        if (status != ZQ_SECTION_UNFINISHED) break;
        header.tolerance = finer * tolerance;
        status = meetWithin(header);
    }
    header.tolerance = tolerance;
    return status;
}

/// The second surface is looked for below the first one. Beside a tip it has no feet there, as where a ring closes on its axis: from the
/// tip's side there are some.
int meetSmooth(zq_Hsegs& header) {
    const int status = meetFiner(header);
    if (status != ZQ_SECTION_UNFINISHED) return status;
    const auto turned = zq_bld_ssxh(header.surface2, header.surface1, header.tolerance);
    if (meetFiner(*turned) != ZQ_SECTION_DONE) return status;
    header.segments = std::move(turned->segments), header.touches = std::move(turned->touches);
    for (zq_xseg& segment : header.segments) {
        for (zq_xseg::Point& point : segment.points)
            std::swap(point.uv1, point.uv2), std::swap(point.duv1, point.duv2);
        std::swap(segment.curve1, segment.curve2);
        reverse(segment);  // branches go by the surfaces' order
    }
    for (zq_xtouch& touch : header.touches) std::swap(touch.uv1, touch.uv2);
    return ZQ_SECTION_DONE;
}

bool areApart(const zq_surface* a, const zq_surface* b, double tolerance) {
    const zq_mmbox *boxA = zq_box(a), *boxB = zq_box(b);
    for (int i = 0; i < 3; ++i)
        if (boxA->min[i] > boxB->max[i] + tolerance || boxB->min[i] > boxA->max[i] + tolerance) return true;
    return false;
}

/// A flat part may lie on the other surface, while its neighbours cross that and end there: these have the curves. There are none only
/// where all that hangs together lies on the other one, or nothing crosses.
int meetPartByPart(zq_Hsegs& header, const SmoothParts& first, const SmoothParts& second) {
    const auto partsOf = [](const zq_surface* surface, const SmoothParts& parts) {
        std::vector<const zq_surface*> all;
        for (const auto& part : parts.parts) all.push_back(part.get());
        if (parts.isWhole()) all.push_back(surface);
        return all;
    };
    const auto parts = partsOf(header.surface1, first), others = partsOf(header.surface2, second);
    std::set<const zq_surface*> onOther;
    const auto liesOnOther = [&](const zq_surface* part) { return onOther.contains(part); };
    for (const zq_surface* a : parts)
        for (const zq_surface* b : others) {
            if (areApart(a, b, header.tolerance)) continue;
            const auto found = zq_bld_ssxh(a, b, header.tolerance);
            const int status = meetSmooth(*found);
            if (status == ZQ_SECTION_COINCIDENT) {
                onOther.insert({a, b});
                continue;
            }
            if (status != ZQ_SECTION_DONE) return status;
            std::move(found->segments.begin(), found->segments.end(), std::back_inserter(header.segments));
            header.touches.insert(header.touches.end(), found->touches.begin(), found->touches.end());
        }
    const auto lieOnOther = [&](const std::vector<const zq_surface*>& all) {
        return all.size() > 1 && std::ranges::all_of(all, liesOnOther);
    };
    if ((!onOther.empty() && header.segments.empty()) || lieOnOther(parts) || lieOnOther(others)) {
        zq_db_Hsegs_contents(&header);
        return ZQ_SECTION_COINCIDENT;
    }
    joinOverEdges(header, first, second);
    return ZQ_SECTION_DONE;
}

int meetAnyParts(zq_Hsegs& header) {
    const SmoothParts first(*header.surface1), second(*header.surface2);
    const int status =
        first.isWhole() && second.isWhole() ? meetSmooth(header) : meetPartByPart(header, first, second);
    if (status != ZQ_SECTION_UNFINISHED) return status;
    // One surface may lie along the other up to a joint, and leave it there: no branch can be followed over that.
    const SmoothParts finer(*header.surface1, true), others(*header.surface2, true);
    if (finer.parts.size() == first.parts.size() && others.parts.size() == second.parts.size()) return status;
    zq_db_Hsegs_contents(&header);
    return meetPartByPart(header, finer, others);
}

/// No branch can be followed to where a surface stands still.
int meetSteadily(zq_Hsegs& header) {
    constexpr double kSlack = 0.05, kDrawing = 0.15;  // of the tolerance; the rest is for the search
    const double slack = kSlack * header.tolerance, drawing = kDrawing * header.tolerance;
    const SteadySurface first(*header.surface1, slack), second(*header.surface2, slack);
    if (first.isGiven() && second.isGiven()) return meetAnyParts(header);
    const auto steady = zq_bld_ssxh(&first.surface(), &second.surface(), header.tolerance - slack - drawing);
    const int status = meetAnyParts(*steady);
    if (status != ZQ_SECTION_DONE) return status;
    if (!toGivenParameters(*steady, first, second, drawing)) return ZQ_SECTION_UNFINISHED;
    header.segments = std::move(steady->segments), header.touches = std::move(steady->touches);
    return status;
}

int meetFarAway(zq_Hsegs& header, const Vector3& way) {
    const Vector3 back = -1 * way;
    const ZqOwned<zq_surface> a(zq_srf_copy(header.surface1)), b(zq_srf_copy(header.surface2));
    zq_translate(a.get(), back.data()), zq_translate(b.get(), back.data());
    const auto near = zq_bld_ssxh(a.get(), b.get(), header.tolerance);
    const int status = meetSteadily(*near);
    header.segments = std::move(near->segments), header.touches = std::move(near->touches);
    for (zq_xseg& segment : header.segments) {
        for (zq_xseg::Point& point : segment.points) zq_V_ApbB(point.place, 1, way.data(), point.place, 3);
        if (segment.space) zq_translate(segment.space, way.data());
    }
    for (zq_xtouch& touch : header.touches) zq_V_ApbB(touch.point, 1, way.data(), touch.point, 3);
    return status;
}

}  // namespace

int zq_x_srf_srf_eps(zq_Hsegs* header) {
    if (!isUsable(header)) return ZQ_SECTION_BAD_INPUT;
    zq_db_Hsegs_contents(header);
    const zq_mmbox *boxA = zq_box(header->surface1), *boxB = zq_box(header->surface2);
    const Vector3 way = boxA && boxB ? wayToFarShapes(*boxA, *boxB) : Vector3{};
    return way == Vector3{} ? meetSteadily(*header) : meetFarAway(*header, way);
}

std::unique_ptr<zq_Hsegs> zq_bld_xss_Hsegs(const zq_surface* a, const zq_surface* b, double tolerance,
                                           int* error) {
    auto header = zq_bld_ssxh(a, b, tolerance);
    const int status = zq_x_srf_srf_eps(header.get());
    if (error) *error = status;
    return header;
}

int zq_xss_3cvs(zq_Hsegs* header) {
    if (!isUsable(header)) return ZQ_SECTION_BAD_INPUT;
    const bool areDrawn = std::ranges::all_of(header->segments, &zq_xseg::space);
    return areDrawn ? ZQ_SECTION_DONE : ZQ_SECTION_UNFINISHED;
}

void zq_db_Hsegs_contents(zq_Hsegs* header) {
    if (!header) return;
    header->segments.clear();
    header->touches.clear();
}

/*
 * Finds where two surfaces meet and stores it in a header: traced branches as segments, isolated
 * contacts as touches. Seeds that cross are followed into branches first and touches are examined
 * afterwards, so that a seed lying on a stored branch is skipped. Fitting curves is a second step
 * that works on the stored segments. The header is checked before a solver is built, since
 * building one dereferences the surfaces.
 */
#include "nurbs/sections.h"

#include <algorithm>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/hermite.h"
#include "nurbs/patches.h"
#include "nurbs/records.h"
#include "nurbs/surface_pair.h"
#include "nurbs/surface_seeds.h"
#include "nurbs/vectors.h"

using namespace nurbs;

zq_xseg::zq_xseg() = default;
zq_xseg::zq_xseg(zq_xseg&& other) noexcept {
    *this = std::move(other);
}
// Swapping leaves each curve with one owner: what this segment held passes to the other one, whose
// destructor frees it.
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

Vector3 vectorOf(const double* v) {
    return {v[0], v[1], v[2]};
}

class Sections {
 public:
    explicit Sections(zq_Hsegs& header)
        : m_header(header), m_pair(*header.surface1, *header.surface2, header.tolerance) {}

    // Crossings have to go before touches, since isKnown compares with the segments stored so far.
    // A branch that fails turns the status to unfinished, yet the remaining seeds are still
    // followed, as &= does not short-circuit.
    int run() {
        const Seeds seeds = findSeeds(*m_header.surface1, *m_header.surface2, m_pair);
        if (seeds.coincident) return ZQ_SECTION_COINCIDENT;
        bool isWhole = seeds.complete;
        for (const PairPlace& x : seeds.crossings) {
            const SurfacePair::Frame frame = m_pair.frameAt(x);
            if (!isKnown(frame)) isWhole &= follow(x, nullptr);
        }
        // Nearest first: a touch is found from many places around it.
        std::vector<SurfacePair::Frame> touches;
        for (PairPlace x : seeds.touches) {
            m_pair.join(x, m_pair.from(), m_pair.to());
            touches.push_back(m_pair.frameAt(x));
        }
        std::sort(touches.begin(), touches.end(),
                  [](const auto& a, const auto& b) { return a.distance < b.distance; });
        for (const SurfacePair::Frame& touch : touches) isWhole &= addTouch(touch);
        return isWhole ? ZQ_SECTION_DONE : ZQ_SECTION_UNFINISHED;
    }

 private:
    bool isKnown(const SurfacePair::Frame& frame) const {
        return std::any_of(m_header.segments.begin(), m_header.segments.end(),
                           [&](const zq_xseg& s) { return isOn(m_pair, s, frame); });
    }

    // Answers whether tracing was complete, and true for a branch it drops. With a tolerance of
    // 0.001, an open branch of 3 points whose ends lie 0.0005 apart is dropped, while one of 4
    // points is kept.
    bool follow(const PairPlace& x, const Vector3* direction) {
        zq_xseg branch;
        const bool isWhole = trace(m_pair, x, direction, branch);
        // A corner that only just reaches the other surface has no length.
        if (branch.points.size() < 2 || (!branch.closed &&
                                         length(vectorOf(branch.points.front().place) -
                                                vectorOf(branch.points.back().place)) <= m_pair.tolerance() &&
                                         branch.points.size() < 4))
            return true;
        m_header.segments.push_back(std::move(branch));
        return isWhole;
    }

    bool addTouch(const SurfacePair::Frame& frame) {
        if (frame.distance > m_pair.tolerance() || isKnown(frame)) return true;
        // Within the tolerance a touch is as wide as the surfaces' curvature lets it be.
        const double wide = 4 * std::sqrt(m_pair.tolerance() * m_pair.size());
        // The gap at a touch grows with the square of the way from it, hence the root: tolerance
        // 0.0001 and size 1 give 4 * 0.01 = 0.04.
        for (const zq_xtouch& known : m_header.touches)
            if (length(frame.place - vectorOf(known.point)) <= wide) return true;
        // No direction means an isolated point, one a curve of contact, two a crossing of
        // branches. The trace follows each of them both ways.
        const std::vector<Vector3> directions = m_pair.touchingDirections(frame);
        bool isWhole = true;
        for (const Vector3& direction : directions) isWhole &= follow(frame.x, &direction);
        if (!directions.empty()) return isWhole;
        zq_xtouch touch;
        std::copy_n(frame.x.data(), 2, touch.uv1);
        std::copy_n(frame.x.data() + 2, 2, touch.uv2);
        std::copy_n(frame.place.data(), 3, touch.point);
        m_header.touches.push_back(touch);
        return true;
    }

    zq_Hsegs& m_header;
    const SurfacePair m_pair;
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

// Curves are fitted only after a complete run. After an unfinished one, the segments traced so far
// stay in the header without them.
int zq_x_srf_srf_eps(zq_Hsegs* header) {
    if (!isUsable(header)) return ZQ_SECTION_BAD_INPUT;
    zq_db_Hsegs_contents(header);
    const int status = Sections(*header).run();
    return status == ZQ_SECTION_DONE ? zq_xss_3cvs(header) : status;
}

// Leaves the curves to zq_xss_3cvs. A header comes back on bad input too, so the status is told
// only through error, which may be null.
std::unique_ptr<zq_Hsegs> zq_bld_xss_Hsegs(const zq_surface* a, const zq_surface* b, double tolerance,
                                           int* error) {
    auto header = zq_bld_ssxh(a, b, tolerance);
    const int status = isUsable(header.get()) ? Sections(*header).run() : ZQ_SECTION_BAD_INPUT;
    if (error) *error = status;
    return header;
}

int zq_xss_3cvs(zq_Hsegs* header) {
    if (!isUsable(header)) return ZQ_SECTION_BAD_INPUT;
    const SurfacePair pair(*header->surface1, *header->surface2, header->tolerance);
    for (zq_xseg& segment : header->segments)
        if (!fitCurves(pair, segment)) return ZQ_SECTION_UNFINISHED;
    return ZQ_SECTION_DONE;
}

// Clearing runs the segments' destructors, which delete their curves; surfaces and tolerance stay
// for another run.
void zq_db_Hsegs_contents(zq_Hsegs* header) {
    if (!header) return;
    header->segments.clear();
    header->touches.clear();
}

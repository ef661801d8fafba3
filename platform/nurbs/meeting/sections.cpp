#include "nurbs/meeting/sections.h"

#include <algorithm>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/meeting/surface_pair.h"
#include "nurbs/meeting/surface_seeds.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"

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

Vector3 vectorOf(const double* v) {
    return {v[0], v[1], v[2]};
}

class Sections {
 public:
    explicit Sections(zq_Hsegs& header)
        : m_header(header), m_pair(*header.surface1, *header.surface2, header.tolerance) {}

    int run() {
        Seeds seeds = findSeeds(*m_header.surface1, *m_header.surface2, m_pair);
        if (seeds.coincident) return ZQ_SECTION_COINCIDENT;
        bool isWhole = seeds.complete;
        for (zq_xseg& edge : seeds.edges) {
            // Two edges that lie on each other are one branch.
            const zq_xseg::Point& middle = edge.points[edge.points.size() / 2];
            const SurfacePair::Frame frame =
                m_pair.frameAt({middle.uv1[0], middle.uv1[1], middle.uv2[0], middle.uv2[1]});
            edge.tangent = frame.sine < 1e-5;
            if (!isKnown(frame)) m_header.segments.push_back(std::move(edge));
        }
        for (const PairPlace& x : seeds.crossings) {
            const SurfacePair::Frame frame = m_pair.frameAt(x);
            if (!isKnown(frame)) isWhole &= follow(frame, nullptr);
        }
        // Nearest first: a touch is found from many places around it.
        std::vector<SurfacePair::Frame> touches;
        for (PairPlace x : seeds.touches) {
            m_pair.join(x, m_pair.from(), m_pair.to());
            touches.push_back(m_pair.frameAt(x));
        }
        std::sort(touches.begin(), touches.end(),
                  [](const auto& a, const auto& b) { return a.distance < b.distance; });
        for (const SurfacePair::Frame& touch : touches) addTouch(touch, isWhole);
        return isWhole ? ZQ_SECTION_DONE : ZQ_SECTION_UNFINISHED;
    }

 private:
    bool isKnown(const SurfacePair::Frame& frame) const {
        return std::any_of(m_header.segments.begin(), m_header.segments.end(),
                           [&](const zq_xseg& s) { return isOn(m_pair, s, frame); });
    }

    bool follow(const SurfacePair::Frame& frame, const Vector3* direction) {
        zq_xseg branch;
        const bool isWhole = trace(m_pair, frame.x, direction, branch);
        const auto reach = [&] {
            double most = 0;
            for (const zq_xseg::Point& p : branch.points)
                most = std::max(most, length(vectorOf(p.place) - frame.place));
            return most;
        };
        if (isWhole && reach() <= m_pair.tolerance()) {
            addPoint(frame);
            return true;
        }
        if (branch.points.size() > 1) m_header.segments.push_back(std::move(branch));
        return isWhole;
    }

    void addTouch(const SurfacePair::Frame& frame, bool& isWhole) {
        if (frame.distance > m_pair.tolerance() || isKnown(frame) || isNearTouch(frame)) return;
        const std::vector<Vector3> directions = m_pair.touchingDirections(frame);
        for (const Vector3& direction : directions) isWhole &= follow(frame, &direction);
        if (directions.empty()) addPoint(frame);
    }

    /// Within the tolerance a touch is as wide as the surfaces' curvature lets it be.
    bool isNearTouch(const SurfacePair::Frame& frame) const {
        const double wide =
            std::max(4 * std::sqrt(m_pair.tolerance() * m_pair.size()), 2 * m_pair.reach(frame));
        return std::any_of(m_header.touches.begin(), m_header.touches.end(), [&](const zq_xtouch& known) {
            return length(frame.place - vectorOf(known.point)) <= wide;
        });
    }

    void addPoint(const SurfacePair::Frame& frame) {
        if (isNearTouch(frame)) return;
        zq_xtouch touch;
        std::copy_n(frame.x.data(), 2, touch.uv1);
        std::copy_n(frame.x.data() + 2, 2, touch.uv2);
        std::copy_n(frame.place.data(), 3, touch.point);
        m_header.touches.push_back(touch);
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

int zq_x_srf_srf_eps(zq_Hsegs* header) {
    if (!isUsable(header)) return ZQ_SECTION_BAD_INPUT;
    zq_db_Hsegs_contents(header);
    const int status = Sections(*header).run();
    return status == ZQ_SECTION_DONE ? zq_xss_3cvs(header) : status;
}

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

void zq_db_Hsegs_contents(zq_Hsegs* header) {
    if (!header) return;
    header->segments.clear();
    header->touches.clear();
}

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

PairPlace placeOf(const zq_xseg::Point& p) {
    return {p.uv1[0], p.uv1[1], p.uv2[0], p.uv2[1]};
}

Vector3 vectorOf(const double* v) {
    return {v[0], v[1], v[2]};
}

/// The place on the common curve that lies in the plane across a chord, a fraction of the way along it.
SurfacePair::Frame between(const SurfacePair& pair, const zq_xseg::Point& a, const zq_xseg::Point& b,
                           double run) {
    const PairPlace from = placeOf(a), to = placeOf(b);
    PairPlace x;
    for (int i = 0; i < 4; ++i) x[i] = from[i] + run * (to[i] - from[i]);
    const Vector3 chord = vectorOf(b.place) - vectorOf(a.place), plane = vectorOf(a.place) + run * chord;
    pair.join(x, pair.from(), pair.to(), &plane, unit(chord));
    return pair.frameAt(x);
}

/// Whether a place lies on a branch that is known already.
bool isOn(const SurfacePair& pair, const zq_xseg& branch, const SurfacePair::Frame& seed) {
    const double close = 4 * pair.tolerance();
    for (size_t i = 1; i < branch.points.size(); ++i) {
        const zq_xseg::Point &a = branch.points[i - 1], &b = branch.points[i];
        const Vector3 chord = vectorOf(b.place) - vectorOf(a.place), way = seed.place - vectorOf(a.place);
        const double length2 = dot(chord, chord), run = length2 > 0 ? dot(way, chord) / length2 : 0;
        // The curve leaves its chord by a quarter of it at most.
        if (run < -0.01 || run > 1.01 || length(way - run * chord) > 0.25 * std::sqrt(length2) + close)
            continue;
        if (length(way) <= close || length(seed.place - vectorOf(b.place)) <= close) return true;
        const SurfacePair::Frame frame = between(pair, a, b, std::clamp(run, 0.0, 1.0));
        if (length(frame.place - seed.place) <=
            close + 1e-3 * std::abs(run < 0 || run > 1) * std::sqrt(length2))
            return true;
    }
    return false;
}

class Sections {
 public:
    explicit Sections(zq_Hsegs& header)
        : m_header(header), m_pair(*header.surface1, *header.surface2, header.tolerance) {}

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
        for (const zq_xtouch& known : m_header.touches)
            if (length(frame.place - vectorOf(known.point)) <= wide) return true;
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

/// Length of the arc that has these tangents at its ends.
double arcLength(const zq_xseg::Point& a, const zq_xseg::Point& b) {
    const double chord = zq_v_dist(a.place, b.place, 3);
    const double half = 0.5 * std::acos(std::clamp(zq_v_dot(a.direction, b.direction, 3), -1.0, 1.0));
    return half > 1e-4 ? chord * half / std::sin(half) : chord;
}

void hermiteMiddle(const double* a, const double* da, const double* b, const double* db, double length,
                   int dim, double* out) {
    for (int c = 0; c < dim; ++c) out[c] = 0.5 * (a[c] + b[c]) + length / 8 * (da[c] - db[c]);
}

/// Adds points until the cubics between them keep within the tolerance, all three at once.
bool refine(const SurfacePair& pair, std::vector<zq_xseg::Point>& points) {
    constexpr size_t kMostPoints = 20000;
    std::vector<zq_xseg::Point> done, waiting(points.rbegin(), points.rend());
    done.push_back(waiting.back());
    waiting.pop_back();
    while (!waiting.empty()) {
        const zq_xseg::Point &a = done.back(), &b = waiting.back();
        const double length = arcLength(a, b);
        double uv1[2], uv2[2], middle[3], p[3], q[3];
        hermiteMiddle(a.uv1, a.duv1, b.uv1, b.duv1, length, 2, uv1);
        hermiteMiddle(a.uv2, a.duv2, b.uv2, b.duv2, length, 2, uv2);
        hermiteMiddle(a.place, a.direction, b.place, b.direction, length, 3, middle);
        evaluate(pair.surface(0), uv1[0], uv1[1], 0, p);
        evaluate(pair.surface(1), uv2[0], uv2[1], 0, q);
        const double off = std::max(zq_v_dist(middle, p, 3), zq_v_dist(middle, q, 3));
        if (off > 0.5 * pair.tolerance() && length > pair.tolerance()) {
            const SurfacePair::Frame frame = between(pair, a, b, 0.5);
            const Vector3 chord = vectorOf(b.place) - vectorOf(a.place);
            Vector3 direction = frame.sine > 1e-5 ? frame.direction : unit(chord);
            if (dot(direction, chord) < 0) direction = -1 * direction;
            if (frame.distance > pair.tolerance() || done.size() + waiting.size() > kMostPoints) return false;
            waiting.push_back(pair.pointAt(frame, direction));
            continue;
        }
        done.push_back(b);
        waiting.pop_back();
        done.back().length = done[done.size() - 2].length + length;
    }
    points.swap(done);
    return true;
}

/// Cubics through all points with their derivatives.
zq_curve* cubics(const std::vector<zq_xseg::Point>& points, int dim,
                 const double* (*place)(const zq_xseg::Point&),
                 const double* (*slope)(const zq_xseg::Point&)) {
    std::vector<HermiteNode> nodes(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        nodes[i].t = points[i].length;
        std::copy_n(place(points[i]), dim, nodes[i].place);
        std::copy_n(slope(points[i]), dim, nodes[i].before);
        std::copy_n(slope(points[i]), dim, nodes[i].after);
    }
    return zq_crv_bs(hermiteSpline(nodes, dim));
}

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
    using Point = zq_xseg::Point;
    for (zq_xseg& s : header->segments) {
        for (zq_curve** curve : {&s.curve1, &s.curve2, &s.space}) zq_delete(curve);
        if (s.points.size() < 2 || !refine(pair, s.points)) return ZQ_SECTION_UNFINISHED;
        s.curve1 = cubics(
            s.points, 2, [](const Point& p) { return p.uv1; }, [](const Point& p) { return p.duv1; });
        s.curve2 = cubics(
            s.points, 2, [](const Point& p) { return p.uv2; }, [](const Point& p) { return p.duv2; });
        s.space = cubics(
            s.points, 3, [](const Point& p) { return p.place; }, [](const Point& p) { return p.direction; });
    }
    return ZQ_SECTION_DONE;
}

void zq_db_Hsegs_contents(zq_Hsegs* header) {
    if (!header) return;
    header->segments.clear();
    header->touches.clear();
}

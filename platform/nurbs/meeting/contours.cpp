/*
 * Finds the curves on a surface where a plane cuts it, or where its normal keeps an angle to a
 * direction. The plane cut builds a passing plane surface and leaves the work to the intersection
 * of two surfaces. For the angle, HorizonSearch halves patches until their normals hardly turn,
 * pulls starting places onto the curve with Horizon::join, and has each new branch traced and
 * fitted with the Horizon as its Locus. Both ways clear the record's old results first and leave
 * segments without a curve2.
 */
#include <algorithm>
#include <numbers>

#include "nurbs/build.h"
#include "nurbs/meeting/locus.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/meeting/surroundings.h"
#include "nurbs/numbers/approach.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/primitives.h"

using namespace nurbs;

namespace {

/// Where a surface's normal keeps its angle to a direction. Only the first two parameters count.
class Horizon : public Locus {
 public:
    // The last two parameters are fixed at 0, as a Locus works on four. m_size, the diagonal of
    // the box, turns differences of cosines into lengths.
    Horizon(const zq_surface& surface, const Vector3& direction, double cosine, double tolerance)
        : m_surface(viewToFollow(surface)), m_direction(direction), m_cosine(cosine) {
        m_from = {surface.u.start(), surface.v.start(), 0, 0};
        m_to = {surface.u.end(), surface.v.end(), 0, 0};
        m_tolerance = tolerance;
        m_borders.emplace_back(m_surface, tolerance);
        zq_mmbox box;
        if (zq_box_get(&surface, &box) == 0) m_size = zq_v_dist(box.min, box.max, 3);
    }

    const SurfaceView& surface() const { return m_surface; }

    Frame frameAt(const PairPlace& x) const override {
        Frame frame;
        frame.x = x;
        Value v;
        if (!valueAt(x, v)) return frame;
        frame.place = v.place;
        frame.normals[0] = frame.normals[1] = v.normal;
        // Going by -slope[1] in the first parameter and slope[0] in the second leaves the value as
        // it is, so this is the tangent of the curve. Without a slope it is zero.
        frame.direction = unit(-v.slope[1] * v.u + v.slope[0] * v.w);
        // The way to the curve, straight down the slope.
        const PairPlace change = along(x, cross(frame.normals[0], frame.direction));
        // The change of the value per length across the curve. A value of 0.01 that falls by 0.5
        // per length is 0.02 away. Where nothing falls, the value times the surface's size has to
        // do.
        const double fall = v.slope[0] * change[0] + v.slope[1] * change[1];
        frame.distance = fall != 0 ? std::abs(v.value / fall) : std::abs(v.value) * m_size;
        return frame;
    }

    /// Of a wall that is seen edge-on all over, rounding leaves a slope that leads anywhere.
    bool changesAt(const PairPlace& x) const {
        constexpr double kNothing = 1e-10;
        Value v;
        if (!valueAt(x, v)) return false;
        // Times the range of the parameter, so that the scale of the knots doesn't matter.
        return std::max(std::abs(v.slope[0]) * (m_to[0] - m_from[0]),
                        std::abs(v.slope[1]) * (m_to[1] - m_from[1])) > kNothing;
    }

    double join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                const Vector3& across) const override {
        const auto difference = [&](const double* at, double* r, double(*columns)[2]) {
            Value v;
            if (!valueAt({at[0], at[1], 0, 0}, v)) return false;
            // Row 0 asks for the angle, row 1 for a place in the plane; columns[i] holds what
            // parameter i does to both. Without a plane row 1 stays zero and one equation is left
            // for two parameters.
            r[0] = v.value * m_size, r[1] = 0;
            for (int i = 0; i < 2; ++i) columns[i][0] = v.slope[i] * m_size, columns[i][1] = 0;
            if (plane) {
                r[1] = dot(v.place - *plane, across);
                columns[0][1] = dot(v.u, across), columns[1][1] = dot(v.w, across);
            }
            return true;
        };
        // Written with ! so that a result that is no number fails too. What is returned on success
        // is a distance in space, not the remainder of the equations.
        if (!(approach<2, 2>(difference, from.data(), to.data(), x.data()) < HUGE_VAL)) return HUGE_VAL;
        return frameAt(x).distance;
    }

    PairPlace along(const PairPlace& x, const Vector3& direction) const override {
        Value v;
        if (!valueAt(x, v)) return {};
        const auto change = changeAlong(v.u, v.w, direction);
        return {change[0], change[1], 0, 0};
    }

    double off(const PairPlace& x, const Vector3& place) const override {
        Value v;
        return valueAt(x, v) ? std::max(length(v.place - place), frameAt(x).distance) : HUGE_VAL;
    }

 private:
    struct Value {
        Vector3 place, u, w, normal;
        double value, slope[2];
    };

    // The value is 0 on the curve: with a cosine of 0.5 that is where the normal stands at 60
    // degrees to the direction. The slope is its change with each parameter. False where the
    // surface has no normal, and v is then untouched.
    bool valueAt(const PairPlace& x, Value& v) const {
        const Surroundings s =
            surroundingsOf(m_surface, {{m_from[0], m_from[1]}, {m_to[0], m_to[1]}}, x[0], x[1]);
        if (s.normal == Vector3{}) return false;
        v = {s.place,
             s.u,
             s.v,
             s.normal,
             dot(s.normal, m_direction) - m_cosine,
             {dot(s.normalU, m_direction), dot(s.normalV, m_direction)}};
        return true;
    }

    const SurfaceView m_surface;
    const Vector3 m_direction;
    const double m_cosine;
};

/// Finds every branch: patches whose normals can have the angle are halved until they are nearly flat.
class HorizonSearch {
 public:
    HorizonSearch(const Horizon& horizon, const Vector3& direction, double cosine,
                  std::vector<zq_xseg>& segments)
        : m_horizon(horizon), m_direction(direction), m_angle(std::acos(cosine)), m_segments(segments) {}

    bool run() {
        const SurfaceView& s = m_horizon.surface();
        const double *u = s.knotsU + s.degreeU - 1, *v = s.knotsV + s.degreeV - 1;
        for (int i = 0; i < s.spansU; ++i)
            for (int j = 0; j < s.spansV; ++j)
                if (u[i] < u[i + 1] && v[j] < v[j + 1])
                    search(Patch(s, i, j, {{u[i], v[j]}, {u[i + 1], v[j + 1]}}));
        return m_isWhole;
    }

 private:
    void search(const Patch& patch) {
        constexpr double kFlat = 0.15;
        // A branch gets lost where the surface has no normal, and so would all that come by there, one seed after the other.
        if (!m_isWhole) return;
        const Cone& cone = patch.normals;
        const double angle = std::acos(std::clamp(dot(cone.axis, m_direction), -1.0, 1.0));
        // No normal of the patch is further from the axis than the cone's angle. With the axis at
        // 1.2 from the direction, a cone of 0.3 reaches 1.5 at most and can't hold a horizon at
        // 1.57. A cone of pi is never dropped.
        if (std::abs(angle - m_angle) > cone.angle + 1e-9) return;
        // Around a place without a clear normal the cone may never get narrow; there the size ends
        // the halving.
        if (cone.angle > kFlat && patch.size() > m_horizon.tolerance()) {
            for (const Patch& half : patch.halves()) search(half);
            return;
        }
        const Window& w = patch.window;
        const PairPlace from = {w.from[0], w.from[1], 0, 0}, to = {w.to[0], w.to[1], 0, 0};
        // The middle and the four corners, as one start may miss a branch that another one
        // reaches. join() keeps to the window of the patch.
        for (const auto& [s, t] : {std::pair{0.5, 0.5}, {0.0, 0.0}, {1.0, 0.0}, {0.0, 1.0}, {1.0, 1.0}}) {
            PairPlace x = {from[0] + s * (to[0] - from[0]), from[1] + t * (to[1] - from[1]), 0, 0};
            if (m_horizon.join(x, from, to, nullptr, {}) <= 1e-3 * m_horizon.tolerance()) follow(x);
        }
    }

    void follow(const PairPlace& x) {
        const Locus::Frame frame = m_horizon.frameAt(x);
        if (frame.direction == Vector3{} || !m_horizon.changesAt(x)) return;
        // A branch runs through many patches and is met from several starts, but is traced only
        // once.
        for (const zq_xseg& known : m_segments)
            if (isOn(m_horizon, known, frame)) return;
        const size_t first = m_segments.size();
        m_isWhole &= trace(m_horizon, x, m_segments).isWhole();
        // Only the segments this trace has added; those before them are fitted already.
        for (size_t i = first; i < m_segments.size(); ++i) m_isWhole &= fitCurves(m_horizon, m_segments[i]);
    }

    const Horizon& m_horizon;
    const Vector3 m_direction;
    const double m_angle;
    std::vector<zq_xseg>& m_segments;
    bool m_isWhole = true;
};

bool isDirection(const double* v) {
    return v && std::isfinite(v[0]) && std::isfinite(v[1]) && std::isfinite(v[2]) && zq_v_len(v, 3) > 0;
}

}  // namespace

int zq_srf_contour_2crv(const zq_surface* surface, const double* origin, const double* normal,
                        double tolerance, zq_Hsegs* record) {
    zq_mmbox box;
    if (!record) return ZQ_SECTION_BAD_INPUT;
    zq_db_Hsegs_contents(record);
    if (!origin || !isDirection(normal) || !isMeetable(surface) || zq_box_get(surface, &box) != 0)
        return ZQ_SECTION_BAD_INPUT;
    record->surface1 = surface, record->tolerance = tolerance;
    // Flat surfaces have flat boxes; the plane has to reach beyond them.
    const double margin = 0.01 * zq_v_dist(box.min, box.max, 3) + 10 * tolerance;
    for (int c = 0; c < 3; ++c) box.min[c] -= margin, box.max[c] += margin;
    zq_surface* plane = zq_srf_ipl(origin, normal, &box);
    if (!plane) return ZQ_SECTION_BAD_INPUT;
    record->surface2 = plane;
    const int status = zq_x_srf_srf_eps(record);
    // The plane is deleted below, and the record must not keep pointing to it.
    record->surface2 = nullptr;
    for (zq_xseg& segment : record->segments) zq_delete(&segment.curve2);
    zq_delete(&plane);
    return status;
}

int zq_contour_2crv(const double* direction, zq_Hsegs* record) {
    if (!record || !isDirection(direction) || !std::isfinite(record->value)) return ZQ_SECTION_BAD_INPUT;
    double origin[3];
    // The point nearest to zero whose product with the direction is the value. For (0, 0, 2) and 6
    // the factor is 6 / 4 = 1.5, which gives (0, 0, 3).
    zq_V_aA(record->value / zq_v_dot(direction, direction, 3), direction, origin, 3);
    return zq_srf_contour_2crv(record->surface1, origin, direction, record->tolerance, record);
}

int zq_horizon_2crv(const double* direction, zq_Hsegs* record) {
    if (!record) return ZQ_SECTION_BAD_INPUT;
    zq_db_Hsegs_contents(record);
    if (!isDirection(direction) || !isMeetable(record->surface1) || !(record->tolerance > 0))
        return ZQ_SECTION_BAD_INPUT;
    // The value is the cosine of the angle, 0 for the outline seen along the direction. Beyond 1
    // std::acos gives no number; the ! turns away a value that is none itself.
    if (!(std::abs(record->value) <= 1)) return ZQ_SECTION_BAD_INPUT;
    const Vector3 d = unit({direction[0], direction[1], direction[2]});
    const Horizon horizon(*record->surface1, d, record->value, record->tolerance);
    const bool isWhole = HorizonSearch(horizon, d, record->value, record->segments).run();
    for (zq_xseg& segment : record->segments) zq_delete(&segment.curve2);
    // Unfinished still leaves the branches found so far in the record.
    return isWhole ? ZQ_SECTION_DONE : ZQ_SECTION_UNFINISHED;
}

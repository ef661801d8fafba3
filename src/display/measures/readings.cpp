#include "display/measures/readings.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "base/linear.h"
#include "base/os/tasks.h"
#include "display/measures/world_shapes.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/reading/reading_lines.h"

using qxLinear::Point;
using qxLinear::Vector;

// ---- Lines of constant u or v

void DISP_ParameterLine::follow() {
    m_line.reset();
    clearCurves();
    if (!areThere()) return;
    const bool isAtU = contacts()[0].contact().type == MO_CmdContact::AtU;
    const ZqOwnedFaces faces = MO_copy_world_node_geometry(node);
    if (!faces) {
        if (const zq_spline* whole = contacts()[0].xyzCurve(true)) m_line.reset(zq_crv_bs(zq_bs_copy(whole)));
        return;
    }
    zq_for_ring(faces.get(), [&](const zq_face* face) {
        const ZqOwned<zq_curve> parts((isAtU ? zq_crv_uface : zq_crv_vface)(parameter(), face));
        if (!parts) return;
        zq_for_ring(parts->first, [&](const zq_spline* part) {
            if (m_line)
                zq_crv_app_bs(m_line.get(), zq_bs_copy(part));
            else
                m_line.reset(zq_crv_bs(zq_bs_copy(part)));
        });
    });
}

const zq_curve* DISP_ParameterLine::line() const {
    DISP_settle(this);
    return m_line.get();
}

bool DISP_ParameterLine::setParameter(double parameter) {
    const MoContact moved(DagNodeInstance(node), contacts()[0].contact().type, parameter);
    if (!std::isfinite(parameter) || !moved.isValid() || !moved.isInDomain()) return false;
    setContact(0, moved);
    DISP_changed(this);
    return true;
}

std::unique_ptr<DISP_ParameterLine> DISP_create_parameter_line(Dag_node* surface, MO_CmdContact::Type atUOrV,
                                                               double parameter) {
    if (!DAG_get_zq_surface(surface) || !std::isfinite(parameter)) return nullptr;
    const MoContact line(DagNodeInstance(surface), atUOrV, parameter);
    return line.contact().isLine() && line.isInDomain() ? std::make_unique<DISP_ParameterLine>(line)
                                                        : nullptr;
}

// ---- Curvature of curves

void DISP_CurveCurvature::follow() {
    constexpr double kLengths = 1e-3;  // they only say where the teeth stand
    m_combs.assign(contacts().size(), {});
    clearCurves();
    if (!areThere()) return;
    for (size_t k = 0; k < contacts().size(); ++k) {
        const zq_spline* curve = contacts()[k].xyzCurve(true);
        if (!curve) continue;
        for (int i = 0; i < m_samples; ++i) {
            const double share = double(i) / (m_samples - 1);
            double t = std::lerp(curve->start(), curve->end(), share);
            zq_crvp_fract_bs(curve, share, kLengths, nullptr, &t);
            const auto at = contacts()[k].evaluateDerivatives(t);
            const double speed2 = at ? at->first.length2() : 0;
            if (speed2 > 0)
                m_combs[k].push_back(
                    {at->point, cross(cross(at->first, at->second), at->first) / (speed2 * speed2)});
        }
    }
}

const std::vector<std::vector<DISP_CurveCurvature::Tooth>>& DISP_CurveCurvature::combs() const {
    DISP_settle(this);
    return m_combs;
}
void DISP_CurveCurvature::setSamples(int samples) {
    m_samples = std::clamp(samples, 2, 10000);
    DISP_changed(this);
}

std::unique_ptr<DISP_CurveCurvature> DISP_create_curve_curvature(std::vector<MoContact> curves) {
    const auto isThere = [](const MoContact& curve) {
        return curve.node() && curve.isValid() && curve.hasPlace();
    };
    if (curves.empty() || !std::ranges::all_of(curves, isThere)) return nullptr;
    return std::make_unique<DISP_CurveCurvature>(std::move(curves));
}

// ---- Surfaces

void DISP_SurfaceReading::setSurfaces(const std::vector<Dag_node*>& surfaces) {
    moreGrounds.clear();
    for (Dag_node* surface : surfaces)
        if (DAG_get_zq_surface(surface)) moreGrounds.push_back({surface});
}
std::vector<Dag_node*> DISP_SurfaceReading::surfaces() const {
    std::vector<Dag_node*> all;
    for (const DISP_Ground& ground : moreGrounds) all.push_back(ground.node);
    return all;
}

void DISP_SurfaceReading::setGrid(Grid grid) {
    constexpr int kMost = 1000;
    grid.u = std::clamp(grid.u, 1, kMost), grid.v = std::clamp(grid.v, 1, kMost);
    if (grid == m_grid) return;
    m_grid = grid;
    DISP_changed(this);
}

/// At the knots, and between them as many as the surface's precision says.
static std::vector<double> linesAcross(const zq_surface::Direction& direction, int precision) {
    std::vector<double> lines;
    const int steps = std::max(precision - 1, 1);
    for (int i = 0; i < direction.spans; ++i) {
        const double from = direction.knots[direction.degree - 1 + i],
                     to = direction.knots[direction.degree + i];
        for (int k = 0; k < steps && to > from; ++k) lines.push_back(std::lerp(from, to, double(k) / steps));
    }
    lines.push_back(direction.end());
    return lines;
}

std::vector<DISP_SurfaceReading::Place> DISP_SurfaceReading::placesOn(const Dag_node* surfaceNode,
                                                                      const zq_surface& surface) const {
    constexpr int kMost = 2000;
    std::vector<nurbs::Region> regions;
    if (const zq_face* faces = DAG_get_first_trim_region(surfaceNode))
        zq_for_ring(faces, [&](const zq_face* face) { regions.emplace_back(face); });
    const auto isIn = [&](double u, double v) {
        return regions.empty() || std::ranges::any_of(regions, [=](const nurbs::Region& region) {
                   return region.empty() || region.contains(u, v, 1e-9);
               });
    };
    const int nu = std::min(m_grid.u * (m_grid.isOfSpans ? surface.u.spans : 1), kMost);
    const int nv = std::min(m_grid.v * (m_grid.isOfSpans ? surface.v.spans : 1), kMost);
    const auto uAt = [&](int i) { return std::lerp(surface.u.start(), surface.u.end(), double(i) / nu); };
    const auto vAt = [&](int j) { return std::lerp(surface.v.start(), surface.v.end(), double(j) / nv); };
    std::vector<Place> places;
    const auto offer = [&](double u, double v) {
        if (isIn(u, v)) places.push_back({u, v});
    };
    if (m_grid.onLines) {
        const int precision = DAG_get_patch_precision(surfaceNode);
        for (const double u : linesAcross(surface.u, precision))
            for (int j = 0; j <= nv; ++j) offer(u, vAt(j));
        for (const double v : linesAcross(surface.v, precision))
            for (int i = 0; i <= nu; ++i) offer(uAt(i), v);
        return places;
    }
    for (int i = 0; i <= nu; ++i)
        for (int j = 0; j <= nv; ++j) offer(uAt(i), vAt(j));
    return places;
}

// ---- Curvature of surfaces

void DISP_SurfaceCurvature::follow() {
    m_found = {};
    double size = 0;
    const bool isAmount = m_curvature == CurvatureKind::Least || m_curvature == CurvatureKind::Most;
    for (Dag_node* each : surfaces()) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(each);
        if (!surface) continue;
        const std::vector<Place> places = placesOn(each, *surface);
        // A mirror image bends as the original does, but its normals lie on the other side.
        const double sign = m_curvature == CurvatureKind::Mean && DagNodeInstance(each).isMirrored() ? -1 : 1;
        const size_t first = m_found.samples.size();
        m_found.samples.resize(first + places.size());
        qxUtil::parallelFor(places.size(), 32, [&](size_t i) {
            const SurfaceCurvatures at = MS_curvatures_at(surface.get(), places[i].u, places[i].v);
            const double value = sign * at.values[static_cast<int>(m_curvature)];
            m_found.samples[first + i] = {Point(at.point), isAmount ? std::abs(value) : value};
        });
        const zq_mmbox& box = *zq_box(surface.get());
        for (int c = 0; c < 3; ++c) size = std::max(size, box.max[c] - box.min[c]);
    }
    if (m_found.samples.empty()) return;
    const auto [least, most] = std::ranges::minmax_element(m_found.samples, {}, &Sample::value);
    m_found.least = least->value, m_found.most = most->value;
    for (const int i : {0, 1}) m_found.thresholds[i] = std::lerp(m_found.least, m_found.most, (i + 1) / 3.0);
    constexpr double kShare = 0.125, kFlat = 1e-9;
    const double largest = std::max(std::abs(m_found.least), std::abs(m_found.most));
    if (largest > kFlat) m_found.scale = size * kShare / largest;
}

const DISP_SurfaceCurvature::Found& DISP_SurfaceCurvature::found() const {
    DISP_settle(this);
    return m_found;
}
void DISP_SurfaceCurvature::setCurvature(CurvatureKind curvature) {
    if (curvature == m_curvature) return;
    m_curvature = curvature;
    DISP_changed(this);
}

// ---- Drafts

void DISP_Draft::follow() {
    m_samples.clear();
    const Vector pull = m_pull / m_pull.length();
    struct Body {
        Dag_node* node;
        ZqOwned<zq_surface> surface;
        std::vector<nurbs::Region> regions;
        double side = DagNodeInstance(node).isFlipped() ? -1 : 1;  ///< the one that is shown
    };
    std::vector<Body> bodies;
    for (Dag_node* each : surfaces()) {
        Body& body = bodies.emplace_back(Body{each, MO_copy_world_surface(each), {}});
        if (const zq_face* faces = DAG_get_first_trim_region(each))
            zq_for_ring(faces, [&](const zq_face* face) { body.regions.emplace_back(face); });
    }
    const auto isBefore = [&](const Point& place, const Vector& normal, double towards) {
        // Off the surface itself, which the ray would graze where it is steep.
        constexpr double kOff = 1e-5, kSteep = 0.0087, kOwn = 1e-4;
        const Point from = place + kOff * (towards >= kSteep ? pull : normal);
        for (const Body& body : bodies) {
            std::vector<ZqRayHit> hits;
            if (!body.surface ||
                zq_x_ray_srf_eps(from.data(), pull.data(), body.surface.get(), 1, 1e-6, &hits) != 0)
                continue;
            for (const ZqRayHit& hit : hits)
                if (distance(Point(hit.point), place) > kOwn &&
                    (body.regions.empty() ||
                     std::ranges::any_of(body.regions, [&](const nurbs::Region& region) {
                         return region.contains(hit.uv[0], hit.uv[1], 0);
                     })))
                    return true;
        }
        return false;
    };
    for (const Body& body : bodies) {
        if (!body.surface) continue;
        const std::vector<Place> places = placesOn(body.node, *body.surface);
        std::vector<Sample> samples(places.size());
        std::vector<char> isKnown(places.size());
        qxUtil::parallelFor(places.size(), 4, [&](size_t i) {
            double place[3], normal[3];
            if (zq_eval_srf_0_n(places[i].u, places[i].v, body.surface.get(), place, normal) != 0) return;
            const Vector shown = Vector(normal) * body.side;
            const double towards = std::clamp(dot(shown, pull), -1.0, 1.0);
            samples[i] = {Point(place), qxLinear::toDegrees(std::asin(towards)),
                          towards > 0 && isBefore(Point(place), shown, towards)};
            isKnown[i] = true;
        });
        for (size_t i = 0; i < samples.size(); ++i)
            if (isKnown[i]) m_samples.push_back(samples[i]);
    }
}

bool DISP_Draft::direction(Vector& direction) const {
    direction = m_pull / m_pull.length();
    return true;
}

const std::vector<DISP_Draft::Sample>& DISP_Draft::samples() const {
    DISP_settle(this);
    return m_samples;
}

ZqOwned<zq_curve> DISP_Draft::partingLines(Dag_node* surface) const {
    constexpr int kDepth = 3;
    const ZqOwned<zq_surface> shown = MO_copy_world_surface(surface);
    const Vector pull = DagNodeInstance(surface).isFlipped() ? -m_pull : m_pull;
    return shown ? MS_isocline_angle_curves(shown.get(), pull.data(), m_draftAngle, kDepth) : nullptr;
}

bool DISP_Draft::setPull(const Vector& pull) {
    constexpr double kLeast = 1e-5;
    if (!qx::areFinite(pull.data(), 3) || pull.length() < kLeast) return false;
    m_pull = pull;
    DISP_changed(this);
    return true;
}

namespace {

/// From above -180 to 180.
double wrapped(double degrees) {
    const double rest = std::remainder(degrees, 360);
    return rest <= -180 ? rest + 360 : rest;
}

}  // namespace

void DISP_Draft::setDraftAngle(double angle) {
    if (!std::isfinite(angle)) return;
    m_draftAngle = std::max(wrapped(angle), 0.0);
    m_undercutAngle = std::clamp(m_undercutAngle, -m_draftAngle, 180 - m_draftAngle);
    DISP_changed(this);
}
void DISP_Draft::setUndercutAngle(double angle) {
    if (!std::isfinite(angle)) return;
    m_undercutAngle = std::clamp(wrapped(angle), -m_draftAngle, 180 - m_draftAngle);
    DISP_changed(this);
}

// Closest points: of all places of a spline, curve, surface, face or shell the nearest one, never a merely local one.
//
// The searches answer 1 when they found a point and 0 when there is none to find (null, damaged, no numbers); `error`
// (may be null) is then -1, else 0, and outputs stay as they were. Of equally near places any may be taken. Parameters
// lie in the domain.
#pragma once
#include <functional>
#include <memory>

#include "nurbs/fwd.h"

int zq_cls_pt_bs(const zq_spline* spline, const double* point, double* t, int* error = nullptr);
int zq_cls_pt_crv(const zq_curve* curve, const double* point, double* t, int* error = nullptr);
int zq_cls_pt_srf(const zq_surface* surface, const double* point, double* uv, int* error = nullptr);
/// Inside the face's boundaries or on them.
int zq_cls_pt_face(const zq_face* face, const double* point, double* uv, int* error = nullptr);
/// The face that holds the closest point of all, null when there is none.
zq_face* zq_cls_pt_sh(const zq_shell* shell, const double* point, double* uv, double* distance = nullptr);
/// By the kind of the object; a spline or curve fills the first parameter only.
int zq_close_point(const zq_ob* object, const double* point, double* parameters, int* error = nullptr);

/// Whether a point lies on a spline: 1 when it does within the tolerance. The closest parameter is written either way.
int zq_pt_on_bs(const double* point, const zq_spline* spline, double tolerance, double* t);
/// All passages of the spline through the point, as far as two: a closed one passes its joint at both ends, a crossing
/// twice. The nearer one comes first. Answers how many there are.
int zq_pt_on_bs_eps(const double* point, const zq_spline* spline, double tolerance, double t[2]);

/// The closest (u, v), the distance along the surface's normal (negative behind it; the plain distance beyond an edge)
/// and whether that is within the tolerance. 0, or -1 for an error. All outputs but uv may be null.
int zq_pt_on_srf_eps(const zq_surface* surface, const double* point, double* uv, double* distance,
                     double tolerance, int* onSurface);
int zq_pt_on_srf(const zq_surface* surface, const double* point, double* uv, double* distance,
                 double tolerance, int* onSurface);
/// The distance of a point from a surface's point at (u, v); -1 when there is none.
double zq_pt_to_srf_error(const zq_surface* surface, const double* point, const double* uv);

/// The same searches with 0 for success and -1 for none. With `start` set, uv comes in as a guess, which only saves
/// time: the result is still the closest point of all.
int rma_clspt_srf(const zq_surface* surface, const double* point, int start, double* uv);
int rma_clspt_crv(const zq_ob* curve, const double* point, double* t);

/// Downhill from the parameters given, to the local minimum. 0, or -1 when there is nothing to walk on.
int zq_pt_nrm_srf_it3(const zq_surface* surface, const double* point, double* uv);
/// Two splines' parameters, walked to where the splines come nearest or meet. 1, or 0 when there is nothing to walk on.
int zq_extr_bs_bs_it(const zq_spline* a, const zq_spline* b, double* s, double* t);

namespace qxZQ {

/// 0 when found, else -1.
int closestPoint(const zq_surface* surface, const double* point, double* uv);
int closestPoint(const zq_face* face, const double* point, double* uv);
int closestPoint(const zq_spline* spline, const double* point, double* t);
/// The local minimum next to uv. Where it lies further off than the tolerance the closest point of all is taken; a
/// negative tolerance keeps the local one.
int closestPointNearUV(const zq_surface* surface, const double* point, double* uv, double tolerance);

}  // namespace qxZQ

namespace nurbs {

struct CurvePoint {
    double t = 0;
    double distance = 0;
};

/// The closest points of one curve, for many queries: the time for each hardly grows with the curve. It reads the records'
/// arrays, which have to stay as they are for as long. Queries may run side by side.
class CurveSearch {
 public:
    explicit CurveSearch(const zq_spline* spline);
    explicit CurveSearch(const zq_curve* curve);
    ~CurveSearch();
    CurveSearch(CurveSearch&&) noexcept;
    CurveSearch& operator=(CurveSearch&&) noexcept;

    bool isUsable() const;  ///< false for null and damaged curves, which have no closest point
    /// The closest point that lies nearer than `within`.
    bool closest(const double* point, CurvePoint& found, double within = 1e300) const;

    struct Data;

 private:
    std::unique_ptr<const Data> m_data;
};

struct SurfacePoint {
    double u = 0, v = 0;
    double distance = 0;
    int patches = 0;  ///< that a search has looked at to be sure of it
};

/// The closest points of one surface. Made for many queries, it keeps more to save time in each. It reads the record's
/// arrays, which have to stay as they are for as long. Queries may run side by side.
class SurfaceSearch {
 public:
    enum class Use { Once, Many };
    explicit SurfaceSearch(const zq_surface* surface, Use use = Use::Many);
    ~SurfaceSearch();
    SurfaceSearch(SurfaceSearch&&) noexcept;
    SurfaceSearch& operator=(SurfaceSearch&&) noexcept;

    bool isUsable() const;  ///< false for null and damaged surfaces, which have no closest point

    /// The closest point that lies nearer than `within`. `start` (may be null) is a guess: of sheets that lie in the same
    /// place, the way down from there finds one. `accept` may turn places down; what remains are the closest point of all, or
    /// local ones, that it lets pass. With the first place as near as `enough` the search ends.
    using Accept = std::function<bool(double u, double v)>;
    bool closest(const double* point, SurfacePoint& found, double within = 1e300,
                 const double* start = nullptr, const Accept* accept = nullptr, double enough = 0) const;

    /// Calls `visit(spanU, spanV)` for the spans that may reach into a box widened by a margin.
    void forSpansNear(const double* min, const double* max, double margin,
                      const std::function<void(int, int)>& visit) const;

    struct Data;

 private:
    std::unique_ptr<const Data> m_data;
};

/// The closest place on the edges of a face that lies nearer than `found`.
bool closestOnEdges(const zq_face& face, const double* point, SurfacePoint& found);

}  // namespace nurbs

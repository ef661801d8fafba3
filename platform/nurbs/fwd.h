// Names of the kernel's records, for headers that only pass them on.
#pragma once

struct zq_ob;
struct zq_spline;
struct zq_curve;
struct zq_crvl;
struct zq_surface;
struct zq_face;
struct zq_boundary;
struct zq_tedge;
struct zq_shell;
struct zq_cnode;
struct zq_snode;
struct zq_mmbox;
struct zq_cpl;

namespace qxZQ {
struct zqCompactSpline;
struct zqCompactSurface;
}  // namespace qxZQ

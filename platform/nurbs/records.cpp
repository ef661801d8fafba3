#include "nurbs/records.h"
struct zq_cnodes {}; struct zq_snodes {};
zq_spline::zq_spline() : zq_ob(ZqKind::Spline) {}
zq_spline::~zq_spline() {}
zq_surface::zq_surface() : zq_ob(ZqKind::Surface) {}
zq_surface::~zq_surface() {}
zq_face::~zq_face() {}

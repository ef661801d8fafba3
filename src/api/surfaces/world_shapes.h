// What curves and surfaces of programs are in the world; those without a node, where they are. Null for wrappers that stand for nothing.
#pragma once
#include "api/core/friend.h"
#include "nurbs/build.h"

namespace api {

ZqOwned<zq_curve> worldCurve(const VoCurve* curve);
/// All of it, whatever its trims leave.
ZqOwned<zq_surface> worldSurface(const VoSurface* surface);

}  // namespace api

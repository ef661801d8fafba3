// The first lines of the interface's operations.
//
//     VoStatusCode VoCurve::reverse() {
//         Spline_surface* curve = recordOf<Spline_surface>(this);
//         if (!curve) return kInvalidWrapper;
//         if (!DAG_ss_get_zq_spline(curve)) return fail(14053);
//         ...
//
//     VoSurface* VoFace::surface() const {
//         ...
//         if (!found) return fail(25004), nullptr;
#pragma once
#include "api/core/friend.h"

/// The record behind a wrapper; null for null and for an invalid one.
template <class Record>
Record* recordOf(const VoHashable* wrapper) {
    return VoFriend::recordOf<Record>(wrapper);
}

/// Reports the error by its number, which the program can ask for and is called back with. Answers the status.
inline VoStatusCode fail(int errorNumber, VoStatusCode status = kFailure) {
    VoFriend::setStatusHandler(status, errorNumber);
    return status;
}

namespace api {
/// For whatever needs a scene while there is none. Programs that haven't started the library are told to.
VoStatusCode noScene();
}  // namespace api

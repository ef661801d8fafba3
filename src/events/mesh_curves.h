// Senders of the mesh-curve events, for files that know qxDMD::MeshCurve.
#pragma once
#include <utility>

#include "base/counting.h"
#include "base/signals.h"
#include "events/events.h"

/// Every handler gets a reference of its own. The caller's is used up: afterwards it is null.
template <class Curve>
void MSG_sendReference(qxRTB::Signal<int, qx::Reference<Curve>>& signal, int code,
                       qx::Reference<Curve>& curve) {
    const qx::Reference<Curve> sent = std::move(curve);
    signal.send(code, sent);
}

// Templates, so that this header compiles where the curve is only declared.
template <class Curve>
void MSG_send_mesh_curve_added(qx::Reference<Curve>& curve) {
    MSG_sendReference(MSG_signal_mesh_curve_added(), MSG_code_mesh_curve_added, curve);
}
template <class Curve>
void MSG_send_mesh_curve_deleted(qx::Reference<Curve>& curve) {
    MSG_sendReference(MSG_signal_mesh_curve_deleted(), MSG_code_mesh_curve_deleted, curve);
}
template <class Curve>
void MSG_send_mesh_curve_modified(qx::Reference<Curve>& curve) {
    MSG_sendReference(MSG_signal_mesh_curve_modified(), MSG_code_mesh_curve_modified, curve);
}

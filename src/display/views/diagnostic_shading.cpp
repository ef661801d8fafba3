/*
 * Holds the display's shading record and changes this or any other such record, sending the signal
 * only when the display's own was meant. Direction and angles describe the same thing, so each
 * setter works out the other.
 */
#include "display/views/diagnostic_shading.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double kDegree = std::numbers::pi / 180;

void announce(const DiagnosticShadeParams& params) {
    if (&params == &DSP_instance()) DSP_signal_changed().send();
}

}  // namespace

DiagnosticShadeParams& DSP_instance() {
    static DiagnosticShadeParams instance;
    return instance;
}
qxRTB::Signal<>& DSP_signal_changed() {
    static qxRTB::Signal<> signal;
    return signal;
}

// Assigning a record to itself sends nothing. A copied mode 4 becomes 8 at format level 18, but
// stays 4 at 19.
void DSP_assign(DiagnosticShadeParams& to, const DiagnosticShadeParams& from) {
    if (&to == &from) return;
    to = from;
    // Older records had one mode for what are two.
    if (to.shadingMode == 4 && to.formatLevel <= 18) to.shadingMode = 8;
    announce(to);
}

// The length of the direction doesn't matter for the angles: (2, 0, 0) gives 0, 90, 0.
void DSP_set_direction(DiagnosticShadeParams& params, const float direction[3]) {
    std::copy_n(direction, 3, params.direction);
    const double x = direction[0], y = direction[1], z = direction[2];
    params.directionAngles[0] = static_cast<float>(std::atan2(-y, std::hypot(x, z)) / kDegree);
    params.directionAngles[1] = static_cast<float>(std::atan2(x, z) / kDegree);
    params.directionAngles[2] = 0;
    announce(params);
}

// The given angles are kept, and the direction gets length 1. Angles of 0, 90 and 90 turn the z
// axis to x, then to y.
void DSP_set_direction_angles(DiagnosticShadeParams& params, const float degrees[3]) {
    std::copy_n(degrees, 3, params.directionAngles);
    const double a = degrees[0] * kDegree, b = degrees[1] * kDegree, c = degrees[2] * kDegree;
    const double x = std::cos(a) * std::sin(b), y = -std::sin(a);
    params.direction[0] = static_cast<float>(x * std::cos(c) - y * std::sin(c));
    params.direction[1] = static_cast<float>(x * std::sin(c) + y * std::cos(c));
    params.direction[2] = static_cast<float>(std::cos(a) * std::cos(b));
    announce(params);
}

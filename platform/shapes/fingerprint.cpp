/*
 * Mixes the bits of splines, surfaces and rings of faces one after another into a single 64-bit
 * state, so their order matters as much as their content. Curves and surfaces hand their knots and
 * cvs on to the overload for spans.
 */
#include "shapes/fingerprint.h"

#include "nurbs/records.h"
#include "nurbs/rings.h"

void Fingerprint::add(std::span<const double> numbers) {
    mix(numbers.size());
    constexpr size_t kLanes = 4;  // side by side, as each step of one waits for the last
    Fingerprint lanes[kLanes];
    // Of ten numbers the lanes take two each, which makes eight, and the last two go straight into
    // this state.
    const size_t even = numbers.size() / kLanes * kLanes;
    for (size_t i = 0; i < even; i += kLanes)
        for (size_t k = 0; k < kLanes; ++k) lanes[k].add(numbers[i + k]);
    for (const Fingerprint& lane : lanes) mix(lane.m_value);
    for (const double number : numbers.subspan(even)) add(number);
}

void Fingerprint::add(const zq_spline* curve) {
    mix(curve != nullptr);
    if (!curve) return;
    mix(static_cast<uint64_t>(curve->stride()));
    add(curve->knots), add(curve->cvs);
}

void Fingerprint::add(const zq_surface* surface) {
    mix(surface != nullptr);
    if (!surface) return;
    mix(surface->rational);
    add(surface->u.knots), add(surface->v.knots), add(surface->cvs);
}

void Fingerprint::add(const zq_face* faces) {
    mix(faces != nullptr);
    zq_for_ring(faces, [&](const zq_face* face) {
        // A face counts even where none of its edges has a curve.
        mix(1);
        zq_for_face_edges(face, [&](const zq_tedge* edge) {
            if (edge->pedge) zq_for_ring(edge->pedge->first, [&](const zq_spline* piece) { add(piece); });
        });
    });
}

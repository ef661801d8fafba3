// How surfaces are coloured to show their quality: stripes, light tunnels, evaluation maps. The display has one such record, and
// each view bookmark its own. But for those with names here, the display alone says what the numbers stand for.
#pragma once
#include <cstdint>
#include <string>

#include "base/fields.h"
#include "base/signals.h"

struct DiagnosticShadeParams {
    /// Lines of light along a tube about the model, and how they are reflected.
    struct LightTunnel {
        int32_t modes[3] = {1, 10, 0};
        float colour[3] = {255, 255, 255};
        float amounts[4] = {1, 0.2F, 1000, 100};
        float places[2][3] = {};
    };

    int32_t shadingMode = 0;
    int32_t formatLevel = 19;
    int32_t modes[54] = {12, 3, 4, 0, 13, 1, 8, 5, 0, 42, 0, 0, 2, 1, 0, 0, 0, 0, 0,  0, 0, 0, 0, 0, 8, 0, 0,
                         0,  8, 1, 1, 0,  0, 1, 1, 0, 6,  0, 0, 0, 0, 1, 0, 0, 0, 46, 0, 2, 0, 0, 0, 0, 0, 0};
    bool switches[7] = {false, true, true, true, true, false, true};
    float amounts[48] = {10, 0.01F, 1,     0.7F, 0.5F, 0.5F,  0.1F, 0.8F, 1,     0,      0,  0,
                         0,  0,     0,     0,    0,    0,     0,    0,    0.01F, 1,      4,  0.001F,
                         1,  1,     0.01F, 0.5F, 1,    0.01F, 0.5F, 0.3F, 1,     0.001F, 1,  0,
                         -1, 0,     0.5F,  1000, 1,    0,     0,    0.5F, 0.5F,  0.5F,   90, 1};
    float background[4] = {50, 175, 150, 0};
    float colours[8][3] = {{204, 204, 204}, {255, 255, 255}, {255, 255, 255}, {0, 0, 0},
                           {255, 255, 255}, {0, 0, 0},       {126, 97, 75},   {117, 117, 117}};
    float places[4][3] = {{0, 0, 0}, {0, 0, 0}, {0, 0, 1}, {0, 0, 0}};
    LightTunnel lightTunnel;
    std::string text;

    float direction[3] = {0, 0, 1};
    float directionAngles[3] = {
        0, 0, 0};  ///< degrees about x, y and z, one after the other, that turn the z axis there

    // Which values are worked out for the vertices of tessellations
    int32_t evaluationType = 0;
    int32_t evaluationVariant = 8;
    int32_t evaluationColourMap = 0;
    float evaluationAmounts[2] = {0.8F, 1};
};

template <class Io>
void fields(Io& io, DiagnosticShadeParams::LightTunnel& t) {
    io("modes", t.modes);
    io("colour", t.colour);
    io("amounts", t.amounts);
    io("places", t.places);
}
template <class Io>
void fields(Io& io, DiagnosticShadeParams& p) {
    io("shadingMode", p.shadingMode);
    io("formatLevel", p.formatLevel);
    io("modes", p.modes);
    io("switches", p.switches);
    io("amounts", p.amounts);
    io("background", p.background);
    io("colours", p.colours);
    io("places", p.places);
    io("lightTunnel", p.lightTunnel);
    io("text", p.text);
    io("direction", p.direction);
    io("directionAngles", p.directionAngles);
    io("evaluationType", p.evaluationType);
    io("evaluationVariant", p.evaluationVariant);
    io("evaluationColourMap", p.evaluationColourMap);
    io("evaluationAmounts", p.evaluationAmounts);
}

/// That of the display.
DiagnosticShadeParams& DSP_instance();
/// Sent when the display's record has changed by the functions below.
qxRTB::Signal<>& DSP_signal_changed();

void DSP_assign(DiagnosticShadeParams& to, const DiagnosticShadeParams& from);
/// Both keep the direction and its angles in step.
void DSP_set_direction(DiagnosticShadeParams& params, const float direction[3]);
void DSP_set_direction_angles(DiagnosticShadeParams& params, const float degrees[3]);

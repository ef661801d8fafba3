// What textures that fill space have in common.
#pragma once
#include "render/textures/patterns.h"

/// Fills a box: x and y from 0 to 1, z from 0 down to -1. Those that wrap have a box beside each.
class AR_SolidPattern : public AR_Pattern {
 public:
    float opennessAt(const qxLinear::Point& place, bool wraps, float blend) const override;
};

/// How much shows between the edge and the middle of what fades out over `width`: 0 to 1, smoothly.
float AR_fade(double fromEdge, float width);

/// Noise upon noise, each finer and weaker than the last: as many of them as the sample leaves room for.
class AR_NoiseSum {
 public:
    explicit AR_NoiseSum(const AR_SolidNoise& noise);

    /// The noise that differs most from place to place, on each unit.
    double finest() const { return m_finest; }
    /// How many noises a sample of that size leaves room for. The last one counts by its fraction.
    double levels(double size) const;
    /// Each noise is moved away from the last.
    float walked(const qxLinear::Point& at, double levels, float amplitude) const;
    /// All are moved by the same.
    float moved(const qxLinear::Point& at, double levels, double shift) const;
    /// Brings the sum back to about the range of a single noise.
    float damping() const { return 1 - m_ratio * m_ratio; }

 private:
    double m_ripples[3];
    double m_finest;
    double m_levelMin, m_levelMax;
    float m_ratio;
};

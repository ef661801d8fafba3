// The noise that patterns are made of: smooth between the points of a lattice, the same in every run and on every machine.
#pragma once
#include <array>
#include <cstdint>

// Values lie between -1 and 1, and repeat after 1 along each axis. A unit has 32 points of the lattice.

/// From -0.5 to 0.5.
double AR_noise1(double x);
float AR_noise2(double x, double y);
float AR_noise3(double x, double y, double z);
/// How the noise rises along x and y.
std::array<float, 2> AR_noise2_gradient(double x, double y);
/// One value of the lattice.
float AR_noise_table_value(int64_t n);

/// Random numbers from 0 to 1 in a fixed row that begins anew after 3731 of them.
class AR_JitterRow {
 public:
    float next();

 private:
    int m_place = 0;
};

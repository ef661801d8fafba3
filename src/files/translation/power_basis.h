// Splines as pieces of powers, and the way back. Each piece has its own polynomials, which count from its start:
// x(t) = a0 + a1 (t - start) + a2 (t - start)^2 + ...
#pragma once
#include <cstddef>
#include <vector>

#include "nurbs/fwd.h"

struct DT_PowerCurve {
    int degree = 0;
    std::vector<double> breaks;        ///< one more than pieces
    std::vector<double> coefficients;  ///< of each piece x, y and z of a0, then of a1 ...

    int pieces() const { return static_cast<int>(breaks.size()) - 1; }
    double* at(int piece, int power) { return &coefficients[3 * (size_t(degree + 1) * piece + power)]; }
    const double* at(int piece, int power) const {
        return const_cast<DT_PowerCurve*>(this)->at(piece, power);
    }
};

struct DT_PowerSurface {
    int degreeU = 0, degreeV = 0;
    std::vector<double> breaksU, breaksV;
    std::vector<double> coefficients;  ///< v runs fastest among patches, the power of u among their terms

    int piecesU() const { return static_cast<int>(breaksU.size()) - 1; }
    int piecesV() const { return static_cast<int>(breaksV.size()) - 1; }
    double* at(int i, int j, int powerU, int powerV) {
        const size_t patch = size_t(piecesV()) * i + j, terms = size_t(degreeU + 1) * (degreeV + 1);
        return &coefficients[3 * (patch * terms + size_t(degreeU + 1) * powerV + powerU)];
    }
    const double* at(int i, int j, int powerU, int powerV) const {
        return const_cast<DT_PowerSurface*>(this)->at(i, j, powerU, powerV);
    }
};

/// Point and derivatives up to the degree, three numbers each. Beyond the ends the first and the last piece go on.
void DT_evalPowerCurve(const DT_PowerCurve& curve, double t, double* out);
/// Mixed derivatives: those by v follow each other.
void DT_evalPowerSurface(const DT_PowerSurface& surface, double u, double v, double* out);

/// Some writers let the polynomials of each piece run from 0 to 1, whatever its breaks say. This puts them right.
void DT_uniformSegmentsToLocal(DT_PowerCurve& curve);
void DT_uniformSurfaceToLocal(DT_PowerSurface& surface);

/// The caller owns the result. Null for numbers that make no spline; degrees go from 1 to 32. With `smooth`, knots go that the
/// shape doesn't need.
zq_spline* DT_powerToBsplineCurve(const DT_PowerCurve& curve, bool smooth = false);
zq_surface* DT_powerToBsplineSurface(const DT_PowerSurface& surface, bool smooth = false);

/// Weights don't count, and empty spans are left out. With `uniform`, polynomials run from 0 to 1 and breaks are 0, 1, 2 ...
DT_PowerCurve DT_bsplineToPowerCurve(const zq_spline* spline, bool uniform = false);
DT_PowerSurface DT_bsplineToPowerSurface(const zq_surface* surface, bool uniform = false);

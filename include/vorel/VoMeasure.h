// How near curves, surfaces and places come to each other in the world. Nothing is put into the scene.
//
// All answer the least distance, or -1, with nothing written, for objects that are gone. Any output may be null: parameters of the shapes,
// and points in the world. Where shapes are equally near in many places, one of them is told. All places of a shape are looked at,
// whatever numbers of samples are given. Trims don't count. What lies below instances is measured at the first of them.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoMeasure {
 public:
    VoMeasure() = delete;

    static double minDist(const VoCurve* a, const VoCurve* b, double* tA, double* pointA, double* tB,
                          double* pointB, int samples);
    static double minDist(const VoCurve* curve, const double* place, double* t, double* point);
    static double minDist(const VoSurface* a, const VoSurface* b, double* uA, double* vA, double* pointA,
                          double* uB, double* vB, double* pointB, int samplesA, int samplesB);
    static double minDist(const VoSurface* surface, const VoCurve* curve, double* u, double* v,
                          double* pointOnSurface, double* t, double* pointOnCurve, int samples);
    static double minDist(const VoSurface* surface, const double* place, double* u, double* v, double* point);
};

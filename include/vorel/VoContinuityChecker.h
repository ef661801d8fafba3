// How well surfaces meet: what the checks of a model have found. Lengths are in centimetres, angles in radians. They come with
// scene files, and VoEvaluate leaves one at each faulty joint when it is told to keep its locators:
//
//     VoEvaluate model;
//     model.wantG0Check(true, 0.01);
//     model.wantLocatorCleanUp(false);
//     model.runEvaluation();
//     VoContinuity_findMaxDeviation(&door, &gap, &angle, &curvature);
//
// How two surfaces meet that no check is about, VoSurface::eval tells: examples/check_joint.cpp.
#pragma once
#include <memory>
#include <vector>

#include "vorel/export.h"

class VoSurfaceNode;

/// A place on the boundary of two surfaces, as both have it. The first one is the surface that was asked about.
struct VoContinuityCheckerPoint {
    double point1[3] = {0, 0, 0}, point2[3] = {0, 0, 0};
    /// At right angles to the surfaces, on the same side of both.
    double normal1[3] = {0, 0, 0}, normal2[3] = {0, 0, 0};
    /// Across the boundary. Positive where a surface bends towards its normal.
    double curvature1 = -1, curvature2 = -1;
    // The deviations: the distance of the points, the angle between the normals, and how much the curvatures differ. -1 is for
    // what wasn't measured.
    double g0 = -1, g1 = -1, g2 = -1;
};

/// What one check has found, in the order along the boundary. It belongs to its VoContinuityCheckerSurface, as does all that it
/// answers. Null is for what isn't there.
class VOREL_API VoContinuityCheckerBoundary {
 public:
    VoContinuityCheckerBoundary(const VoContinuityCheckerBoundary&) = delete;
    VoContinuityCheckerBoundary& operator=(const VoContinuityCheckerBoundary&) = delete;

    int getNumPoints() const;
    const VoContinuityCheckerPoint* getPoint(int i) const;
    // The first one with the largest deviation.
    const VoContinuityCheckerPoint* getMaxG0Point() const;
    const VoContinuityCheckerPoint* getMaxG1Point() const;
    const VoContinuityCheckerPoint* getMaxG2Point() const;

    /// The surface that was asked about.
    VoSurfaceNode* getFirstSurfaceNode() const;
    /// Null when the other side is part of a shell.
    VoSurfaceNode* getSecondSurfaceNode() const;

 private:
    friend class VoContinuityCheckerSurface;
    struct Inside;
    explicit VoContinuityCheckerBoundary(std::unique_ptr<Inside> inside);
    ~VoContinuityCheckerBoundary();
    std::unique_ptr<Inside> m_inside;
};

/// The checks that there are between a surface and others. It keeps what they had found when it was made.
class VOREL_API VoContinuityCheckerSurface {
 public:
    /// Without any boundaries for null, and for a node that is gone.
    explicit VoContinuityCheckerSurface(const VoSurfaceNode* node);
    ~VoContinuityCheckerSurface();
    VoContinuityCheckerSurface(const VoContinuityCheckerSurface&) = delete;
    VoContinuityCheckerSurface& operator=(const VoContinuityCheckerSurface&) = delete;

    /// Lets the checks look at the surfaces as they are now. Those that are gone have no points afterwards. Always 0.
    int calculate();

    int getNumBoundaries() const;
    const VoContinuityCheckerBoundary* getBoundary(int i) const;

 private:
    std::vector<VoContinuityCheckerBoundary*> m_boundaries;
};

/// Checks all boundaries of a surface again and finds the largest deviations; any of them may be null. 1, and they are 0,
/// when there are no checks. Angles and curvatures that no check asks for are 0, too.
VOREL_API int VoContinuity_findMaxDeviation(const VoSurfaceNode* node, double* g0, double* g1, double* g2);
/// The same with the places. A point stays as it is unless a larger deviation was found than it has: begin with new ones.
VOREL_API int VoContinuity_findMaxBndy(const VoSurfaceNode* node, VoContinuityCheckerPoint* g0,
                                       VoContinuityCheckerPoint* g1, VoContinuityCheckerPoint* g2);

/// How curvatures are compared from now on, wherever that is done. 0: by the difference of their amounts; 1: by that difference
/// over the larger one; others: over the mean of both, as at first. What bends to opposite sides differs by the sum.
///
/// Existing checks look again when `updateLocators` isn't 0; then `rebuildHistory` says whether the commands that made their
/// surfaces run again, too.
VOREL_API void VoContinuity_G2DeviationSetMethod(int method, int updateLocators, int rebuildHistory);

/// How smoothly one curve runs on into another. Each array has `count` rows: where the curves meet, then as many derivatives, from either
/// side. Answers up to which derivative they agree within 1e-5: 0 for the place alone, -1 for not even that. 2 also where the second
/// derivatives differ, but not the curvature that they stand for.
VOREL_API int continuity(const double a[][3], const double b[][3], int count);

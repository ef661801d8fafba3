// Direct access to the objects of the geometry kernel, for programs that do geometry of their own. Each class has a header
// of its own:
//
//     VoZQCurve.h  VoZQSpline.h  VoZQSurface.h    curves, their pieces, surfaces
//     VoZQShell.h  VoZQFace.h  VoZQBoundary.h  VoZQTEdge.h    trimmed faces, and what bounds them
//     VoCompactSpline.h  VoCompactSurface.h    the same geometry as plain arrays
//
// These wrappers aren't watched over as VoObject's are: they stay as they are when the object behind them is changed or
// deleted, and their arguments aren't checked. An index has to be below the count that belongs to it, and pointers mustn't
// be null where nothing else is said.
//
// A wrapper either owns its kernel object, which then goes with it, or shows one that belongs to somebody else. Those that
// build or copy an object own it. Those that lead from one object to the next only show, and so do copies made with
// copyWrapper(). Who takes over what a wrapper only shows gets a copy. All wrappers that are answered are new ones, for the caller
// to delete.
#pragma once
#include <cstdio>

#include "vorel/VoLinearExt.h"
#include "vorel/export.h"

class VOREL_API VoZQExt {
 public:
    VoZQExt() = delete;

    class VoWrapper;
    class VoZQObject;
    class VoZQCurve;
    class VoZQSurface;
    class VoZQShell;
    class VoSpline;
    class VoCNode;
    class VoFace;
    class VoBoundary;
    class VoTEdge;
    class VoCompactSpline;
    class VoCompactSurface;

    /// Orders pointers to wrappers by their kernel objects: std::set<VoZQExt::VoFace*, VoZQExt::VoFaceComparator>
    template <class Wrapper>
    struct Comparator {
        bool operator()(const Wrapper* a, const Wrapper* b) const { return *a < *b; }
    };
    using VoZQCurveComparator = Comparator<VoZQCurve>;
    using VoZQSurfaceComparator = Comparator<VoZQSurface>;
    using VoFaceComparator = Comparator<VoFace>;

    // ---- Rows of `n` numbers. A result may overwrite an argument.

    static void V_copy(const double* from, double* to, int n);
    static void V_AmB(const double* A, const double* B, double* out, int n);  ///< A - B
    static void V_aA(double a, const double* A, double* out, int n);
    static void V_aApbB(double a, const double* A, double b, const double* B, double* out, int n);
    static void V_aApbBpcC(double a, const double* A, double b, const double* B, double c, const double* C,
                           double* out, int n);
    static int V_norm(double* v, int n);  ///< -1 for a vector without a length, which stays
    static double v_dot(const double* A, const double* B, int n);
    static double v_dist2(const double* A, const double* B, int n);  ///< the square of the distance

    // ---- Objects. Status results are 0, or -1 where nothing else is said.

    static int domain(VoZQObject* object, double* domain);
    static int write(VoZQObject* object, FILE* file);  ///< as text, for people
    static void box(VoZQShell* shell);                 ///< makes its box
    /// The box that a boundary's edges have in the surface's parameters. They have to have curves there.
    static void GetPCurveBBox(VoBoundary* boundary, VoLinearExt::Point2& min, VoLinearExt::Point2& max);
    static int set_bnd_mono(VoBoundary* boundary, int* error);
    static int sh_set_outer(VoZQShell* shell);
    /// Moves all faces of a shell into another one.
    static void MergeShell(VoZQShell* from, VoZQShell* into);

    // ---- Curves

    static int eval1_0(double t, const VoZQCurve* curve, double* point);
    static int set_pt_soe_crv(VoZQCurve* curve, int end, double* point);  ///< the start (0) or the end (1)
    static int bs_rev_dir(VoSpline* spline);
    static int crv_rev_dir(VoZQCurve* curve);
    /// The form that the geometry has: 0 open, 1 closed, 2 periodic.
    static int q_bsp(VoSpline* spline, double knotTolerance, double distanceTolerance);
    static int set_flags_bs(VoSpline* spline);
    /// The kernel's number for a type of curve: 6 is 10 there, and what it doesn't know is 0.
    static int get_curve_type(int type);

    /// A curve of a spline, whose wrapper is used up: it is deleted and the pointer cleared.
    static VoZQCurve* crv_bs(VoSpline** spline);
    static VoZQCurve* crv_line_2pt(const double* from, const double* to, int dimension);
    /// The curve in space that an edge or its twin has. Null when there is none.
    static VoZQCurve* edge_of_te(VoTEdge* edge);
    /// A copy of the spline of a curve that has only one, else null.
    static VoSpline* singleSplineFromCurve(VoZQCurve* curve);

    // ---- Surfaces. Points are in the surface's own space, not in the world.

    /// The closest (u, v), the distance along the normal, and whether it is within the tolerance.
    static int pt_on_srf(VoZQSurface* surface, double* point, double* uv, double* distance, double tolerance,
                         int* onSurface);
    /// The closest place of the whole surface, 0 when there is one (examples/check_joint.cpp). With `start` set, uv comes in as a guess.
    static int rma_clspt_srf(VoZQSurface* surface, double* point, int start, double* uv);
    /// The curve in the surface's parameters that runs under one in space, within the tolerance. The ends at t0 and t1 may
    /// be told: their (u, v), and the direction there; null leaves them to be found. At most so many spans, 0 for no limit.
    static int rma_pullback(VoZQSurface* surface, VoSpline* spline, double t0, double* uv0,
                            double* direction0, double t1, double* uv1, double* direction1, double tolerance,
                            int spans, VoSpline** result);

    // ---- Tolerances

    static int get_fitting_tolerance(double* tolerance);
    static int get_object_tolerance(double* tolerance);
    static double get_tol_dist();
    static double get_tol_dist2();
    static double get_tol_knot();
    static double get_tol_mach();
    static double get_tol_mach10();

    // What they hold, and how they are made; known to the library alone
    struct Kernel;
    struct VoZQObjectImpl;
    struct VoZQCurveImpl;
    struct VoZQSurfaceImpl;
    struct VoZQShellImpl;
    struct VoSplineImpl;
    struct VoCNodeImpl;
    struct VoFaceImpl;
    struct VoBoundaryImpl;
    struct VoTEdgeImpl;
    struct VoCompactSplineImpl;
    struct VoCompactSurfaceImpl;
};

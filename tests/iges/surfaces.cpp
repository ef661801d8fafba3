// Surfaces and trims: what arrives at the reader has the same area.
#include <functional>
#include <numbers>

#include "../nurbs/face_fixtures.h"
#include "fixture.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/skin.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

using namespace iges_tests;
using std::numbers::pi;

Surface tube() {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 6};
    return Surface(zq_srf_cyl(from, to, 2));
}

/// Straight lines in u, a curve that is smooth all round in v.
Surface periodicTube() {
    // Owns the lines until the skin is made; sections only borrows them. Growing this vector moves
    // the owners but not the splines, so pointers taken earlier stay good.
    std::vector<ZqOwned<zq_spline>> lines;
    std::vector<const zq_spline*> sections;
    for (int i = 0; i < 8; ++i) {
        // The eight lines stand 45 degrees apart and lean outwards, from radius 1 at the bottom to
        // radius 2 at the top: for i = 2 the line goes from (0, 1, 0) to (0, 2, 5).
        const double x = std::cos(i * pi / 4), y = std::sin(i * pi / 4);
        const double from[] = {x, y, 0}, to[] = {2 * x, 2 * y, 5};
        sections.push_back(lines.emplace_back(zq_bs_line_2pt(from, to)).get());
    }
    Surface tube(zq_srf_cub_cmp_bs(sections, true, true));
    EXPECT_EQ(tube->v.form, ZQ_FORM_PERIODIC);
    // Brings v to the range 0 to 8 that the loops of periodicHoleAt are drawn in, so that one unit
    // of v is the step from one line to the next.
    zq_srf_chv_lnv(tube.get(), 0, 8);
    return tube;
}

using Loops = std::vector<zq_curve*>;

// With v = 0 the hole reaches from -1 to 1, half of it outside the outer loop and so across the
// seam; with v = 3 it reaches from 2 to 4, clear of the seam. The eight lines are spread evenly,
// so both holes have the same area.
Loops periodicHoleAt(double v) {
    return {makeLoop({{0, 0}, {1, 0}, {1, 8}, {0, 8}}),
            makeLoop({{0.2, v - 1}, {0.7, v - 1}, {0.7, v + 1}, {0.2, v + 1}})};
}

struct Shape {
    const char* name;
    std::function<Surface()> surface;
    // Surfaces and loops come from functions because a node takes over what it is given, while
    // this table is gone through many times. Left empty, the surface goes out untrimmed.
    std::function<Loops()> trims;
    // How many faces the reader has to find: a hole across a seam comes out as two.
    int faces = 1;
    std::function<Loops()> likeTrims = {};  ///< the same elsewhere, where its area is easier to tell
};

// The hole runs the other way round than the outer loop, unlike the one in periodicHoleAt. With u
// = 0 it spans -1 to 1 and crosses the seam; with u = pi / 2 it spans about 0.57 to 2.57 and
// doesn't.
Loops tubeWithHoleAt(double u) {
    return {makeLoop({{0, 0}, {2 * pi, 0}, {2 * pi, 6}, {0, 6}}),
            makeLoop({{u - 1, 2}, {u - 1, 4}, {u + 1, 4}, {u + 1, 2}})};
}

const Shape kShapes[] = {
    {"plate", [] { return makePlane(); }, {}},
    {"tube", tube, {}},
    {"ball", [] { return makeSphere(3); }, {}},
    {"ring", [] { return makeTorus(3, 1); }, {}},
    {"periodic", periodicTube, {}},
    {"periodic, with a hole across its seam", periodicTube, [] { return periodicHoleAt(0); }, 2,
     [] { return periodicHoleAt(3); }},
    {"plate with a hole", [] { return makePlane(); },
     [] {
         return Loops{makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}}), makeCircle(1, 1, 0.5)};
     }},
    {"part of a tube", tube,
     [] {
         // Two of the sides are slanted, so on the tube they are pieces of helices rather than
         // circles or straight lines.
         return Loops{makeLoop({{1, 1}, {4, 1}, {5, 4}, {1, 5}})};
     }},
    {"tube, trimmed all round", tube,
     [] {
         return Loops{makeLoop({{0, 1}, {2 * pi, 1}, {2 * pi, 5}, {0, 5}})};
     }},
    {"tube with a hole", tube, [] { return tubeWithHoleAt(3); }},
    {"tube with a hole across its seam", tube, [] { return tubeWithHoleAt(0); }, 2,
     [] { return tubeWithHoleAt(pi / 2); }},
    {"cap of a ball", [] { return makeSphere(3); },
     [] {
         return Loops{makeLoop({{0, 1}, {4, 1}, {4, 2}, {0, 2}})};
     }},
    {"hole in a ring", [] { return makeTorus(3, 1); },
     [] {
         return Loops{makeLoop({{0, 0}, {4, 0}, {4, 4}, {0, 4}}), makeCircle(1.5, 1.5, 1)};
     }},
};

/// Adds it to the scene and answers its area.
double addShape(const Shape& shape, const std::function<void(Dag_node*)>& add) {
    Surface surface = shape.surface();
    double area = zq_area_srf(surface.get(), 1e-9);
    Face face;
    if (shape.trims) {
        face = makeFace(surface.get(), shape.trims());
        // Made for measuring alone and freed at the end of this block; the node still gets the
        // face made from trims.
        const Face like = shape.likeTrims ? makeFace(surface.get(), shape.likeTrims()) : nullptr;
        area = zq_mp_area_fac(like ? like.get() : face.get(), 1e-9);
    }
    // From here on the node has the surface, so everything that needs surface.get() has to come
    // before.
    Dag_node* node = DAG_new_surface_node(surface.release(), shape.name);
    if (face) {
        DAG_add_zq_face(node, face.release());
        DAG_update_trim_info(node);
    }
    add(node);
    return area;
}

struct Way {
    const char* name;
    Values switches;
    std::function<void()> set = [] {};
    // Used twice by KeepTheirAreas: as a share of the area, and as a plain distance for a point on
    // the surface.
    double tolerance = 1e-6;
};

/// Curves in space are only as near as they were fitted.
constexpr double kFitted = 1e-4;

const Way kWays[] = {
    {"by itself", {}},
    {"bounded surfaces", {}, [] { dt_options.store.iges_surface_type = 1; }},
    {"bounded, in space alone",
     {{"IGES_OUT_2D_BOUNDARY", "0"}},
     [] { dt_options.store.iges_surface_type = 1; },
     kFitted},
    {"trims in space alone", {{"IGES_OUT_2D_TRIM", "2"}}, [] {}, kFitted},
    {"trims in parameters alone", {{"IGES_OUT_2D_TRIM", "1"}}},
    {"all as trimmed", {{"IGES_OUT_SURF_AS_TRIM", "1"}}},
    {"trims of cubics", {{"IGES_OUT_CUBIC_2D_TRIM", "1"}, {"IGES_OUT_LINEAR_2D_TRIM", "1"}}},
    {"with edges at poles", {{"IGES_OUT_DEGEN_TRIM", "3"}, {"IGES_OUT_SURF_AS_TRIM", "1"}}},
    {"without edges at poles", {{"IGES_OUT_DEGEN_TRIM", "0"}}},
    {"trims in pieces", {{"IGES_OUT_MONOTONE_2D_TRIM", "1"}}},
    {"powers",
     {},
     [] { dt_options.iges.parametricSplines = true, dt_options.iges.rebuildTolerance = 1e-4F; },
     1e-3},
    {"powers in kilometres",
     {},
     [] {
         dt_options.store.iges_units = 7;
         dt_options.iges.parametricSplines = true, dt_options.iges.rebuildTolerance = 1e-4F;
     },
     1e-3},
    {"powers of even length",
     {{"IGES_OUT_UNIFORM_POLYSEG", "1"}},
     [] { dt_options.iges.parametricSplines = true, dt_options.iges.rebuildTolerance = 1e-4F; },
     1e-3},
    {"inches", {}, [] { dt_options.store.iges_units = 1; }},
    {"kilometres", {}, [] { dt_options.store.iges_units = 7; }},
    {"microns", {}, [] { dt_options.store.iges_units = 9; }},
    {"version 4", {}, [] { dt_options.store.iges_version = 6; }},
};

class Surfaces : public IgesScene {};

TEST_F(Surfaces, KeepHolesBetweenPoles) {
    const Shape ball{"ball with a hole", [] { return makeSphere(3); },
                     [] {
                         return Loops{makeLoop({{0, 0}, {4, 0}, {4, 2}, {0, 2}}), makeCircle(2, 1, 0.3)};
                     }};
    const double area = addShape(ball, [](Dag_node* node) { add(node); });
    for (const int bounded : {0, 1}) {
        dt_options.store.iges_surface_type = bounded;
        EXPECT_NEAR(stored().area(), area, 1e-6 * area) << bounded;
    }
}

TEST_F(Surfaces, KeepTheirTrimsWhereTheyAreStraightAlready) {
    const auto flat = [] {
        // Both parameters run from 0 to 2 just as the corners do, so they equal lengths here, and
        // the square and the circle are the same curves in the plane as in the parameters.
        const double corners[] = {0, 0, 0, 2, 0, 0, 0, 2, 0, 2, 2, 0}, ends[] = {0, 2};
        return Surface(zq_srf_from_array(3, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, corners, ends, ends));
    };
    const Shape plate{"plate with a hole", flat, [] {
                          return Loops{makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}}), makeCircle(1, 1, 0.5)};
                      }};
    const double area = addShape(plate, [](Dag_node* node) { add(node); });
    const Variables lines(Values{{"IGES_OUT_POLY", "1"}});
    EXPECT_NEAR(stored().area(), area, 1e-6 * area);
}

TEST_F(Surfaces, HaveNoLoopsWithoutEdges) {
    const double area =
        addShape({"ring", [] { return makeTorus(3, 1); }, {}}, [](Dag_node* node) { add(node); });
    // A ring closes on itself both ways, so it has neither a border nor poles that could give a
    // loop its edges.
    const Variables noSeams(Values{{"IGES_OUT_SURF_AS_TRIM", "1"}, {"IGES_OUT_DEGEN_TRIM", "0"}});
    for (const int bounded : {0, 1}) {
        dt_options.store.iges_surface_type = bounded;
        EXPECT_NEAR(stored().area(), area, 1e-6 * area) << bounded;
    }
}

TEST_F(Surfaces, KeepTheirAreas) {
    for (const Way& way : kWays) {
        const Variables switches(way.switches);
        // Settings are put back first, so that the units or version set by one way don't reach the
        // next.
        setStoreSettings({});
        dt_options.iges = {};
        way.set();
        for (const Shape& shape : kShapes) {
            SCOPED_TRACE(std::string(shape.name) + ", " + way.name);
            // Leaves the shape added next as the only one, which DAG_get_next below relies on.
            MO_delete_all();
            const double area = addShape(shape, [](Dag_node* node) { add(node); });
            const ReadFile file = stored();
            EXPECT_EQ(file.count(TopAbs_FACE), shape.faces);
            EXPECT_NEAR(file.area(), area, way.tolerance * area);
            const Dag_node* node = DAG_get_next(VO_getWorld());
            // (1, 1) serves for untrimmed surfaces, but it is the middle of the hole in the plate,
            // so with trims a point within the face is asked for.
            double u = 1, v = 1, place[3];
            if (const zq_face* face = DAG_get_first_trim_region(node)) zq_uv_f_act(face, &u, &v, 1e-3);
            zq_eval_srf_0(u, v, DAG_get_zq_surface(node), place);
            EXPECT_LT(file.distanceTo(place), std::max(way.tolerance, 1e-9));
        }
    }
}

TEST_F(Surfaces, AreWrittenOnAllCoresAtOnce) {
    double area = 0;
    // The scene isn't emptied in between, so 65 nodes, five of each of the 13 shapes, go into one
    // file and their areas add up.
    for (int i = 0; i < 5; ++i)
        for (const Shape& shape : kShapes) area += addShape(shape, [](Dag_node* node) { add(node); });
    EXPECT_NEAR(stored().area(), area, 1e-6 * area);
}

}  // namespace

// Curves and planes that know what they are arrive as what they are.
#include <fstream>
#include <functional>

#include "fixture.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/described/described_curves.h"
#include "scene/described/exchanged.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"

namespace {

using namespace iges_tests;

// The variable is set when the fixture is built, before SetUp runs, and unset only after TearDown,
// so each store in these tests sees it.
class Described : public IgesScene {
 protected:
    const Variables analytics{Values{{"IGES_OUT_ANALYTICS", "1"}}};
};

TEST_F(Described, CurvesAreWhatTheyAre) {
    // The conics share one plane through origin, spanned by the perpendicular a and b. The points
    // from and to are origin + 1.5a + 3b and origin + 1.5a - 3b, mirror images across the axis
    // along a, on which focus lies too, at origin + a/2.
    const double origin[] = {1, 2, 3}, x[] = {4, 2, 3}, y[] = {1, 4, 4}, a[] = {4, 0, 0}, b[] = {0, 1, 1.5};
    const double from[] = {7, 5, 7.5}, to[] = {7, -1, -1.5}, focus[] = {3, 2, 3};
    const struct {
        const char* name;
        std::function<zq_spline*(Attributes**)> make;
        // The numbers are those of IGES: 110 is a line, 100 a circular arc, 104 a conic whose form
        // tells ellipse (1), hyperbola (2) and parabola (3) apart.
        int type, form;
    } cases[] = {
        {"line", [&](Attributes** list) { return MO_line_spline(origin, x, list); }, 110, 0},
        {"arc", [&](Attributes** list) { return MO_arc_3pt(origin, x, y, list, false); }, 100, 0},
        {"circle", [&](Attributes** list) { return MO_arc_3pt(origin, x, y, list, true); }, 100, 0},
        {"ellipse", [&](Attributes** list) { return MO_ellipse_create(origin, a, b, from, to, list); }, 104,
         1},
        {"hyperbola", [&](Attributes** list) { return MO_hyperbola_create(origin, a, b, from, to, list); },
         104, 2},
        {"parabola", [&](Attributes** list) { return MO_parabola_create(origin, focus, from, to, list); },
         104, 3},
    };
    for (const auto& c : cases)
        for (const double scale : {1.0, 2.0, -1.0}) {
            SCOPED_TRACE(std::string(c.name) + std::to_string(scale));
            // The counts of entities below hold only if the curve of the round before is gone.
            MO_delete_all();
            Attributes* list = nullptr;
            zq_spline* curve = c.make(&list);
            ASSERT_NE(curve, nullptr);
            // A mirror keeps lengths, hence the absolute value: the line, 3 long, must come out as
            // 3, 6 and 3 for the scales 1, 2 and -1.
            const double length = zq_len_bs(curve, 1e-9) * std::abs(scale);
            Dag_node* node = add(DAG_new_spline_node(curve, c.name));
            ASSERT_TRUE(MO_node_attach_attribute(node, list, list->kind));
            DagTransform transform;
            transform.rotation[1] = 30;
            // Only the first axis takes the sign. So 2 enlarges evenly and -1 mirrors, and under
            // both a circle stays a circle.
            for (int i = 0; i < 3; ++i) transform.scale[i] = i ? std::abs(scale) : scale;
            DAG_transform_set(node, transform);

            const ReadFile file = stored();
            ASSERT_EQ(file.entities(c.type).size(), 1);
            EXPECT_EQ(file.entities(c.type)[0].form, c.form);
            EXPECT_NEAR(file.length(), length, 1e-3 * length);
            for (const double share : {0.0, 0.1, 0.5, 0.9, 1.0}) {
                double point[3];
                // Shares 0 and 1 hit the ends of the parameter range exactly, so a curve stored
                // too short shows up here.
                zq_eval_bs_0(std::lerp(curve->start(), curve->end(), share), curve, point);
                const qxLinear::Point place = qxLinear::Point(point) * MO_true_global_affine(node, true);
                EXPECT_LT(file.distanceTo(place.data()), 1e-9);
            }

            // Stretched, they are something else.
            transform.scale[0] *= 3;
            DAG_transform_set(node, transform);
            // After 1, 1, 1 the scales are 3, 1, 1. A line survives that as a line, so no spline
            // (126) is expected; each of the others must turn into exactly one, the ellipse
            // included.
            EXPECT_EQ(stored().entities(126).size(), c.type != 110);
        }
}

TEST_F(Described, WhatFilesSayBecomesRecords) {
    const double centre[] = {1, 1}, start[] = {3, 1}, end[] = {1, 3};
    // From (1, 1), the start lies 2 along x and the end 2 along y: radius 2 and a quarter turn.
    // The 5 is the height of the plane and becomes the third coordinate of the centre.
    ArcAttributes* arc = MO_arc_attribute_from_planar(5, centre, start, end);
    ASSERT_NE(arc, nullptr);
    EXPECT_DOUBLE_EQ(arc->radius, 2);
    EXPECT_NEAR(arc->sweep, 90, 1e-9);
    EXPECT_EQ(arc->centre[2], 5);
    const MO_PlanarForm planar = MO_arc_attribute_iges_data(*arc);
    EXPECT_NEAR(planar.start[0] - planar.centre[0], 2, 1e-12);
    MO_free_attribute(arc);
    // A start that coincides with the centre leaves no radius, so there is no record to make.
    EXPECT_EQ(MO_arc_attribute_from_planar(5, centre, centre, end), nullptr);

    // The kept numbers run differently from the forms of the file, and 0 as well as 9 give form 0.
    for (const auto& [kept, form] :
         {std::pair(1, 3), std::pair(4, 2), std::pair(5, 1), std::pair(0, 0), std::pair(9, 0)}) {
        CurveFields curve;
        curve.form = static_cast<uint16_t>(kept);
        EXPECT_EQ(MO_curve_attribute_iges_form(curve), form);
    }
    RevolvedAttributes alone;
    EXPECT_FALSE(MO_revsurf_attribute_parts(alone));
    // A stretch of one part in 100000 along a single axis is already enough to ask for conversion.
    const double matrix[4][4] = {{1, 0, 0, 0}, {0, 1.00001, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    EXPECT_TRUE(MO_attribute_needs_conversion(&alone, matrix));
}

TEST_F(Described, ReportsTellWhatBecameOfTheScene) {
    dt_options.store.iges_store_want_log = true;
    const double from[] = {0, 0, 0}, to[] = {3, 4, 0};
    Attributes* list = nullptr;
    Dag_node* node = add(DAG_new_spline_node(MO_line_spline(from, to, &list), "line"));
    MO_node_attach_attribute(node, list, list->kind);
    // The file that was read is of no interest here; storing is what writes the report.
    stored();
    // The report lies beside the stored file: the four characters of ".igs" give way to the other
    // ending.
    const std::string name = path.substr(0, path.size() - 4) + ".vorel2iges";
    std::ifstream file(name);
    const std::string report{std::istreambuf_iterator<char>(file), {}};
    // The elapsed time stops before its last digit, so a run may take up to nine seconds. Were the
    // report absent, the text would be empty and each line would fail with its own message.
    for (const char* line :
         {"--- VOREL IGES PREPROCESSOR REPORT ---\n", " Line                             1\n",
          "     110         0    Line                             1\n",
          "IGES_OUT_ANALYTICS                     1\n", "Vorel Entities Skipped", "None.\n",
          " Output IGES Analytic Entities          YES\n", "Elapsed time (hh:mm:ss): 00:00:0"})
        EXPECT_NE(report.find(line), std::string::npos) << line;
    // TearDown removes only the stored file, so the report has to go here.
    std::filesystem::remove(name);
}

}  // namespace

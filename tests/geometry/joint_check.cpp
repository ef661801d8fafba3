// Faults that were planted into joints and surfaces are found where they are, and none elsewhere.
#include "construction/contacts/joint_check.h"

#include <cmath>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "application/tolerances.h"
#include "base/linear/points.h"
#include "construction/contacts/contact.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "shapes/chains/continuity.h"
#include "shapes/joints/joints.h"
#include "shapes/joints/knot_breaks.h"
#include "shapes/surfaces.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class JointChecks : public Scene {
 protected:
    JointChecks() { MO_set_G2_deviation_mode(G2_DIFFERENCE); }
    ~JointChecks() override { MO_set_G2_deviation_mode(G2_MEAN); }

    static Dag_node* show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    /// A plate over [0, 10] x [0, 10] that starts in the origin and climbs by an angle.
    static Dag_node* ramp(double degrees, double width = 10) {
        const double slope = qxLinear::toRadians(degrees);
        Surface s = makePlane();
        for (int j = 0; j < s->v.cvCount(); ++j)
            for (int i = 0; i < s->u.cvCount(); ++i) {
                double* cv = s->cv(i, j);
                cv[2] = cv[0] * std::sin(slope), cv[0] *= std::cos(slope), cv[1] *= width / 10;
            }
        return show(DAG_new_surface_node(s.release()));
    }
    static MoContact edge(Dag_node* node) { return MoContact(DagNodeInstance(node), MO_CmdContact::AtU, 0); }
};

/// One waved sheet in two halves that were trimmed along x = 5, or along a slanted line through its middle. The second one
/// has a fault at y = 6.
struct Halves {
    static constexpr int kPoints = 13;
    static constexpr double kFaultAt = 6;

    static Surface sheet(double step, double tilt) {
        return makeSheet(kPoints, 10, [=](double x, double y) {
            const bool isThere =
                std::abs(y - kFaultAt) < 1e-9;  // one row of points: two thirds of it are seen
            return std::sin(x / 3) + std::cos(y / 2) + (isThere ? 1.5 * (step + tilt * (x - 5)) : 0);
        });
    }
    using Corners = std::array<std::array<double, 2>, 4>;
    static zq_face* part(const zq_surface* surface, const Corners& corners) {
        Face face(zq_face_srf(surface));
        zq_boundary* boundary = face->outer = zq_bld_bnd(nullptr, nullptr, face.get(), 0);
        for (int i = 0; i < 4; ++i) {
            zq_curve* line =
                zq_crv_bs(zq_bs_line_t2pt(0, 1, corners[i].data(), corners[(i + 1) % 4].data(), 2));
            zq_bld_te(nullptr, nullptr, boundary, nullptr, 0, 0, 0, 0, line, 1e-9);
        }
        ZQI_updateNull3dBoundaries(face.get());
        return face.release();
    }
    Halves(double step, double tilt, double slant) {
        const Surface whole = sheet(0, 0), faulty = sheet(step, tilt);
        const double end = kPoints - 3, low = end / 2 - slant, high = end / 2 + slant;
        auto shells = nurbs::stitched({part(whole.get(), {{{0, 0}, {low, 0}, {high, end}, {0, end}}}),
                                       part(faulty.get(), {{{low, 0}, {end, 0}, {end, end}, {high, end}}})},
                                      0.01);
        EXPECT_EQ(shells.size(), 1u);
        node = DAG_new_shell_node(shells[0].release(), "halves");
        DAG_insert_below(VO_getWorld(), node);
        zq_for_ring(DAG_get_shell_first_face(node)->outer->first, [&](zq_tedge* each) {
            if (each->twin) edge = each;
        });
    }
    Dag_node* node;
    zq_tedge* edge = nullptr;
};

}  // namespace

TEST_F(JointChecks, FindRidgesWithinOneSurface) {
    Surface sheet = makePlane();
    zq_srf_add_knu(1, 3, sheet.get(), 1e-9);
    for (int j = 0; j < sheet->v.cvCount(); ++j)
        for (int i = 0; i < sheet->u.cvCount(); ++i)
            sheet->cv(i, j)[2] = 2 - 0.4 * std::abs(sheet->cv(i, j)[0] - 5);
    Dag_node* roof = show(DAG_new_surface_node(sheet.release()));
    const MoContact ridge(DagNodeInstance(roof), MO_CmdContact::AtU, 1),
        slope(DagNodeInstance(roof), MO_CmdContact::AtU, 0.5);
    const auto worst = [](const MoContact& line) {
        const auto results = MS_check_joint(line, line);
        const MS_CheckResult* result = MS_worst_of(results, &MS_CheckResult::angle);
        return result ? result->angle : -1;
    };
    EXPECT_NEAR(worst(ridge), 2 * std::atan2(2, 5), 1e-6);
    EXPECT_NEAR(worst(slope), 0, 1e-9);
}

TEST_F(JointChecks, FindPlantedFaultsOnTrimmedEdges) {
    const double fifthDegree = qxLinear::toRadians(0.2), fiveMicrometres = 5e-4;
    struct Case {
        const char* name;
        double step, tilt, slant = 0;
    };
    for (const Case& c :
         {Case{"sound", 0, 0}, Case{"sound and slanted", 0, 0, 1.7}, Case{"step", fiveMicrometres, 0},
          Case{"slanted step", fiveMicrometres, 0, 1.7}, Case{"edge", 0, fifthDegree}}) {
        const Halves halves(c.step, c.tilt, c.slant);
        ASSERT_TRUE(halves.edge);
        const DagNodeInstance node(halves.node);
        for (const bool swapped : {false, true})
            for (const bool reversed : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << c.name << (swapped ? " swapped" : "") << (reversed ? " reversed" : ""));
                MoContact own(node, halves.edge), twin(node, halves.edge->twin);
                if (reversed) twin.reverse();
                const auto found = swapped ? MS_check_joint(twin, own) : MS_check_joint(own, twin);
                ASSERT_FALSE(found.empty());
                const MS_CheckResult& gap = *MS_worst_of(found, &MS_CheckResult::gap);
                const MS_CheckResult& angle = *MS_worst_of(found, &MS_CheckResult::angle);
                // Seen at right angles to a surface that slopes a little.
                EXPECT_NEAR(gap.gap, c.step, 0.06 * c.step + 1e-7);
                EXPECT_NEAR(angle.angle, c.tilt, 0.1 * c.tilt + (c.step > 0 ? 1e-3 : 1e-6));
                const bool isSound = c.step + c.tilt == 0;
                const MS_CheckResult& worst = c.step > 0 ? gap : angle;
                EXPECT_TRUE(isSound || std::abs(worst.first.point[1] - Halves::kFaultAt) < 0.2)
                    << worst.first.point[1];
                const double bend = MS_worst_of(found, &MS_CheckResult::curvature)->curvature;
                EXPECT_TRUE(!isSound || bend < 1e-5) << bend;
            }
    }
}

TEST_F(JointChecks, TellHowFarSurfacesTurn) {
    Dag_node* floor = ramp(180);
    for (const double angle : {0.0, 10.0, 90.0, 150.0, 180.0})
        for (const bool reversed : {false, true}) {
            MoContact other = edge(ramp(angle));
            if (reversed) other.reverse();
            const auto found = MS_check_joint(edge(floor), other);
            ASSERT_FALSE(found.empty());
            EXPECT_NEAR(qxLinear::toDegrees(found[0].angle), angle, 1e-6);
        }
    MoContact inside(DagNodeInstance(floor), MO_CmdContact::AtU, 1);
    EXPECT_TRUE(MS_check_joint(edge(floor), MoContact()).empty());
    EXPECT_TRUE(MS_check_joint(MoContact(), inside).empty());
}

// Checks tell the same of a joint as what has made it.
TEST_F(JointChecks, TellWhatAlignmentsTell) {
    MO_set_G2_deviation_mode(G2_LARGER);
    /// Over x from 0 to 10: bent by `along` in x, by `across` in y.
    const auto sheet = [](double from, double to, double along, double across) {
        zq_surface* s = zq_bld_srf_Bez(3, 2, 2, 0);
        const double x[] = {0, 5, 10}, xx[] = {0, 0, 100}, y[] = {from, (from + to) / 2, to},
                     yy[] = {from * from, from * to, to * to};
        for (int j = 0; j < 3; ++j)
            for (int i = 0; i < 3; ++i) {
                double* P = s->cv(i, j);
                P[0] = x[i], P[1] = y[j], P[2] = (along * xx[i] + across * yy[j]) / 2;
            }
        return show(DAG_new_surface_node(s));
    };
    struct Case {
        double along, acrossFirst, acrossSecond, share;
    };
    for (const Case& c :
         {Case{0, 0.01, 0.008, 0.2}, Case{0.01, 1e-4, 2e-4, 0.01}, Case{0.01, 0.01, 0.02, 0.5}}) {
        Dag_node *first = sheet(0, 10, c.along, c.acrossFirst),
                 *second = sheet(-10, 0, c.along, c.acrossSecond);
        const MoContact a(DagNodeInstance(first), MO_CmdContact::AtV, 0),
            b(DagNodeInstance(second), MO_CmdContact::AtV, 1);
        const std::vector<MS_CheckResult> found = MS_check_joint(a, b);
        const double checked = MS_worst_of(found, &MS_CheckResult::curvature)->curvature;
        const double measured = measureJoint(*DAG_get_zq_surface(first), {true, false},
                                             jointOnEdge(*DAG_get_zq_surface(second), {true, true}))
                                    .curvature;
        EXPECT_NEAR(checked, c.share, 0.02 * c.share);
        EXPECT_NEAR(measured, checked, 0.01 * checked);
    }
}

TEST_F(JointChecks, EndWhereABoundaryEnds) {
    const auto found = MS_check_joint(edge(ramp(180)), edge(ramp(0, 4)));
    ASSERT_FALSE(found.empty());
    EXPECT_NEAR(found.back().first.point[1], 4, 1e-9);
    EXPECT_LT(MS_worst_of(found, &MS_CheckResult::gap)->gap, 1e-9);
}

TEST(KnotBreaks, AreFoundAlongTheirKnots) {
    constexpr double kTurn = 0.01;
    MS_BreakLimits normals, tangents, curvature, speed, even;
    normals.normals = tangents.tangents = kTurn / 2;
    curvature.curvature = 0.01;
    speed.speed = even.evenness = 1.1;
    struct Case {
        const char* name;
        int multiplicity;
        double turn, bend, stretch, taper;  ///< of what lies behind x = 4
        const MS_BreakLimits& limits;
        bool isFound;
    };
    for (const bool inV : {false, true})
        for (const Case& c :
             {Case{"smooth", 3, 0, 0, 0, 0, normals, false}, Case{"edge", 3, kTurn, 0, 0, 0, normals, true},
              Case{"edge of tangents", 3, kTurn, 0, 0, 0, tangents, true},
              Case{"edge, but another question", 3, kTurn, 0, 0, 0, speed, false},
              Case{"bend", 2, 0, 0.1, 0, 0, curvature, true},
              Case{"bend has no edge", 2, 0, 0.1, 0, 0, normals, false},
              Case{"faster", 3, 0, 0, 0.2, 0, speed, true},
              Case{"faster, but evenly", 3, 0, 0, 0.2, 0, even, false},
              Case{"faster at one end", 3, 0, 0, 0, 0.05, even, true}}) {
            SCOPED_TRACE(testing::Message() << c.name << (inV ? " in v" : " in u"));
            Surface s = makePlane(8);  // knots 2 apart
            zq_srf_add_kn(2, c.multiplicity, inV, s.get(), 1e-9);
            for (int j = 0; j < s->v.cvCount(); ++j)
                for (int i = 0; i < s->u.cvCount(); ++i) {
                    double* cv = s->cv(i, j);
                    const double behind = std::max(cv[inV] - 4, 0.0), along = cv[!inV];
                    cv[2] = c.turn * behind + c.bend * (behind > 0);
                    cv[inV] += behind * (c.stretch + c.taper * along);
                }
            const MultiKnots breaks = MS_knot_breaks(*s, c.limits);
            EXPECT_EQ(inV ? breaks.v : breaks.u, c.isFound ? std::vector<double>{2} : std::vector<double>());
            EXPECT_TRUE((inV ? breaks.u : breaks.v).empty());
            if (!c.isFound) continue;

            // A face that ends there, or elsewhere, doesn't have it.
            const double from = 2, to = 4;
            const Face beside = makeFace(s.get(), {inV ? makeLoop({{0, from}, {5, from}, {5, to}, {0, to}})
                                                       : makeLoop({{from, 0}, {to, 0}, {to, 5}, {from, 5}})});
            const MultiKnots left = MS_knot_breaks(*s, c.limits, beside.get());
            EXPECT_TRUE(left.u.empty() && left.v.empty());
            // One that lies between all checkpoints does.
            const Face slit = makeFace(s.get(), {inV ? makeLoop({{1.1, 1}, {1.2, 1}, {1.2, 3}, {1.1, 3}})
                                                     : makeLoop({{1, 1.1}, {3, 1.1}, {3, 1.2}, {1, 1.2}})});
            if (!c.limits.evenness) {
                const MultiKnots seen = MS_knot_breaks(*s, c.limits, slit.get());
                EXPECT_EQ(inV ? seen.v : seen.u, std::vector<double>{2});
            }
            MS_BreakLimits byLength = c.limits;
            byLength.step = 0.5;
            EXPECT_EQ(MS_knot_breaks(*s, byLength).v, breaks.v);
        }
}

TEST(KnotBreaks, FoldsOfRowsAreSeen) {
    MS_BreakLimits limits;
    limits.normals = 0.01;
    // A floor and a wall whose edge is drawn with as many rows in one place as the degree, or more, or nearly there.
    for (const int degree : {2, 3, 5})
        for (const int more : {0, 1, 3})
            for (const double apart : {0., 1e-9}) {
                SCOPED_TRACE(testing::Message()
                             << "degree " << degree << ", " << degree + more << " rows within " << apart);
                const int last = degree + more + 2, spans = last + 4 - degree;
                ZqOwned<zq_surface> sheet(zq_bld_srf(3, degree, 1, spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
                sheet->v.knots = {0, 1};
                for (int i = 0; i < sheet->u.knotCount(); ++i)
                    sheet->u.knots[i] = std::clamp(i - degree + 1, 0, spans);
                for (int i = 0; i < last + 4; ++i)
                    for (const int j : {0, 1}) {
                        const double place[] = {5. * std::max(0, 3 - i) + (i == 3) * apart, 15. * j,
                                                5. * std::max(0, i - last) + (i == last) * apart};
                        std::copy_n(place, 3, sheet->cv(i, j));
                    }
                const MultiKnots breaks = MS_knot_breaks(*sheet, limits);
                EXPECT_EQ(breaks.u.size(), 1u);
                EXPECT_TRUE(breaks.v.empty());
                if (more == 0 && apart == 0)  // just beside the fold, too
                    for (const double aside : {-1e-3, -1e-10, 1e-10, 1e-3}) {
                        double normal[3];
                        ASSERT_EQ(zq_eval2_normal(breaks.u[0] + aside, 0.5, sheet.get(), ZQ_AFTER, normal),
                                  0);
                        EXPECT_NEAR(normal[aside < 0 ? 2 : 0], -1, 1e-6) << aside;
                    }
                const auto parts = MS_parts_between_creases(std::move(sheet), 0.01);
                ASSERT_EQ(parts.size(), 2u);
                for (const auto& part : parts) EXPECT_NEAR(zq_area_srf(part.get(), 1e-6), 225, 1e-4);
            }
}

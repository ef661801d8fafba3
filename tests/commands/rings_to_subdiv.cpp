// Closed bodies become subdivision bodies, also where walls stand on both sides of a ring.
#include "bodies/subdiv.h"
#include "commands/subdiv/surface_to_subdiv.h"
#include "commands/subdiv/symmetry.h"
#include "modelling/face_cage.h"
#include "modelling/limit_surface.h"
#include "nurbs/curves/conics.h"
#include "with_bodies.h"

using namespace scene_test;
using qxDMD::Subdiv;

namespace {

// The wall and the mug's floor share kThick, so kInner is 5 - 0.5 = 4.5 and the mug's inner wall
// starts at z = 0.5.
constexpr double kRadius = 5, kHeight = 10, kThick = 0.5, kInner = kRadius - kThick;
constexpr double kPi = std::numbers::pi;

// The drawing methods leave their faces in the inherited list, and converted() hands that whole
// list to one command. A test that draws several bodies in turn therefore has to empty the list
// first. The round shapes stand about the z axis, which the checks on radii and mirroring rely on.
class RingsToSubdiv : public WithBodies {
 public:
    void wall(double radius, double from) {
        const double start[] = {0, 0, from}, end[] = {0, 0, kHeight};
        show(zq_srf_cyl(start, end, radius));
    }
    static zq_spline* round(double radius, double height) {
        const double middle[] = {0, 0, height}, up[] = {0, 0, 1};
        return zq_bs_cir_CrN(middle, radius, up);
    }
    static Outline hexagon(double height) {
        Outline corners;
        // The corners lie on the circle, not the sides, so a side is as long as the radius and the
        // area is 1.5 * sqrt(3) * 25, about 64.95.
        for (int k = 0; k < 6; ++k)
            corners.push_back({kRadius * std::cos(k * kPi / 3), kRadius * std::sin(k * kPi / 3), height});
        return corners;
    }
    void mug() {
        wall(kRadius, 0), wall(kInner, kThick);
        face({}, {round(kRadius, 0)}), face({}, {round(kInner, kThick)});
        face({}, {round(kRadius, kHeight), round(kInner, kHeight)});
    }
    void pipe() {
        wall(kRadius, 0), wall(kInner, 0);
        for (const double z : {0., kHeight}) face({}, {round(kRadius, z), round(kInner, z)});
    }
    void ball() {
        const double middle[] = {0, 0, 0};
        show(zq_srf_sph(middle, kRadius));
    }
    void ring() {
        const double middle[] = {0, 0, 0}, up[] = {0, 0, 1};
        show(zq_srf_tor(middle, up, kRadius, kRadius / 2));
    }
    /// Its shoulder is bent both ways.
    void bottle() {
        // The loop below fills one control vertex for each of these five points, so a change of
        // their number needs a spline built to match. Only the foot gets a lid: the neck stays
        // open at z = 28.
        const Outline profile = {{6, 0, 0}, {6, 0, 12}, {5.6, 0, 18}, {2.4, 0, 22}, {2.4, 0, 28}};
        const ZqOwned<zq_spline> spline(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i < 5; ++i) std::ranges::copy(profile[i], spline->cv(i));
        const double foot[] = {0, 0, 0}, up[] = {0, 0, 1};
        show(zq_srf_rev_fit(spline.get(), foot, up));
        face({}, {round(6, 0)});
    }
    void nut() {
        walls(hexagon(0), kHeight), wall(kRadius / 2, 0);
        for (const double z : {0., kHeight}) face({hexagon(z)}, {round(kRadius / 2, z)});
    }
    /// A tube between two flanges.
    void spool() {
        // The tube of radius 2.5 meets the inner circle of both flanges, while their outer circles
        // of radius 5 touch nothing and remain as borders.
        wall(kRadius / 2, 0);
        for (const double z : {0., kHeight}) face({}, {round(kRadius, z), round(kRadius / 2, z)});
    }
    /// All that was drawn.
    const Subdiv* converted() {
        // The command is filled before install() takes it over, so the body is looked up in what
        // install() returns. Callers check the result for null before they use it.
        auto made = std::make_unique<SurfaceToSubdiv>();
        for (Dag_node* each : faces) made->surfaces.emplace_back(DagNodeInstance(each));
        return Subdiv::get(install(std::move(made)).body);
    }
};

TEST_F(RingsToSubdiv, BodiesWithRimsClose) {
    // The mug is a full cylinder less its hollow: 250 pi - 20.25 * 9.5 pi, about 181. The pipe has
    // 47.5 pi, about 149, and the nut (64.95 - 19.63) * 10, about 453.
    const double inside = kPi * kInner * kInner, whole = kPi * kRadius * kRadius;
    const struct {
        const char* name;
        void (RingsToSubdiv::*draw)();
        double volume;
        bool isRound = true;
    } cases[] = {
        {"mug", &RingsToSubdiv::mug, whole * kHeight - inside * (kHeight - kThick)},
        {"pipe", &RingsToSubdiv::pipe, (whole - inside) * kHeight},
        {"nut", &RingsToSubdiv::nut, (1.5 * std::sqrt(3) * kRadius * kRadius - whole / 4) * kHeight, false},
    };
    for (const auto& [name, draw, volume, isRound] : cases) {
        SCOPED_TRACE(name);
        faces.clear(), (this->*draw)();
        const Subdiv* const body = converted();
        ASSERT_TRUE(body);
        std::vector<Dag_node*> patches;
        body->eachFace([&](const qxDMD::SubdivFace& its) {
            patches.insert(patches.end(), its.patches.begin(), its.patches.end());
        });
        EXPECT_NEAR(volumeOf(shellsOf(patches)), volume, 0.01 * volume);
        // Nothing is sharp across a rim.
        const Subdiv::Cage& cage = body->getControlCage();
        // Edge numbers may have gaps, hence hasEdge(). An edge that runs across the mug's rim
        // would go from radius 5 to 4.5, a difference of 0.5 and twice what is allowed here. The
        // nut is left out, as the radius varies along its hexagon.
        for (int32_t e = 0; e < cage.edgeEnd() && isRound; ++e) {
            if (!cage.hasEdge(e) || cage.edge(e) == 0) continue;
            const qxLinear::Point &a = cage.vertex(cage.from(e)), &b = cage.vertex(cage.to(e));
            EXPECT_NEAR(std::hypot(a[0], a[1]), std::hypot(b[0], b[1]), kThick / 2);
        }
    }
}

/// Nothing but the lines between panels tells where a round cage stands about its axis.
TEST_F(RingsToSubdiv, RoundBodiesCanBeKeptSymmetric) {
    const struct {
        const char* name;
        void (RingsToSubdiv::*draw)();
    } cases[] = {{"mug", &RingsToSubdiv::mug},
                 {"pipe", &RingsToSubdiv::pipe},
                 {"ball", &RingsToSubdiv::ball},
                 {"ring", &RingsToSubdiv::ring},
                 {"bottle", &RingsToSubdiv::bottle}};
    for (const auto& [name, draw] : cases) {
        SCOPED_TRACE(name);
        faces.clear(), (this->*draw)();
        const Subdiv* const body = converted();
        ASSERT_TRUE(body);
        auto mirror = std::make_unique<MirrorCage>();
        mirror->parts.value.body = body->dagNode();
        mirror->layers = {{{0., 0., 0.}, {1., 0., 0.}}, {{0., 0., 0.}, {0., 1., 0.}}};
        install(std::move(mirror));
        // The cage is fetched after the mirror command was installed, so that the vertices counted
        // are those it has left.
        const Subdiv::Cage& cage = body->getControlCage();
        cage.eachVertex([&](int32_t v) {
            int count = 0;
            bool isInside = true;
            // A vertex is inside if each edge that leaves it has a twin. With only two edges it
            // would be a mere bend in a line, so three are required there, while on a border one
            // is enough.
            cage.eachFrom(v, [&](int32_t e) { ++count, isInside &= cage.twin(e) != qxGeom::kNone; });
            EXPECT_GE(count, isInside ? 3 : 1) << v;
        });
    }
}

/// A limit surface doesn't bend across the crease, and only the squares beside it have to be small for that.
TEST_F(RingsToSubdiv, DomesOnAFloorTakeFewSquares) {
    constexpr double kDome = 50;
    const double middle[] = {0, 0, 0}, back[] = {0, -1, 0}, start[] = {kDome, 0, 0}, up[] = {0, 0, 1};
    // The arc rises from (50, 0, 0) to the pole at (0, 0, 50). Four quarter turns of it and the
    // disc below make five faces, which have to join into a single shell.
    const ZqOwned<zq_spline> arc(zq_bs_carc_ang(middle, back, kDome, start, 0, kPi / 2));
    for (int k = 0; k < 4; ++k)
        show(zq_srf_rev_seg_fit(arc.get(), middle, up, k * kPi / 2, (k + 1) * kPi / 2));
    face({}, {zq_bs_cir_CrN(middle, kDome, up)});
    const auto shells = shellsOf(faces);
    ASSERT_EQ(shells.size(), 1u);
    const qxDGA::FaceCage made = qxDGA::cageOnFaces(shells[0]->first, {});
    EXPECT_EQ(made.status, qxDGA::FaceCageStatus::Done);
    EXPECT_LT(made.cage.faceCount(), 400);
    std::vector<int32_t> squares;
    made.cage.eachFace([&](int32_t f) { squares.push_back(f); });
    for (const auto& surface : qxDGA::limitSurfaces(made.cage, squares))
        for (const double u : {0.1, 0.5, 0.9})
            for (const double v : {0.1, 0.5, 0.9}) {
                qxLinear::Point at;
                surface.eval(u, v, 0, at.data());
                // A sample may belong to the dome or to the floor, so the nearer of the two
                // counts. On the floor at[2] is near 0, however far the point is from the sphere.
                const double fromDome = std::abs(qxLinear::Vector(at).length() - kDome);
                EXPECT_LT(std::min(fromDome, std::abs(at[2])), 0.01);
            }
    // Cells that are handed back as the former ones have to come out unchanged, or repeated runs
    // would drift.
    EXPECT_EQ(qxDGA::cageOnFaces(shells[0]->first, {.former = made.cells}).cells, made.cells);
}

// Edges without a twin are the open ones. Their straight lengths are summed, so a round border
// comes out a little different from its true circumference.
double borderOf(const Subdiv::Cage& cage) {
    double border = 0;
    for (int32_t e = 0; e < cage.edgeEnd(); ++e)
        if (cage.hasEdge(e) && cage.twin(e) == qxGeom::kNone)
            border += distance(cage.vertex(cage.from(e)), cage.vertex(cage.to(e)));
    return border;
}

/// Neither is closed by a dome.
TEST_F(RingsToSubdiv, PipesOnAPlateStayOpen) {
    constexpr double kAside = 10, kBore = 4;
    const Outline edge = rectangle(-20, -10, 20, 10, 0);
    std::vector<zq_spline*> holes;
    for (const double x : {-kAside, kAside}) {
        const double foot[] = {x, 0, 0}, end[] = {x, 0, kHeight}, up[] = {0, 0, 1};
        holes.push_back(zq_bs_cir_CrN(foot, kBore, up));
        show(zq_srf_cyl(foot, end, kBore));
    }
    face({edge}, holes);
    const Subdiv* const body = converted();
    ASSERT_TRUE(body);
    // The plate's outline has 2 * (40 + 20) = 120 and the two free pipe ends about 25.1 each,
    // together 170.3. A dome over one pipe would take away 25.1, far more than the tolerance of
    // 5.1. The lower ends are joined to the plate and add nothing.
    const double wanted = 120 + 2 * 2 * kPi * kBore;
    EXPECT_NEAR(borderOf(body->getControlCage()), wanted, 0.03 * wanted);
}

/// The rim of a flange is no window in it.
TEST_F(RingsToSubdiv, SpoolsStayOpen) {
    spool();
    const Subdiv* const body = converted();
    ASSERT_TRUE(body);
    // The outer circles of both flanges count, 31.4 each. If the tube had come loose from them,
    // its ends would add to the border and exceed the tolerance of 3.1.
    const double wanted = 2 * 2 * kPi * kRadius;
    // The few edges there lie a little outside of the limit surface.
    EXPECT_NEAR(borderOf(body->getControlCage()), wanted, 0.05 * wanted);
}

}  // namespace

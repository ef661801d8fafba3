// Commands that read meshes, clouds and cages, and rigs: see edited_inputs.h.
#include <numbers>

#include "../meshes/bodies.h"
#include "../modelling/cages.h"
#include "bodies/subdiv.h"
#include "clouds/clouds.h"
#include "commands/deform/deform.h"
#include "commands/editors/analyses.h"
#include "commands/meshes/cloud_commands.h"
#include "commands/meshes/cut_mesh.h"
#include "commands/meshes/find_sharp_edge.h"
#include "commands/subdiv/align.h"
#include "commands/subdiv/crease.h"
#include "commands/subdiv/symmetry.h"
#include "edited_inputs.h"
#include "geometry/meshes/meshes.h"
#include "scene/shapes/polysets.h"

using qxLinear::Point;

namespace commands_test {

namespace {

Dag_node* putMesh(qxGeom::CompactMesh mesh) {
    return put(DAG_new_mesh(MO_meshCreate(std::move(mesh))));
}

// Radii 5, 5.2 and 5.4 with centres about 3 apart, so that neighbouring balls overlap.
Dag_node* balls(int number) {
    return putMesh(ballMesh(6, 5 + 0.2 * number, {3. * number, 0.2 * number * number, 0.1 * number}));
}

// ---- An edge along x, rounded with 5

qxGeom::CompactMesh roundedEdge(double slope) {
    // v runs across the edge, from way = -30 to 30. Up to -5 the angle is 0 and the sheet is flat
    // at z = 0; from 5 on it is a right angle and the sheet goes straight down at y = 0. Between
    // them lies the arc of radius 5. The slope shifts y by up to its own value along x.
    return sheetMesh(40, 60, [=](double u, double v) {
        const double way = 60 * v - 30, angle = std::clamp(way + 5, 0., 10.) / 10 * std::numbers::pi / 2;
        return Point(100 * u, std::min(way, -5.) + 5 * std::sin(angle) + slope * u,
                     -std::max(way, 5.) + 5 * std::cos(angle));
    });
}
Dag_node* roundedEdges(int number) {
    return putMesh(roundedEdge(number));
}
// Number 0 is the mesh, the others are guides. They run at y = z = -1.5, close to the middle of
// the rounding, which is at -5 + 5 * sin 45° = -1.46. Higher numbers are shorter: 1 goes from x =
// 8 to 93, 2 from 11 to 91.
Dag_node* guidesAlongEdge(int number) {
    if (number == 0) return putMesh(roundedEdge(0));
    return line({5. + 3 * number, -1.5, -1.5}, {95. - 2 * number, -1.5, -1.5});
}

// ---- Clouds

CD_Cloud* cloudOf(int rows, float (*height)(float x, float y)) {
    // 41 columns, half a unit apart, cover x = -5 to 15. 271 rows reach from y = -5 to 130, 41
    // rows to 15. The height is a plain function pointer, so a lambda passed in can't capture
    // anything.
    std::vector<qxGeom::Float3> points;
    for (int i = 0; i < 41; ++i)
        for (int k = 0; k < rows; ++k) {
            const float x = 0.5F * float(i) - 5, y = 0.5F * float(k) - 5;
            points.push_back({x, y, height(x, y)});
        }
    CD_Cloud* const cloud = CD_new_cloud();
    CD_set_points(*cloud, std::move(points));
    return cloud;
}

// ---- Cages

Dag_node* cage() {
    // The edges at x = 0, x = 8 and y = 0 stay at height 0, and the cage arches more and more
    // towards y = 8, where its middle is 0.1 * 4 * 4 * 8 = 12.8 high.
    return put(qxDMD::createSubdiv(cages::sheet(8, 8, [](int x, int y) {
                   return 0.1 * x * (8 - x) * y;
               }))->dagNode());
}
Dag_node* cageBesideWaves(int number) {
    return number > 0 ? wave(number) : cage();
}
// As in the other mixed inputs, number 0 is what the command works on and higher numbers are what
// it works with; the rows of kKinds rely on this when they take nodes[0]. The grounds slant:
// number 1 has its corners at z = 3, 3 and 1.
Dag_node* cageAmongSheets(int number) {
    if (number == 0) return cage();
    return put(
        DAG_new_surface_node(zq_srf_pln(Point(-5, -5, 3. * number).data(), Point(15, -5, 3. * number).data(),
                                        Point(-5, 15, 1. * number).data()),
                             "ground"));
}
// Flat, with its middle at (3, 3), the point that the axis of TurnCage goes through.
Dag_node* roundCage(int number) {
    if (number > 0) return wave(number);
    return put(qxDMD::createSubdiv(cages::sheet(6, 6, [](int, int) { return 0.; }))->dagNode());
}
Dag_node* creasedCage(int number) {
    if (number > 0) return wave(number);
    qxDGD::SubdivControlCage made = cages::sheet(8, 8, [](int x, int y) { return 0.1 * x * (8 - x) * y; });
    // Creases the eight edges between vertices 36 and 44, the row at y = 4. This has to happen
    // before createSubdiv, which gets the finished cage.
    for (int32_t v = 36; v < 44; ++v) cages::crease(made, v, v + 1, qxDGD::kSharp);
    return put(qxDMD::createSubdiv(made)->dagNode());
}

// ---- Rigs

Dag_node* target(int number) {
    const double y = 20. * number;
    zq_surface* sheet = zq_srf_pln(Point(0, y, 0).data(), Point(6, y, 0).data(), Point(0, y + 2, 0).data());
    zq_srf_up_mu_mv(sheet, 3, 3);
    return put(DAG_new_surface_node(sheet, "target"));
}
Dag_node* targetAmongWaves(int number) {
    return number > 0 ? wave(number) : target(0);
}
// Starts before x = 0 and ends at 9, so it is longer than the target (6) and the cage (8) at both
// ends. Higher numbers lie farther out in y and slant more.
Dag_node* axis(int number) {
    return line({-1, 1. * number, 0}, {9, 1.2 * number, 0.3 * number});
}
Dag_node* targetAmongAxes(int number) {
    return number > 0 ? axis(number) : target(0);
}
Dag_node* cageAmongAxes(int number) {
    return number > 0 ? axis(number) : cage();
}
/// Bent sheets below each other.
Dag_node* targetAboveGrounds(int number) {
    if (number == 0) return target(0);
    const double z = -2. * number;
    zq_surface* ground =
        zq_srf_pln(Point(-9, -9, z).data(), Point(29, -9, z).data(), Point(-9, 19, z - number).data());
    zq_srf_up_mu_mv(ground, 3, 3);
    // Moves two inner control points only, so the ground bends while its border stays straight.
    // Grounds 1 and 2 start at z = -2 and -4, below the target at 0.
    ground->cv(1, 1)[2] -= 2, ground->cv(2, 2)[2] += 1;
    return put(DAG_new_surface_node(ground, "ground"));
}
EditedInputs rig(const char* name, DeformRig kind, Dag_node* (*draw)(int), int count,
                 void (*lead)(Deform&, EditedInputs::Nodes), int kept = 1) {
    // Has to be qualified, as the parameter kind hides the function template of that name. The
    // lambda outlives this call, so it copies kind and lead.
    return commands_test::kind<Deform>(
        name, draw, count, count,
        [=](Deform& made, EditedInputs::Nodes nodes) {
            made.rig = kind;
            // addBody turns down what isn't a body, and the node then becomes a target. So cages
            // and surfaces go through the same helper. lead runs afterwards and may rely on
            // nodes[0] being in place.
            if (!made.addBody(nodes[0])) made.targets.emplace_back(DagNodeInstance(nodes[0]));
            lead(made, nodes);
        },
        true, kept);
}
// Shared by the Bend, Twist and Place rows; the axis is the second node, so their draw functions
// must return a curve for number 1.
void alongAxis(Deform& made, EditedInputs::Nodes nodes) {
    made.axis = {on(nodes[1])};
    made.twist = {{0, 0}, {1, 1}};
}

const EditedInputs kKinds[] = {
    kind<CutMesh>("CutMesh", wave, 2, 2,
                  [](CutMesh& made, auto nodes) {
                      // A flat strip from x = 3 to 7 and y = -5 to 125. The mesh node and uncut
                      // each get their own copy of it, and the two pieces in steps meet at y = 0.
                      const auto mesh = sheetMesh(
                          8, 60, [](double u, double v) { return Point(3 + 4 * u, 130 * v - 5, 0); });
                      made.mesh = putMesh(mesh), made.uncut = std::make_unique<qxGeom::CompactMesh>(mesh);
                      made.curves.assign(nodes.begin(), nodes.end());
                      made.steps = {{2, false, {{{3, -5, 0}, {7, 0, 0}, true}, {{3, 0, 0}, {7, 125, 0}}}}};
                  })
        .notOnInstances()
        .notBackAndForth(),
    kind<FindSharpEdge>(
        "FindSharpEdge", guidesAlongEdge, 2, 2,
        [](FindSharpEdge& made, auto nodes) {
            // The radius is cleared first, so that 7 is its one entry. It is larger than the 5 of
            // the rounding that is looked for.
            made.mesh = nodes[0], made.guide = nodes[1];
            made.radius.clear(), made.radius.add(0, 7);
        },
        true, 1),
    kind<FindSharpEdge>("FindSharpEdge of others", roundedEdges, 1, 1,
                        [](FindSharpEdge& made, auto nodes) {
                            // The other way round from the row above: here the mesh is what the
                            // test draws, and the guide belongs to the row.
                            made.mesh = nodes[0], made.guide = line({5, -1.5, -1.5}, {95, -1.5, -1.5});
                            made.radius.clear(), made.radius.add(0, 7);
                        }),
    kind<DeviationMap>(
        "DeviationMap", balls, 3, 3,
        [](DeviationMap& made, auto nodes) {
            made.tested = DagNodeInstance(nodes[0]);
            for (Dag_node* node : nodes.subspan(1)) made.references.emplace_back(DagNodeInstance(node));
        },
        true, 1)
        .inWorld(),
    kind<DeviationMap>("DeviationMap of others", balls, 1, 1,
                       [](DeviationMap& made, auto nodes) {
                           made.tested = DagNodeInstance(nodes[0]);
                           made.references = {DagNodeInstance(putMesh(ballMesh(6, 9)))};
                       })
        .inWorld(),
    kind<ContactAnalysis>("ContactAnalysis", balls, 3, 3,
                          [](ContactAnalysis& made, auto nodes) {
                              for (Dag_node* node : nodes) made.nodes.emplace_back(DagNodeInstance(node));
                          })
        .inWorld(),
    kind<CloudCurve>("CloudCurve", wave, 1, 1,
                     [](CloudCurve& made, auto nodes) {
                         // A trough along y: the height depends on x alone, from -4 at x = 0 to
                         // 0.5 at x = 15.
                         made.cloud = cloudOf(271, [](float x, float) { return 0.02F * x * x - 4; });
                         made.curve = on(nodes[0]);
                     })
        .notOnInstances()
        .notMirrored(),  // nor do clouds lie in groups
    kind<CloudSurface>(
        "CloudSurface", square, 4, 4,
        [](CloudSurface& made, auto nodes) {
            // Inside 0 to 10 the last term bulges the cloud, and it vanishes along x or y = 0 and
            // 10, so the height is linear there. The corners are at 0, 2, 3 and 0, and the middle
            // is at 0.5 + 0.75 + 0.25 = 1.5.
            made.cloud = cloudOf(41, [](float x, float y) {
                return 0.02F * x * (10 - y) + 0.03F * (10 - x) * y + 0.01F * x * y * (10 - x) * (10 - y) / 25;
            });
            made.tolerance = 1;
            for (Dag_node* node : nodes) made.sides.emplace_back(on(node));
        },
        true, 4)
        .notOnInstances()
        .unmoved()
        .notMirrored(),

    kind<AlignCageToCurve>(
        "AlignCageToCurve", cageBesideWaves, 2, 2,
        [](AlignCageToCurve& made, auto nodes) {
            // Vertices of the last row, y = 8, at x = 0, 1, 2, 4 and 5. The one at x = 3 is left
            // out, so the chosen ones are not one unbroken run.
            made.parts = qxDMD::CageParts{nodes[0], {72, 73, 74, 76, 77}, {}, {}},
            made.curve = {on(nodes[1])};
        },
        true, 1)
        .notOnInstances(),
    kind<AlignCageToCurve>(
        "AlignCageToCurve evenly", cageBesideWaves, 2, 2,
        [](AlignCageToCurve& made, auto nodes) {
            made.parts = qxDMD::CageParts{nodes[0], {72, 73, 74, 76, 77}, {}, {}},
            made.curve = {on(nodes[1])};
            made.mode = AlignCageToCurve::Mode::Spread, made.from = 0.2, made.movesLimit = true;
        },
        true, 1)
        .notOnInstances(),
    kind<AlignCageToSurface>(
        "AlignCageToSurface", cageAmongSheets, 2, 2,
        [](AlignCageToSurface& made, auto nodes) {
            // Scattered vertices, at (0, 0), (5, 0), (3, 3) and (8, 4), on the border as well as
            // inside.
            made.parts = qxDMD::CageParts{nodes[0], {0, 5, 30, 44}, {}, {}};
            made.surface = DagNodeInstance(nodes[1]);
        },
        true, 1)
        .notOnInstances(),
    kind<AlignCageToSurface>(
        "AlignCageToSurface along an axis", cageAmongSheets, 2, 2,
        [](AlignCageToSurface& made, auto nodes) {
            made.parts = qxDMD::CageParts{nodes[0], {0, 5, 30, 44}, {}, {}};
            made.surface = DagNodeInstance(nodes[1]), made.direction = AlignCageToSurface::Direction::Z;
        },
        true, 1)
        .notOnInstances(),
    kind<MirrorCage>(
        "MirrorCage", cageBesideWaves, 1, 1,
        [](MirrorCage& made, auto nodes) {
            // The plane x = 4 halves the cage, whose heights are symmetric about it from the
            // start.
            made.parts = qxDMD::CageParts{nodes[0], {}, {}, {}}, made.layers = {{{4, 0, 0}, {1, 0, 0}, 0}};
        },
        true, 1)
        .notOnInstances()
        .inWorld(),
    kind<TurnCage>(
        "TurnCage", roundCage, 1, 1,
        [](TurnCage& made, auto nodes) {
            made.parts = qxDMD::CageParts{nodes[0], {}, {}, {}}, made.layers = {{{3, 3, 0}, {0, 0, 1}, 4}};
        },
        true, 1)
        .notOnInstances()
        .inWorld(),
    kind<ModifyCrease>(
        "ModifyCrease", creasedCage, 1, 1,
        [](ModifyCrease& made, auto nodes) {
            // The edge is looked up by its end vertices, as its number isn't known here. It is one
            // of those that creasedCage has made sharp.
            const auto& its = qxDMD::Subdiv::get(nodes[0])->getControlCage();
            made.parts = qxDMD::CageParts{nodes[0], {}, {its.find(38, 39)}, {}}, made.second = 0.5;
        },
        true, 1)
        .notOnInstances(),

    rig("Deform along an axis", DeformRig::Bend, targetAmongWaves, 2, alongAxis).movedFrom(1),
    rig("Deform about an axis", DeformRig::Twist, targetAmongAxes, 2, alongAxis),
    rig("Deform of a cage", DeformRig::Twist, cageAmongAxes, 2, alongAxis),
    rig("Deform by copies", DeformRig::Place, targetAmongWaves, 2, alongAxis).movedFrom(1),
    rig("Deform onto a surface", DeformRig::Conform, targetAboveGrounds, 2,
        [](Deform& made, EditedInputs::Nodes nodes) {
            made.onto = {DagNodeInstance(nodes[1])}, made.placement.up = 1;
        })
        .movedFrom(1)
        .onTheSameSide(),
    rig("Deform from ground to ground", DeformRig::Snap, targetAboveGrounds, 3,
        [](Deform& made, EditedInputs::Nodes nodes) {
            // Takes three nodes: the target at z = 0, then the upper ground to start from and the
            // lower one to go to.
            made.snapFrom = DagNodeInstance(nodes[1]), made.onto = {DagNodeInstance(nodes[2])};
        }),
    rig("Deform from curve to curve", DeformRig::Drivers, targetAmongAxes, 3,
        [](Deform& made, EditedInputs::Nodes nodes) {
            made.addDriver(on(nodes[1]), {DeformDriver::Role::Source});
            made.addDriver(on(nodes[2]), {DeformDriver::Role::Goal});
        })
        .inWorld(),
};

// ValuesIn copies the table, and the prefix Bodies keeps these tests apart from other
// instantiations of the same suite.
INSTANTIATE_TEST_SUITE_P(Bodies, EditedInputsOf, testing::ValuesIn(kKinds), EditedInputsOf::nameOf);

}  // namespace

// A view without a copy. It stays valid because kKinds lives as long as the program, and it lies
// outside the unnamed namespace that hides the table itself.
const std::span<const EditedInputs> kEditedBodies(kKinds);

}  // namespace commands_test

// Commands that read edges, faces and meshes: see edited_inputs.h.
#include <numbers>
#include <numeric>

#include "../meshes/bodies.h"
#include "commands/construction/arrays.h"
#include "commands/construction/auto_stitch.h"
#include "commands/construction/bridge_fillet.h"
#include "commands/construction/corner_blend.h"
#include "commands/construction/curve_blend.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/curve_on_surface_approx.h"
#include "commands/construction/scans.h"
#include "commands/construction/skin_tool.h"
#include "commands/editors/align.h"
#include "commands/editors/feature_modifier.h"
#include "commands/editors/impact_lines.h"
#include "commands/editors/symmetric_align.h"
#include "commands/fillets/ball_corner.h"
#include "commands/fillets/blend_surface.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/round.h"
#include "commands/fillets/surface_blend.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/meshes/grow_collar.h"
#include "commands/meshes/intersect_mesh.h"
#include "commands/meshes/project_on_mesh.h"
#include "commands/subdiv/surface_to_subdiv.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/combine_curves.h"
#include "commands/surfaces/combine_surfaces.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/map_curves.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/tube_surface.h"
#include "commands/trim/curve_trim.h"
#include "edited_inputs.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/layers/layers.h"
#include "scene/shapes/polysets.h"

using qxLinear::Point;

namespace commands_test {

namespace {

Dag_node* plate(const Point& corner, const Point& alongU, const Point& alongV) {
    return put(DAG_new_surface_node(zq_srf_pln(corner.data(), alongU.data(), alongV.data()), "plate"));
}
/// A floor, and walls that cross it.
Dag_node* floorAndWalls(int number) {
    if (number == 0) return plate({-23, 0, 0}, {71, 0, 0}, {-23, 50, 0});
    const double x = 8. * number;
    return plate({x, -3, -61}, {x, 57, -61}, {x, -3, 64});
}
/// Whole ones, and halves that look to either side.
Dag_node* floorAndPosts(int number) {
    if (number == 0) return plate({-20, -20, 0}, {200, -20, 0}, {-20, 20, 0});
    const Point foot(30. * number, 0, 0), start(30. * number + (number % 2 ? 5 : -5), 0, 0);
    const qxLinear::Vector up(0, 0, 1);
    const ZqOwned<zq_spline> arc(zq_bs_carc_ang(foot.data(), up.data(), 5, start.data(), 0,
                                                number < 3 ? 2 * std::numbers::pi : std::numbers::pi));
    return put(DAG_new_surface_node(zq_srf_extr_bs(arc.get(), up.data(), 20, 0, 1), "post"));
}
Dag_node* sheetThroughPipes(int number) {
    return number > 0 ? pipe(number) : plate({-9, -20, 3}, {200, -20, 5}, {-9, 20, 4});
}
/// Beside each other, and higher and higher.
Dag_node* plates(int number) {
    const double x = 40. * number, z = number;
    return plate({x, 0, z}, {x + 20, 0, z}, {x, 15. + number, 2 * z});
}
MoContact inMiddleOf(Dag_node* plate) {
    const zq_surface* surface = DAG_get_zq_surface(plate);
    return {DagNodeInstance(plate), MO_CmdContact::AtV, std::midpoint(surface->v.start(), surface->v.end())};
}
/// A skin over their edges never touches itself, whichever comes first.
Dag_node* terraces(int number) {
    const double y = 30. * number, z = 5. * number * number;
    return plate({0, y, z}, {20. + number, y, z}, {0, y - 15, z - number});
}
Dag_node* waveBesidePlates(int number) {
    return number == 0 ? wave(0) : plates(number);
}
/// From the first edge to the second one.
Dag_node* profilesBetweenPlates(int number) {
    if (number < 2) return plates(number);
    zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1);
    const Point points[] = {{3. * number, 0, 0}, {30, -2. * number, 0.5}, {38. + 3 * number, 0, 1}};
    for (int i = 0; i < 3; ++i) std::copy_n(points[i].data(), 3, curve->cv(i));
    return put(DAG_new_spline_node(curve, "profile"));
}
/// All lie at the first one.
Dag_node* tiles(int number) {
    if (number == 0) return plate({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    return plate({10, 0, 0}, {12. + 2 * number, 0, 1. * number}, {10, 10, 0});
}
/// Two panels that nearly meet, a line between them, and one that stands on the first.
Dag_node* panels(int number) {
    if (number == 0) return plate({0, 0, 0}, {60, 0, 0}, {0, -40, 0});
    if (number == 1) return plate({0, 4, 0}, {60, 4, 0}, {0, 50, 0});
    return line({0, 2, -2. * (number - 1)}, {60, 2, -2. * (number - 1)});
}
/// The rounded edges of a room where they meet, and its floor.
Dag_node* roundedEdges(int number) {
    if (number > 3) return wave(number);
    if (number == 3) return plate({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    const double radius = 10;
    qxLinear::Vector along = qxLinear::Vector::axis(number), b = qxLinear::Vector::axis((number + 1) % 3),
                     c = qxLinear::Vector::axis((number + 2) % 3);
    const Point centre = Point() + (b + c) * radius, start = centre - b * radius;
    const ZqOwned<zq_spline> arc(
        zq_bs_carc_ang(centre.data(), along.data(), radius, start.data(), 0, std::numbers::pi / 2));
    return put(DAG_new_surface_node(zq_srf_extr_bs(arc.get(), along.data(), 100, 0, 1), "edge"));
}
Dag_node* bracket(int number) {
    return number == 0 ? plate({0, 0, 0}, {60, 0, 0}, {0, 40, 0})
                       : plate({0, 0, 0}, {60, 0, 0}, {0, 0, 30. + number});
}
/// What a ball lies between.
Dag_node* ditch(int number) {
    if (number == 0) return plate({0, 0, 0}, {60, 0, 0}, {0, 20, 0});
    const double y = number == 1 ? 0 : 20;
    return plate({0, y, 0}, {60, y, 0}, {0, y, -30. - number});
}
/// The bowed sides of one, then others.
Dag_node* triangle(int number) {
    if (number > 2) return wave(number);
    const Point corners[] = {{0, 0, 0}, {12, 0, 2}, {3, 9, 0}}, from = corners[number],
                to = corners[(number + 1) % 3];
    const Point over = from + (to - from) * 0.5 + qxLinear::Vector(0, 0, 2);
    return put(DAG_new_spline_node(zq_bs_carc_3pt(from.data(), over.data(), to.data()), "side"));
}
/// They all rise from 0 to 15.
Dag_node* rising(int number) {
    zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < 6; ++i) {
        curve->cv(i)[0] = 0.3 * i * i + number, curve->cv(i)[1] = i - 0.4 * number * (i % 2);
        curve->cv(i)[2] = 3 * i;
    }
    return put(DAG_new_spline_node(curve, "rising"));
}
/// So near to each other that one leads the others.
Dag_node* waveByWave(int number) {
    return line({0.1 * number, 1.5 * number, 0}, {10 + 0.3 * number, 1.2 * number, 0.2 * number * number});
}
Dag_node* waveAcrossPlane(int number) {
    const double origin[] = {2, 0, 0}, normal[] = {1, 0, 0};
    LY_set_symmetry_plane(0, origin, normal);
    return wave(number);
}
Dag_node* sheetAcrossPlane(int number) {
    const double origin[] = {1, 0, 0}, normal[] = {1, 0, 0};
    LY_set_symmetry_plane(0, origin, normal);
    const double y = 20. * number;
    zq_surface* sheet = zq_srf_pln(Point(0, y, 0).data(), Point(10, y, 4).data(), Point(0, y + 10, 1).data());
    zq_srf_up_mu_mv(sheet, 3, 3);
    return put(DAG_new_surface_node(sheet, "sheet"));
}
Dag_node* putMesh(qxGeom::CompactMesh mesh) {
    return put(DAG_new_mesh(MO_meshCreate(std::move(mesh))));
}
Dag_node* meshBelowWaves(int number) {
    if (number > 0) return wave(number);
    return putMesh(
        sheetMesh(12, 40, [](double u, double v) { return Point(20 * u - 5, 130 * v - 5, -3 + u * v); }));
}
Dag_node* balls(int number) {
    return putMesh(ballMesh(6, 5 + 0.2 * number, {1.3 * number, 0.2 * number * number, 0.1 * number}));
}
Dag_node* planeAmongBalls(int number) {
    return number > 0 ? balls(number) : plate({-20, -21, 0.5}, {30, -21, 0.5}, {-20, 30, 1.5});
}
Dag_node* scans(int number) {
    return putMesh(sheetMesh(
        10, 10, [=](double u, double v) { return Point(10 * u + 20 * number, 10 * v, number * u * v); }));
}
Dag_node* sheetsAboveScan(int number) {
    if (number == 0)
        return putMesh(sheetMesh(60, 10, [](double u, double v) {
            return Point(130 * u - 5, 20 * v - 5, 0.5 * std::sin(12 * u));
        }));
    const double x = 20. * number;
    zq_surface* sheet = zq_srf_pln(Point(x, 0, 1).data(), Point(x + 12, 0, 1).data(), Point(x, 10, 1).data());
    zq_srf_up_mu_mv(sheet, 3, 3);
    return put(DAG_new_surface_node(sheet, "sheet"));
}
Dag_node* bonnets(int number) {
    const double y = 100. * number;  // as wide as no spacing goes into
    return plate({0, y, 30}, {150, y, 60. + number}, {0, y + 83, 30});
}

constexpr auto fillRound = [](auto& made, auto nodes) {
    made.surfaces = {nodes[0], nodes[1]};
    made.addEdge(on(line({0, 0, 0}, {60, 0, 0})), 3);
};

const EditedInputs kKinds[] = {
    kind<FilletSrf>(
        "FilletSrf", floorAndWalls, 2, 2,
        [](FilletSrf& made, auto nodes) {
            made.first = {nodes[0]}, made.second = {nodes[1]};
            made.settings.radius = 5, made.settings.trim = EndTrim::Surfaces;
        },
        true, 1).onTheSameSide(),
    kind<FilletSrf>(
        "FilletSrf of posts", floorAndPosts, 2, 2,
        [](FilletSrf& made, auto nodes) {
            made.first = {nodes[0]}, made.second = {nodes[1]};
            made.settings.radius = 2, made.settings.trim = EndTrim::None;
        },
        true, 1).onTheSameSide(),
    kind<SymmetricFillet>(
        "SymmetricFillet", floorAndWalls, 2, 2,
        [](SymmetricFillet& made, auto nodes) {
            made.contacts = {MoContact(DagNodeInstance(nodes[0]), MO_CmdContact::AtU, 0.3)};
            made.second = {nodes[1]};
            made.isSecondFlipped = true;
        },
        true, 1).onTheSameSide(),
    kind<Intersect>(
        "Intersect", floorAndWalls, 2, 2,
        [](Intersect& made, auto nodes) {
            made.first = nodes[1], made.target = nodes[0], made.isOnBoth = true;
        },
        true, 1),
    kind<Intersect>(
        "Intersect of pipes", sheetThroughPipes, 2, 2,
        [](Intersect& made, auto nodes) { made.first = nodes[0], made.target = nodes[1]; }, true, 1),
    kind<CornerBlend>(
        "CornerBlend", roundedEdges, 4, 4,
        [](CornerBlend& made, auto nodes) {
            for (Dag_node* node : nodes.first(3)) made.blends.emplace_back(DagNodeInstance(node));
            made.base = {DagNodeInstance(nodes[3])}, made.trim = CornerBlend::Trim::Shorten;
        },
        true, 4)
        .unmoved(),
    kind<BallCorner>(
        "BallCorner", roundedEdges, 4, 4,
        [](BallCorner& made, auto nodes) {
            made.first = nodes[0], made.middle = nodes[2], made.second = nodes[1], made.base = nodes[3];
            made.pushesCentre = true, made.push = 0.5;
        },
        true, 4)
        .unmoved(),
    kind<BridgeFillet>(
        "BridgeFillet", ditch, 3, 3,
        [](BridgeFillet& made, auto nodes) {
            made.bridge = {nodes[0]}, made.first = {nodes[1]}, made.second = {nodes[2]};
        },
        true, 3),
    kind<Round>("Round", bracket, 2, 2, fillRound, true, 2),
    kind<Round90>("Round90", bracket, 2, 2, fillRound, true, 2),
    kind<BlendSurface>(
        "BlendSurface", wave, 2, 2,
        [](BlendSurface& made, auto nodes) { made.first = {on(nodes[0])}, made.second = {on(nodes[1])}; }),
    kind<BlendSurface>(
        "BlendSurface of edges", plates, 2, 2,
        [](BlendSurface& made, auto nodes) { made.first = {on(nodes[0])}, made.second = {on(nodes[1])}; }),
    kind<FreeformBlend>(
        "FreeformBlend of curves", wave, 2, 2,
        [](FreeformBlend& made, auto nodes) { made.first = {on(nodes[0])}, made.second = {on(nodes[1])}; }),
    kind<FreeformBlend>(
        "FreeformBlend", plates, 2, 2,
        [](FreeformBlend& made, auto nodes) { made.first = {on(nodes[0])}, made.second = {on(nodes[1])}; }),
    kind<ProfileBlend>(
        "ProfileBlend", wave, 2, 2,
        [](ProfileBlend& made, auto nodes) {
            made.first = {on(nodes[0])}, made.second = {on(nodes[1])};
            made.profiles = {on(line({5, 0, 3}, {5, 100, 8}))};
        }),
    kind<ProfileBlend>(
        "ProfileBlend of profiles", profilesBetweenPlates, 3, 3,
        [](ProfileBlend& made, auto nodes) {
            made.first = {on(nodes[0])}, made.second = {on(nodes[1])}, made.profiles = {on(nodes[2])};
        },
        true, 2),
    kind<TubeFlange>("TubeFlange", plates, 1, 1,
                     [](TubeFlange& made, auto nodes) {
                         for (Dag_node* node : nodes) made.edges.emplace_back(on(node));
                         made.radius.add(0, 2), made.angle.add(0, 90), made.length.add(0, 5);
                     }).onTheSameSide(),
    kind<FilletFlange>("FilletFlange", plates, 1, 1,
                       [](FilletFlange& made, auto nodes) {
                           made.edges = {on(nodes[0])}, made.standsOnSurface = true;
                           made.settings.radius = 2, made.length.add(0, 6);
                       }).onTheSameSide(),
    kind<TubularOffset>("TubularOffset", plates, 3, 1,
                        [](TubularOffset& made, auto nodes) {
                            for (Dag_node* node : nodes) made.edges.emplace_back(on(node));
                            made.radius.add(0, 2), made.above = 0.5, made.aside = 0.3;
                        }).onTheSameSide(),
    kind<Draft>("Draft", wave, 3, 1,
                [](Draft& made, auto nodes) {
                    for (Dag_node* node : nodes) made.curves.emplace_back(on(node));
                    made.angle.add(0, 10), made.height.add(0, 5);
                }).staysInWorld(),
    kind<Draft>("Draft on surfaces", plates, 3, 1,
                [](Draft& made, auto nodes) {
                    for (Dag_node* node : nodes) made.curves.emplace_back(on(node));
                    made.angle.add(0, 10), made.height.add(0, 5), made.standsOnSurface = true;
                }).onTheSameSide(),
    // Opposite sides change their parameters.
    kind<Draft>("Draft round a plate", plates, 1, 1,
                [](Draft& made, auto nodes) {
                    const zq_surface& s = *DAG_get_zq_surface(nodes[0]);
                    for (const auto& [type, value] : {std::pair(MO_CmdContact::AtV, s.v.start()),
                                                      {MO_CmdContact::AtU, s.u.end()},
                                                      {MO_CmdContact::AtV, s.v.end()},
                                                      {MO_CmdContact::AtU, s.u.start()}})
                        made.curves.emplace_back(MoContact(DagNodeInstance(nodes[0]), type, value));
                    made.angle.add(0, 10), made.height.add(0, 5), made.standsOnSurface = true;
                }, true, 1).onTheSameSide(),
    kind<CurveOffsetTool>("CurveOffsetTool of edges", plates, 3, 1,
                          [](CurveOffsetTool& made, auto nodes) {
                              for (Dag_node* node : nodes) made.chains.emplace_back(on(node));
                          }),
    kind<Offset>("Offset of edges", plates, 3, 1,
                 [](Offset& made, auto nodes) {
                     for (Dag_node* node : nodes) made.curves.emplace_back(on(node));
                 }),
    // On either side there is room for them: they keep to their own.
    kind<TubeFlange>("TubeFlange of lines inside", plates, 1, 1,
                     [](TubeFlange& made, auto nodes) {
                         made.edges = {inMiddleOf(nodes[0])};
                         made.radius.add(0, 2), made.angle.add(0, 90), made.length.add(0, 5);
                     }, true, 1).onTheSameSide(),
    kind<FilletFlange>("FilletFlange of lines inside", plates, 1, 1,
                       [](FilletFlange& made, auto nodes) {
                           made.edges = {inMiddleOf(nodes[0])}, made.standsOnSurface = true;
                           made.settings.radius = 2, made.length.add(0, 6);
                           made.settings.isClipped = true, made.settings.clipStart = 0.3;
                       }, true, 1).onTheSameSide(),
    kind<TubularOffset>("TubularOffset of lines inside", plates, 1, 1,
                        [](TubularOffset& made, auto nodes) {
                            made.edges = {inMiddleOf(nodes[0])};
                            made.radius.add(0, 2), made.above = 0.5, made.aside = 0.3;
                        }, true, 1).onTheSameSide(),
    kind<Draft>("Draft of lines inside", plates, 1, 1,
                [](Draft& made, auto nodes) {
                    made.curves = {inMiddleOf(nodes[0])}, made.standsOnSurface = true;
                    made.angle.add(0, 10), made.height.add(0, 5);
                }, true, 1).onTheSameSide(),
    kind<AcceleratedSurface>("AcceleratedSurface of lines inside", plates, 1, 1,
                             [](AcceleratedSurface& made, auto nodes) {
                                 made.contacts = {inMiddleOf(nodes[0])}, made.length = 5;
                             }, true, 1).onTheSameSide(),
    kind<CurveBlend>(
        "CurveBlend over lines inside", plates, 2, 2,
        [](CurveBlend& made, auto nodes) {
            made.first = inMiddleOf(nodes[0]), made.second = inMiddleOf(nodes[1]);
            for (BlendEndSettings& end : made.ends) end.way = BlendEndSettings::Way::AtAngle, end.place = 0.4;
        },
        true, 2).onTheSameSide(),
    kind<CurveBlend>(
        "CurveBlend at an angle to edges", plates, 2, 2,
        [](CurveBlend& made, auto nodes) {
            made.first = on(nodes[0]), made.second = on(nodes[1]);
            for (BlendEndSettings& end : made.ends)
                end.way = BlendEndSettings::Way::AtAngle, end.place = 0.4, end.angle = 60;
        }).onTheSameSide(),
    kind<FilletSrf>(
        "FilletSrf in part", floorAndWalls, 2, 2,
        [](FilletSrf& made, auto nodes) {
            made.first = {nodes[0]}, made.second = {nodes[1]};
            made.isVariable = true, made.law.add(0, 5), made.law.add(1, 9);
            made.settings.isClipped = true;
            made.settings.clipStart = 0.1, made.settings.clipEnd = 0.4;
        },
        false, 2),
    kind<PanelGap>(
        "PanelGap on one panel", plates, 1, 1,
        [](PanelGap& made, auto nodes) {
            made.edges = {inMiddleOf(nodes[0])}, made.gap = 2, made.secondRadius = 0.5;
        },
        false, 1),
    // On either side there is room for them.
    kind<Offset>(
        "Offset of lines inside", plates, 2, 2,
        [](Offset& made, auto nodes) {
            for (Dag_node* node : nodes) made.curves.emplace_back(inMiddleOf(node));
        },
        true, 2),
    kind<CurveOffsetTool>(
        "CurveOffsetTool of lines inside", plates, 2, 2,
        [](CurveOffsetTool& made, auto nodes) {
            for (Dag_node* node : nodes) made.chains.emplace_back(inMiddleOf(node));
        },
        true, 2),
    kind<SkinTool>("SkinTool of edges", terraces, 3, 2,
                   [](SkinTool& made, auto nodes) {
                       for (Dag_node* node : nodes) made.sections.emplace_back(on(node));
                       made.atFirst = JointOrder::Tangent;
                   }),
    kind<TubeSurface>("TubeSurface of edges", plates, 1, 1,
                      [](TubeSurface& made, auto nodes) {
                          made.rail = {on(nodes[0])};
                          made.radius.add(0, 1), made.radius.add(1, 3);
                      }),
    kind<CurveBlend>(
        "CurveBlend of edges", plates, 2, 2,
        [](CurveBlend& made, auto nodes) { made.first = on(nodes[0]), made.second = on(nodes[1]); }),
    kind<AcceleratedSurface>(
        "AcceleratedSurface", plates, 1, 1,
        [](AcceleratedSurface& made, auto nodes) { made.contacts = {on(nodes[0])}; }).onTheSameSide(),
    kind<PanelGap>(
        "PanelGap", panels, 2, 2,
        [](PanelGap& made, auto nodes) { made.edges = {on(nodes[0])}, made.second = {nodes[1]}, made.gap = 4; },
        true, 2),
    kind<AutoStitch>(
        "AutoStitch", panels, 3, 3,
        [](AutoStitch& made, auto nodes) {
            made.first = {nodes[0]}, made.last = {nodes[1]}, made.rail = {on(nodes[2])};
        },
        true, 3),
    kind<CurveOnSurfaceApprox>(
        "CurveOnSurfaceApprox", plates, 1, 1,
        [](CurveOnSurfaceApprox& made, auto nodes) { made.chain = {on(nodes[0])}; }),
    kind<SurfaceArray>(
        "SurfaceArray", waveBesidePlates, 2, 2,
        [](SurfaceArray& made, auto nodes) {
            made.sources = {nodes[0]}, made.path = {on(nodes[1])};
            made.across.count = 3, made.across.direction = SurfacePlaces::AlongV, made.across.extent[0] = 1;
        },
        true, 1),
    kind<PathArray>(
        "PathArray on surfaces", waveBesidePlates, 2, 2,
        [](PathArray& made, auto nodes) {
            made.sources = {nodes[0]}, made.path = {on(nodes[1])};
            made.isByCount = true, made.PathStretch::count = 4;
        },
        true, 1),
    kind<PathArray>("PathArray", wave, 2, 2,
                    [](PathArray& made, auto nodes) {
                        made.sources = {nodes[0]}, made.path = {on(nodes[1])};
                        made.isByCount = true, made.PathStretch::count = 4;
                    }),
    kind<SurfaceAlign>(
        "SurfaceAlign", sheetBelowWaves, 2, 2,
        [](SurfaceAlign& made, auto nodes) {
            made.setSlave(DagNodeInstance(nodes[0]), 0), made.setMasters(0, {on(nodes[1])});
        },
        true, 1).notOnInstances(),
    kind<SymmetricAlign>("SymmetricAlign", waveAcrossPlane, 1, 1,
                         [](SymmetricAlign& made, auto nodes) { made.node = DagNodeInstance(nodes[0]); })
        .onTheSameSide()
        .notMirrored()
        .notBackAndForth(),
    kind<SymmetricAlign>("SymmetricAlign of sheets", sheetAcrossPlane, 1, 1,
                         [](SymmetricAlign& made, auto nodes) {
                             made.node = DagNodeInstance(nodes[0]), made.boundary = 3;
                         })
        .onTheSameSide()
        .notMirrored()
        .notBackAndForth(),
    kind<FeatureModifier>(
        "FeatureModifier", waveByWave, 4, 3,
        [](FeatureModifier& made, auto nodes) {
            made.references = {DagNodeInstance(nodes[0])}, made.replacements = {DagNodeInstance(nodes[1])};
            for (Dag_node* node : nodes.subspan(2)) made.entities.emplace_back(DagNodeInstance(node));
            made.tolerance = 1e-5;
        },
        true, 2),
    kind<FeatureModifier>(
        "FeatureModifier of others", waveByWave, 3, 3,
        [](FeatureModifier& made, auto nodes) {
            made.references = {DagNodeInstance(nodes[0])}, made.replacements = {DagNodeInstance(nodes[1])};
            made.entities = {DagNodeInstance(nodes[2])}, made.tolerance = 1e-5;
        }),
    kind<Boundary>(
        "Boundary", square, 4, 4,
        [](Boundary& made, auto nodes) {
            for (Dag_node* node : nodes) made.curves.emplace_back(on(node));
        },
        true, 4).unmoved(),
    kind<Boundary>(
        "Boundary of three sides", triangle, 3, 3,
        [](Boundary& made, auto nodes) {
            for (Dag_node* node : nodes) made.curves.emplace_back(on(node));
        },
        true, 3).unmoved(),
    kind<CombineCurves>(
        "CombineCurves", rising, 2, 2,
        [](CombineCurves& made, auto nodes) { made.first = on(nodes[0]), made.second = on(nodes[1]); }),
    kind<CombineSurfaces>(
        "CombineSurfaces", tiles, 2, 2,
        [](CombineSurfaces& made, auto nodes) { made.surfaces.assign(nodes.begin(), nodes.end()); }, true, 1).unmoved(),
    kind<MapCurves>(
        "MapCurves", sheetBelowWaves, 3, 3,
        [](MapCurves& made, auto nodes) {
            made.surface = nodes[0], made.curves = {on(nodes[1]), on(nodes[2])};
            made.minU = -1, made.maxU = 11, made.minV = -5, made.maxV = 130;
        },
        true, 1).notOnInstances(),
    kind<CurveTrim>(
        "CurveTrim", floorAndWalls, 2, 2,
        [](CurveTrim& made, auto nodes) {
            made.cutters = {nodes[0], nodes[1]}, made.curves = {line({-10, 20, -10}, {60, 21, 20})};
            made.dividesCurves = true;
        },
        true, 1),
    kind<CurveTrim>(
        "CurveTrim of several", sheetBelowWaves, 3, 3,
        [](CurveTrim& made, auto nodes) {
            made.curves = {nodes[1], nodes[2]}, made.cutters = {line({5, -10, 0}, {5, 130, 0})};
            made.curves[0].picks = {{0.2}}, made.curves[1].picks = {{0.8}};
            made.cutters.emplace_back(nodes[0]);
        },
        true, 1),
    kind<SurfaceToSubdiv>(
        "SurfaceToSubdiv", plates, 1, 1,
        [](SurfaceToSubdiv& made, auto nodes) { made.surfaces = {DagNodeInstance(nodes[0])}; },
        false),  // the body is as near, but another one
    kind<ImpactLines>("ImpactLines", bonnets, 1, 1,
                      [](ImpactLines& made, auto nodes) {
 made.label = "head";
                          made.nodes = {DagNodeInstance(nodes[0])}, made.lengths = {60, 90}, made.spacing = 10;
                      }).inWorld().notMirrored(),
    kind<ProjectOnMesh>(
        "ProjectOnMesh", meshBelowWaves, 3, 2,
        [](ProjectOnMesh& made, auto nodes) {
            made.mesh = nodes[0];
            for (Dag_node* node : nodes.subspan(1)) made.curves.emplace_back(on(node));
        },
        true, 1),
    kind<ProjectOnMeshNormal>(
        "ProjectOnMeshNormal", meshBelowWaves, 3, 2,
        [](ProjectOnMeshNormal& made, auto nodes) {
            made.mesh = nodes[0];
            for (Dag_node* node : nodes.subspan(1)) made.curves.emplace_back(on(node));
        },
        true, 1),
    kind<IntersectMeshes>("IntersectMeshes", balls, 2, 2,
                          [](IntersectMeshes& made, auto nodes) {
                              made.meshes[0] = nodes[0], made.meshes[1] = nodes[1];
                          }),
    kind<IntersectMeshSurface>(
        "IntersectMeshSurface", planeAmongBalls, 2, 2,
        [](IntersectMeshSurface& made, auto nodes) { made.surface = nodes[0], made.mesh = nodes[1]; }, true, 1),
    kind<GrowCollar>("GrowCollar", scans, 1, 1,
                     [](GrowCollar& made, auto nodes) { made.mesh = nodes[0], made.length = 2; }),
    kind<SurfaceFromMesh>("SurfaceFromMesh", scans, 1, 1,
                          [](SurfaceFromMesh& made, auto nodes) { made.mesh = nodes[0]; }),
    kind<RefitSurfaces>(
        "RefitSurfaces", sheetsAboveScan, 3, 2,
        [](RefitSurfaces& made, auto nodes) { made.mesh = nodes[0], made.surfaces.assign(nodes.begin() + 1, nodes.end()); },
        true, 1),
    kind<RefitSurfaces>(
        "RefitSurfaces in place", sheetsAboveScan, 3, 2,
        [](RefitSurfaces& made, auto nodes) {
            made.mesh = nodes[0], made.surfaces.assign(nodes.begin() + 1, nodes.end());
            made.isInPlace = true;
        },
        true, 1),
    kind<FitScan>(
        "FitScan", sheetsAboveScan, 3, 2,
        [](FitScan& made, auto nodes) {
            made.scans = {DagNodeInstance(nodes[0])};
            for (Dag_node* node : nodes.subspan(1)) made.starts.emplace_back(DagNodeInstance(node));
        },
        true, 1),
    kind<RefitSurfaces>(
        "RefitSurfaces along an axis", sheetsAboveScan, 3, 2,
        [](RefitSurfaces& made, auto nodes) {
            made.mesh = nodes[0], made.surfaces.assign(nodes.begin() + 1, nodes.end());
            made.way.isGiven = true;
        },
        true, 1),
    kind<FitScan>(
        "FitScan along an axis", sheetsAboveScan, 3, 2,
        [](FitScan& made, auto nodes) {
            made.scans = {DagNodeInstance(nodes[0])}, made.way.isGiven = true;
            for (Dag_node* node : nodes.subspan(1)) made.starts.emplace_back(DagNodeInstance(node));
        },
        true, 1),
};

INSTANTIATE_TEST_SUITE_P(Faces, EditedInputsOf, testing::ValuesIn(kKinds), EditedInputsOf::nameOf);

}  // namespace

const std::span<const EditedInputs> kEditedFaces(kKinds);

}  // namespace commands_test

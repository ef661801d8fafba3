// The side of a car: section curves, surfaces through them, openings, the other side as its mirror image, a change taken
// back and made again, a file, triangles and a picture. Lengths are millimetres: x to the rear, y to the left, z up.
//
//     body_side [folder]    (where the files go; otherwise the current folder)
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoCurveOnSurface.h>
#include <vorel/VoGroupNode.h>
#include <vorel/VoLayer.h>
#include <vorel/VoMeshExt.h>
#include <vorel/VoMeshNode.h>
#include <vorel/VoStlExt.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "picture.h"

/// Operations answer a status. In this program all of them are expected to succeed.
static void check(VoStatusCode status, const char* what) {
    if (status == kSuccess) return;
    std::fprintf(stderr, "%s: status %d\n", what, status);
    std::exit(1);
}

// ---- A panel between four sections

constexpr int kDegree = 3, kSections = 4, kPoints = 6;

/// Each section is a cubic with the same knots. Its control points stand where the curve's parameter is x itself, and the
/// sections stand the same way in z: so one unit of the surface's parameters is one millimetre, seen from the side.
constexpr double kLengthwise[] = {0, 1500, 3000, 4500};
constexpr double kPointsAt[kPoints] = {0, 500, 1500, 3000, 4000, 4500};

/// The way to a point: straight, or as an arc over another one. Outlines end where they begin.
struct Stretch {
    double x, z;
    double overX = 0, overZ = 0;
};
using Outline = std::vector<Stretch>;

struct Panel {
    const char* name;
    double bottom, top;
    double widths[kSections][kPoints];  ///< from the middle of the car, from the bottom to the top
    std::vector<Outline> outlines;  ///< its own, then those of the openings, from its lower front corner on
};

// clang-format off
const Panel kBody = {"BodySide", 250, 950,
    {{760, 830, 850, 850, 830, 740}, {800, 890, 905, 905, 890, 790},
     {790, 880, 900, 900, 880, 780}, {740, 820, 840, 840, 820, 730}},
    {{{460, 0}, {1140, 0, 800, 420}, {3260, 0}, {3940, 0, 3600, 420}, {4500, 0}, {4500, 700}, {0, 700}, {0, 0}},
     {{4170, 520, 4100, 590}, {4030, 520, 4100, 450}}}};
const Panel kGlasshouse = {"Glasshouse", 950, 1400,
    {{740, 820, 840, 840, 820, 730}, {690, 760, 785, 785, 760, 680},
     {630, 690, 720, 720, 690, 620}, {560, 610, 640, 640, 610, 550}},
    {{{4150, 0}, {3500, 450}, {2000, 450}, {1250, 0}},
     {{2550, 60}, {2550, 390}, {2050, 390}, {1500, 60}},
     {{3900, 60}, {3430, 390}, {2650, 390}, {2650, 60}}}};
// clang-format on

static void addToGroup(VoGroupNode& group, VoDagNode& node, const char* name, const VoLayer& layer) {
    node.setName(name);  // a name that is taken gets a number
    check(node.setLayer(&layer), "layer");
    check(group.addChildNode(&node), "group");
}

/// Cuts the surface to the outlines. What never comes into the scene is the program's to delete.
static void trim(VoSurface& surface, const std::vector<Outline>& outlines) {
    std::deque<VoCurveOnSurface> trims;
    std::vector<const VoCurveOnSurface*> all;
    for (const Outline& outline : outlines) {
        std::deque<VoCurve> pieces;
        std::vector<const VoCurve*> chain;
        Stretch last = outline.back();
        for (const Stretch& next : outline) {
            const double from[] = {last.x, last.z, 0}, to[] = {next.x, next.z, 0},
                         over[] = {next.overX, next.overZ, 0};
            VoCurve& piece = pieces.emplace_back();
            check(next.overX ? piece.createArc(from, to, over, false) : piece.createLine(from, to),
                  "outline");
            chain.push_back(&piece);
            last = next;
        }
        check(trims.emplace_back().create(static_cast<int>(chain.size()), chain.data()), "outline");
        all.push_back(&trims.back());
        for (VoCurve& piece : pieces) piece.deleteObject();
    }
    check(VoSurfaceExt::trim3D(&surface, static_cast<int>(all.size()), all.data(), 0.01), "trim");
    for (VoCurveOnSurface& each : trims) each.deleteObject();
}

static void buildPanel(const Panel& panel, VoGroupNode& group, const VoLayer& curveLayer,
                       const VoLayer& surfaceLayer) {
    const double height = panel.top - panel.bottom;
    const double upwards[] = {0, height};
    double points[kPoints][kSections][4];
    for (int j = 0; j < kSections; ++j) {
        double section[kPoints][4];
        for (int i = 0; i < kPoints; ++i) {
            const std::array point = {kPointsAt[i], panel.widths[j][i], panel.bottom + height * j / kDegree,
                                      1.0};
            for (int k = 0; k < 4; ++k) section[i][k] = points[i][j][k] = point[k];
        }
        VoCurve curve;
        VoCurveNode node;
        check(curve.create(kDegree, kOpen, 4, kLengthwise, kPoints, section), "section");
        check(node.create(&curve), "section's node");
        addToGroup(group, node, "Section", curveLayer);
    }

    VoSurface surface;
    VoSurfaceNode node;
    check(surface.create(kDegree, kDegree, kOpen, kOpen, 4, 2, kLengthwise, upwards, kPoints, kSections,
                         points[0]),
          "surface");
    check(node.create(&surface), "surface's node");
    addToGroup(group, node, panel.name, surfaceLayer);
    trim(surface, panel.outlines);
}

static void buildWheel(double x, VoGroupNode& group, const VoLayer& layer) {
    const double centre[] = {x, 720, 300}, axis[] = {0, 1, 0};
    const std::unique_ptr<VoSurface> tyre(VoSurfaceExt::createTorus(centre, axis, 230, 80));
    VoSurfaceNode node;
    check(node.create(tyre.get()), "tyre");
    addToGroup(group, node, "Tyre", layer);
}

static void print(const char* when, const VoDagNode& node) {
    double x, y, z;
    node.translation(x, y, z);
    std::printf("%-14s %s stands at y = %g\n", when, node.name(), y);
}

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? std::string(argv[1]) + "/" : "";
    check(VoUniverse::initialize(), "start");

    VoLayer curves, surfaces;
    check(curves.create("Sections"), "layer");
    check(surfaces.create("Surfaces"), "layer");
    check(curves.setInvisible(true), "hide");

    VoGroupNode left;
    check(left.create(), "group");
    left.setName("LeftSide");
    buildPanel(kBody, left, curves, surfaces);
    buildPanel(kGlasshouse, left, curves, surfaces);
    buildWheel(800, left, surfaces);
    buildWheel(3600, left, surfaces);

    // The right side is an instance: whatever changes on the left changes there too.
    VoDagNode::VoCopyOptions mirror;
    mirror.setInstanceCopy(true);
    mirror.setScale(1, -1, 1);
    const std::unique_ptr<VoDagNode> right(left.copyObject(&mirror));
    right->setName("RightSide");

    // ---- Changes that are made in a step can be taken back.
    print("Built:", left);
    {
        const VoUndoStep step("Widen the track");
        left.setTranslation(0, 25, 0);
        right->setTranslation(0, -25, 0);
    }
    print("Widened:", left);
    VoUndo::undo();
    print("Taken back:", left);
    VoUndo::redo();
    print("Made again:", left);

    // ---- To a file and back
    const std::string wire = folder + "body_side.wire";
    check(VoUniverse::store(wire.c_str()), "store");
    check(VoUniverse::deleteAll(), "empty the scene");
    check(VoUniverse::retrieve(wire.c_str()), "retrieve");
    for (std::unique_ptr<VoDagNode> node(VoUniverse::firstDagNode()); node; node.reset(node->nextNode()))
        print("Read:", *node);

    // ---- As triangles, for a printer and for the eye
    check(VoStlExt::store((folder + "body_side.stl").c_str(), nullptr, 0.1), "STL");
    VoMeshExt::optimizeForDraw();
    const std::unique_ptr<VoDagNode> newest(VoUniverse::firstDagNode());
    const std::unique_ptr<VoMesh> mesh(newest->asMeshNodePtr()->mesh());
    std::printf("%-14s %d triangles\n", "Drawn:", mesh->numberOfTriangles());
    if (!writePicture(*mesh, (folder + "body_side.bmp").c_str())) return 1;
    std::printf("%-14s %sbody_side.wire, .stl and .bmp\n", "Written:", folder.c_str());
    return 0;
}

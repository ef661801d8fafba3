// The side of a car: section curves, surfaces through them, openings, the other side as its mirror image, a change taken
// back and made again, a file, triangles and a picture. Lengths are centimetres, as in all scenes: x to the rear, y to the
// left, z up.
//
//     body_side [folder]    (where the files go; otherwise the current folder)
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoCurveOnSurface.h>
#include <vorel/VoGroupNode.h>
#include <vorel/VoLayer.h>
#include <vorel/VoStlExt.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>

#include <array>
#include <cstdio>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "check.h"
#include "picture.h"

// ---- A panel between four sections

constexpr int kDegree = 3, kSections = 4, kPoints = 6;

/// Each section is a cubic with the same knots. Its control points stand where the curve's parameter is x itself, and the
/// sections stand the same way in z: so one unit of the surface's parameters is one centimetre, seen from the side.
constexpr double kLengthwise[] = {0, 150, 300, 450};
constexpr double kPointsAt[kPoints] = {0, 50, 150, 300, 400, 450};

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
const Panel kBody = {"BodySide", 25, 95,
    {{76, 83, 85, 85, 83, 74}, {80, 89, 90.5, 90.5, 89, 79},
     {79, 88, 90, 90, 88, 78}, {74, 82, 84, 84, 82, 73}},
    {{{46, 0}, {114, 0, 80, 42}, {326, 0}, {394, 0, 360, 42}, {450, 0}, {450, 70}, {0, 70}, {0, 0}},
     {{417, 52, 410, 59}, {403, 52, 410, 45}}}};
const Panel kGlasshouse = {"Glasshouse", 95, 140,
    {{74, 82, 84, 84, 82, 73}, {69, 76, 78.5, 78.5, 76, 68},
     {63, 69, 72, 72, 69, 62}, {56, 61, 64, 64, 61, 55}},
    {{{415, 0}, {350, 45}, {200, 45}, {125, 0}},
     {{255, 6}, {255, 39}, {205, 39}, {150, 6}},
     {{390, 6}, {343, 39}, {265, 39}, {265, 6}}}};
// clang-format on

static void addToGroup(VoGroupNode& group, VoDagNode& node, const char* name, const VoLayer& layer) {
    node.setName(name);  // a name that is taken gets a number
    check(group.addChildNode(&node), "group");
    check(node.setLayer(&layer), "layer");  // the group has put it on its own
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
    check(VoSurfaceExt::trim3D(&surface, static_cast<int>(all.size()), all.data(), 0.001), "trim");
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
    const double centre[] = {x, 72, 30}, axis[] = {0, 1, 0};
    const std::unique_ptr<VoSurface> tyre(VoSurfaceExt::createTorus(centre, axis, 23, 8));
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
    buildWheel(80, left, surfaces);
    buildWheel(360, left, surfaces);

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
        left.setTranslation(0, 2.5, 0);
        right->setTranslation(0, -2.5, 0);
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

    // ---- As triangles: for a printer, whose files are in millimetres, and for the eye
    check(VoStlExt::store((folder + "body_side.stl").c_str(), nullptr, 0.01, false, 10), "STL");
    const std::unique_ptr<VoMesh> mesh = meshOfScene();
    std::printf("%-14s %d triangles\n", "Drawn:", mesh->numberOfTriangles());
    if (!writePicture(*mesh, (folder + "body_side.bmp").c_str())) return 1;
    std::printf("%-14s %sbody_side.wire, .stl and .bmp\n", "Written:", folder.c_str());
    return 0;
}

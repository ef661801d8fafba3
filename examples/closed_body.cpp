// How do I make a closed body, and know that it is watertight? A bottle: the pieces of its outline are turned about the z axis,
// and the surfaces stitched to a shell. Lengths are centimetres.
#include <vorel/VoArcAttributes.h>
#include <vorel/VoCurve.h>
#include <vorel/VoShell.h>
#include <vorel/VoShellExt.h>
#include <vorel/VoShellNode.h>
#include <vorel/VoStitchExt.h>
#include <vorel/VoStlExt.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <deque>
#include <list>
#include <memory>

#include "check.h"
#include "picture.h"

int main() {
    check(VoUniverse::initialize(), "start");

    // From the axis to the axis: floor, wall, shoulder, neck and top
    const double corners[][3] = {{0, 0, 0}, {4, 0, 0}, {4, 0, 15}, {1.5, 0, 17.5}, {1.5, 0, 22}, {0, 0, 22}};
    const double shoulder[] = {1.5 + 2.5 * std::sqrt(0.5), 0, 15 + 2.5 * std::sqrt(0.5)};
    std::deque<VoCurve> pieces(5);
    for (int i = 0; i < 5; ++i)
        check(i == 2 ? pieces[i].createArc(corners[i], corners[i + 1], shoulder, false)
                     : pieces[i].createLine(corners[i], corners[i + 1]),
              "outline");
    const std::unique_ptr<VoAttributes> built(pieces[2].firstAttribute());
    std::printf("the shoulder is an arc of radius %g\n", built->asArcAttributesPtr()->radius());

    const double foot[] = {0, 0, 0}, top[] = {0, 0, 1};
    std::deque<VoSurfaceNode> nodes(5);
    std::list<VoDagNode*> sides, shells;
    for (int i = 0; i < 5; ++i) {
        VoSurface side;
        check(side.createRevolvedSurface(foot, top, &pieces[i]), "turn");
        check(nodes[i].create(&side), "node");
        sides.push_back(&nodes[i]);
        pieces[i].deleteObject();  // it never came into the scene
    }
    VoStitchExt::stitchDagList(sides, false, false, false, false, 1e-4, shells);
    if (shells.size() != 1) return 1;
    const std::unique_ptr<VoDagNode> node(shells.front());
    const std::unique_ptr<VoShell> bottle(node->asShellNodePtr()->shell());
    int poles = 0;
    const int open = VoShellExt::numberOfOpenEdges(bottle.get(), poles);
    std::printf("%d open edges: %s\n", open, VoShellExt::isClosed(bottle.get()) ? "watertight" : "it leaks");

    // A printer's file, in millimetres
    check(VoStlExt::store("closed_body.stl", node.get(), 0.005, false, 10), "STL");

    // What the triangles enclose. It is only right when there is no hole and all of them face outwards.
    const std::unique_ptr<VoMesh> mesh = meshOfScene();
    double volume = 0;
    for (int t = 0; t < mesh->numberOfTriangles(); ++t) {
        const float* p[3];
        for (int k = 0; k < 3; ++k) p[k] = mesh->vertices() + 3 * mesh->triangles()[3 * t + k];
        for (int k = 0; k < 3; ++k) {
            const int l = (k + 1) % 3, m = (k + 2) % 3;
            volume += p[0][k] * (1. * p[1][l] * p[2][m] - 1. * p[1][m] * p[2][l]) / 6;
        }
    }
    std::printf("it holds %.0f ml\n", volume);
    return writePicture(*mesh, "closed_body.bmp") && open == 0 && std::abs(volume - 882) < 5 ? 0 : 1;
}

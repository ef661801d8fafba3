// How do I make a smooth body of polygons, and measure it where I like? A bar of soap: an OBJ file has its cage of six faces, the
// library makes the body. A plane rests on two points of it and one in space, and stays with them when the cage changes.
#include <vorel/VoConstructionPlane.h>
#include <vorel/VoCurve.h>
#include <vorel/VoIntersect.h>
#include <vorel/VoOptions.h>
#include <vorel/VoSpacePoint.h>
#include <vorel/VoSubdiv.h>
#include <vorel/VoSubdivExt.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfacePoint.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <memory>

#include "check.h"
#include "picture.h"

/// How far it is round the body where the plane cuts it.
static double girth(const VoSubdiv& body, const VoConstructionPlane& plane) {
    double place[3], normal[3], whole = 0;
    check(plane.origin(place[0], place[1], place[2]), "plane");
    check(plane.normal(normal[0], normal[1], normal[2]), "plane");
    for (std::unique_ptr<VoSurface> side(VoSubdivExt::firstLimitSurface(&body)); side;
         side.reset(VoSubdivExt::nextLimitSurface(&body, side.get()))) {
        VoIntersectSurfSurfInfo found;
        check(VoIntersect::intersect(side.get(), place, normal, found), "section");
        for (int i = 0; i < found.numberIsectCurves; ++i) {
            const std::unique_ptr<VoCurve> piece(found.isectCurves[i]);
            double length;
            check(piece->length(length, true, 1e-4), "length");
            whole += length;
            piece->deleteObject();  // it never came into the scene
        }
        delete[] found.isectCurves;
    }
    return whole;
}

int main() {
    check(VoUniverse::initialize(), "start");
    std::FILE* file = std::fopen("smooth_body.obj", "w");
    if (!file) return 1;
    for (const int z : {0, 30})
        std::fprintf(file, "v -40 -25 %d\nv 40 -25 %d\nv 40 25 %d\nv -40 25 %d\n", z, z, z, z);
    std::fputs("f 4 3 2 1\nf 5 6 7 8\nf 1 2 6 5\nf 2 3 7 6\nf 3 4 8 7\nf 4 1 5 8\n", file);
    std::fclose(file);

    check(VoSetInteger("mo_importsubdiv_source_obj_unit", 0), "the file has millimetres");
    check(VoUniverse::importSubdiv("smooth_body.obj"), "read the cage");
    const std::unique_ptr<VoDagNode> node(VoUniverse::firstDagNode());  // new nodes come first
    const std::unique_ptr<VoSubdiv> body(node->asSubdivPtr());

    // The surfaces lie in the order of the faces: the second one is on top, the fourth at the right end.
    VoSurfacePoint top, end;
    std::unique_ptr<VoSurface> side(VoSubdivExt::firstLimitSurface(body.get()));
    for (int face = 0; side; side.reset(VoSubdivExt::nextLimitSurface(body.get(), side.get())), ++face) {
        double domain[4];
        check(VoSurfaceExt::domain(side.get(), domain), "domain");
        const double u = (domain[0] + domain[2]) / 2, v = (domain[1] + domain[3]) / 2;
        if (face == 1) check(top.create(side.get(), u, v), "point on top");
        if (face == 3) check(end.create(side.get(), u, v), "point at the end");
    }
    VoSpacePoint middle;
    VoConstructionPlane plane;
    check(middle.create(0, 0, 0), "point below");
    check(plane.create(&top, &end, &middle), "plane");

    const double before = girth(*body, plane);
    double twice[4][4] = {{2, 0, 0, 0}, {0, 2, 0, 0}, {0, 0, 2, 0}, {0, 0, 0, 1}}, x, y, z;
    check(body->transform(twice), "twice the size");
    const double after = girth(*body, plane);
    check(top.worldPosition(x, y, z), "top");
    std::printf("%.2f cm round, %.2f at twice the size, where its top is %.2f cm high\n", before, after, z);
    return writePicture(*meshOfScene(), "smooth_body.bmp") && std::abs(after - 2 * before) < 1e-3 &&
                   std::abs(z - 2 * 2.76) < 0.01
               ? 0
               : 1;
}

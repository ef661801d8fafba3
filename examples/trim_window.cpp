// How do I cut a window into a surface? With closed curves in its parameters: the one around the largest area is the outline of
// what stays, the others are holes. So a window needs the outline beside it: alone, it keeps the pane and drops the door.
#include <vorel/VoCurve.h>
#include <vorel/VoCurveOnSurface.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <memory>

#include "check.h"
#include "picture.h"

/// Closed curves are drawn with u and v as x and y.
static void drawOutline(VoCurveOnSurface& outline, double width, double height) {
    const double corners[][3] = {{0, 0, 0}, {width, 0, 0}, {width, height, 0}, {0, height, 0}};
    VoCurve sides[4];
    const VoCurve* chain[4];
    for (int i = 0; i < 4; ++i) {
        check(sides[i].createLine(corners[i], corners[(i + 1) % 4]), "side");
        chain[i] = &sides[i];
    }
    check(outline.create(4, chain), "outline");
    for (VoCurve& side : sides)
        side.deleteObject();  // what never comes into the scene is the program's to delete
}

static double areaOf(const VoSurface& surface) {
    double area = 0;
    check(surface.area(area, true, 0.001), "area");
    return area;
}

int main() {
    check(VoUniverse::initialize(), "start");

    // A door, 100 by 120 cm, that bulges by 4 cm. Its vertices stand so that u is x and v is z.
    const double u[] = {0, 100}, v[] = {0, 120};
    const double points[][4] = {{0, 0, 0, 1},     {0, 0, 120, 1}, {50, -8, 0, 1},
                                {50, -8, 120, 1}, {100, 0, 0, 1}, {100, 0, 120, 1}};
    VoSurface door;
    VoSurfaceNode doorNode;
    check(door.create(2, 1, kOpen, kOpen, 2, 2, u, v, 3, 2, points), "door");
    check(doorNode.create(&door), "node");  // only surfaces in the scene can be trimmed
    const std::unique_ptr<VoDagNode> paneNode(doorNode.copyObject());
    const std::unique_ptr<VoSurface> pane(paneNode->asSurfaceNodePtr()->surface());
    const double whole = areaOf(door);

    const double centre[] = {50, 80, 0}, wide[] = {35, 0, 0}, high[] = {0, 25, 0}, start[] = {85, 80, 0};
    VoCurve ellipse;
    VoCurveOnSurface outline, window;
    check(ellipse.createEllipse(centre, wide, high, start, start), "ellipse");
    check(window.create(&ellipse), "window");
    drawOutline(outline, 100, 120);

    const VoCurveOnSurface* const both[] = {&outline, &window};
    check(VoSurfaceExt::trim3D(&door, 2, both, 0.001), "trim the door");
    check(VoSurfaceExt::trim3D(pane.get(), 1, both + 1, 0.001), "trim the pane");
    for (VoObject* each : {static_cast<VoObject*>(&ellipse), static_cast<VoObject*>(&outline),
                           static_cast<VoObject*>(&window)})
        each->deleteObject();

    const double left = areaOf(door), glass = areaOf(*pane);
    std::printf("whole %.2f cm2 = door %.2f + pane %.2f\n", whole, left, glass);
    std::printf("the middle of the window is %s\n", door.isPointActive(50, 80) ? "there" : "open");

    paneNode->deleteObject();
    return writePicture(*meshOfScene(), "trim_window.bmp") && std::abs(whole - left - glass) < 0.1 ? 0 : 1;
}

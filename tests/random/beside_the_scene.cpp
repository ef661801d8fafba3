// What random programs do with all that isn't drawn by hand: bodies, scans, canvases, points and locators, and referenced scenes.
#include <cmath>
#include <filesystem>
#include <string>

#include "program.h"
#include "vorel/VoAnnotationLocator.h"
#include "vorel/VoCanvas.h"
#include "vorel/VoCloud.h"
#include "vorel/VoConstructionPlane.h"
#include "vorel/VoConstructionVector.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurvePoint.h"
#include "vorel/VoDeviationLocator.h"
#include "vorel/VoDistanceLocator.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMinmaxLocator.h"
#include "vorel/VoRadialLocator.h"
#include "vorel/VoReferenceFile.h"
#include "vorel/VoReferenceFileSet.h"
#include "vorel/VoReferenceLayer.h"
#include "vorel/VoReferenceObject.h"
#include "vorel/VoReferenceObjectExt.h"
#include "vorel/VoSidCanvasExt.h"
#include "vorel/VoSpacePoint.h"
#include "vorel/VoSubdiv.h"
#include "vorel/VoSubdivNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoTessellation.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

// Creates a Wrapper from whatever arguments its create takes and keeps it if that worked. A
// refused one is freed on return, so callers may pass arguments that make no sense, such as the
// same point twice.
template <class Wrapper, class... Args>
void make(Program& p, Args&&... args) {
    auto made = std::make_unique<Wrapper>();
    if (made->create(std::forward<Args>(args)...) == kSuccess) p.keepPart(made.release());
}

}  // namespace

// Each entry is one step that gets the program it works on. Entries don't share variables; they
// meet through what p keeps, so each one has to cope with finding nothing of its kind.
const std::vector<Program::Action> Program::besides = {
    // ---- Bodies
    [](Program& p) {
        const double x = p.number(), y = p.number(), z = p.number(), size = 1 + p.below(4);
        double corners[8][3];
        // The bits of i choose the corner: 5 is 101 in binary, so x and z get the size added and y
        // doesn't.
        for (int i = 0; i < 8; ++i) {
            corners[i][0] = x + (i & 1 ? size : 0), corners[i][1] = y + (i & 2 ? size : 0);
            corners[i][2] = z + (i & 4 ? size : 0);
        }
        // Each side lists its corners in a ring, turning so that the normal points outwards.
        // Another order would twist a side or turn it inside out.
        int sides[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                           {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
        VoSubdiv::VoFaceInfo faces[6];
        // The faces point into sides, which therefore has to stay alive until create returns.
        for (int i = 0; i < 6; ++i) faces[i] = {4, sides[i]};
        VoSubdiv::VoCreasedInfo crease = {0, 1, 0.5};
        // Leaves out up to two sides from the end of the list, which are the ones across x: with 5
        // the box is open on one side, with 4 it is a tube.
        const int count = 6 - static_cast<int>(p.below(3));
        if (VoSubdiv* body = VoSubdiv::create(8, corners[0], count, faces, p.below(2), &crease)) {
            p.keep(body->subdivNode());
            p.keepPart(body);
        }
    },
    [](Program& p) {
        VoSubdiv* body = p.anyPart<VoSubdiv>();
        if (!body) return;
        // The shift stands in the last row, so points are rows multiplied from the left; this
        // moves the body along x alone.
        double matrix[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {p.number(), 0, 0, 1}};
        // Deletes one time in six and moves it otherwise.
        p.below(6) ? body->transform(matrix) : body->deleteObject();
    },

    // ---- Scans
    [](Program& p) {
        auto cloud = std::make_unique<VoCloud>();
        float points[30][3];
        for (auto& point : points)
            for (float& number : point) number = static_cast<float>(p.number());
        // The cloud is kept if both calls succeed, and freed otherwise. points[0] stands for all
        // 30 points, which lie one after another as 90 floats.
        if (cloud->create() == kSuccess &&
            cloud->addPoints(-10, -10, -10, 10, 10, 10, 30, points[0]) == kSuccess)
            p.keepPart(cloud.release());
    },
    [](Program& p) {
        // Both may be the same cloud, so merging one with itself is tried too.
        VoCloud *cloud = p.anyPart<VoCloud>(), *other = p.anyPart<VoCloud>();
        if (!cloud) return;
        switch (p.below(8)) {
            case 0:
                return void(cloud->setTranslation(p.number(), 0, 1));
            case 1:
                return void(cloud->setRotation(9 * p.number(), 0, 90));
            case 2:
                return void(cloud->setScale(1, p.number(), 2));
            case 3:
                return void(cloud->setVisibility(p.below(2)));
            case 4:
                return void(p.below(2) ? cloud->pick() : cloud->unpick());
            case 5: {
                // Null until subset fills it, so a subset that gives nothing passes null to
                // keepPart.
                VoCloud* rest = nullptr;
                cloud->subset(static_cast<VoCloud::Subset>(p.below(3)), &rest, -5, -5, -5, p.number(), 5, 5);
                return p.keepPart(rest);
            }
            case 6:
                return void(cloud->merge(other));
            default:
                cloud->deleteObject();
        }
    },

    // ---- Pictures
    [](Program& p) {
        // Four by four pixels of four bytes each, matching the size below.
        static const unsigned char pixels[4 * 4 * 4] = {};
        const double origin[] = {p.number(), 0, 0}, scale[] = {1, 2},
                     axes[][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        const int size[] = {4, 4};
        VoSidCanvasExt::create("sketch", origin, scale, axes[0], axes[1], axes[2], size, pixels);
        // The wrappers come from a walk over all canvases, so those from earlier steps are wrapped
        // and kept again. The next one is fetched first, because keepPart takes over each.
        for (VoCanvas* each = VoUniverse::firstCanvas(); each;) {
            VoCanvas* next = VoUniverse::nextCanvas(each);
            p.keepPart(each);
            each = next;
        }
    },
    [](Program& p) {
        VoCanvas* canvas = p.anyPart<VoCanvas>();
        if (!canvas) return;
        p.keepPart(canvas->plane());
        if (p.below(2)) canvas->pick(p.below(2));
        // The same name that new canvases get, so names clash on purpose of neither canvas being
        // special.
        if (p.below(3)) canvas->setName("sketch");
        if (p.below(3) == 0) canvas->deleteObject();
    },

    // ---- Points, planes and locators
    [](Program& p) { make<VoSpacePoint>(p, p.number(), p.number(), p.number()); },
    [](Program& p) {
        if (const auto curve = p.anyCurve()) make<VoCurvePoint>(p, curve.get(), p.number());
    },
    [](Program& p) {
        // The three picks may be one and the same point, which gives a plane no direction; make()
        // drops it if create refuses.
        const VoPoint *a = p.anyPart<VoPoint>(), *b = p.anyPart<VoPoint>(), *c = p.anyPart<VoPoint>();
        if (!a || !b || !c) return;
        p.below(2) ? make<VoConstructionPlane>(p, a, b, c) : make<VoDistanceLocator>(p, a, b, p.below(2));
    },
    [](Program& p) {
        if (const auto curve = p.anyCurve())
            make<VoRadialLocator>(p, const_cast<const VoCurve*>(curve.get()), 0.5);
    },
    [](Program& p) {
        const VoPoint *a = p.anyPart<VoPoint>(), *b = p.anyPart<VoPoint>();
        // With fewer than two points, or by chance, the step places an annotation, which needs
        // nothing but numbers.
        if (a && b && p.below(2)) return make<VoConstructionVector>(p, a, b);
        make<VoAnnotationLocator>(p, p.number(), p.number(), p.number(), "here", 1, 2, 3);
    },
    [](Program& p) {
        const auto curve = p.anyCurve(), other = p.anyCurve();
        const auto surface = p.anySurface();
        // Owns the wrapper of the surface's first curve, or null when there is no surface or
        // nothing drawn on it. It must outlive the make calls below.
        const std::unique_ptr<VoCurveOnSurface> drawn(surface ? surface->firstCurveOnSurface() : nullptr);
        if (!curve || !other || !surface) return;
        const VoCurve *from = curve.get(), *to = other.get();
        switch (p.below(4)) {
            case 0:
                return make<VoDeviationLocator>(p, from, to, 0.5);
            case 1:
                return make<VoMinmaxLocator>(p, from, to);
            case 2:
                return make<VoMinmaxLocator>(p, from, const_cast<const VoSurface*>(surface.get()));
            default:
                if (drawn)
                    make<VoDeviationLocator>(p, const_cast<const VoCurveOnSurface*>(drawn.get()), to, 0.5);
        }
    },
    [](Program& p) {
        // The cast gives both branches one type; without it the two unrelated pointers wouldn't
        // fit in one expression.
        VoObject* entity =
            p.below(2) ? static_cast<VoObject*>(p.anyPart<VoLocator>()) : p.anyPart<VoConstructionEntity>();
        if (!entity) return;
        // A cast to another kind gives null, so an entity that is neither a point nor a plane
        // stays where it is and can just be deleted.
        if (auto* point = entity->asSpacePointPtr()) point->setWorldPosition(p.number(), p.number(), 0);
        if (auto* plane = entity->asConstructionPlanePtr()) plane->setOrigin(p.number(), 0, 0);
        if (p.below(4) == 0) entity->deleteObject();
    },

    // ---- Referenced scenes
    [](Program& p) {
        // Four names are shared by all steps, so the same file gets imported several times.
        const std::string path = p.folder() + "/" + std::to_string(p.below(4)) + ".wire";
        // Written when absent, and again one time in eight, so a file can change while the scene
        // refers to it. The scene being stored may itself hold references to these files.
        if (!std::filesystem::exists(path) || p.below(8) == 0) VoUniverse::store(path.c_str());
        p.keepPart(VoUniverse::importReferenceFile(path.c_str()));
    },
    [](Program& p) {
        auto* file = p.anyPart<VoReferenceFile>();
        if (!file) return;
        // Opened before the switch, so whichever change is drawn falls within this step.
        const VoUndoStep step("placed");
        unsigned char red[] = {200, 0, 0, 255};
        switch (p.below(9)) {
            case 0:
                return void(file->setTranslation(p.number(), p.number(), 0));
            case 1:
                // The -1 mirrors the file in x.
                return void(file->setScale(-1, 1, 1 + p.below(2)));
            case 2:
                return void(file->setVisible(p.below(2)));
            case 3:
                return void(file->setColour(red));
            case 4:
                // May draw the file itself, or one that already has this file below it.
                return void(file->addChildReference(p.anyPart<VoReferenceFile>()));
            case 5:
                return p.keepPart(file->getOwner());
            case 6:
                return p.keepPart(file->getLayer(static_cast<int>(p.below(5))));
            case 7:
                return p.keepPart(file->firstObject());
            default:
                file->deleteObject();
        }
    },
    [](Program& p) {
        const VoUndoStep step("alternative");
        auto* set = p.anyPart<VoReferenceFileSet>();
        // Makes a new set when there is none yet, and in a third of the other cases. All get the
        // same name.
        if (!set || p.below(3) == 0) return p.keepPart(VoUniverse::createReferenceAlternative("other"));
        set->addReferenceFileToAlternative(p.anyPart<VoReferenceFile>());
        p.keepPart(set->firstReferenceFile());
        if (p.below(4) == 0) set->deleteObject();
    },
    [](Program& p) {
        auto* object = p.anyPart<VoReferenceObject>();
        const VoUndoStep step("shown");
        if (object) {
            // The triangles aren't looked at; making and freeing them is the test.
            const std::unique_ptr<VoTessellation> triangles(VoReferenceObjectExt::getTessellation(object));
            double matrix[4][4];
            // Expected of each object drawn, so it also tells when p hands out one whose file is
            // gone.
            EXPECT_EQ(object->getTransformationMatrix(matrix), kSuccess);
            if (p.below(4) == 0) object->deleteObject();
        }
        // Drawn apart from the object, so a layer can go even when there is no object, or right
        // after its object went.
        if (auto* layer = p.anyPart<VoReferenceLayer>(); layer && p.below(3) == 0) layer->deleteObject();
    },
};

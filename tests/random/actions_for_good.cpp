// What random programs do for good.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <list>
#include <string>

#include "base/os/files.h"
#include "program.h"
#include "vorel/VoAttributes.h"
#include "vorel/VoBoxPick.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoEvaluate.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshExt.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoModelTool.h"
#include "vorel/VoPersistentID.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoStlExt.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoSurfacePoint.h"
#include "vorel/VoSurfaceTessellator.h"
#include "vorel/VoTessellation.h"
#include "vorel/VoToolMetaData.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoTrimRegionExt.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

/// None while one goes, and no other has taken its place yet.
std::string currentStage() {
    const char* name = VoUniverse::currentStage();
    return name ? name : "";
}

}  // namespace

const std::vector<Program::Action> Program::finalActions = {
    // ---- Reading: wrappers of parts, to be used when their objects may be gone
    [](Program& p) { p.keepPart(p.anyCurve().release()); },
    [](Program& p) { p.keepPart(p.anySurface().release()); },
    [](Program& p) {
        if (const VoCurve* curve = p.anyPart(&VoObject::asCurvePtr)) {
            p.keepPart(curve->getCV(static_cast<int>(p.below(5))));
            p.keepPart(curve->firstAttribute());
        }
    },
    [](Program& p) {
        if (const VoSurface* surface = p.anyPart(&VoObject::asSurfacePtr)) {
            p.keepPart(surface->getCV(static_cast<int>(p.below(4)), static_cast<int>(p.below(4))));
            p.keepPart(surface->firstAttribute());
            p.keepPart(surface->firstTrimRegion());
        }
    },
    [](Program& p) {
        if (const VoTrimRegion* region = p.anyPart(&VoObject::asTrimRegionPtr)) {
            p.keepPart(region->firstBoundary());
            p.keepPart(region->nextRegion());
        }
        if (const VoTrimBoundary* boundary = p.anyPart(&VoObject::asTrimBoundaryPtr))
            p.keepPart(boundary->firstCurve());
    },
    [](Program& p) {
        if (const auto* node = p.any(&VoObject::asPolysetNodePtr))
            if (const std::unique_ptr<VoPolyset> polyset{node->polyset()}) {
                p.keepPart(polyset->vertex(static_cast<int>(p.below(8))));
                p.keepPart(polyset->polygon(static_cast<int>(p.below(8))));
            }
        if (const auto* node = p.any(&VoObject::asMeshNodePtr)) p.keepPart(node->mesh());
    },

    // ---- Sets, picks and notes
    [](Program& p) {
        auto set = std::make_unique<VoSet>();
        if (set->create(p.below(2)) == kSuccess) p.keepPart(set.release());
    },
    [](Program& p) {
        VoSet* set = p.anyPart(&VoObject::asSetPtr);
        VoDagNode* node = p.anyNode();
        if (!set || !node) return;
        p.below(4) ? node->addToSet(set) : node->removeFromSet(set);
        p.keepPart(set->firstMember());
        p.keepPart(node->isSetMember(set));
        if (!p.below(8)) set->deleteObject();
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) p.below(3) ? node->pick() : node->unpick();
    },
    [](Program& p) {
        VoDagNode* node = p.anyNode();
        if (!node) return;
        p.keepPart(node->createToolMetaData("random"));
        const std::unique_ptr<VoToolMetaData> notes(node->getToolMetaData("random"));
        if (notes) notes->add(node->name(), "here");
    },

    // ---- Trims and shells
    [](Program& p) {
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        if (!surface) return;
        std::vector<double> u(std::max(surface->uNumberOfKnots(), 1)),
            v(std::max(surface->vNumberOfKnots(), 1));
        surface->uKnotVector(u.data()), surface->vKnotVector(v.data());
        const auto along = [](const std::vector<double>& knots, double share) {
            return std::lerp(knots.front(), knots.back(), share);
        };
        const double u0 = 0.1 * p.below(5), v0 = 0.1 * p.below(5), u1 = u0 + 0.5, v1 = v0 + 0.2 * p.below(3);
        const double corners[][4] = {{along(u, u0), along(v, v0), 0, 1},
                                     {along(u, u1), along(v, v0), 0, 1},
                                     {along(u, u1), along(v, v1), 0, 1},
                                     {along(u, u0), along(v, v1), 0, 1},
                                     {along(u, u0), along(v, v0), 0, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        VoCurveOnSurface outline;
        if (outline.create(1, kOpen, 5, knots, 5, corners) != kSuccess) return;
        const VoCurveOnSurface* outlines[] = {&outline};
        VoSurfaceExt::trim3D(surface.get(), 1, outlines, 1e-3);
        outline.deleteObject();
    },
    [](Program& p) {
        VoShell shell;
        if (shell.create(p.anyPart(&VoObject::asTrimRegionPtr), p.below(2)) == kSuccess) {
            p.keep(shell.shellNode());
            p.keepPart(shell.firstTrimRegion());
        }
    },
    [](Program& p) {
        const auto* node = p.any(&VoObject::asShellNodePtr);
        const std::unique_ptr<VoShell> shell(node ? node->shell() : nullptr);
        if (!shell) return;
        shell->addToShell(p.anyPart(&VoObject::asTrimRegionPtr));
        p.keep(shell->unstitchShell());
    },

    [](Program& p) {
        auto point = std::make_unique<VoSurfacePoint>();
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        if (surface && point->create(surface.get(), p.number(), p.number()) == kSuccess)
            p.keepPart(point.release());
    },
    [](Program& p) {
        VoObject* part = p.anyPart(&VoObject::asPointPtr);
        VoSurfacePoint* point = part ? part->asSurfacePointPtr() : nullptr;
        if (!point) return;
        double x, y, z;
        if (point->normal(x, y, z) == kSuccess) {
            EXPECT_NEAR(x * x + y * y + z * z, 1, 1e-9);
        }
        point->meanRadius(x);
        point->uArcLength(x);
        if (const std::unique_ptr<VoSurfaceNode> node{point->attachedTo()})
            node->setSurfaceOrientation(p.below(2));
        p.below(3) ? point->setParameter(p.number(), p.number()) : point->deleteObject();
    },

    // ---- What programs keep on objects. The bytes stay theirs, so they are there for good.
    [](Program& p) {
        static const char bytes[] = "a program's own";
        const int type = 5 + static_cast<int>(p.below(5));
        const long size = static_cast<long>(p.below(sizeof bytes));
        if (VoDagNode* node = p.anyNode()) {
            node->setBlindData(type, size, bytes);
            node->setComment(size, bytes);
            node->setPersistentID(VoPersistentID(1, 2, 3, type), 2);
            VoPersistentID* id = nullptr;
            node->persistentID(id, 1);
            delete id;
        }
        VoUniverse::setBlindData(type, size, bytes);
        if (const VoTrimRegion* region = p.anyPart(&VoObject::asTrimRegionPtr))
            VoTrimRegionExt::setBlindData(region, type, size, bytes);
        if (VoCurveCV* vertex = p.anyPart(&VoObject::asCurveCVPtr)) vertex->setBlindData(type, size, bytes);
        if (VoSurfaceCV* vertex = p.anyPart(&VoObject::asSurfaceCVPtr))
            vertex->setBlindData(type, size, bytes);
        if (VoPolygon* polygon = p.anyPart(&VoObject::asPolygonPtr)) polygon->setBlindData(type, size, bytes);
    },
    [](Program& p) {
        VoSettable* members[] = {p.anyPart(&VoObject::asCurveCVPtr), p.anyPart(&VoObject::asSurfaceCVPtr),
                                 p.anyPart(&VoObject::asPolysetVertexPtr)};
        VoSettable* member = members[p.below(std::size(members))];
        VoSet* set = p.anyPart(&VoObject::asSetPtr);
        if (!member || !set) return;
        p.below(4) ? member->addToSet(set) : member->removeFromAllSets();
        set->setExclusive(p.below(2));
    },
    [](Program& p) {
        VoPickable* parts[] = {p.anyPart(&VoObject::asCurveCVPtr), p.anyPart(&VoObject::asSurfaceCVPtr),
                               p.anyPart(&VoObject::asPolysetVertexPtr), p.anyPart(&VoObject::asPointPtr),
                               p.anyPart(&VoObject::asCurveOnSurfacePtr)};
        VoPickable* part = parts[p.below(std::size(parts))];
        if (part) p.below(4) ? part->pick() : part->unpick();
    },
    [](Program& p) {
        VoDagNode* node = p.anyNode();
        if (!node) return;
        node->doUpdates(false);
        VoUniverse::doUpdates(p.below(2));
        for (size_t i = p.below(3); i; --i) p.edit();
        node->setTranslation(p.number(), 0, 0);
        VoUniverse::doUpdates(true);
        if (VoIsValid(node)) node->doUpdates(true);
    },

    // ---- Curves of trims
    [](Program& p) {
        const VoTrimBoundary* boundary = p.anyPart(&VoObject::asTrimBoundaryPtr);
        const std::unique_ptr<VoTrimCurve> edge(boundary ? boundary->firstCurve() : nullptr);
        if (!edge) return;
        const std::unique_ptr<VoCurve> copy(p.below(2) ? edge->worldSpace3DCopy(0.01)
                                                       : edge->unaffected3DCopy(0.01));
        if (copy) p.keep(copy->curveNode());
        if (!p.below(4)) edge->periodicToNonPeriodic();
        p.keepPart(edge->getTwinCurve());
    },
    [](Program& p) {
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        std::unique_ptr<VoCurveOnSurface> curve(surface ? surface->firstCurveOnSurface() : nullptr);
        if (!curve) return;
        const double point[] = {p.number(), p.number(), 0, 1};
        switch (p.below(6)) {
            case 0:
                curve->setControlPoint(static_cast<int>(p.below(4)), point);
                break;
            case 1:
                curve->setKnotValue(static_cast<int>(p.below(4)), p.number());
                break;
            case 2:
                curve->insert(p.number());
                break;
            case 3:
                curve->reverse();
                break;
            case 4:
                curve->setVisible(p.below(2));
                break;
            case 5: {
                int count = 0;
                VoCurve** curves = nullptr;
                curve->worldSpace3DCopies(count, curves);
                for (int i = 0; i < count; ++i) {
                    p.keep(curves[i]->curveNode());
                    delete curves[i];
                }
                delete[] curves;
                break;
            }
        }
        p.keepPart(curve.release());
    },
    [](Program& p) {
        const VoDagNode* node = p.anyNode();
        VoSurfaceTessellator tessellator;
        tessellator.params().setTolerance(0.5);
        if (!node || tessellator.add(node) != kSuccess || tessellator.tessellate() != kSuccess) return;
        const VoTessellation* triangles = tessellator.getTessellation(node);
        for (int i = 0; triangles && i < triangles->getNumTriangles(); ++i)
            for (const int vertex : triangles->getTriangles()[i].vertices)
                ASSERT_TRUE(vertex >= 0 && vertex < triangles->getNumVertices());
    },
    [](Program& p) {
        std::list<VoDagNode*> nodes;
        if (VoDagNode* node = p.anyNode()) nodes.push_back(node);
        VoMeshExt::createMeshFromNurbs(nodes, 0, 0.5, nullptr, false, true);
        if (!p.below(8)) VoMeshExt::optimizeForDraw();
    },

    [](Program& p) {
        VoDagNode *one = p.anyNode(), *other = p.anyNode();
        VoToolMeshMerge tool(p.below(2));
        if (!one || tool.addNode(one) != kSuccess || tool.addNode(other) != kSuccess) return;
        p.edit();  // which may take away what the tool was given
        if (tool.execute() == kSuccess) p.keep(tool.getMesh()->copyWrapper()->asDagNodePtr());
    },
    [](Program& p) {
        // Hits name what they were found on, also when it has gone since.
        const double low[] = {-10, -10, -10}, high[] = {p.number(), 10, 10};
        VoBoxPick pick(low, high);
        for (int i = 0; i < 3; ++i) pick.add(p.anyNode());
        p.edit();
        for (auto hit = pick.iterator(); hit; ++hit) hit.getHit();
    },
    [](Program& p) {
        VoEvaluate check;
        check.wantG0Check(true, 0.1), check.wantG1Check(true, 1);
        EXPECT_EQ(check.runEvaluation(), 0);
        if (p.below(2)) check.displayResults();
    },

    // ---- Polygons and meshes
    [](Program& p) {
        const auto* node = p.any(&VoObject::asPolysetNodePtr);
        const std::unique_ptr<VoPolyset> polyset(node ? node->polyset() : nullptr);
        if (!polyset) return;
        const int vertex = polyset->newVertex(p.number(), p.number(), p.number());
        if (const std::unique_ptr<VoPolygon> polygon{polyset->polygon(static_cast<int>(p.below(3)))}) {
            polygon->addVertex(vertex);
            polygon->addVertex(static_cast<int>(p.below(9)));
        }
        switch (p.below(6)) {
            case 0:
                polyset->deleteVertex(static_cast<int>(p.below(9)));
                break;
            case 1:
                polyset->deletePolygon(static_cast<int>(p.below(3)));
                break;
            case 2:
                polyset->mergeVertices(0, 3, 3, 3);
                break;
            case 3:
                polyset->splitVertices();
                break;
            case 4:
                polyset->calcNormals();
                break;
            case 5:
                polyset->deleteGeometry();
                break;
        }
    },
    [](Program& p) {
        const auto* node = p.any(&VoObject::asMeshNodePtr);
        const std::unique_ptr<VoMesh> mesh(node ? node->mesh() : nullptr);
        if (!mesh) return;
        p.below(2) ? mesh->compact() : mesh->mergeVertices(0.05f);
        if (p.below(2)) p.keep(node->copyAsPolyset());
    },

    // ---- Layers, stages and files
    [](Program& p) {
        VoLayer layer;
        p.below(2) ? layer.create("glass") : layer.createFolder("interior");
        const std::unique_ptr<VoLayer> other(VoUniverse::layerByNumber(static_cast<int>(p.below(9))));
        if (!other) return;
        switch (p.below(5)) {
            case 0:
                other->assignChild(layer.number());
                break;
            case 1:
                other->assignParent(layer.number());
                break;
            case 2:
                other->assignSiblingOnLeft(layer.number());
                break;
            case 3:
                other->deleteObject();
                break;
            case 4:
                VoUniverse::setCreationLayer(other.get());
                break;
        }
    },
    [](Program& p) {
        const std::unique_ptr<VoLayer> layer(VoUniverse::layerByNumber(static_cast<int>(p.below(9))));
        if (!layer) return;
        layer->setSymmetric(p.below(2));
        layer->setSymmetricOrigin(p.number(), 0, 0);
        layer->setInvisible(p.below(2));
    },
    [](Program& p) {
        const std::string home = currentStage();
        const char* name = nullptr;
        VoUniverse::createNewStage("other", name);
        for (size_t i = p.below(8); i; --i) p.below(2) ? p.edit() : p.lookForGood();
        const std::string other = currentStage();
        VoUniverse::setCurrentStage(home.c_str());
        p.below(2) ? VoUniverse::mergeStage(other.c_str()) : VoUniverse::deleteStage(other.c_str());
    },
    [](Program& p) {
        const std::string path = qxOS::CreateTemporaryFileName();
        const VoStatusCode stored = p.below(3)
                                        ? VoUniverse::store(path.c_str(), p.below(2) ? p.anyNode() : nullptr)
                                        : VoUniverse::storeActive(path.c_str());
        if (stored == kSuccess && p.below(2)) {
            EXPECT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
        }
        std::filesystem::remove(path);
    },
    [](Program&) {
        const std::string path = qxOS::CreateTemporaryFileName();
        const VoStatusCode stored = VoUniverse::store(path.c_str(), nullptr, false, false, kIgesFile);
        EXPECT_EQ(stored == kSuccess, std::filesystem::exists(path + ".igs"));
        std::filesystem::remove(path);
        std::filesystem::remove(path + ".igs");
    },
    [](Program& p) {
        const std::string path = qxOS::CreateTemporaryFileName();
        p.below(2) ? VoUniverse::writeSDL(path.c_str(), p.below(2))
                   : VoStlExt::store(path.c_str(), p.below(2) ? p.anyNode() : nullptr, 0.5, p.below(2));
        std::filesystem::remove(path);
    },
    [](Program&) { VoUniverse::deleteAll(); },
    [](Program& p) {
        if (VoCurve* curve = p.anyPart(&VoObject::asCurvePtr)) curve->deleteObject();
    },
    [](Program& p) {
        if (VoSurface* surface = p.anyPart(&VoObject::asSurfacePtr)) surface->deleteObject();
    },
};

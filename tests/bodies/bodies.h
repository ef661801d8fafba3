// Subdivision bodies in a scene, and whether their surfaces are as they should be.
#pragma once
#include <gmock/gmock.h>

#include "../modelling/cages.h"
#include "../scene/scene.h"
#include "bodies/limit_surface.h"
#include "bodies/subdiv.h"
#include "events/events.h"
#include "modelling/limit_surface.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace qxDMD;
using namespace scene_test;
using cages::allFaces;

// Tests build bodies with make, change their cages with editCage, and then call check, which
// computes the limit surfaces anew and compares them with those in the scene.
class Bodies : public Scene {
 protected:
    // Gives null where createSubdiv refuses the cage, as it does an empty one; nothing is inserted
    // then.
    Subdiv* make(const Subdiv::Cage& cage) {
        Subdiv* body = nullptr;
        edit([&] {
            body = createSubdiv(cage);
            if (body) DAG_insert_beside(VO_getWorld(), body->dagNode());
        });
        return body;
    }
    static void editCage(Subdiv* body, const std::function<void(Subdiv::Cage&)>& change) {
        edit([&] {
            Subdiv::Cage cage = body->getControlCage();
            change(cage);
            body->setControlCage(cage);
            // Sent inside the same edit, so that the surfaces follow the cage within one step of
            // undo.
            MSG_send_update();
        });
    }
    /// All surfaces are those of the cage, to the last bit.
    static void check(const Subdiv* body) {
        const auto& cage = body->getControlCage();
        const auto faces = allFaces(cage);
        const auto surfaces = qxDGA::limitSurfaces(cage, faces);
        // The wanted surfaces lie in one flat list in the order of the faces, so this runs on from
        // face to face.
        auto surface = surfaces.begin();
        size_t nodes = 0;
        for (const int32_t f : faces) {
            const SubdivFace* face = body->getFace(f);
            ASSERT_NE(face, nullptr) << f;
            ASSERT_EQ(int(face->patches.size()), qxDGA::limitSurfaceCount(cage, f));
            ASSERT_EQ(DAG_get_parent(face->node), body->dagNode());
            ASSERT_FALSE(DAG_is_deleted(face->node));
            ++nodes;
            for (const Dag_node* patch : face->patches) {
                ASSERT_EQ(SubdivFace::get(patch), face);
                const zq_surface& shown = *DAG_get_zq_surface(patch);
                const auto& wanted = *surface++;
                ASSERT_EQ(shown.u.knots, wanted.knotsu);
                ASSERT_EQ(shown.v.knots, wanted.knotsv);
                // Shown points have four numbers, wanted ones three: i = 6 is compared with number
                // 1 * 3 + 2 = 5, and i = 7 is a weight, which must be 1.
                for (size_t i = 0; i < shown.cvs.size(); ++i)
                    ASSERT_EQ(shown.cvs[i], i % 4 == 3 ? 1 : wanted.cvs[i / 4 * 3 + i % 4]) << "face " << f;
            }
        }
        // A face counts once, however many surfaces it has, so a leftover or foreign child fails
        // here.
        size_t children = 0;
        for (Dag_node* child = DAG_get_first_child(body->dagNode()); child; child = child->next) ++children;
        EXPECT_EQ(children, nodes);
    }
};

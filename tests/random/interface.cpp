// Whatever programs do with the interface, in whatever order: the scene stays whole, undo brings back what was there, and
// nothing is lost. VOREL_RANDOM_SECONDS makes it run longer, VOREL_RANDOM_SEED repeats a run.
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "../scene/scene.h"
#include "api/core/friend.h"
#include "base/files.h"
#include "base/memory.h"
#include "nurbs/records.h"
#include "scene/node.h"
#include "universe/universe.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

const char* settingOr(const char* name, const char* otherwise) {
    const char* set = std::getenv(name);
    return set ? set : otherwise;
}

/// Geometry counts for the dump by every number of it.
[[maybe_unused]] const bool dumpsGeometry = [] {
    scene_test::addContentsToDump([](std::ostream& out, const Dag_node* node) {
        const Spline_surface* record = DAG_get_spline_surface(node);
        if (!record || !record->geometry) return;
        const auto write = [&](const std::vector<double>& numbers) {
            for (const double number : numbers) out << ' ' << number;
        };
        if (record->geometry->kind == ZqKind::Spline) write(DAG_ss_get_zq_spline(record)->cvs);
        if (record->geometry->kind == ZqKind::Surface) write(DAG_ss_get_zq_surface(record)->cvs);
    });
    return true;
}();

class Program {
 public:
    explicit Program(unsigned seed) : m_random(seed) {}

    void act() { m_actions[below(std::size(m_actions))](*this); }

    /// Wrappers stand for what the scene holds, or for nothing.
    void check() {
        std::erase_if(m_nodes, [](const auto& node) { return !VoIsValid(node.get()); });
        scene_test::checkScene();
        for (const auto& node : m_nodes) {
            double matrix[4][4];
            ASSERT_EQ(node->globalTransformationMatrix(matrix), kSuccess);
            for (const auto& row : matrix)
                for (const double value : row) ASSERT_TRUE(std::isfinite(value));
        }
    }
    void forgetAll() { m_nodes.clear(); }

 private:
    using Action = void (*)(Program&);
    static const std::vector<Action> m_actions;

    size_t below(size_t count) { return m_random() % count; }
    double number() { return static_cast<double>(below(2000)) / 100 - 10; }
    std::array<double, 3> point() { return {number(), number(), number()}; }
    void keep(VoDagNode* node) {
        if (node) m_nodes.emplace_back(node);
    }
    /// Null where there is none of that class.
    template <class Node>
    Node* any(Node* (VoObject::*cast)()) {
        for (int attempt = 0; attempt < 4 && !m_nodes.empty(); ++attempt) {
            const auto& node = m_nodes[below(m_nodes.size())];
            if (VoIsValid(node.get()))
                if (Node* found = (node.get()->*cast)()) return found;
        }
        return nullptr;
    }
    /// Null also for a curve that moved into a group when its node was instanced.
    std::unique_ptr<VoCurve> anyCurve() {
        const auto* node = any(&VoObject::asCurveNodePtr);
        return std::unique_ptr<VoCurve>(node ? node->curve() : nullptr);
    }
    VoDagNode* anyNode() { return any(&VoObject::asDagNodePtr); }

    void showCurve(VoCurve& curve) {
        auto node = std::make_unique<VoCurveNode>();
        if (node->create(&curve) == kSuccess)
            keep(node.release());
        else
            curve.deleteObject();
    }
    void showSurface(VoSurface& surface) {
        auto node = std::make_unique<VoSurfaceNode>();
        if (node->create(&surface) == kSuccess)
            keep(node.release());
        else
            surface.deleteObject();
    }

    std::mt19937 m_random;
    std::vector<std::unique_ptr<VoDagNode>> m_nodes;
};

const std::vector<Program::Action> Program::m_actions = {
    // ---- Making
    [](Program& p) {
        auto group = std::make_unique<VoGroupNode>();
        if (group->create() == kSuccess) p.keep(group.release());
    },
    [](Program& p) {
        VoCurve curve;
        if (curve.createLine(p.point().data(), p.point().data()) == kSuccess) p.showCurve(curve);
    },
    [](Program& p) {
        VoCurve curve;
        if (curve.createArc(p.point().data(), p.point().data(), p.point().data(), p.below(2)) == kSuccess)
            p.showCurve(curve);
    },
    [](Program& p) {
        const int degree = 1 + static_cast<int>(p.below(5)), spans = 1 + static_cast<int>(p.below(6));
        std::vector<double> knots(spans + 1);
        for (int i = 0; i <= spans; ++i) knots[i] = i + (i % 2) * 0.3;
        std::vector<std::array<double, 4>> points(spans + degree);
        for (auto& row : points) row = {p.number(), p.number(), p.number(), 1};
        VoCurve curve;
        if (curve.create(degree, kOpen, spans + 1, knots.data(), spans + degree,
                         reinterpret_cast<double(*)[4]>(points.data())) == kSuccess)
            p.showCurve(curve);
    },
    [](Program& p) {
        VoSurface surface;
        const double radius = 0.5 + std::abs(p.number());
        const VoStatusCode made = p.below(2)
                                      ? surface.createSphere(p.point().data(), radius)
                                      : surface.createCylinder(p.point().data(), p.point().data(), radius);
        if (made == kSuccess) p.showSurface(surface);
    },
    [](Program& p) {
        if (const std::unique_ptr<VoCurve> profile = p.anyCurve()) {
            VoSurface surface;
            const VoStatusCode made =
                p.below(2)
                    ? surface.createLinearExtrusionSurface(p.point().data(), 1 + p.number(), profile.get())
                    : surface.createRevolvedSurface(p.point().data(), p.point().data(), profile.get());
            if (made == kSuccess) p.showSurface(surface);
        }
    },
    [](Program& p) {
        VoPolyset polyset;
        polyset.create(3 + static_cast<int>(p.below(5)), 2);
        p.keep(polyset.polysetNode());
    },
    [](Program& p) {
        VoDagNode* made = nullptr;
        if (const VoDagNode* node = p.any(&VoObject::asSurfaceNodePtr))
            VoTesselate::chordHeightDeviationFast(made, node, 1);
        p.keep(made);
    },

    // ---- Changing
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setTranslation(p.number(), p.number(), p.number());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setRotation(9 * p.number(), 9 * p.number(), 9 * p.number());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setScale(p.below(3) - 1.5, 1 + p.below(2), 0.5);
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setRotatePivot(p.number(), p.number(), p.number());
    },
    [](Program& p) {
        static constexpr const char* names[] = {"door", "door#7", "", "a b", "roof", "door#2147483647"};
        if (VoDagNode* node = p.anyNode()) node->setName(names[p.below(std::size(names))]);
    },
    [](Program& p) {
        VoLayer layer;
        const std::unique_ptr<VoLayer> standing(p.below(4) ? VoUniverse::layerByNumber(1 + p.below(5))
                                                           : nullptr);
        if (!standing) layer.create("trim");
        if (VoDagNode* node = p.anyNode()) node->setLayer(standing ? standing.get() : &layer);
    },
    [](Program& p) {
        if (auto* group = p.any(&VoObject::asGroupNodePtr)) group->addChildNode(p.anyNode());
    },
    [](Program& p) {
        VoDagNode::VoCopyOptions options;
        options.setInstanceCopy(p.below(2));
        options.setNumCopies(1 + p.below(2));
        options.setTranslation(p.number(), 0, 0);
        if (VoDagNode* node = p.anyNode()) p.keep(node->copyObject(&options));
    },
    [](Program& p) {
        if (const std::unique_ptr<VoCurve> curve = p.anyCurve()) {
            std::vector<std::array<double, 4>> points(std::max(curve->numberOfCVsInclMultiples(), 0));
            for (auto& row : points) row = {p.number(), p.number(), p.number(), 1};
            curve->setCVsUnaffectedPositionInclMultiples(reinterpret_cast<const double(*)[4]>(points.data()));
        }
    },
    [](Program& p) {
        if (const std::unique_ptr<VoCurve> curve = p.anyCurve()) curve->reverseCurve();
    },
    [](Program& p) {
        if (auto* node = p.any(&VoObject::asPolysetNodePtr)) p.keep(node->convertToMesh());
    },
    [](Program& p) {
        if (VoDagNode* node = p.below(3) ? nullptr : p.anyNode()) node->deleteObject();
    },
};

class Random : public testing::Test {
 protected:
    Random() {
        VoUniverse::initialize();
        const char* name = nullptr;
        VoUniverse::createNewStage("random", name);
    }
    ~Random() override {
        VoUndo::clear();
        VoUniverse::deleteStage(nullptr);
        std::filesystem::remove(path);
    }
    const std::string path = qxOS::CreateTemporaryFileName();
};

TEST_F(Random, ProgramsLeaveTheSceneWhole) {
    const auto seed = static_cast<unsigned>(std::atoi(settingOr("VOREL_RANDOM_SEED", "1")));
    const std::chrono::duration<double> time(std::atof(settingOr("VOREL_RANDOM_SECONDS", "5")));
    const auto end = std::chrono::steady_clock::now() + time;
    size_t blocksAfterFirst = 0;
    for (unsigned round = 0; std::chrono::steady_clock::now() < end && !HasFailure(); ++round) {
        SCOPED_TRACE("VOREL_RANDOM_SEED=" + std::to_string(seed + round));
        Program program(seed + round);
        std::vector<std::string> states{scene_test::dumpScene()};
        for (int step = 0; step < 30 && !HasFailure(); ++step) {
            SCOPED_TRACE("step " + std::to_string(step));
            {
                const VoUndoStep group("random");
                for (int i = 0; i < 5; ++i) program.act();
            }
            program.check();
            states.push_back(scene_test::dumpScene());

            // Some steps back, and forward again. A step that changed nothing may have left a trace in the history or not.
            size_t at = states.size() - 1;
            for (int back = 0; back < 3 && VoUndo::undo(); ++back) {
                const std::string now = scene_test::dumpScene();
                if (now == states[at]) continue;
                const std::string before = states[at];
                while (at > 0 && states[at] == before) --at;
                ASSERT_EQ(now, states[at]) << "undo";
            }
            while (VoUndo::redo()) {
            }
            ASSERT_EQ(scene_test::dumpScene(), states.back()) << "redo";
        }
        ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
        VoUndo::clear();
        program.forgetAll();
        VoUniverse::deleteAll();
        ASSERT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
        scene_test::checkScene();
        VoUniverse::deleteAll();
        VoUndo::clear();
        if (round == 0) blocksAfterFirst = qx::liveMemory().blocks;
        EXPECT_LT(qx::liveMemory().blocks, blocksAfterFirst + 50) << "something was not freed";
    }
}

}  // namespace

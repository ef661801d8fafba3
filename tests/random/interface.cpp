// Whatever programs do with the interface, in whatever order: the scene stays whole, undo brings back what was there, and
// nothing is lost. VOREL_RANDOM_SECONDS makes each test run longer, VOREL_RANDOM_SEED repeats a run, and VOREL_RANDOM_TRACE tells
// which actions it takes and checks the scene after each.
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <sstream>

#include "../scene/scene.h"
#include "base/os/files.h"
#include "base/os/memory.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "program.h"
#include "scene/node.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoMessage.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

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

unsigned currentSeed = 0;
int currentStep = 0;

/// Crashes tell what to repeat as well.
void printPlace() {
    std::fprintf(stderr, "VOREL_RANDOM_SEED=%u, step %d\n", currentSeed, currentStep);
}
[[maybe_unused]] const bool tellsOfCrashes = [] {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_set_death_callback(printPlace);
#else
    for (const int crash : {SIGSEGV, SIGABRT, SIGFPE})
        std::signal(crash, [](int signal) {
            printPlace();
            std::signal(signal, SIG_DFL);
            std::raise(signal);
        });
#endif
    return true;
}();

constexpr VoMessageType kNodeMessages[] = {kDagDeletedMessage,
                                           kDagModifiedMessage,
                                           kDagGeometryModifiedMessage,
                                           kDagGeometryReplacedMessage,
                                           kDagVisibleMessage,
                                           kDagDisplayModifiedMessage,
                                           kDagInsertedMessage,
                                           kDagNameModifiedMessage,
                                           kDagPrunedMessage,
                                           kDagUndeletedMessage,
                                           kDagBeforeGeometryReplacedMessage};

Program* editor = nullptr;  ///< whose handlers edit the model now and then

/// Programs change things in the middle of a change: the node that they are told of, its group, or anything else.
void editNowAndThen(int message, VoDagNode* node) {
    static bool isEditing = false;
    if (!editor || isEditing || VoUndo::isRunning() || editor->below(10)) return;
    isEditing = true;
    const bool deletes = node && !editor->below(4);
    if (std::getenv("VOREL_RANDOM_TRACE"))
        std::fprintf(stderr, "message %d of %s: %s", message, node ? node->name() : "all",
                     deletes ? "delete\n" : "");
    deletes ? void(node->deleteObject()) : editor->edit();
    isEditing = false;
}

/// Programs look at what they are told of, in the middle of a change.
void lookAt(int message, VoDagNode* node) {
    editNowAndThen(message, node);
    double matrix[4][4], box[6];
    node->name();
    node->globalTransformationMatrix(matrix);
    VoDagNodeExt::getBoundingBox(node, box);
    const std::unique_ptr<VoDagNode> group(node->parentNode()), next(node->nextNode());
    if (const VoCurveNode* shown = node->asCurveNodePtr())
        if (const std::unique_ptr<VoCurve> curve{shown->curve()}) curve->length(matrix[0][0], true, 0.1);
}

/// Of all other messages they read no more than the number.
int hear(int message) {
    editNowAndThen(message, nullptr);
    return 0;
}

void listen(VoStatusCode (*change)(int type, void* function)) {
    for (int type = kDagDeletedMessage; type < kFirstUserMessage; ++type) {
        const bool isOfNode = std::ranges::count(kNodeMessages, type);
        change(type, isOfNode ? reinterpret_cast<void*>(lookAt) : reinterpret_cast<void*>(hear));
    }
}

/// What tables that are worked out once, and buffers of threads, may take in the end.
constexpr size_t kMostKept = 20 << 20;

/// Of all blocks, also those that qx::liveMemory doesn't know. 0 under the sanitizers.
size_t heapInUse() {
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

class Random : public testing::Test {
 protected:
    Random() {
        VoUniverse::initialize();
        listen(VoMessage::addMessageHandler);
        startAnew();
    }
    ~Random() override {
        editor = nullptr;
        listen(VoMessage::removeMessageHandler);
        VoUndo::clear();
        VoUniverse::deleteStage(nullptr);
        std::filesystem::remove(path);
    }

    /// A new program for each round, as long as there is time. After the first round no memory may stay behind.
    void repeat(const std::function<void(Program&)>& round) {
        const auto seed = static_cast<unsigned>(std::atoi(settingOr("VOREL_RANDOM_SEED", "1")));
        const std::chrono::duration<double> time(std::atof(settingOr("VOREL_RANDOM_SECONDS", "5")));
        const auto end = std::chrono::steady_clock::now() + time;
        long blocksAfterFirst = 0;
        size_t heapAfterFirst = 0;
        currentSeed = seed;
        do {
            SCOPED_TRACE("VOREL_RANDOM_SEED=" + std::to_string(currentSeed));
            Program program(currentSeed);
            round(program);
            editor = nullptr;
            VoUndo::clear();
            program.forgetAll();
            startAnew();
            VoUndo::clear();
            const long blocks = qx::liveMemory().blocks;
            const size_t heap = heapInUse();
            if (currentSeed == seed) blocksAfterFirst = blocks, heapAfterFirst = heap;
            EXPECT_LT(blocks, blocksAfterFirst + 50) << "something was not freed";
            EXPECT_LT(heap, heapAfterFirst + kMostKept) << "the heap grows from program to program";
            ++currentSeed;
        } while (std::chrono::steady_clock::now() < end && !HasFailure());
    }

    const std::string path = qxOS::CreateTemporaryFileName();

 private:
    /// The next seed has to find what it finds when it is repeated: also layers, actions and stages are those of a new program.
    static void startAnew() {
        const char* name = nullptr;
        VoUniverse::deleteAllStages();
        VoUniverse::createNewStage("random", name);
    }
};

/// Where two dumps of the scene part, or nothing. What commands make may come out anew, and differ by rounding.
std::string difference(const std::string& now, const std::string& then) {
    if (now == then) return {};
    std::istringstream a(now), b(then);
    for (std::string x, y, before;; before = x) {
        const bool hasA = bool(a >> x), hasB = bool(b >> y);
        if (!hasA && !hasB) return {};
        char *endX = nullptr, *endY = nullptr;
        const double numberX = std::strtod(x.c_str(), &endX), numberY = std::strtod(y.c_str(), &endY);
        const bool areNumbers = hasA && hasB && !*endX && !*endY;
        const bool isSame =
            x == y || (areNumbers && std::abs(numberX - numberY) <= 1e-9 * std::max(1., std::abs(numberY)));
        if (hasA != hasB || !isSame)
            return before + ": " + x + " instead of " + y + "\n" + now + "\ninstead of\n" + then;
    }
}

/// With handlers that only look, and with some that edit.
class RandomSteps : public Random, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Handlers, RandomSteps, testing::Bool());

TEST_P(RandomSteps, AreTakenBackAndMadeAgain) {
    repeat([&](Program& program) {
        if (GetParam()) editor = &program;
        std::vector<std::string> states{scene_test::dumpScene()};
        for (currentStep = 0; currentStep < 30 && !HasFailure(); ++currentStep) {
            SCOPED_TRACE("step " + std::to_string(currentStep));
            {
                const VoUndoStep group("random");
                for (int i = 0; i < 5; ++i) program.edit();
            }
            // What handlers did in answer would be for good.
            Program* const editing = std::exchange(editor, nullptr);
            MSG_send_update();  // for what handlers have changed behind the last cycle: undo and redo end with one, too
            program.check();
            states.push_back(scene_test::dumpScene());

            // Some steps back, and forward again. A step that changed nothing may have left a trace in the history or not.
            size_t at = states.size() - 1;
            for (int back = 0; back < 3 && VoUndo::undo(); ++back) {
                const std::string now = scene_test::dumpScene();
                if (difference(now, states[at]).empty()) continue;
                const std::string before = states[at];
                while (at > 0 && difference(states[at], before).empty()) --at;
                ASSERT_EQ(difference(now, states[at]), "") << "undo of step " << at;
            }
            while (VoUndo::redo()) {
            }
            ASSERT_EQ(difference(scene_test::dumpScene(), states.back()), "") << "redo";
            editor = editing;
        }
        // All the way back, and forward again.
        Program* const editing = std::exchange(editor, nullptr);
        std::vector<std::string> back{scene_test::dumpScene()};
        while (VoUndo::undo()) back.push_back(scene_test::dumpScene());
        ASSERT_EQ(difference(scene_test::dumpScene(), states.front()), "") << "undo of everything";
        while (back.pop_back(), VoUndo::redo())
            ASSERT_EQ(difference(scene_test::dumpScene(), back.back()), "")
                << "redo of everything, " << back.size() - 1 << " steps before its end";
        editor = editing;
        ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
        VoUndo::clear();
        program.forgetAll();
        VoUniverse::deleteAll();
        ASSERT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
        scene_test::checkScene();
    });
}

TEST_P(RandomSteps, MayHaveChangesForGoodBetweenThem) {
    repeat([&](Program& program) {
        if (GetParam()) editor = &program;
        for (currentStep = 0; currentStep < 60 && !HasFailure(); ++currentStep) {
            SCOPED_TRACE("step " + std::to_string(currentStep));
            {
                const VoUndoStep group("random");
                for (size_t i = program.below(4); i; --i) program.edit();
            }
            for (size_t i = program.below(4); i; --i) program.actForGood();
            for (size_t i = program.below(4); i; --i) program.travel();
            program.check();
        }
    });
}

/// Scenes that the tests of all rooms keep: full of commands that follow each other, which no random program would come upon.
class StoredScenes : public Random {
 protected:
    static std::vector<std::string> all() {
        std::vector<std::string> paths;
        for (const auto& file : std::filesystem::recursive_directory_iterator(VOREL_TESTS))
            // One reaches so far that each look at its lines takes seconds.
            if (file.path().extension() == ".wire" && file.path().stem() != "extrude-far")
                paths.push_back(file.path());
        std::ranges::sort(paths);
        return paths;
    }
};

TEST_F(StoredScenes, StandWhateverIsDoneToThem) {
    const std::vector<std::string> scenes = all();
    ASSERT_FALSE(scenes.empty());
    repeat([&](Program& program) {
        const std::string& scene = scenes[currentSeed % scenes.size()];
        SCOPED_TRACE(scene);
        ASSERT_EQ(VoUniverse::retrieve(scene.c_str()), kSuccess);
        if (program.below(4) == 0) editor = &program;
        for (currentStep = 0; currentStep < 20 && !HasFailure(); ++currentStep) {
            SCOPED_TRACE("step " + std::to_string(currentStep));
            program.check();  // it goes on with what it finds
            {
                const auto group = program.below(4) ? std::make_unique<VoUndoStep>("random") : nullptr;
                for (size_t i = program.below(4); i; --i)
                    program.below(2) ? program.edit() : program.below(2) ? program.cut() : program.rebuild();
            }
            for (size_t i = program.below(4); i; --i) program.travel();
        }
    });
}

}  // namespace

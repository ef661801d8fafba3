/*
 * Runs the manager, launchers and connector of the bridge against real child processes, mostly the
 * small graph runner that gives back what it gets. Shapes are sent through it and compared with
 * what returns; other tests make it refuse, die, lie or hang, or put shell programs in its place.
 * A script's text decides how the runner behaves, and links in the resources directory decide
 * which program is started. The manager is one instance for all tests, so each test ends its
 * runners when it is done.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>

#include <chrono>
#include <future>

#include "../meshes/bodies.h"
#include "../modelling/cages.h"
#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "bridge/body_cage.h"
#include "bridge/trimmed.h"
#include "geometry/world_copies.h"
#include "meshes/compact_mesh.h"
#include "nurbs/surfaces/surface_measure.h"
#include "options/global.h"
#include "runner_setup.h"
#include "scene/edits.h"
#include "scene/places/placement.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using namespace qxVantor;
using namespace bridge_test;

namespace {

// The folder is made anew for each test and lives until after TearDown, so scripts and links are
// still there while the runners are ended.
class Runners : public scene_test::Scene {
 protected:
    Folder m_folder;
    VantorRunnerManager& m_runners = VantorRunnerManager::instance();

    void TearDown() override {
        tuiSetIntegerOption("conf_vantor_runner_max_instances", 0);  // ends them all
        // Puts back a limit that lets the next test start runners, also after tests that set 0 or
        // 1 themselves.
        tuiSetIntegerOption("conf_vantor_runner_max_instances", 5);
        Scene::TearDown();
    }

    /// What a graph gives back for these.
    std::deque<std::shared_ptr<GeometryContainer>> returned(
        const std::vector<std::shared_ptr<GeometryContainer>>& shapes, const std::string& script = "") {
        const auto runner = m_runners.queryInstance(kSession, m_folder.script("copy", script));
        // The comma records the failure and still returns an empty list, so callers must check the
        // size before they take an element.
        if (!runner) return ADD_FAILURE() << "no runner", std::deque<std::shared_ptr<GeometryContainer>>();
        std::vector<std::shared_ptr<EntityContext>> picked;
        for (const auto& shape : shapes) picked.push_back(std::make_shared<Picked>(shape));
        EXPECT_TRUE(runner->sendScaleFactor(10));
        // All shapes are in one input, and the runner makes one result for each input. That is why
        // exactly one output is expected below.
        const auto inputs = runner->setInputs({std::make_shared<SelectInputNode>(Uuid{1}, picked)});
        const auto result = inputs ? runner->calculate() : nullptr;
        // Released before the result is looked at, so that a failed calculation doesn't leave the
        // runner taken.
        m_runners.releaseInstance(runner);
        if (!result || result->getOutputs().size() != 1)
            return ADD_FAILURE() << "no result", std::deque<std::shared_ptr<GeometryContainer>>();
        return result->getOutputs()[0].geometry;
    }
};

// Without faces the whole surface counts; otherwise the areas of all faces in the ring are added.
double areaOf(const zq_surface& surface, const zq_face* faces) {
    if (!faces) return zq_area_srf(&surface, 1e-9);
    double area = 0;
    zq_for_ring(faces, [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
    return area;
}

double areaOf(const SurfaceGroupContainer& group) {
    double area = 0;
    // The faces are a temporary that lives to the end of the full expression, long enough for the
    // inner areaOf. value() throws if they can't be built.
    for (const auto& each : group.getSurfaces())
        area += areaOf(*each->getSurface(), buildFaces(*each, *each->getSurface()).value().get());
    return area;
}

// Areas are compared because a surface may come out in several pieces, so there is no single
// surface to set against the original. Each case also says how many pieces smoothSurfaces should
// make.
TEST_F(Runners, GiveSurfacesBackAsTheyAre) {
    const auto crease = [](double x, double y) { return std::abs(x - 5) + 0.1 * std::sin(y); };
    struct Case {
        const char* name;
        Surface surface;
        std::vector<zq_curve*> loops;
        size_t pieces;
        bool isOutside = false;  ///< the loop is a hole in all of it
    };
    std::vector<Case> cases;
    cases.push_back({"whole", makeSheet(7, 10, [](double x, double y) { return 0.1 * x * y; }), {}, 1});
    // The circle reaches from 0.5 to 1.5 both ways and so lies inside the square from 0 to 2.
    cases.push_back(
        {"with a hole", makePlane(), {makeLoop({{0, 0}, {2, 0}, {2, 2}, {0, 2}}), makeCircle(1, 1, 0.5)}, 1});
    cases.push_back({"a disk", makePlane(), {makeCircle(1, 1, 0.9)}, 1});
    cases.push_back({"a ball", makeSphere(3), {}, 1});
    cases.push_back({"a hole in a ball", makeSphere(3), {makeCircle(2, 1, 0.3)}, 1});
    cases.push_back({"a ring with a hole", makeTorus(5, 1), {makeCircle(1.5, 1.3, 0.5)}, 4, true});
    Surface bent = makeSheet(7, 10, crease);
    // The knot 1 stands three times, which allows a crease there, and the surface is expected in 2
    // pieces. The loop around (1, 1) with radius 0.8 reaches from 0.2 to 1.8, so the cut goes
    // through it.
    bent->u.knots = {0, 0, 0, 1, 1, 1, 2, 2, 2};
    cases.push_back({"with an edge", std::move(bent), {makeCircle(1, 1, 0.8)}, 2});

    Dag_node* group = make("group");
    MO_set_node_translation(group, {100, 0, 0});
    // Uneven and mirrored, so a placement that is lost or applied twice would change the area. The
    // expected area is measured on world copies for the same reason.
    MO_set_node_scale(group, {1, 2, -1});
    for (Case& each : cases) {
        SCOPED_TRACE(each.name);
        Dag_node* node = DAG_new_surface_node(each.surface.release());
        DAG_insert_below(group, node);
        // Cases without loops get no face, and areaOf then measures the whole surface.
        if (!each.loops.empty()) {
            Face face = makeFace(DAG_get_zq_surface(node), each.loops);
            if (each.isOutside) {
                // The circle was made as the outer boundary. Turned round and joined behind the
                // boundary of the whole surface, it becomes a hole.
                zq_bnd_rev_dir(face->outer);
                zq_boundary* all = zq_bld_srf_bnd(DAG_get_zq_surface(node), 0);
                all->face = face.get();
                zq_join_ring(face->outer, all);
                face->outer = all;
            }
            ASSERT_TRUE(DAG_add_zq_face(node, face.release()));
            DAG_update_trim_info(node);
        }
        const auto surface = MO_copy_world_surface(node);
        const auto faces = MO_copy_world_node_geometry(node);
        const double area = areaOf(*surface, faces.get());

        const auto sent =
            std::make_shared<SurfaceGroupContainer>(smoothSurfaces(node, kIdentity), JoinType{1}, kIdentity);
        // Stops here if there is nothing to send, before the pieces are counted.
        ASSERT_FALSE(sent->isNull());
        EXPECT_EQ(sent->getSurfaces().size(), each.pieces);
        const auto back = returned({sent});
        ASSERT_EQ(back.size(), 1u);
        const auto same = SurfaceGroupContainer::cast(back[0]);
        ASSERT_TRUE(same);
        // The tolerance grows with the area: for an area of 50 it is 0.000005.
        EXPECT_NEAR(areaOf(*same), area, 1e-7 * area);
        const auto& first = same->getSurfaces()[0];
        EXPECT_EQ(first->isClosed(ParameterSpecifier::U),
                  sent->getSurfaces()[0]->isClosed(ParameterSpecifier::U));
    }
}

// The runner copies the numbers bit for bit, so exact equality is right here, even for square
// roots.
TEST_F(Runners, GiveOtherShapesBackAsTheyAre) {
    const auto curve = CurveContainer::create(2, 3, true);
    // If the points are read as already multiplied by their weights, this is a quarter of the unit
    // circle: the corner (1, 1) times √0.5.
    curve->setCVs({{1, 0, 0}, {std::sqrt(0.5), std::sqrt(0.5), 0}, {0, 1, 0}});
    curve->setWeights({1, std::sqrt(0.5), 1});
    const auto mesh = std::make_shared<qxGeom::CompactMesh>();
    mesh->vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 1}};
    mesh->triangles = {{0, 1, 2}, {2, 1, 3}};
    const auto cage = std::make_shared<BodyCage>(BodyCage{cages::box()});
    const std::vector<std::shared_ptr<GeometryContainer>> sent{
        curve, std::make_shared<MeshContainer>(mesh, kIdentity),
        std::make_shared<TSplineContainer>(cage, kIdentity),
        std::make_shared<PointContainer>(Point4{1, 2, 3, 1}, kIdentity),
        std::make_shared<CurveGroupContainer>(std::vector{curve, curve}, JoinType{1}, kIdentity, 0.1)};
    // With stray, each answer comes after an empty frame and an answer with another request
    // number; both must be passed over. Results are compared by position, so the order has to
    // survive too.
    const auto back = returned(sent, "stray");
    ASSERT_EQ(back.size(), sent.size());
    const auto curveBack = CurveContainer::cast(back[0]);
    ASSERT_TRUE(curveBack);
    EXPECT_EQ(curveBack->controlPoints(), curve->controlPoints());
    EXPECT_EQ(curveBack->knots(), curve->knots());
    const auto meshBack = MeshContainer::cast(back[1]);
    ASSERT_TRUE(meshBack);
    EXPECT_EQ(meshBack->getMesh()->vertices, mesh->vertices);
    EXPECT_EQ(meshBack->getMesh()->triangles, mesh->triangles);
    const auto bodyBack = TSplineContainer::cast(back[2]);
    ASSERT_TRUE(bodyBack);
    EXPECT_EQ(bodyBack->asKPN(), TSplineContainer(cage, kIdentity).asKPN());
    EXPECT_EQ(PointContainer::cast(back[3])->getPoint(), (Point4{1, 2, 3, 1}));
    // Only the number of curves is compared; the tolerance of 0.1 isn't sent back by the runner.
    EXPECT_EQ(CurveGroupContainer::cast(back[4])->getCurvesCount(), 2);
}

TEST_F(Runners, AreUsedAgain) {
    const std::wstring path = m_folder.script("one", ""), other = m_folder.script("two", "");
    const auto first = m_runners.queryInstance(kSession, path);
    ASSERT_TRUE(first);
    // The first is still taken, so another must be handed out.
    EXPECT_NE(m_runners.queryInstance(kSession, path), first) << "somebody works with it";
    m_runners.releaseInstance(first);
    EXPECT_EQ(m_runners.queryInstance(kSession, path), first);
    m_runners.releaseInstance(first);
    m_folder.write("one", "drop");
    // Both texts may be written within one tick of the file clock. An hour ahead makes sure that
    // the script looks changed.
    std::filesystem::last_write_time(path,
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    const auto again = m_runners.queryInstance(kSession, path);
    // The same runner with new text: a changed script is loaded again, not given a new process.
    EXPECT_EQ(again, first);
    ASSERT_TRUE(again->setInputs(
        {std::make_shared<SelectInputNode>(Uuid{1}, std::vector<std::shared_ptr<EntityContext>>())}));
    EXPECT_TRUE(again->calculate()->getOutputs().empty()) << "it has read the script as it is now";
    // A missing script is an exception, unlike a runner that fails, which gives null.
    EXPECT_THROW(m_runners.queryInstance(kSession, L"/nowhere/at/all"), std::filesystem::filesystem_error);
    m_runners.releaseInstance(again);
    // setSessionId serves as a sign of life: it succeeds on a released runner and fails once the
    // limit of 0 has ended it.
    EXPECT_TRUE(again->setSessionId(kSession));
    tuiSetIntegerOption("conf_vantor_runner_max_instances", 0);
    EXPECT_FALSE(again->setSessionId(kSession)) << "no more than the user wants go on";
}

// Two folders hold a script of the same relative name, one empty and one with drop. A child keeps
// the directory it was started in, so a relative name passed on to a runner used again could lead
// to the wrong folder.
TEST_F(Runners, FindScriptsFromWhereTheProgramIs) {
    tuiSetIntegerOption("conf_vantor_runner_max_instances", 1);
    const Folder other;
    const std::filesystem::path before = std::filesystem::current_path(),
                                folders[] = {
                                    std::filesystem::path(m_folder.write("same", "")).parent_path(),
                                    std::filesystem::path(other.write("same", "drop")).parent_path()};
    for (const bool drops : {false, true}) {
        std::filesystem::current_path(folders[drops]);
        const auto runner = m_runners.queryInstance(kSession, L"same");
        // Put back before anything is asserted, as a failed ASSERT returns at once and would leave
        // later tests in this folder.
        std::filesystem::current_path(before);
        ASSERT_TRUE(runner);
        ASSERT_TRUE(runner->setInputs(
            {std::make_shared<SelectInputNode>(Uuid{1}, std::vector<std::shared_ptr<EntityContext>>())}));
        // One input without shapes still gives one output, so an empty list can only come from
        // drop.
        EXPECT_EQ(runner->calculate()->getOutputs().empty(), drops);
        m_runners.releaseInstance(runner);
    }
}

TEST_F(Runners, ThatFailAreReplaced) {
    const std::wstring good = m_folder.script("good", "");
    // The script is refused while it loads, so there is no runner at all.
    EXPECT_FALSE(m_runners.queryInstance(kSession, m_folder.script("bad", "refuse")));
    // die closes the connection in the middle of a calculation; lie answers, but with a count that
    // its data can't fill. Both must give no result and spoil the runner for good.
    for (const char* fault : {"die", "lie"}) {
        SCOPED_TRACE(fault);
        const std::wstring path = m_folder.script(fault, fault);
        const auto runner = m_runners.queryInstance(kSession, path);
        ASSERT_TRUE(runner);
        ASSERT_TRUE(runner->setInputs(
            {std::make_shared<SelectInputNode>(Uuid{1}, std::vector<std::shared_ptr<EntityContext>>())}));
        EXPECT_FALSE(runner->calculate());
        EXPECT_FALSE(runner->calculate()) << "nor later";
        m_runners.releaseInstance(runner);
        const auto next = m_runners.queryInstance(kSession, path);
        EXPECT_TRUE(next);
        // runner is still held here, so a new one can't happen to have its address.
        EXPECT_NE(next, runner);
    }
}

TEST_F(Runners, ThatHangCanBeKilled) {
    const auto runner = m_runners.queryInstance(kSession, m_folder.script("hang", "hang"));
    ASSERT_TRUE(runner);
    int waits = 0;
    // Kills the runner from inside the wait of its own calculation. The count of exactly 2 shows
    // that the waiting stops with the kill.
    runner->onWait.connect([&] {
        if (++waits == 2) m_runners.killInstance(runner);
    });
    EXPECT_FALSE(runner->calculate());
    EXPECT_EQ(waits, 2);
    EXPECT_FALSE(runner->isOpened());
}

TEST_F(Runners, AreWaitedForAsLongAsSomebodyWants) {
    const std::string slow = m_folder.write("slow", "");
    // write is used for the path only; mkfifo fails if the file is still there.
    std::filesystem::remove(slow);
    ASSERT_EQ(::mkfifo(slow.c_str(), 0600), 0);  // who reads it waits for somebody who writes
    // The first program never connects. The second connects and then blocks as it opens the FIFO.
    // exec puts sleep in the shell's place, so ending the process leaves no sleeping child behind.
    const std::pair<const char*, std::string> cases[] = {
        {"while it starts", m_folder.program("exec sleep 100")},
        {"while it loads the script", VOREL_GRAPH_RUNNER}};
    for (const auto& [name, program] : cases) {
        SCOPED_TRACE(name);
        m_folder.install(program);
        int calls = 0;
        const auto start = std::chrono::steady_clock::now();
        // The callback says whether to go on: true four times, false at the fifth call.
        EXPECT_FALSE(
            m_runners.queryInstance(kSession, {slow.begin(), slow.end()}, [&] { return ++calls < 5; }));
        EXPECT_EQ(calls, 5) << "then nobody is asked any more";
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    }
}

TEST_F(Runners, AreNotStartedInVain) {
    const std::wstring path = m_folder.script("any", "");
    const auto start = std::chrono::steady_clock::now();
    // One program ends before it connects and the next can't be started at all. Neither may cost a
    // long wait, so both together get 10 seconds.
    m_folder.install(m_folder.program("exit 3"));
    EXPECT_FALSE(m_runners.queryInstance(kSession, path));
    m_folder.install("/no/such/program");
    EXPECT_FALSE(m_runners.queryInstance(kSession, path));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));

    m_folder.install(m_folder.program("exec sleep 100"));
    VantorRunnerLauncher silent;
    int tries = 0;
    silent.waiting.connect([&] {
        // Here the launcher itself is stopped, from its own signal, while launch is still waiting.
        if (++tries == 2) silent.terminate();
    });
    EXPECT_FALSE(silent.launch());
    EXPECT_FALSE(silent.isRunning());
    m_folder.install(VOREL_GRAPH_RUNNER);
    // Failed starts must not keep a working program from being used afterwards.
    EXPECT_TRUE(m_runners.queryInstance(kSession, path));
}

TEST_F(Runners, HostsGoOnWithoutTheirLauncher) {
    EXPECT_TRUE(isVantorHostInstalled());
    VantorAppLauncher host;
    std::vector<std::string> places;
    host.runningChanged.connect([&](bool isRunning, const std::string& place) {
        if (isRunning) places.push_back(place);
    });
    ASSERT_TRUE(host.launch());
    // A second launch succeeds without starting anything, so only one place is reported.
    EXPECT_TRUE(host.launch()) << "it runs";
    ASSERT_EQ(places.size(), 1u);
    // Declared after host and so destroyed before it. Without a connection the program would go on
    // waiting in accept.
    VantorRunnerConnector connector;  // the program leaves with its connection
    connector.setEndpoing(places[0]);
    EXPECT_TRUE(connector.open());
}

TEST_F(Runners, HostsThatEndAreMissedAtOnce) {
    VantorAppLauncher host;
    std::string place;
    std::promise<void> hasEnded;
    host.runningChanged.connect([&](bool isRunning, const std::string& where) {
        // The promise can be set only once; a second report of the end would throw.
        isRunning ? void(place = where) : hasEnded.set_value();
    });
    ASSERT_TRUE(host.launch());
    VantorRunnerConnector connector;
    // place is filled by the signal, which must therefore have come before launch returned.
    connector.setEndpoing(place);
    ASSERT_TRUE(connector.open());
    connector.close();
    // This thread is blocked meanwhile, so unless the end was reported during close, the signal
    // has to come from another thread.
    EXPECT_EQ(hasEnded.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    EXPECT_FALSE(host.isRunning());
}

}  // namespace

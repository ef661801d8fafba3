// Bodies to which anything happens, while commands change their cages: the surfaces always show the cage, and undo and redo bring all back.
#include "../bodies/bodies.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "commands/subdiv/align.h"
#include "commands/subdiv/symmetry.h"
#include "geometry/edits/node_transforms.h"
#include "nurbs/curves/conics.h"
#include "scene/copies/copies.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/shapes/spline_edits.h"

namespace {

// The seed alone decides what happens, so a seed that fails repeats the same steps. The test lets
// change() make one picked edit to a body in each step, takes dump() as the state after it, and
// compares that text again on the way through undo and redo.
class BodiesAtRandom : public Bodies, public testing::WithParamInterface<unsigned> {
 protected:
    void SetUp() override {
        Bodies::SetUp();
        for (int i = 0; i < 2; ++i) {  // a plane each; things on the second layer are shown reflected
            layers[i] = LY_create(false);
            // The planes are y = 0 and y = 1, so the two layers mirror at different places.
            const double origin[] = {0, double(i), 0}, normal[] = {0, 1, 0};
            LY_set_symmetry_plane(layers[i], origin, normal);
        }
        LY_set_symmetric_of(layers[1], true);
        edit([&] {
            const double from[] = {0, 0, 1}, to[] = {4, 1, 2};
            show(curve = DAG_new_spline_node(zq_bs_line_2pt(from, to)));
            show(group = DAG_new_node("group"));
        });
        make(cages::sheet(3, 3, [](int x, int y) { return 0.3 * y + 0.1 * x * y; }));
    }
    // The steps are undone first, while the layers that they assigned still exist.
    void TearDown() override {
        while (qxUndo::getInstalledManager()->canUndo()) undo();
        LY_delete_all(true);
        Bodies::TearDown();
    }

    static void show(Dag_node* node) { DAG_insert_beside(VO_getWorld(), node); }
    static std::vector<Subdiv*> bodies() {
        std::vector<Subdiv*> all;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (Subdiv* body = Subdiv::get(node)) all.push_back(body);
        });
        return all;
    }
    // The text holds cage vertices to twelve digits and the control values of surfaces in whole
    // millionths. Serial numbers and states of commands are in it too, so a command that undo
    // fails to take away shows up even if the shapes agree.
    static std::string dump() {
        std::ostringstream out;
        out.precision(12);
        out << dumpScene();
        for (const Subdiv* body : bodies()) {
            body->getControlCage().eachVertex([&](int32_t v) {
                const auto& p = body->getControlCage().vertex(v);
                out << v << ' ' << p[0] << ' ' << p[1] << ' ' << p[2] << ' ';
            });
            body->eachFace([&](const SubdivFace& face) {
                // The 0.3 moves the rounding limit away from exact halves: 0.5 millionths becomes
                // 0.8 and gives 1, and a tiny error in x no longer changes that.
                for (const Dag_node* patch : face.patches)
                    for (const double x : DAG_get_zq_surface(patch)->cvs)
                        out << std::lround(1e6 * x + 0.3) << ' ';
            });
        }
        for (const MO_Command* command : MO_commands())
            out << command->serial << ' ' << command->status << ' ';
        return out.str();
    }
    // A patch may differ from the limit surface of its cage if it is marked as editable, and in no
    // other case.
    static void checkSurfaces() {
        for (const Subdiv* body : bodies())
            body->eachFace([&](const SubdivFace& face) {
                for (const Dag_node* patch : face.patches)
                    EXPECT_TRUE(SubdivPatch::get(patch)->mayBeEdited ||
                                !body->getLimitSurface().isPatchModified(patch))
                        << patch->name;
            });
    }

    // The count must be above zero, since it is the divisor. The result runs from 0 to count - 1.
    int below(int count) { return int(random() % unsigned(count)); }
    template <class Kind>
    static void install(std::unique_ptr<Kind> made) {
        // The data moves into the command here. If the command can't be installed, it is freed
        // again, and the step leaves none behind.
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        if (MO_cmd_install(command))
            MO_cmd_modified(command);
        else
            MO_cmd_free(&command);
    }
    void place(Dag_node* node) {
        DagTransform transform;
        // The shift along y is -1, 0 or 1, the turn is 0 or 30, and one time in three the x axis
        // is mirrored too.
        transform.translation[1] = below(3) - 1;
        transform.rotation[2] = 30 * below(2);
        if (below(3) == 0) transform.scale[0] = -1;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }
    void change(Subdiv& body) {
        Dag_node* const node = body.dagNode();
        // This is a copy. Changes to it reach the body through setControlCage(), so edits that
        // take another way leave the copy unused.
        Subdiv::Cage cage = body.getControlCage();
        const std::vector<int32_t> faces = allFaces(cage);
        // The body needs at least one face here, or below() would divide by zero.
        const int32_t f = faces[size_t(below(int(faces.size())))];
        const std::vector<int32_t> corners = cage.corners(f);
        // The result may be null, so the edits that go to a patch of the face test it first.
        SubdivFace* const face = body.getFace(f);
        // Random numbers inside these functions are drawn when the chosen one runs. They hold
        // references to the locals above, which is fine as that happens before change() returns.
        const std::function<void()> edits[] = {
            [&] { cage.editVertex(corners[0])[2] += 0.3, body.setControlCage(cage); },
            [&] { cages::crease(cage, corners[0], corners[1], 0.5), body.setControlCage(cage); },
            [&] {
                deleteSubdivParts(std::array{SubdivParts{node, {}, {}, {f}}});
            },
            [&] {
                deleteSubdivParts(std::array{SubdivParts{node, {}, {cage.firstEdge(f)}, {}}});
            },
            [&] { compressSubdiv(body); },
            [&] {
                if (face) DAG_delete_node(face->patches.back());
            },
            [&] {
                // The comma expression changes a control value and then returns true.
                const auto lift = [](zq_surface& s) { return s.cvs[2] += 0.5, true; };
                if (face) DAG_edit_zq_surface(DAG_get_spline_surface(face->patches[0]), {}, lift);
            },
            [&] {
                // Symmetry is switched over, with -1 in half of the cases and one of the two
                // layers otherwise.
                body.setSymmetry({!body.symmetry().isOn, 0.01, below(2) ? -1 : layers[below(2)]});
            },
            [&] { layer_assign_branch(node, below(3) ? layers[below(2)] : 0); },
            [&] { place(below(2) ? node : group); },
            [&] { place(curve); },
            [&] { MO_zero_node_transforms(node); },
            [&] {
                // Repeated use takes the body out of a group and puts it back, so inherited
                // transforms come and go.
                if (DAG_get_parent(node))
                    DAG_group_node_beside(VO_getWorld(), node, false);
                else
                    DAG_group_general(group, node, false, true);
            },
            [&] {
                // Four bodies are the limit for copying, which keeps the scene small over thirty
                // steps.
                if (bodies().size() < 4) show(DAG_copy_node(node));
            },
            [&] {
                // The last body stays, so that later steps still have something to change.
                if (bodies().size() > 1) DAG_delete_node(node);
            },
            [&] {
                auto made = std::make_unique<AlignCageToCurve>();
                made->parts.value = {node, {corners[0], corners[1]}, {}, {}};
                made->curve.emplace_back(MoContact(DagNodeInstance(curve)));
                install(std::move(made));
            },
            [&] {
                auto made = std::make_unique<MirrorCage>();
                made->parts.value = {node, {}, {}, {}};
                made->layers = {{.origin = {1.5, 0., 0.}}};
                install(std::move(made));
            }};
        edits[below(int(std::size(edits)))]();
    }

    std::mt19937 random{GetParam()};
    int layers[2] = {};
    Dag_node *curve = nullptr, *group = nullptr;
};

TEST_P(BodiesAtRandom, StayWhatTheirCagesSay) {
    // states[i] is the scene after i steps, and now is the number of steps that are done.
    std::vector<std::string> states = {dump()};
    size_t now = 0;
    for (int step = 0; step < 30 && !HasFailure(); ++step) {
        edit([&] {
            DAG_new_node("anchor");  // no step is empty
            const std::vector<Subdiv*> all = bodies();
            if (!all.empty()) change(*all[size_t(below(int(all.size())))]);
            MSG_send_update();
        });
        // States beyond the current one are dropped before the new one is added, as a new edit
        // also ends what could be redone.
        states.resize(++now);
        states.push_back(dump());
        checkSurfaces();
        // One step in three goes on to undo and redo. The others let several edits pile up first.
        if (below(3) > 0) continue;
        // Both targets are fixed before the loop starts, so the second is where it began. With now
        // = 5 and a first target of 2, it undoes to 4, 3 and 2, then redoes to 3, 4 and 5, and
        // compares at each stop.
        for (const size_t target : {size_t(below(int(now) + 1)), now})
            while (now != target && !HasFailure()) {
                now > target ? (undo(), --now) : (redo(), ++now);
                EXPECT_EQ(dump(), states[now]) << "step " << now;
                checkSurfaces();
            }
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, BodiesAtRandom, testing::Range(0U, 40U));

}  // namespace

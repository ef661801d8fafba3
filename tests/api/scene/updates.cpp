// What follows from a shape is up to date when the operation that changed it has ended.
#include <array>
#include <functional>

#include "../nodes.h"
#include "vorel/VoCommand.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellExt.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoTrimRegionExt.h"
#include "vorel/VoUserCommand.h"

namespace {

// Checks that an edit of a curve, a surface, a trim region or a shell brings dependent commands up
// to date before it returns. A command named "Watch" is installed on the edited node and counts
// its runs in this variable. The tests list edits in tables, build a fresh shape for each entry
// and hand both to expectUpdate(). That function makes an unrelated change after the edit; if the
// count rises then, the edit had left its update lying for somebody else to run.
int runs = 0;
class Watch final : public VoUserCommand {
 public:
    int isValid() override { return 0; }
    int execute() override { return ++runs, 0; }
};

class FollowedEdits : public Nodes {
 protected:
    // Runs once for the suite, before its first test, so the name "Watch" is registered a single
    // time. It has to be known before expectUpdate() creates a command by that name.
    static void SetUpTestSuite() {
        VoUniverse::initialize();
        VoCommand::add([]() -> VoUserCommand* { return new Watch; }, "Watch");
    }
    /// Calls the edit, and afterwards something that has nothing to do with it but runs an update as well.
    void expectUpdate(const char* name, VoDagNode& node, const std::function<VoStatusCode()>& edit) {
        VoGroupNode result, other;
        // Of these two nodes, result is what the command pretends to make, and other stays without
        // any tie to the command.
        result.create(), other.create();
        VoCommand command;
        ASSERT_EQ(command.create("Watch"), kSuccess);
        // The edited node is what the command is built from, so a change of it is a reason to run
        // again.
        command.userCommand()->addConstructorRef(&node);
        command.userCommand()->addTargetRef(&result);
        ASSERT_EQ(command.install(), kSuccess);
        // Run once by hand, so that the edit meets a command with nothing outstanding.
        command.execute();
        EXPECT_EQ(edit(), kSuccess) << name;
        // Taken after the edit, so runs that the edit caused itself are already counted.
        const int after = runs;
        // Moving this node gives the command no reason to run, but it does set off an update. A
        // run that happens now was owed since the edit.
        other.setTranslation(1, 0, 0);
        EXPECT_EQ(runs, after) << name << " left the update to others";
        // The counter is shared by all cases, so a command that stayed installed could run during
        // a later one and spoil its count.
        command.deleteObject();
    }
    static constexpr double kBottom[] = {0, 0, 0}, kTop[] = {0, 0, 10}, kOut[] = {4, 0, 0};
};

TEST_F(FollowedEdits, OfSurfacesAndTheirRegions) {
    using E = VoSurfaceExt;
    using R = VoTrimRegionExt;
    // The edits get the surface and its node because detachMultiKnots() works on the node, the
    // others on the surface.
    const struct {
        const char* name;
        std::function<VoStatusCode(VoSurface&, VoDagNode&)> edit;
    } surfaces[] = {
        {"insert", [](auto& s, auto&) { return s.insert(0.3, VoSurface::kU); }},
        {"periodicToNonPeriodic", [](auto& s, auto&) { return s.periodicToNonPeriodic(); }},
        {"reverseDirection", [](auto& s, auto&) { return s.reverseDirection(true, false); }},
        {"raiseDegree", [](auto& s, auto&) { return E::raiseDegree(&s, 2, 4); }},
        {"normalizeParameters", [](auto& s, auto&) { return E::normalizeParameters(&s); }},
        {"reverseDirectionU", [](auto& s, auto&) { return E::reverseDirectionU(&s); }},
        {"reparameterizeChordLength", [](auto& s, auto&) { return E::reparameterizeChordLength(&s); }},
        {"splitClosedBasis", [](auto& s, auto&) { return E::splitClosedBasis(&s, 1e-3); }},
        {"detachMultiKnots", [](auto&, auto& node) { return VoDagNodeExt::detachMultiKnots(&node, 0, 0); }},
    };
    for (const auto& [name, edit] : surfaces) {
        // A new cylinder for each edit, 10 high and of radius 3, so that no edit finds knots,
        // degrees or directions that an earlier one has changed.
        VoSurface tube;
        VoSurfaceNode node;
        ASSERT_EQ(tube.createCylinder(kBottom, kTop, 3), kSuccess);
        ASSERT_EQ(node.create(&tube), kSuccess);
        expectUpdate(name, node, [&] { return edit(tube, node); });
    }

    const struct {
        const char* name;
        std::function<VoStatusCode(const VoTrimRegion*)> edit;
    } regions[] = {
        {"region, reparameterizeUKnotVector", [](auto* r) { return R::reparameterizeUKnotVector(r, 0, 5); }},
        {"region, reparameterizeChordLength", [](auto* r) { return R::reparameterizeChordLength(r); }},
        {"region, raiseDegree", [](auto* r) { return R::raiseDegree(r, 2, 4); }},
    };
    for (const auto& [name, edit] : regions) {
        VoSurface tube;
        VoSurfaceNode node;
        ASSERT_EQ(tube.createCylinder(kBottom, kTop, 3), kSuccess);
        // The trimmed surface is a second one beside the tube. It is the one that goes into the
        // node, and the region is taken from it, so an edit of the region reaches what the command
        // watches.
        const std::unique_ptr<VoSurface> trimmed(tube.untrimmedToTrimmedSurface());
        ASSERT_EQ(node.create(trimmed.get()), kSuccess);
        const std::unique_ptr<VoTrimRegion> region(trimmed->firstTrimRegion());
        expectUpdate(name, node, [&] { return edit(region.get()); });
        // The tube was put into no node here, unlike in the loop above, so it is deleted by hand.
        tube.deleteObject();
    }
}

TEST_F(FollowedEdits, OfCurvesAndShells) {
    const struct {
        const char* name;
        std::function<VoStatusCode(VoCurve&)> edit;
    } curves[] = {
        {"append",
         [](auto& c) {
             // A control vertex: x, y, z and the weight 1. It lies off the line, so appending it
             // changes the shape and not just the knots.
             const double behind[] = {1, 20, 3, 1};
             return c.append(behind, kCV);
         }},
        {"insert", [](auto& c) { return c.insert(0.4); }},
        {"reverseCurve", [](auto& c) { return c.reverseCurve(); }},
        {"reparameterizeKnotVector", [](auto& c) { return VoCurveExt::reparameterizeKnotVector(&c, 0, 9); }},
    };
    for (const auto& [name, edit] : curves) {
        VoCurve arc;
        VoCurveNode node;
        // A straight line from the origin to (4, 0, 0), despite the name of the variable.
        ASSERT_EQ(arc.createLine(kBottom, kOut), kSuccess);
        ASSERT_EQ(node.create(&arc), kSuccess);
        expectUpdate(name, node, [&] { return edit(arc); });
    }

    const struct {
        const char* name;
        std::function<VoStatusCode(VoShell*)> edit;
    } shells[] = {
        {"shell, cleanup", [](auto* s) { return VoShellExt::cleanup(s); }},
        {"shell, normalizeParameters", [](auto* s) { return VoShellExt::normalizeParameters(s); }},
        {"shell, splitClosedBasis", [](auto* s) { return VoShellExt::splitClosedBasis(s, 1, 1e-3); }},
    };
    for (const auto& [name, edit] : shells) {
        VoSurface tube;
        VoShell shell;
        ASSERT_EQ(tube.createCylinder(kBottom, kTop, 3), kSuccess);
        const std::unique_ptr<VoSurface> trimmed(tube.untrimmedToTrimmedSurface());
        const std::unique_ptr<VoTrimRegion> region(trimmed->firstTrimRegion());
        ASSERT_EQ(shell.create(region.get()), kSuccess);
        // The shell is asked for the node it already has, whereas curves and surfaces are put into
        // a node that the test creates.
        const std::unique_ptr<VoShellNode> node(shell.shellNode());
        expectUpdate(name, *node, [&] { return edit(&shell); });
        // Both surfaces merely served to build the shell and are in no node. They are deleted
        // after the edit, when the region taken from trimmed is no longer needed.
        tube.deleteObject(), trimmed->deleteObject();
    }
}

}  // namespace

// A command of the program's own: the shadow that a curve throws on the ground when the sun stands in the south-west. It
// follows the curve, in this program and, with the scene, in the next one that knows the command.
#include <vorel/VoCommand.h>
#include <vorel/VoCommandRef.h>
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoGroupNode.h>
#include <vorel/VoTM.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>
#include <vorel/VoUserCommand.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <memory>
#include <vector>

#include "check.h"

using Node = std::unique_ptr<VoDagNode>;

class Shadow final : public VoUserCommand {
 public:
    int isValid() override { return curveOf(nodeOf(firstConstructorRef())) ? 0 : 1; }

    int execute() override {
        const Node pole = nodeOf(firstConstructorRef()), made = nodeOf(firstTargetRef());
        const std::unique_ptr<VoCurve> curve = curveOf(pole);
        const int count = curve->numberOfCVs();
        std::vector<double> knots(curve->numberOfKnots());
        std::vector<std::array<double, 4>> points(count);
        const auto rows = reinterpret_cast<double(*)[4]>(points.data());
        curve->knotVector(knots.data());

        // From the pole into the world, along the rays to the ground, and back into the shadow's own space, as somebody may have
        // moved it, or a group around it: `replace` takes points of that space.
        const double rays[][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {1, 1, 0, 0}, {0, 0, 0, 1}};
        VoTM toWorld, toShadow = VoTM::identity();
        pole->globalTransformationMatrix(toWorld);
        if (made) made->inverseGlobalTransformationMatrix(toShadow);
        curve->CVsAffectedPosition(toWorld * VoTM(rays) * toShadow, rows, std::vector<int>(count).data());

        // The first run makes the shadow, later ones change it.
        if (made)
            return curveOf(made)->replace(curve->degree(), curve->form(), knots.size(), knots.data(), count,
                                          rows);
        VoCurve shadow;
        VoCurveNode node;
        if (shadow.create(curve->degree(), curve->form(), knots.size(), knots.data(), count, rows) ||
            node.create(&shadow))
            return 1;
        node.setName("shadow");
        return addTargetRef(&node);
    }

 private:
    static Node nodeOf(VoCommandRef* reference) {
        const std::unique_ptr<VoCommandRef> owned(reference);
        return Node(reference ? reference->dagNode() : nullptr);
    }
    static std::unique_ptr<VoCurve> curveOf(const Node& node) {
        VoCurveNode* curveNode = node ? node->asCurveNodePtr() : nullptr;
        return std::unique_ptr<VoCurve>(curveNode ? curveNode->curve() : nullptr);
    }
};

static Node findShadow() {
    return Node(Node(VoUniverse::firstDagNode())->searchAcross("shadow"));
}

/// Tells where the shadow ends, and whether that is right.
static bool endsAt(const char* when, double x, double y) {
    const std::unique_ptr<VoCurve> curve(findShadow()->asCurveNodePtr()->curve());
    double end[3], direction[3];
    check(curve->eval(1, true, end, direction), "end");
    std::printf("%-12s the shadow ends at %g %g %g\n", when, end[0], end[1], end[2]);
    return std::hypot(end[0] - x, end[1] - y, end[2]) < 1e-9;
}

int main() {
    check(VoUniverse::initialize(), "start");
    check(VoCommand::add([]() -> VoUserCommand* { return new Shadow; }, "Shadow"), "a new kind of command");

    const double foot[] = {0, 0, 0}, top[] = {0, 0, 3};
    VoCurve line;
    VoCurveNode pole;
    check(line.createLine(foot, top), "line");
    check(pole.create(&line), "pole");

    VoCommand command;
    check(command.create("Shadow"), "command");
    check(command.userCommand()->addConstructorRef(&pole), "the command reads it");
    check(command.install(), "install");
    if (command.execute() != 0) return 1;
    bool isRight = endsAt("Built:", 3, 3);

    {
        const VoUndoStep step("Move the pole");
        check(pole.setTranslation(10, 0, 0), "move");
    }
    isRight &= endsAt("Moved:", 13, 3);
    isRight &= VoUndo::undo() && endsAt("Taken back:", 3, 3);

    VoGroupNode group;
    check(group.create(), "group");
    check(group.addChildNode(&pole), "pole into the group");
    check(group.addChildNode(findShadow().get()), "shadow into the group");
    check(group.setTranslation(0, 20, 0), "move the group");
    isRight &= endsAt("Group moved:", 3, 23);
    return isRight ? 0 : 1;
}

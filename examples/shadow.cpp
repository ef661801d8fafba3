// A command of the program's own: the shadow that a curve throws on the ground when the sun stands in the south-west. It
// follows the curve, in this program and, with the scene, in the next one that knows the command.
#include <vorel/VoCommand.h>
#include <vorel/VoCommandRef.h>
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>
#include <vorel/VoUserCommand.h>

#include <array>
#include <cstdio>
#include <memory>
#include <vector>

class Shadow final : public VoUserCommand {
 public:
    int isValid() override { return curveOf(firstConstructorRef()) ? 0 : 1; }

    int execute() override {
        const std::unique_ptr<VoCurve> curve = curveOf(firstConstructorRef());
        const int count = curve->numberOfCVs();
        std::vector<double> knots(curve->numberOfKnots());
        std::vector<std::array<double, 4>> points(count);
        const auto rows = reinterpret_cast<double(*)[4]>(points.data());
        curve->knotVector(knots.data());
        curve->CVsWorldPosition(rows, std::vector<int>(count).data());
        for (auto& [x, y, z, weight] : points) {
            x += z;
            y += z;
            z = 0;
        }

        // The first run makes the shadow, later ones change it.
        std::unique_ptr<VoCurve> shadow = curveOf(firstTargetRef());
        if (shadow)
            return shadow->replace(curve->degree(), curve->form(), knots.size(), knots.data(), count, rows);
        shadow = std::make_unique<VoCurve>();
        VoCurveNode node;
        if (shadow->create(curve->degree(), curve->form(), knots.size(), knots.data(), count, rows) ||
            node.create(shadow.get()))
            return 1;
        node.setName("shadow");
        return addTargetRef(&node);
    }

 private:
    static std::unique_ptr<VoCurve> curveOf(VoCommandRef* reference) {
        const std::unique_ptr<VoCommandRef> owned(reference);
        const std::unique_ptr<VoDagNode> node(reference ? reference->dagNode() : nullptr);
        VoCurveNode* curveNode = node ? node->asCurveNodePtr() : nullptr;
        return std::unique_ptr<VoCurve>(curveNode ? curveNode->curve() : nullptr);
    }
};

static void print(const char* when) {
    for (std::unique_ptr<VoDagNode> each(VoUniverse::firstDagNode()); each; each.reset(each->nextNode())) {
        double end[3], direction[3];
        const std::unique_ptr<VoCurve> curve(each->asCurveNodePtr()->curve());
        curve->eval(1, true, end, direction);
        std::printf("%-12s %-7s ends at %g %g %g\n", when, each->name(), end[0], end[1], end[2]);
    }
}

int main() {
    if (VoUniverse::initialize() != kSuccess) return 1;
    VoCommand::add([]() -> VoUserCommand* { return new Shadow; }, "Shadow");

    const double foot[] = {0, 0, 0}, top[] = {0, 0, 3};
    VoCurve line;
    VoCurveNode pole;
    line.createLine(foot, top);
    pole.create(&line);
    pole.setName("pole");

    VoCommand command;
    command.create("Shadow");
    command.userCommand()->addConstructorRef(&pole);
    if (command.install() != kSuccess || command.execute() != 0) return 1;
    print("Built:");

    {
        const VoUndoStep step("Move the pole");
        pole.setTranslation(10, 0, 0);
    }
    print("Moved:");
    VoUndo::undo();
    print("Taken back:");
    return 0;
}

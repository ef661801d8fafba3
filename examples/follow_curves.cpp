// How do I make a surface that follows its curves, also when the scene has been stored and read again? With a command: this one
// stretches a roof over its bows. The file keeps it, and a program that knows its kind runs it whenever a bow has changed.
#include <vorel/VoCommand.h>
#include <vorel/VoCommandRef.h>
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoGroupNode.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoTM.h>
#include <vorel/VoUniverse.h>
#include <vorel/VoUserCommand.h>

#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "check.h"
#include "picture.h"

class Roof final : public VoUserCommand {
 public:
    int isValid() override { return 0; }

    int execute() override {
        // Straight from each bow (u = 0, 1, 2 ...) to the next; v runs along them. They have to be open, and to agree in their knots.
        std::vector<double> u, v;
        std::vector<std::array<double, 4>> points;
        int count = 0;
        // `replace` takes points in the roof's own space: somebody may have moved it, or a group around it.
        const std::unique_ptr<VoCommandRef> made(firstTargetRef());
        const std::unique_ptr<VoDagNode> roofNode(made ? made->dagNode() : nullptr);
        VoTM toRoof = VoTM::identity();
        if (roofNode) roofNode->inverseGlobalTransformationMatrix(toRoof);
        for (std::unique_ptr<VoCommandRef> each(firstConstructorRef()); each; each.reset(each->nextRef())) {
            const std::unique_ptr<VoDagNode> node(each->dagNode());
            const std::unique_ptr<VoCurve> bow(node->asCurveNodePtr()->curve());
            std::vector<double> knots(bow->numberOfKnots());
            bow->knotVector(knots.data());
            if (bow->form() != kOpen || (!u.empty() && (knots != v || bow->numberOfCVs() != count))) return 1;
            count = bow->numberOfCVs();
            points.resize(points.size() + count);
            VoTM toWorld;
            node->globalTransformationMatrix(toWorld);
            bow->CVsAffectedPosition(toWorld * toRoof, rows(points.end() - count),
                                     std::vector<int>(count).data());
            u.push_back(u.size());
            v = knots;
        }
        const int bows = u.size(), knots = v.size(), degree = count - knots + 1;

        // The first run makes the roof, later ones change it.
        if (roofNode) {
            const std::unique_ptr<VoSurface> roof(roofNode->asSurfaceNodePtr()->surface());
            return roof->replace(1, degree, kOpen, kOpen, bows, knots, u.data(), v.data(), bows, count,
                                 rows(points.begin()));
        }
        VoSurface roof;
        VoSurfaceNode node;
        if (roof.create(1, degree, kOpen, kOpen, bows, knots, u.data(), v.data(), bows, count,
                        rows(points.begin())) ||
            node.create(&roof))
            return 1;
        node.setName("roof");
        return addTargetRef(&node);
    }

 private:
    static double (*rows(std::vector<std::array<double, 4>>::iterator first))[4] {
        return reinterpret_cast<double(*)[4]>(&*first);
    }
};

static std::unique_ptr<VoDagNode> find(const char* name) {
    return std::unique_ptr<VoDagNode>(
        std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode())->searchAcross(name));
}

/// How high the roof is in the middle.
static double height() {
    double top[3];
    const std::unique_ptr<VoSurface> roof(find("roof")->asSurfaceNodePtr()->surface());
    check(roof->eval(1, 0.5, true, top, nullptr, nullptr, nullptr), "middle");
    return top[2];
}

int main() {
    check(VoUniverse::initialize(), "start");
    check(VoCommand::add([]() -> VoUserCommand* { return new Roof; }, "Roof"), "a new kind of command");

    VoGroupNode car;
    check(car.create(), "group");
    car.setName("car");

    // Three bows, 100 cm apart and 40 cm high.
    VoCommand command;
    check(command.create("Roof"), "command");
    for (const double x : {0, 100, 200}) {
        const double knots[] = {0, 1},
                     points[][4] = {{x, 0, 0, 1}, {x, 20, 40, 1}, {x, 130, 40, 1}, {x, 150, 0, 1}};
        VoCurve bow;
        VoCurveNode node;
        check(bow.create(3, kOpen, 2, knots, 4, points), "bow");
        check(node.create(&bow), "node");
        check(car.addChildNode(&node), "into the car");
        node.setName(x == 100 ? "middle" : "end");
        check(command.userCommand()->addConstructorRef(&node), "the command reads it");
    }
    check(command.install(), "install");
    if (command.execute() != 0) return 1;
    check(car.addChildNode(find("roof").get()), "the roof into the car");
    const double built = height();

    check(VoUniverse::store("follow_curves.wire"), "store");
    check(VoUniverse::deleteAll(), "empty the scene");
    check(VoUniverse::retrieve("follow_curves.wire"), "retrieve");
    const double read = height();

    check(find("middle")->setTranslation(0, 0, 25), "raise a bow");
    const double raised = height();

    check(find("car")->setTranslation(0, 0, 10), "lift the car");
    const double lifted = height();
    std::printf(
        "the roof is %g cm high, %g when it was read, %g with its bow raised, %g with all of it lifted\n",
        built, read, raised, lifted);
    const bool isRight = built == 30 && read == 30 && raised == 55 && lifted == 65;
    return writePicture(*meshOfScene(), "follow_curves.bmp") && isRight ? 0 : 1;
}

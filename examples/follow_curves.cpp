// How do I make a surface that follows its curves, also when the scene has been stored and read again? With a command: this one
// stretches a roof over its bows. The file keeps it, and a program that knows its kind runs it whenever a bow has changed.
#include <vorel/VoCommand.h>
#include <vorel/VoCommandRef.h>
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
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
        for (std::unique_ptr<VoCommandRef> each(firstConstructorRef()); each; each.reset(each->nextRef())) {
            const std::unique_ptr<VoDagNode> node(each->dagNode());
            const std::unique_ptr<VoCurve> bow(node->asCurveNodePtr()->curve());
            std::vector<double> knots(bow->numberOfKnots());
            bow->knotVector(knots.data());
            if (bow->form() != kOpen || (!u.empty() && (knots != v || bow->numberOfCVs() != count))) return 1;
            count = bow->numberOfCVs();
            points.resize(points.size() + count);
            bow->CVsWorldPosition(rows(points.end() - count), std::vector<int>(count).data());
            u.push_back(u.size());
            v = knots;
        }
        const int bows = u.size(), knots = v.size(), degree = count - knots + 1;

        // The first run makes the roof, later ones change it.
        if (const std::unique_ptr<VoCommandRef> made(firstTargetRef()); made) {
            const std::unique_ptr<VoDagNode> node(made->dagNode());
            const std::unique_ptr<VoSurface> roof(node->asSurfaceNodePtr()->surface());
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
        node.setName(x == 100 ? "middle" : "end");
        check(command.userCommand()->addConstructorRef(&node), "the command reads it");
    }
    check(command.install(), "install");
    if (command.execute() != 0) return 1;
    const double built = height();

    check(VoUniverse::store("follow_curves.wire"), "store");
    check(VoUniverse::deleteAll(), "empty the scene");
    check(VoUniverse::retrieve("follow_curves.wire"), "retrieve");
    const double read = height();

    check(find("middle")->setTranslation(0, 0, 25), "raise a bow");
    const double raised = height();
    std::printf("the roof is %g cm high, %g when it was read, %g with its bow raised\n", built, read, raised);
    return writePicture(*meshOfScene(), "follow_curves.bmp") && built == 30 && read == 30 && raised == 55 ? 0
                                                                                                          : 1;
}

// How do I let a graph make shapes of mine? A ball is picked for a script, and what comes back follows it. Graphs are calculated by a
// runner, a program of its own (docs/graph-runners.md): without one the command says so, and the scene is as before.
//
//     run_graph [script]    (its input has to have the identifier below; otherwise an empty one)
#include <vorel/VantorCommand.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <fstream>
#include <memory>
#include <string>

#include "check.h"

using namespace qxVantor;

static int countObjects() {
    int count = 0;
    for (std::unique_ptr<VoDagNode> node(VoUniverse::firstDagNode()); node; node.reset(node->nextNode()))
        ++count;
    return count;
}

int main(int argc, char** argv) {
    check(VoUniverse::initialize(), "start");
    const double centre[] = {0, 0, 0};
    VoSurface ball;
    VoSurfaceNode node;
    check(ball.createSphere(centre, 5), "ball");
    check(node.create(&ball), "node");
    check(node.pick(), "pick");

    const std::string script = argc > 1 ? argv[1] : "empty.graph";
    if (argc <= 1) std::ofstream{script};
    const Uuid input{7, 7, 7, 7};
    auto* graph = new MoVantorCmd(0);
    graph->setScriptPath({script.begin(), script.end()});
    graph->setInputNodes({std::make_shared<SelectInputNode>(input, EntityContext::queryPicked())});
    if (!graph->setConstructionHistory(true)) return 1;  // the scene owns it from now on

    const int status = graph->execute();
    if (status == MoVantorCmd::NoRunner) {
        std::printf("No runner is installed. The scene has %d object.\n", countObjects());
        return countObjects() == 1 ? 0 : 1;
    }
    if (status != MoVantorCmd::Done) {
        std::printf("status %d\n", status);
        return 1;
    }
    std::printf("%d objects with what the graph has made\n", countObjects());
    check(node.setTranslation(100, 0, 0), "move the ball");
    VoUniverse::doUpdates(true);  // and the results are those of the moved one
    return 0;
}

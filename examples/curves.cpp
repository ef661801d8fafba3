// Curves: made, put into the scene, measured, joined and reshaped.
#include <vorel/VoArcAttributes.h>
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoUniverse.h>

#include <cstdio>
#include <memory>

// Builds a line and an arc that meet end to end, makes the arc flatter, joins the two and reverses
// the result. Both curves get a node first, because the join works on nodes, yet its outcome is
// read through `line`.
static void print(const char* what, const VoCurve& curve) {
    constexpr double kTolerance = 1e-6;
    double length = 0;
    curve.length(length, true, kTolerance);
    std::printf("%-10s degree %d, %d spans, length %.4f\n", what, curve.degree(), curve.numberOfSpans(),
                length);
}

int main() {
    if (VoUniverse::initialize() != kSuccess) return 1;

    // The arc is a quarter circle of radius 2 about (3, 2), as `between` is (3 + √2, 2 - √2). It
    // leaves b along the line's direction.
    const double a[] = {0, 0, 0}, b[] = {3, 0, 0}, c[] = {5, 2, 0},
                 between[] = {4.4142135623730951, 0.5857864376269049, 0};
    VoCurve line, arc;
    if (line.createLine(a, b) != kSuccess || arc.createArc(b, c, between, false) != kSuccess) return 1;

    VoCurveNode lineNode, arcNode;
    lineNode.create(&line);
    arcNode.create(&arc);
    print("line", line);
    print("arc", arc);

    // A wrapper that an operation answers belongs to the program.
    const std::unique_ptr<VoAttributes> attributes(arc.firstAttribute());
    attributes->asArcAttributesPtr()->setRadius(4);
    print("flatter", arc);

    if (lineNode.join(&arcNode) != kJoinSuccess) return 1;
    print("joined", line);
    return line.reverseCurve() == kSuccess ? 0 : 1;
}

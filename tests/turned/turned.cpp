// Whatever is made of a drawing comes out the same where the drawing is moved, turned, large, small, far away or on another node, and with
// its operands exchanged. That needs no formula, and finds what depends on the axes along which people draw.
//
// Each task runs in a process of its own, so that one that crashes or doesn't end is told like any other. VOREL_TURNED=all runs them all,
// which takes an hour; else there are a few for each operation.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <string>
#include <string_view>

#include "../slowness.h"
#include "application/tolerances.h"
#include "nurbs/numbers/tolerances.h"
#include "operations.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoUniverse.h"

using namespace turned;

namespace {

constexpr int kTasksByDefault = 24;
/// Those in which something was found once.
constexpr struct {
    std::string_view operation, a, b;
} kAlways[] = {
    {"project along x", "curve in space", "upright plane"},
    {"project along x", "line along z", "ball cut at its seam"},
    {"project along y", "upright ring", "tube"},
    {"project along z", "line above", "tube"},
    {"project along z", "line above", "cone with a tip"},
    {"project aslant", "corner", "ball"},
    {"project aslant", "ring", "quarter of a torus"},
    {"project along normals", "slanted line", "cone"},
    {"project along normals", "upright ring", "bonnet"},
    {"project along normals", "line along x", "half a ball"},
    {"project along normals", "line along x", "large ball"},
    {"project along normals", "line along z", "cone with a tip"},
    {"project along normals", "line along a tube", "ball cut at its seam"},
    {"project along normals", "line above", "quarter of a torus"},
    {"project along normals", "ring", "lying tube"},
    {"project along normals", "wave", "half a ball"},
    {"project along normals", "upright ring", "ball aside"},
    {"project along normals", "line along y, beside", "extruded square"},
    {"trim with a curve", "upright ellipse", "tube"},
    {"trim with a curve", "line above", "extruded square"},
    {"draw meetings", "half of a plane", "tube with a window"},
    {"draw meetings", "plane with a window", "tube with a window"},
    {"project along z", "ellipse", "trimmed plane"},
};
constexpr unsigned kMostSeconds = 20 * kSlowness;

using Operands = std::array<const Drawing*, 2>;

/// As people set them who draw so small.
void makeTolerancesFor(const Place& place) {
    const double size = std::min(place.scale, 1.);
    set_crv_fit_tolerance(std::max(get_crv_fit_minimum_tolerance(), 0.01 * size));
    set_trim_crv_fit_tolerance(std::max(get_trim_crv_fit_minimum_tolerance(), 0.001 * size));
    set_crv_intersect_tolerance(0.001 * size);
    set_cos_gap(0.1 * size);
    ZQ_tol_cfit = 0.001 * size;
}

Answer run(const Operation& operation, const Place& place, const Operands& operands) {
    makeTolerancesFor(place);
    Answer answer(place);
    const Drawn a(*operands[0], place);
    const std::unique_ptr<Drawn> b(operands[1] ? new Drawn(*operands[1], place) : nullptr);
    Task task{place, a, b ? *b : a, answer, 0.01 * std::min(place.scale, 1.)};
    operation.run(task);
    VoUniverse::deleteAll();
    return answer;
}

/// Lines for a person to read; none when all is well.
std::string compare(const Operation& operation, const Operands& operands) {
    std::string told;
    const auto tell = [&](const char* where, const std::string& difference) {
        if (!difference.empty()) told += std::string("\n    ") + where + ": " + difference;
    };
    const Answer asDrawn = run(operation, places().front(), operands);
    for (const Place& place : places()) {
        if (place.scale < operation.leastScale) continue;
        // Tolerances can't be as small as the smallest drawing asks for.
        const double accuracy = operation.accuracy * (place.scale < 1 ? 10 : 1);
        if (&place != &places().front())
            tell(place.name,
                 run(operation, place, operands).differenceTo(asDrawn, accuracy, place.scale >= 1));
    }
    if (operation.isSymmetric && operands[0] != operands[1])
        tell("exchanged", run(operation, places().front(), {operands[1], operands[0]})
                              .differenceTo(asDrawn, operation.accuracy, false));
    return told;
}

/// The same in another process.
std::string compareAlone(const Operation& operation, const Operands& operands) {
    int ends[2];
    if (pipe(ends) != 0) return "no pipe";
    const pid_t child = fork();
    if (child == 0) {
        for (const int crash : {SIGSEGV, SIGABRT, SIGFPE}) std::signal(crash, SIG_DFL);
        const rlimit most{kMostSeconds, kMostSeconds + 1};  // its own time: the machine may be busy
        setrlimit(RLIMIT_CPU, &most);
        const std::string told = compare(operation, operands);
        const bool isWritten = write(ends[1], told.data(), told.size()) == static_cast<ssize_t>(told.size());
        _exit(isWritten ? 0 : 1);
    }
    close(ends[1]);
    std::string told;
    char text[4096];
    for (ssize_t count; (count = read(ends[0], text, sizeof text)) > 0;) told.append(text, count);
    close(ends[0]);
    int status = 0;
    waitpid(child, &status, 0);
    if (WIFSIGNALED(status)) return WTERMSIG(status) == SIGXCPU ? "it doesn't end" : "it crashes";
    return status == 0 ? told : "it fails";
}

std::vector<Operands> operandsOf(On on) {
    std::vector<Operands> all;
    const auto pair = [&](const std::vector<Drawing>& first, const std::vector<Drawing>& second, bool once) {
        for (const Drawing& a : first)
            for (const Drawing& b : second)
                if (!once || &a <= &b) all.push_back({&a, &b});
    };
    switch (on) {
        case On::Curve:
            for (const Drawing& each : curves()) all.push_back({&each, nullptr});
            break;
        case On::Surface:
            for (const Drawing& each : surfaces()) all.push_back({&each, nullptr});
            break;
        case On::Curves:
            pair(curves(), curves(), true);
            break;
        case On::CurveAndSurface:
            pair(curves(), surfaces(), false);
            break;
        case On::Surfaces:
            pair(surfaces(), surfaces(), true);
            break;
    }
    return all;
}

class Turned : public testing::TestWithParam<Operation> {
 protected:
    static void SetUpTestSuite() { VoUniverse::initialize(); }
};

TEST_P(Turned, IsTheSame) {
    const char* wanted = std::getenv("VOREL_TURNED");
    const std::vector<Operands> all = operandsOf(GetParam().on);
    const size_t step = wanted ? 1 : std::max<size_t>(all.size() / kTasksByDefault, 1);
    for (size_t i = 0; i < all.size(); ++i) {
        const auto isHere = [&](const auto& task) {
            return task.operation == GetParam().name && task.a == all[i][0]->name &&
                   task.b == all[i][1]->name;
        };
        if (i % step != 0 && !std::ranges::any_of(kAlways, isHere)) continue;
        const std::string told = compareAlone(GetParam(), all[i]);
        EXPECT_TRUE(told.empty()) << GetParam().name << " of " << all[i][0]->name
                                  << (all[i][1] ? " and " : "") << (all[i][1] ? all[i][1]->name : "") << ": "
                                  << told;
    }
}

std::string nameOf(const testing::TestParamInfo<Operation>& info) {
    std::string name = info.param.name;
    std::ranges::replace(name, ' ', '_');
    return name;
}
INSTANTIATE_TEST_SUITE_P(All, Turned, testing::ValuesIn(operations()), nameOf);

}  // namespace

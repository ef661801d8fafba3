// Surfaces for tests, as programs give them and get them.
#pragma once
#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "base/undo.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "wrappers.h"

namespace surface_tests {

using Row = std::array<double, 4>;

/// What VoSurface::create takes. Direction 0 is u.
struct Arrays {
    int degree[2];
    curveFormType form[2] = {kOpen, kOpen};
    std::vector<double> knots[2];
    // The numbers of vertices in u and in v, including those that a periodic direction repeats.
    int count[2];
    std::vector<Row> points;
    // Chooses the form of create and replace that is also told the numbers of knots. Points are
    // then not repeated in periodic directions.
    bool ofSpans = false;

    // The points run through v first. With count = {4, 5}, the vertex (2, 3) is points[2 * 5 + 3],
    // the 13th counted from 0.
    Row& at(int i, int j) { return points[i * count[1] + j]; }
    /// Vertices at (i, j) with the height i j / 10 and the weight 1. Periodic directions begin anew where they have to.
    void setPoints() {
        const auto place = [this](int direction, int i) {
            const bool repeats = form[direction] == kPeriodic && !ofSpans;
            // A periodic direction with 7 vertices of degree 3 has 4 different ones: i = 4, 5, 6
            // lands on 0, 1, 2 again. The maximum with 1 avoids a remainder by zero when there are
            // no more vertices than the degree.
            return 1.0 * (repeats ? i % std::max(count[direction] - degree[direction], 1) : i);
        };
        points.clear();
        for (int i = 0; i < count[0]; ++i)
            for (int j = 0; j < count[1]; ++j)
                points.push_back({place(0, i), place(1, j), place(0, i) * place(1, j) / 10, 1});
    }

    /// Calls create or replace, in the form that fits.
    template <class Make, class MakeOfSpans>
    VoStatusCode give(Make make, MakeOfSpans makeOfSpans) const {
        // Each Row is four doubles in sequence, so the points can be passed as an array of rows
        // without copying.
        const auto* rows = reinterpret_cast<const double(*)[4]>(points.data());
        if (!ofSpans)
            return make(degree[0], degree[1], form[0], form[1], knots[0].data(), knots[1].data(), count[0],
                        count[1], rows);
        return makeOfSpans(degree[0], degree[1], form[0], form[1], static_cast<int>(knots[0].size()),
                           static_cast<int>(knots[1].size()), knots[0].data(), knots[1].data(), count[0],
                           count[1], rows);
    }
    VoStatusCode create(VoSurface& surface) const {
        // Two lambdas, because the overloads take different argument lists; the one for spans ends
        // in two optional pointers, left null here.
        return give([&](auto... all) { return surface.create(all...); },
                    [&](auto... all) { return surface.create(all..., nullptr, nullptr); });
    }
    VoStatusCode replace(VoSurface& surface) const {
        return give([&](auto... all) { return surface.replace(all...); },
                    [&](auto... all) { return surface.replace(all..., nullptr, nullptr); });
    }
};

/// All that a program can read of a surface's shape.
struct Shape {
    std::vector<double> knots[2];
    std::vector<Row> points;
    // Compares the doubles exactly, without a tolerance, so a shape has to come back bit for bit
    // equal in value after undo.
    bool operator==(const Shape&) const = default;

    static Shape of(const VoSurface& surface) {
        Shape shape;
        shape.knots[0].resize(surface.realuNumberOfKnots());
        shape.knots[1].resize(surface.realvNumberOfKnots());
        // The calls below write into memory of the caller without being told its size, so the
        // arrays must have their full length first.
        shape.points.resize(surface.uNumberOfCVsInclMultiples() * surface.vNumberOfCVsInclMultiples());
        EXPECT_EQ(surface.realuKnotVector(shape.knots[0].data()), kSuccess);
        EXPECT_EQ(surface.realvKnotVector(shape.knots[1].data()), kSuccess);
        EXPECT_EQ(
            surface.CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(shape.points.data())),
            kSuccess);
        return shape;
    }
};

class Surfaces : public Wrappers {
 protected:
    // Empties the history, so that an undo in a later test cannot reach edits of this one.
    ~Surfaces() override { qxUndo::getInstalledManager()->clear(); }

    // Whatever the edits do lands in one group, which a single undo() takes back.
    static void edit(const std::function<void()>& edits) {
        qxUndo::getInstalledManager()->openGroup("edit");
        edits();
        qxUndo::getInstalledManager()->closeGroup();
    }
    // A failing ASSERT leaves this function alone; the test that called it goes on.
    static void undo() { ASSERT_TRUE(qxUndo::getInstalledManager()->undo()); }
    static void redo() { ASSERT_TRUE(qxUndo::getInstalledManager()->redo()); }
};

}  // namespace surface_tests

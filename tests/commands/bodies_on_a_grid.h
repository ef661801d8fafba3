// Bodies drawn on a grid, so that faces of several come to lie in each other. Users cut them to what they mean, and that is known.
#pragma once
#include <algorithm>
#include <utility>

#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/surface_measure.h"
#include "united_bodies.h"

namespace scene_test {

using qxLinear::Point;
using qxLinear::Vector;

// Keeps each body twice: as drawn faces, and as a rule that says whether a place is inside it.
// goOn joins the next body to the whole, builds the rule for the result and lets cutTo trim the
// faces to it. The expect methods then count cells by the rule and compare them with what the
// faces measure, so that expected values don't come from the surfaces. Draw the next body before
// goOn, and pass the same `all` on from call to call.
enum class Op { Unite, CutOut, Common };
using Shape = std::function<bool(const Point&)>;  ///< whether a place is in it

class BodiesOnAGrid : public UnitedBodies {
 protected:
    static constexpr Box kBlock{{0, 0, 0}, {100, 60, 30}};
    // The walls of shapes given to expectShape have to lie on multiples of this.
    static constexpr int kGrid = 5;

    // Box is negative inside, so a place exactly on a wall counts as outside.
    static Shape in(const Box& box) {
        return [=](const Point& at) { return box(at) < 0; };
    }
    // Both shapes are captured by value, so the result stays valid when the caller assigns a new
    // shape to the variable it passed.
    static Shape made(const Shape& a, Op op, const Shape& b) {
        return [=](const Point& at) {
            return op == Op::Unite ? a(at) || b(at) : op == Op::CutOut ? a(at) && !b(at) : a(at) && b(at);
        };
    }
    /// Of what bounds the body users leave what bounds the next one, but for faces of one that they keep instead.
    static void cutTo(
        const Shape& next, const Shape& before, const std::vector<Dag_node*>& its,
        const Shape& kept = [](const Point&) { return false; }) {
        for (Dag_node* const face : its) {
            if (DAG_get_disp_invisible(face) || DAG_is_trimmed_away(face)) continue;
            const ZqOwned<zq_surface> surface = MO_copy_world_surface(face);
            enum class Part { NotThere, Stays, Goes };
            const auto partAt = [&](double u, double v) {
                const Point at = nurbs::pointAt(*surface, u, v);
                const Vector aside = 1e-5 * nurbs::normalAt(*surface, u, v);
                // A face bounds a body only where one side is in and the other is out. Where both
                // sides agree, that part was cut earlier and must not be counted.
                if (before(at + aside) == before(at - aside)) return Part::NotThere;
                // If a block ends at x = 100 and a united box spans 80 to 120, both sides of the
                // block's end are inside the result, so it goes. Where `kept` has a wall too, this
                // one goes as well, or the wall would be there twice.
                return next(at + aside) == next(at - aside) || kept(at + aside) != kept(at - aside)
                           ? Part::Goes
                           : Part::Stays;
            };
            const double sizeU = surface->u.end() - surface->u.start(),
                         sizeV = surface->v.end() - surface->v.start();
            std::vector<std::pair<double, double>> going;
            size_t there = 0;
            constexpr int kSteps = 60;
            for (int i = 0; i < kSteps * kSteps; ++i) {
                // The uneven shares keep samples off grid lines. On a side of 100, the line at 5
                // is at step 3, between samples 2.51 and 3.51.
                const double u = surface->u.start() + sizeU * (i % kSteps + 0.51) / kSteps,
                             v = surface->v.start() + sizeV * (i / kSteps + 0.47) / kSteps;
                const Part its = partAt(u, v);
                const auto isOther = [&](double shareU, double shareV) {
                    return partAt(u + shareU * sizeU, v + shareV * sizeV) != its;
                };
                constexpr double kNear = 0.001;  // nobody picks so near to a line
                // Samples whose neighbours differ are left out of both counts. The outermost
                // sample is 0.47 / 60, about 0.008, from the edge, so these neighbours stay on the
                // surface.
                if (its == Part::NotThere || isOther(kNear, 0) || isOther(-kNear, 0) || isOther(0, kNear) ||
                    isOther(0, -kNear))
                    continue;
                ++there;
                if (its == Part::Goes) going.emplace_back(u, v);
            }
            // This also catches a face without a single sample, which would otherwise count as
            // going entirely, 0 being equal to 0.
            if (going.empty()) continue;
            const bool isAll = going.size() == there;
            // Hidden faces are skipped by later cuts and by shownArea.
            if (isAll) DAG_set_disp_invisible(face, true);
            EXPECT_TRUE(isAll || mo_trim_node_with_picks(face, TrimSide::Discard, going));
        }
    }
    double shownArea() const {
        double area = 0;
        for (Dag_node* const face : faces) {
            if (DAG_get_disp_invisible(face) || DAG_is_trimmed_away(face)) continue;
            std::vector<zq_face*> left;
            MO_copy_world_faces(DagNodeInstance(face), left);
            for (zq_face* const its : left) {
                const ZqOwnedFaces owned(its);
                area += zq_mp_area_fac(its, 1e-6);
            }
        }
        return area;
    }
    /// All faces drawn since then.
    Dag_node* together(const char* name, size_t from) {
        Dag_node* const group = make(name);
        for (size_t i = from; i < faces.size(); ++i) DAG_group_general(group, faces[i], true, true);
        return group;
    }
    /// The next body is united with the whole, or cut out of it, and both are grouped. `all` is what they make.
    Dag_node* goOn(Dag_node* whole, Shape& all, Op op, Dag_node* next, const Shape& its, int status = 0) {
        const std::vector<Dag_node*> ofNext = childrenOf(next);
        // The whole may be nested groups from earlier calls, so its faces are taken to be
        // everything drawn that isn't a child of `next`. Nothing unrelated may have been drawn.
        std::vector<Dag_node*> ofWhole = faces;
        std::erase_if(ofWhole,
                      [&](const Dag_node* face) { return std::ranges::find(ofNext, face) != ofNext.end(); });
        const Shape before = all;
        all = made(before, op, its);
        meet(next, whole, true, status);
        // Only the second call gets `before` as kept: where walls of both coincide, the whole
        // keeps its face and the next body loses its own.
        cutTo(all, before, ofWhole), cutTo(all, its, ofNext, before);
        MSG_send_update();
        Dag_node* const both = make("both");
        for (Dag_node* const each : {whole, next}) DAG_group_general(both, each, true, true);
        MSG_send_update();
        return both;
    }
    Dag_node* drawPin(const Point& from, const Point& to, double radius) {
        // Taken before drawing, so that together groups just the wall and the two ends.
        const size_t first = faces.size();
        const Vector along = to - from;
        draw(zq_srf_cyl(from.data(), to.data(), radius));
        for (const Point& end : {from, to}) face({}, {zq_bs_cir_CrN(end.data(), radius, along.data())});
        return together("pin", first);
    }
    void expectShape(const Shape& shape) const {
        int cells = 0, walls = 0;
        for (int x = -50; x < 150; x += kGrid)
            for (int y = -50; y < 110; y += kGrid)
                for (int z = -50; z < 80; z += kGrid) {
                    const Point at(x + kGrid / 2., y + kGrid / 2., z + kGrid / 2.);
                    cells += shape(at);
                    // Looking only towards higher coordinates counts each wall once. The block
                    // gives 20 * 12 * 6 = 1440 cells, thus 180000, and 864 walls, thus an area of
                    // 21600. Shapes must stay clear of the range's lower border, where no cell
                    // looks back.
                    for (const Vector& next : {Vector(kGrid, 0, 0), {0, kGrid, 0}, {0, 0, kGrid}})
                        walls += shape(at) != shape(at + next);
                }
        EXPECT_NEAR(volumes(), cells * kGrid * kGrid * kGrid, 0.1);
        EXPECT_NEAR(shownArea(), walls * kGrid * kGrid, 0.1);
    }
    /// It is closed. Columns in the middles of small squares tell, as pins stand upright.
    void expectVolume(const Shape& shape) const {
        // Heights have to be multiples of 5, from 0 to 50, as nothing outside is counted. Each
        // sample stands for 0.3125, so the tolerance of 20 allows for 64 of them along round
        // walls.
        constexpr double kWide = 0.25, kHigh = 5;
        size_t cells = 0;
        for (double x = -20 + kWide / 2; x < 120; x += kWide)
            for (double y = -20 + kWide / 2; y < 80; y += kWide)
                for (double z = kHigh / 2; z < 50; z += kHigh) cells += shape({x, y, z});
        EXPECT_NEAR(volumes(), double(cells) * kWide * kWide * kHigh, 20);
    }
    /// It goes through all that is drawn here.
    Dag_node* drawSheet(int axis, double place, bool isTurned) {
        Point corner(-90, -90, -90);
        corner[axis] = place;
        Point along = corner, aside = corner;
        // For axis 2 these are x and y, so the sheet spans -90 to 150 in both at height `place`.
        along[(axis + 1) % 3] = aside[(axis + 2) % 3] = 150;
        if (isTurned) std::swap(along, aside);
        return draw(zq_srf_pln(corner.data(), along.data(), aside.data()));
    }
    static Intersect& meetSheet(Dag_node* body, Dag_node* sheet, bool isSheetFirst, int status) {
        auto made = std::make_unique<Intersect>();
        made->first = isSheetFirst ? sheet : body, made->target = isSheetFirst ? body : sheet;
        made->isOnBoth = true, made->tolerance = 1e-3;
        return install(std::move(made), status);
    }
    /// What lies beyond x is cut off, and comes back for a while.
    void expectHalves(const std::vector<Dag_node*>& parts, const Shape& all, double x, bool isWholeFirst) {
        // Copied before the half is drawn, so that its faces aren't among those of the body.
        const std::vector<Dag_node*> ofAll = faces;
        Dag_node* const whole = make("whole");
        for (Dag_node* const each : parts) DAG_group_general(whole, each, true, true);
        // It reaches past the block on the other sides, so that only its wall at x cuts the block.
        const Box beyond{{x, -5, -5}, {105, 65, 55}};
        Dag_node* const half = draw(beyond);
        MSG_send_update();
        isWholeFirst ? meet(whole, half) : meet(half, whole);
        const Shape left = made(all, Op::CutOut, in(beyond));
        // No kept shape is given, so x must not be where the body itself has a wall.
        cutTo(left, all, ofAll), cutTo(left, in(beyond), childrenOf(half));
        // For the plain block and x = 50 the volume goes from 90000 to 99000 and back, so the last
        // step shows that moving back restores the first result.
        for (const double by : {0, 5, 0}) {
            edit([&] { moveTo(half, {by, 0, 0}); });
            expectVolume(made(all, Op::CutOut, in(beyond.moved({by, 0, 0}))));
        }
    }
};

}  // namespace scene_test

// Unit squares side by side as one patchwork, so that areas are known, and lines on them that commands draw.
#pragma once
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numeric>
#include <utility>
#include <vector>

#include "bodies/patchworks.h"
#include "commands/trim/patchwork_trims.h"
#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "with_commands.h"

namespace scene_test {

using namespace qxDMD;

/// A straight line, drawn on all squares that it crosses.
struct DrawLine final : CommandOf<DrawLine> {
    static constexpr int kNumber = 126;
    Input<Dag_node*> line;
    std::vector<Input<Dag_node*>> squares;
    std::vector<Output<MO_Curve_on_Surface*>> drawn;
    template <class Io>
    void fields(Io& io) {
        io("line", line);
        io("squares", squares);
        io("drawn", drawn);
    }
    int run() override;
};
inline const CommandRow drawLineRow(DrawLine::kNumber, "DrawLine", kDrawsOnSurfaces, makeCommand<DrawLine>);

inline double cornerOf(const Dag_node* square, int axis) {
    return DAG_get_zq_surface(square)->cvs[axis];
}

/// The part of the way from a to b within the square. Null where there is none.
inline ZqOwned<zq_spline> within(const Dag_node* square, const double* a, const double* b) {
    double from = 0, to = 1;
    for (const int i : {0, 1}) {
        const double low = cornerOf(square, i) - a[i], way = b[i] - a[i];
        if (way == 0 && (low > 0 || low < -1)) return nullptr;
        if (way == 0) continue;
        from = std::max(from, std::min(low / way, (low + 1) / way));
        to = std::min(to, std::max(low / way, (low + 1) / way));
    }
    if (to - from < 1e-9) return nullptr;
    double start[3] = {}, end[3] = {};
    for (const int i : {0, 1}) {
        start[i] = std::clamp(std::lerp(a[i], b[i], from) - cornerOf(square, i), 0., 1.);
        end[i] = std::clamp(std::lerp(a[i], b[i], to) - cornerOf(square, i), 0., 1.);
    }
    return ZqOwned<zq_spline>(zq_bs_line_2pt(start, end));
}

inline int DrawLine::run() {
    const ZqOwned<zq_spline> course = MO_copy_world_spline(line);
    CurvesByNode curves;
    for (Dag_node* square : squares) {
        UvCurves its;
        if (auto part = within(square, course->cv(0), course->cv(1))) its.push_back({std::move(part)});
        if (!its.empty()) curves.emplace_back(square, std::move(its));
    }
    showOnEach(drawn, std::move(curves));
    return 0;
}

inline auto Near(const std::vector<double>& numbers) {
    return testing::Pointwise(testing::DoubleNear(1e-9), numbers);
}

class PatchworkTrims : public WithCommands {
 protected:
    /// Squares from (0, 0) on.
    void makeSheet(int width, int height) {
        edit([&] {
            whole = make("whole");
            PatchMesh mesh;
            for (int i = 0; i < (width + 1) * (height + 1); ++i) mesh.addVertex();
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const double points[] = {x + 0., y + 0., 0, x + 1., y + 0., 0,
                                             x + 0., y + 1., 0, x + 1., y + 1., 0},
                                 knots[] = {0, 1};
                    Dag_node* node = DAG_new_surface_node(
                        zq_srf_from_array(3, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, points, knots, knots),
                        "square");
                    DAG_insert_below(whole, node);
                    const int v = y * (width + 1) + x;
                    const int32_t f = mesh.addFace(std::array{v, v + 1, v + width + 2, v + width + 1}, node);
                    PatchSide sides[] = {{0, 1, 0}, {0, 1, 1}, {1, 0, 2}, {1, 0, 3}};
                    int i = 0;
                    mesh.eachSide(f, [&](int32_t e) { mesh.editEdge(e) = sides[i++]; });
                    squares.push_back(node);
                }
            auto* attribute = new MultiSurface;
            DAG_get_DagNode(whole)->addAttribute(Owned<DagNodeAttribute>(attribute));
            attribute->setTopology(MultiSurfaceTopology(mesh));
        });
    }
    /// Drawn on the squares once and for all.
    void draw(double x0, double y0, double x1, double y1) {
        const double a[] = {x0, y0}, b[] = {x1, y1};
        for (Dag_node* square : MultiSurface::find(whole)->getPatchNodes())
            if (auto part = within(square, a, b)) DAG_create_curve_on_surface(square, part.release());
    }
    /// The same by a command.
    Dag_node* drawFollowing(double x0, double y0, double x1, double y1) {
        Dag_node* course = line({{x0, y0, 0}, {x1, y1, 0}});
        auto made = std::make_unique<DrawLine>();
        made->line = course;
        made->squares.assign(squares.begin(), squares.end());
        MO_Command* command = MO_cmd_add(DrawLine::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        EXPECT_EQ(MO_cmd_execute(command), 0);
        return course;
    }

 public:
    static void moveTo(Dag_node* node, double x, double y) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x, transform.translation[1] = y;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    /// u and v of about the nearest place on a surface: for picks.
    static std::pair<double, double> nearestTo(const Dag_node* ground, const std::array<double, 3>& place) {
        const zq_surface& s = *DAG_get_zq_surface(ground);
        std::pair<double, double> nearest;
        double least = HUGE_VAL;
        for (double i = 0.513; i < 100; ++i)
            for (double k = 0.487; k < 100; ++k) {
                const double u = std::lerp(s.u.start(), s.u.end(), i / 100),
                             v = std::lerp(s.v.start(), s.v.end(), k / 100);
                const double off =
                    distance(qxLinear::Point(at(s, u, v).data()), qxLinear::Point(place.data()));
                if (off < least) least = off, nearest = {u, v};
            }
        return nearest;
    }
    static double areaOf(const Dag_node* patch) {
        if (DAG_is_trimmed_away(patch)) return 0;
        const zq_face* faces = DAG_get_first_trim_region(patch);
        if (!faces) return zq_area_srf(DAG_get_zq_surface(patch), 1e-9);
        double area = 0;
        zq_for_ring(faces, [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
        return area;
    }
    static double areaOf(const std::vector<Dag_node*>& patches) {
        return std::accumulate(patches.begin(), patches.end(), 0.,
                               [](double sum, const Dag_node* patch) { return sum + areaOf(patch); });
    }

 protected:
    double area() const { return areaOf(squares); }
    std::vector<double> areas() const {
        std::vector<double> all;
        for (const Dag_node* square : squares) all.push_back(areaOf(square));
        return all;
    }
    bool trim(TrimSide side, PatchworkPicks picks) {
        bool isDone = false;
        edit([&] { isDone = MO_msf_trim(whole, side, picks); });
        return isDone;
    }
    const MsfTrimInfo& trims() const { return MultiSurface::find(whole)->getTrimInfo(); }

    Dag_node* whole = nullptr;
    std::vector<Dag_node*> squares;
};

}  // namespace scene_test

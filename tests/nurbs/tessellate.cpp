#include "nurbs/tessellate.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "face_fixtures.h"
#include "nurbs/transform.h"
#include "nurbs/vectors.h"

using namespace nurbs;

namespace {

struct Measured {
    double deviation = 0;  ///< of the surface from its triangles, sampled densely
    double volume = 0, area = 0;
    double leastTurn = 1;  ///< smallest cosine between a triangle and the normals at its corners
    int open = 0;          ///< edges that don't have exactly one neighbour the other way round
    size_t triangles = 0;
};

Measured measure(const Tessellation& t, const std::vector<const zq_face*>& faces) {
    Measured m;
    std::map<std::pair<int, int>, int> edges;
    for (size_t f = 0; f < t.faces.size(); ++f) {
        const FaceMesh& mesh = t.faces[f];
        m.triangles += mesh.triangles.size();
        for (const auto& triangle : mesh.triangles) {
            const MeshVertex* v[3];
            for (int i = 0; i < 3; ++i) v[i] = &mesh.vertices[triangle[i]];
            for (int i = 0; i < 3; ++i) ++edges[{v[i]->place, v[(i + 1) % 3]->place}];
            double a[3], b[3], n[3];
            zq_V_AmB(v[1]->point, v[0]->point, a, 3), zq_V_AmB(v[2]->point, v[0]->point, b, 3);
            zq_V_AxB(a, b, n);
            const double twice = zq_v_len(n, 3);
            m.area += 0.5 * twice;
            m.volume += zq_v_dot(v[0]->point, n, 3) / 6;
            if (!(twice > 0)) {
                m.leastTurn = -2;
                continue;
            }
            for (int i = 0; i < 3; ++i)
                m.leastTurn = std::min(m.leastTurn, zq_v_dot(v[i]->normal, n, 3) / twice);
            constexpr int kSteps = 6;
            for (int i = 0; i <= kSteps; ++i)
                for (int j = 0; i + j <= kSteps; ++j) {
                    double uv[2], p[3];
                    const double x = double(i) / kSteps, y = double(j) / kSteps;
                    for (int c = 0; c < 2; ++c)
                        uv[c] = v[0]->uv[c] * (1 - x - y) + v[1]->uv[c] * x + v[2]->uv[c] * y;
                    if (zq_eval2_0(uv[0], uv[1], faces[f], p) != 0) return {HUGE_VAL};
                    m.deviation = std::max(m.deviation, std::abs(zq_v_difdot(p, v[0]->point, n, 3)) / twice);
                }
        }
    }
    for (const auto& [edge, count] : edges) {
        const auto back = edges.find({edge.second, edge.first});
        m.open += count != 1 || back == edges.end() || back->second != 1;
    }
    return m;
}

Measured measure(const Tessellation& t, const zq_face* ring) {
    std::vector<const zq_face*> faces;
    zq_for_ring(ring, [&](const zq_face* face) { faces.push_back(face); });
    return measure(t, faces);
}

}  // namespace

TEST(Tessellate, SphereAndTorusCloseAndMatchTheirVolume) {
    struct Body {
        const char* name;
        Surface surface;
        double volume, area;
    };
    const double pi = M_PI;
    Body bodies[] = {{"sphere", makeSphere(10), 4 / 3. * pi * 1000, 4 * pi * 100},
                     {"torus", makeTorus(10, 3), 2 * pi * pi * 90, 4 * pi * pi * 30}};
    for (const Body& body : bodies)
        for (const double chord : {1.0, 0.1, 0.01}) {
            SCOPED_TRACE(std::string(body.name) + " at " + std::to_string(chord));
            const Face face(zq_face_srf(body.surface.get()));
            MeshLimits limits;
            limits.chord = chord;
            const Tessellation t = tessellate(body.surface.get(), limits);
            ASSERT_TRUE(t.done());
            const Measured m = measure(t, face.get());
            EXPECT_LE(m.deviation, chord);
            EXPECT_EQ(m.open, 0);
            EXPECT_GT(m.leastTurn, 0.5);
            EXPECT_NEAR(m.volume, body.volume, body.area * chord);
            EXPECT_LT(m.volume, body.volume);
            EXPECT_NEAR(m.area, body.area, body.area * chord / 3 * 1.5);
        }
}

namespace {

/// A wall between the same side of two sheets, seen from outside. Sides run counter-clockwise.
zq_face* makeWall(const zq_surface& top, const zq_surface& bottom, int side) {
    const int n = top.u.cvCount();
    const Surface wall(zq_bld_srf(3, 3, 1, top.u.spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    wall->u.knots = top.u.knots, wall->v.knots = {0, 1};
    for (int i = 0; i < n; ++i) {
        const int along[4][2] = {{i, 0}, {n - 1, i}, {n - 1 - i, n - 1}, {0, n - 1 - i}};
        std::copy_n(bottom.cv(along[side][0], along[side][1]), 3, wall->cv(i, 0));
        std::copy_n(top.cv(along[side][0], along[side][1]), 3, wall->cv(i, 1));
    }
    return zq_face_srf(wall.get());
}

/// The inside of a hole: a tube whose normals point to its axis.
zq_face* makeTube(double x, double y, double r, double bottom, double top) {
    const Surface tube = revolve({{{r, top, 1}, {r, 0.5 * (bottom + top), 1}, {r, bottom, 1}}, ZQ_FORM_OPEN});
    const double move[3] = {x, y, 0};
    zq_translate(tube.get(), move);
    return zq_face_srf(tube.get());
}

/// Two sheets one above the other, with the same round holes, and everything that closes the space between them.
Shell makeSlab(const zq_surface& top, const zq_surface& bottom, double thickness,
               const std::vector<std::array<double, 3>>& holes) {
    const double side = top.u.end(), size = top.cv(top.u.cvCount() - 1, 0)[0];
    Shell shell;
    const auto join = [&](zq_face* face) {
        if (!shell)
            shell.reset(zq_sh_face(face));
        else
            EXPECT_GT(zq_sh_join_face_e(shell.get(), face, 1e-6, 5), 0);
    };
    const auto sheet = [&](const zq_surface& surface) {
        std::vector<zq_curve*> loops{makeLoop({{0, 0}, {side, 0}, {side, side}, {0, side}})};
        for (const auto& h : holes)
            loops.push_back(makeCircle(h[0] * side / size, h[1] * side / size, h[2] * side / size));
        return makeFace(&surface, loops).release();
    };
    join(sheet(top));
    for (int i = 0; i < 4; ++i) join(makeWall(top, bottom, i));
    for (const auto& h : holes) join(makeTube(h[0], h[1], h[2], -thickness, 0));
    join(sheet(bottom));
    return shell;
}

}  // namespace

TEST(Tessellate, ShellsOfTrimmedFacesCloseAndMatchTheirVolume) {
    const auto wave = [](double x, double y) { return std::sin(x) + 0.5 * std::cos(1.3 * y); };
    const std::vector<std::array<double, 3>> holes{
        {2, 2, 1}, {5, 2.5, 0.5}, {8, 2, 1.5}, {2, 7, 1.9}, {6.5, 6.5, 0.01}};
    double drilled = 0, rims = 0;
    for (const auto& h : holes) drilled += M_PI * h[2] * h[2], rims += 2 * M_PI * h[2];
    struct Body {
        const char* name;
        Shell shell;
        double volume, area;
    };
    const Surface flatTop = makePlane(6), flatBottom = makeSheet(6, 10, [](double, double) { return -2.0; });
    const Surface top = makeSheet(12, 10, wave),
                  bottom = makeSheet(12, 10, [&](double x, double y) { return wave(x, y) - 2; });
    Body bodies[] = {{"drilled plate", makeSlab(*flatTop, *flatBottom, 2, holes), 200 - 2 * drilled,
                      280 - 2 * drilled + 2 * rims},
                     {"wavy slab", makeSlab(*top, *bottom, 2, {}), 200, 0}};
    for (const Body& body : bodies)
        for (const double chord : {0.3, 0.01, 0.001}) {
            SCOPED_TRACE(std::string(body.name) + " at " + std::to_string(chord));
            EXPECT_TRUE(body.shell->closed);
            MeshLimits limits;
            limits.chord = chord;
            const Tessellation t = tessellate(body.shell.get(), limits);
            ASSERT_TRUE(t.done());
            const Measured m = measure(t, body.shell->first);
            EXPECT_LE(m.deviation, chord);
            EXPECT_EQ(m.open, 0);
            EXPECT_GT(m.leastTurn, 0.5);
            EXPECT_NEAR(m.volume, body.volume, 400 * chord);
            if (body.area > 0) {
                EXPECT_NEAR(m.area, body.area, 400 * chord);
            }
        }
}

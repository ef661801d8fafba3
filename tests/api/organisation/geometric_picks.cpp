// Programs find what a box, a ray or a sphere meets. Here triangles say what is right: many, and each is looked at.
#include <array>
#include <random>
#include <set>
#include <tuple>

#include "../../nurbs/face_fixtures.h"
#include "../../scene/shapes.h"
#include "../nodes.h"
#include "base/linear/matrix.h"
#include "meshes/closest.h"
#include "nurbs/triangles/tessellate.h"
#include "vorel/VoBoxPick.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoRayPick.h"
#include "vorel/VoSet.h"
#include "vorel/VoSpherePick.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"

namespace {

using qxLinear::cross;
using qxLinear::dot;
using qxLinear::Point;
using qxLinear::Vector;
using Triangle = std::array<Point, 3>;

constexpr double kChord = 0.002;
constexpr double kUnsure =
    5 * kChord;  ///< triangles can't tell what lies closer to the edge of a shape than that

double distanceTo(const Triangle& t, const Point& point, Point& nearest) {
    const Vector b = t[1] - t[0], c = t[2] - t[0], p = point - t[0];
    const auto place = qxGeom::nearestOnTriangle(b.data(), c.data(), p.data());
    nearest = t[0] + b * place.weights[1] + c * place.weights[2];
    return std::sqrt(place.distance2);
}

/// Cuts the triangle down to the box, side by side.
bool reachesInto(const Triangle& triangle, const Point& low, const Point& high) {
    std::vector<Point> polygon(triangle.begin(), triangle.end());
    for (int side = 0; side < 6 && !polygon.empty(); ++side) {
        const int c = side / 2;
        const auto depth = [&](const Point& p) { return side % 2 ? high[c] - p[c] : p[c] - low[c]; };
        std::vector<Point> cut;
        for (size_t i = 0; i < polygon.size(); ++i) {
            const Point &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
            if (depth(a) >= 0) cut.push_back(a);
            if ((depth(a) >= 0) != (depth(b) >= 0))
                cut.push_back(a + (b - a) * (depth(a) / (depth(a) - depth(b))));
        }
        polygon = std::move(cut);
    }
    return !polygon.empty();
}

/// Where the ray goes through the triangle: it passes all sides on the same hand.
bool isCrossed(const Triangle& t, const Point& origin, const Vector& direction, double& along) {
    double hand[3];
    for (int i = 0; i < 3; ++i) hand[i] = dot(cross(t[i] - origin, t[(i + 1) % 3] - origin), direction);
    if (!((hand[0] > 0 && hand[1] > 0 && hand[2] > 0) || (hand[0] < 0 && hand[1] < 0 && hand[2] < 0)))
        return false;
    const Vector normal = cross(t[1] - t[0], t[2] - t[0]);
    along = dot(t[0] - origin, normal) / dot(direction, normal);
    return along > 0;
}

struct Thing {
    std::unique_ptr<VoObject> object;
    std::vector<Triangle> triangles;
    Point low{1e9, 1e9, 1e9}, high{-1e9, -1e9, -1e9};
};

/// Bent sheets with one or two holes and a part of a torus, 2 wide.
Face newFace(int kind) {
    const double bend = 0.1 * (kind % 5);
    const Surface sheet =
        makeSheet(5 + kind % 3, 2, [&](double x, double y) { return bend * (x * x - x * y); });
    const double side = sheet->u.end();
    if (kind % 4 == 3) {
        const Surface torus = makeTorus(0.7, 0.3);
        return makeFace(torus.get(),
                        {makeLoop({{0.5, 0.5}, {3.2, 0.7}, {3, 3.5}, {0.6, 3}}), makeCircle(2, 2, 0.4)});
    }
    std::vector<zq_curve*> loops = {
        makeLoop({{0, 0}, {side, 0}, {0.9 * side, 0.8 * side}, {0.1 * side, side}}),
        makeCircle(0.5 * side, 0.4 * side, 0.2 * side)};
    if (kind % 2) loops.push_back(makeCircle(0.3 * side, 0.8 * side, 0.08 * side));
    return makeFace(sheet.get(), loops);
}

class GeometricPicks : public Nodes {
 protected:
    double random(double from, double to) { return std::uniform_real_distribution(from, to)(m_random); }
    Point randomPoint(double size) { return {random(0, size), random(0, size), random(0, size)}; }

    /// Trimmed faces all over a cube, a third of them below groups that move, turn and stretch them.
    std::vector<Thing> newThings(int count, double size) {
        constexpr int kKinds = 12;
        std::vector<Face> faces;
        std::vector<nurbs::Tessellation> meshes;
        for (int i = 0; i < kKinds; ++i) {
            faces.push_back(newFace(i));
            meshes.push_back(nurbs::tessellateFace(faces.back().get(), {.chord = kChord}));
            EXPECT_TRUE(meshes.back().done());
        }
        std::vector<Thing> things(count);
        for (int i = 0; i < count; ++i) {
            const std::unique_ptr<VoSurfaceNode> node(
                VoSurfaceExt::createSurfaceNode(zq_face_copy(faces[i % kKinds].get())));
            node->setRotation(random(0, 360), random(0, 360), random(0, 360));
            const Point at = randomPoint(size);
            if (i % 3 == 0) {
                const Group group = make(("group" + std::to_string(i)).c_str());
                group->addChildNode(node.get());
                group->setScale(1, 1.5, 0.7);
                group->setRotation(random(0, 360), 0, 0);
                group->setTranslation(at[0], at[1], at[2]);
            } else {
                node->setTranslation(at[0], at[1], at[2]);
            }
            double matrix[4][4];
            node->globalTransformationMatrix(matrix);
            const qxLinear::AffineMatrix toWorld(matrix);
            const nurbs::FaceMesh& mesh = meshes[i % kKinds].faces[0];
            Thing& thing = things[i];
            for (const auto& corners : mesh.triangles) {
                Triangle& triangle = thing.triangles.emplace_back();
                for (int k = 0; k < 3; ++k) {
                    triangle[k] = Point(mesh.vertices[corners[k]].point) * toWorld;
                    for (int c = 0; c < 3; ++c) {
                        thing.low[c] = std::min(thing.low[c], triangle[k][c]);
                        thing.high[c] = std::max(thing.high[c], triangle[k][c]);
                    }
                }
            }
            thing.object.reset(i % 2 ? static_cast<VoObject*>(node->surface()) : node->copyWrapper());
        }
        return things;
    }

    template <class Pick>
    static void addAll(Pick& pick, const std::vector<Thing>& things) {
        for (const Thing& thing : things) ASSERT_TRUE(pick.add(thing.object.get()));
    }

 private:
    std::mt19937 m_random{7};
};

TEST_F(GeometricPicks, MeetWhatTrianglesMeet) {
    constexpr double kSize = 14;
    const std::vector<Thing> things = newThings(2000, kSize);
    int sure = 0, unsure = 0, met = 0;
    const auto compare = [&](const Thing& thing, bool isMet, bool surely, bool maybe, const char* what) {
        ++(surely == maybe ? sure : unsure);
        met += surely;
        if (surely == maybe) {
            EXPECT_EQ(isMet, surely) << what << " and thing " << &thing - things.data();
        }
    };
    for (int round = 0; round < 40; ++round) {
        const Point centre = randomPoint(kSize);
        const double radius = random(0.1, 3);
        VoSpherePick sphere(centre.data(), radius);
        addAll(sphere, things);
        std::map<const VoObject*, VoSpherePick::Hit> near;
        for (auto hit = sphere.iterator(); hit; ++hit) near[hit.getHit().object] = hit.getHit();

        const Vector half(random(0.05, 2), random(0.05, 2), random(0.05, 2));
        const Point low = centre - half, high = centre + half;
        VoBoxPick box(low.data(), high.data());
        addAll(box, things);
        std::set<const VoObject*> inBox;
        for (auto hit = box.iterator(); hit; ++hit) inBox.insert(hit.getHit());

        for (const Thing& thing : things) {
            double away = 0;
            for (int c = 0; c < 3; ++c)
                away = std::max({away, thing.low[c] - centre[c], centre[c] - thing.high[c]});
            double distance = away;
            Point nearest;
            bool surely = false, maybe = false;
            if (away < 3.1) {
                distance = 1e9;
                const Vector margin(kUnsure, kUnsure, kUnsure);
                for (const Triangle& triangle : thing.triangles) {
                    Point place;
                    if (const double its = distanceTo(triangle, centre, place); its < distance)
                        distance = its, nearest = place;
                    maybe = maybe || reachesInto(triangle, low - margin, high + margin);
                    surely = surely || reachesInto(triangle, low + margin, high - margin);
                }
            }
            const auto found = near.find(thing.object.get());
            compare(thing, found != near.end(), distance < radius - kUnsure, distance < radius + kUnsure,
                    "sphere");
            if (found != near.end()) {
                EXPECT_NEAR(found->second.distance, distance, kUnsure);
                EXPECT_NEAR((Point(found->second.point) - centre).length(), found->second.distance, 1e-9);
            }
            compare(thing, inBox.contains(thing.object.get()), surely, maybe, "box");
        }
    }
    EXPECT_GT(met, 2000);
    EXPECT_LT(unsure, sure / 100);
}

TEST_F(GeometricPicks, RaysMeetEachPlaceOnce) {
    constexpr double kSize = 20;
    const std::vector<Thing> things = newThings(2000, kSize);
    int places = 0, skipped = 0;
    for (int round = 0; round < 100; ++round) {
        const Point origin = randomPoint(kSize);
        Vector direction = randomPoint(kSize) - origin;
        VoRayPick ray(origin.data(), direction.data());
        addAll(ray, things);
        std::map<const VoObject*, std::vector<double>> hits;
        direction = direction * (1 / direction.length());
        for (auto hit = ray.iterator(); hit.valid(); hit++) {
            const Vector way = Point(hit.getHit().point) - origin;
            EXPECT_LT(cross(way, direction).length(), 1e-6);
            hits[hit.getHit().object].push_back(dot(way, direction));
        }
        const Vector aside = cross(direction, Vector(0.3, 0.5, 0.8)), across = cross(direction, aside);
        for (const Thing& thing : things) {
            const Point middle = thing.low + 0.5 * (thing.high - thing.low);
            if (cross(middle - origin, direction).length() > (thing.high - middle).length() + 2 * kUnsure) {
                EXPECT_FALSE(hits.contains(thing.object.get()));
                continue;
            }
            // Rays beside this one go through as many triangles, unless it passes an edge.
            std::vector<double> expected[5];
            for (int i = 0; i < 5; ++i) {
                const Vector shift =
                    i == 0 ? Vector(0, 0, 0) : (i % 2 ? aside : across) * (i > 2 ? kUnsure : -kUnsure);
                for (const Triangle& triangle : thing.triangles)
                    if (double along; isCrossed(triangle, origin + shift, direction, along))
                        expected[i].push_back(along);
            }
            std::ranges::sort(expected[0]);
            const std::vector<double>& found = hits[thing.object.get()];
            const bool isSure = std::ranges::all_of(
                expected, [&](const auto& beside) { return beside.size() == expected[0].size(); });
            if (!isSure) {
                ++skipped;
                continue;
            }
            ASSERT_EQ(found.size(), expected[0].size()) << "thing " << &thing - things.data();
            for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[0][i], 0.1);
            places += static_cast<int>(found.size());
        }
    }
    EXPECT_GT(places, 300);
    EXPECT_LT(skipped, places);
}

// ---- What a program relies on

template <class Pick>
int count(const Pick& pick) {
    int hits = 0;
    for (auto hit = pick.iterator(); hit; ++hit) ++hits;
    return hits;
}

constexpr double kOrigin[] = {0, 0, 0}, kUp[] = {0, 0, 1}, kAside[] = {1, 0, 0};

/// 10 by 10 in the plane z = 0, with a hole of radius 2 in the middle.
std::unique_ptr<VoSurfaceNode> newHoledPlane() {
    const Surface plane = makePlane();
    const double side = plane->u.end();
    Face face = makeFace(plane.get(), {makeLoop({{0, 0}, {side, 0}, {side, side}, {0, side}}),
                                       makeCircle(side / 2, side / 2, side / 5)});
    return std::unique_ptr<VoSurfaceNode>(VoSurfaceExt::createSurfaceNode(face.release()));
}

TEST_F(GeometricPicks, NothingIsMetInAHole) {
    const auto node = newHoledPlane();
    const auto meets = [&](auto pick) {
        EXPECT_TRUE(pick.add(node.get()));
        return count(pick) > 0;
    };
    constexpr double inHole[] = {5, 5.5, -1}, besideHole[] = {5, 7.5, -1};
    EXPECT_FALSE(meets(VoRayPick(inHole, kUp)));
    EXPECT_TRUE(meets(VoRayPick(besideHole, kUp)));
    constexpr double down[] = {0, 0, -1};
    EXPECT_FALSE(meets(VoRayPick(besideHole, down))) << "the ray starts behind it";

    // In the plane itself a ray goes on to where the face begins.
    constexpr double middle[] = {5, 5, 0};
    VoRayPick along(middle, kAside);
    along.add(node.get());
    ASSERT_EQ(count(along), 1);
    EXPECT_NEAR(along.iterator().getHit().point[0], 7, 1e-5);

    EXPECT_FALSE(meets(VoSpherePick(middle, 1.999)));
    EXPECT_TRUE(meets(VoSpherePick(middle, 2.001)));

    // Boxes in the hole, up to its rim, and around everything
    const auto box = [](double x, double y) {
        const double low[] = {5 - x, 5 - y, -1}, high[] = {5 + x, 5 + y, 1};
        return VoBoxPick(high, low);
    };
    EXPECT_FALSE(meets(box(1.414, 1.414)));
    EXPECT_FALSE(meets(box(0.01, 1.999)));
    EXPECT_TRUE(meets(box(1.415, 1.415)));
    EXPECT_TRUE(meets(box(20, 20)));
    constexpr double above[] = {6, 8, 1e-3}, farther[] = {7, 9, 1};
    EXPECT_FALSE(meets(VoBoxPick(above, farther)));
}

TEST_F(GeometricPicks, FollowTheNodeAndItsShape) {
    constexpr double at[] = {1, 1, -1}, moved[] = {101, 1, -1};
    const auto node = newHoledPlane();
    const auto meets = [&](const double* origin) {
        VoRayPick ray(origin, kUp);
        ray.add(node.get());
        return count(ray) == 1;
    };
    const Group group = make("group");
    group->addChildNode(node.get());
    EXPECT_TRUE(meets(at));
    group->setTranslation(100, 0, 0);
    EXPECT_FALSE(meets(at));
    EXPECT_TRUE(meets(moved));

    // What is known of the shape's size changes with it.
    constexpr double corner[] = {50, 0, 0};
    const auto reachesCorner = [&] {
        VoSpherePick sphere(corner, 0.1);
        sphere.add(node.get());
        return count(sphere) == 1;
    };
    EXPECT_FALSE(reachesCorner());
    const std::unique_ptr<VoSurface> surface(node->surface());
    const std::unique_ptr<VoSurfaceCV> vertex(surface->firstCV());
    EXPECT_EQ(vertex->setUnaffectedPosition(-50, 0, 0, 1), kSuccess);
    EXPECT_TRUE(reachesCorner());
}

TEST_F(GeometricPicks, TakeCurvesAndMeshes) {
    Dag_node* line = DAG_new_spline_node(scene_test::newSpline());  // from 0 to 4 along x
    DAG_insert_beside(VO_getWorld(), line);
    const Node curve(VoFriend::constructDagNode(line));
    const float corners[] = {0, 0, 0, 4, 0, 0, 4, 4, 0, 0, 4, 0};
    const int triangles[] = {0, 1, 2, 0, 2, 3};
    VoMesh mesh;
    ASSERT_EQ(mesh.create(4, corners, 2, triangles), kSuccess);
    const std::unique_ptr<VoMeshNode> node(mesh.meshNode());
    node->setTranslation(0, 0, 5);

    constexpr double below[] = {2, 2, 1}, centre[] = {5, 2, 5}, low[] = {3, 3, 4.9}, high[] = {9, 9, 5.1};
    VoRayPick ray(below, kUp);
    EXPECT_TRUE(ray.add(&mesh));
    ASSERT_EQ(count(ray), 1) << "both triangles are met where they meet";
    EXPECT_NEAR(ray.iterator().getHit().point[2], 5, 1e-9);

    VoSpherePick sphere(centre, 1.5);
    EXPECT_TRUE(sphere.add(node.get()));
    ASSERT_EQ(count(sphere), 1);
    EXPECT_NEAR(sphere.iterator().getHit().distance, 1, 1e-9);

    VoBoxPick box(low, high);
    EXPECT_TRUE(box.add(&mesh) && box.add(&mesh));
    EXPECT_EQ(count(box), 1) << "once, however often it is added";

    constexpr double aboveEnd[] = {4, 0, 2}, end[] = {3.999, -1, -1};
    VoBoxPick around(aboveEnd, end), beyond(aboveEnd, centre);
    VoSpherePick touching(aboveEnd, 2.001);
    EXPECT_TRUE(around.add(curve.get()) && beyond.add(curve.get()) && touching.add(curve.get()));
    EXPECT_EQ(count(around), 1);
    EXPECT_EQ(count(beyond), 0);
    EXPECT_EQ(count(touching), 1);
    EXPECT_FALSE(ray.add(curve.get())) << "rays don't meet lines";
}

TEST_F(GeometricPicks, MeetNothingNowhere) {
    const auto node = newHoledPlane();
    VoBoxPick box(kOrigin, nullptr);
    VoRayPick ray(nullptr, kOrigin);
    VoSpherePick sphere(nullptr, 100);
    for (VoPickBase* pick : std::initializer_list<VoPickBase*>{&box, &ray, &sphere}) pick->add(node.get());
    EXPECT_FALSE(box.iterator() || ray.iterator() || sphere.iterator());
}

TEST_F(GeometricPicks, ShareWhatWasFound) {
    const auto node = newHoledPlane();
    VoSpherePick pick(kOrigin, 1);
    VoSet set;
    set.create();
    const Group group = make("group");
    EXPECT_FALSE(pick.add(&set) || pick.add(group.get()) || pick.add(nullptr));
    auto hit = pick.iterator();
    EXPECT_FALSE(hit.valid());
    EXPECT_EQ(hit.getHit().object, nullptr);

    VoSpherePick copy = pick;
    copy.add(node.get());
    copy.add(node.get());
    hit.first();
    EXPECT_EQ(hit.getHit().object, node.get());
    auto other = hit;
    ++other;
    other++;
    EXPECT_FALSE(hit) << "both stand at the same place";
}

}  // namespace

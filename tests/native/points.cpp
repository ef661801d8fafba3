// Construction points survive a file, with those who hold them.
#include "../scene/shapes.h"
#include "base/os/memory.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_meshes.h"
#include "construction/points/points_on_nodes.h"
#include "construction/points/points_on_sections.h"
#include "files/native/registry.h"
#include "fixture.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/curves/curves.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"

using namespace qxDMD;

// Stores construction points of many kinds together with a scene, reads them back and compares
// them. The fixture fills the global stored and hooks a step into the store that writes it as a
// packet. On reading, the packet kind holders fills the global retrieved, which the tests then
// look at. One test checks positions, sharing and what becomes of points when their scene goes,
// the other reads files with altered bytes.
struct PointHolder {
    std::vector<qx::Reference<Point>> points;
};
template <class Io>
void fields(Io& io, PointHolder& holder) {
    io("points", holder.points);
}

namespace {

PointHolder stored, retrieved;
// The reader has no access to the fixture, which is why both holders are globals. It reads the
// list alone, so another field in PointHolder would have to be read here too. The fixture writes
// under holders.name, which keeps both sides on the same name.
const hpfPacketKind holders("test.pointHolder", [](hpfReadInterface& read) { read.io(retrieved.points); });

/// Of every kind, in a scene that stores them.
struct StoredPoints : SceneFiles {
    StoredPoints() {
        Dag_node* surface = DAG_new_surface_node(scene_test::newSurface(3), "surface");
        Dag_node* curve = DAG_new_spline_node(scene_test::newSpline(), "curve");
        const float corners[] = {0, 0, 1, 4, 0, 1, 0, 4, 1};
        const int triangle[] = {0, 1, 2};
        Dag_node* mesh = DAG_new_mesh(MO_meshCreateFromArrays(3, corners, 1, triangle));
        for (Dag_node* node : {surface, curve, mesh}) {
            DAG_insert_beside(VO_getWorld(), node);
            DagTransform transform;
            // With the nodes moved off the origin, a point that forgot its node's transform would
            // be 5 away from where it belongs.
            transform.translation[2] = 5;
            DAG_transform_set(node, transform);
        }
        MO_Curve_on_Surface* onSurface =
            DAG_create_curve_on_surface(surface, scene_test::newSpline(1, 1, 0.5));

        // A copy that belongs to no node. Two points below hold it, so the test can ask whether
        // they still share one curve after reading.
        const auto shared = qxZQ::copySpline(DAG_get_zq_spline(curve));
        const qxZQ::ZQSharedHandle<zq_surface> sharedSurface(zq_copy(DAG_get_zq_surface(surface)));
        const auto section = std::make_shared<XSectionObject>(DagNodeInstance(mesh));
        // The tests go by index: 2 is the point on the surface, 3 the one on the curve node, 5 and
        // 6 share a curve, 8 and 9 are the line and the section. New entries shift these numbers
        // and those of the points added below.
        PointBase* const bases[] = {
            new SpacePoint({1, 2, 3}),
            new MeshPoint(DagNodeInstance(mesh), qxLinear::Point(1, 1, 9)),
            new SurfacePoint(DagNodeInstance(surface), 0.7, 0.2),
            new DagCurvePoint(DagNodeInstance(curve), 0.7),
            new CurveOnSurfacePoint(DagNodeInstance(surface), onSurface, 0.7),
            new CurvePoint(shared),
            new CurvePoint(shared),
            new SurfaceCurvePoint(qxZQ::copySpline(onSurface->spline), sharedSurface),
            new LinePoint({{3, 2, 1}, qxLinear::Normal(1, 0, 0)}),
            new XSectionPoint(section, {{1, 0, 0}, qxLinear::Normal(1, 0, 0)}, {1, 2, 3}),
        };
        for (PointBase* base : bases) stored.points.emplace_back(new Point(base));
        // Entries 5 and 6 now differ in their parameter while their curve is the same.
        pointAs<CurvePoint>(bases[5])->setParameter(1.5);
        // The four extra entries get the indices 10 to 13: the same point again, a new point on a
        // base already in use, a point without a base, and an empty reference.
        stored.points.push_back(stored.points[2]);        // held twice
        stored.points.emplace_back(new Point(bases[3]));  // on the same base
        stored.points.emplace_back(new Point);            // nowhere
        stored.points.emplace_back();
    }
    // Runs before the destructor of SceneFiles, so the points are let go before the fixture's own
    // part is torn down.
    ~StoredPoints() override { stored = {}, retrieved = {}; }

    const Answered<void(hpfWriteInterface&, VO_Universe&)> step{
        storeStep(hpfStep::Windows),
        [](hpfWriteInterface& out, VO_Universe&) { out.io.writeRecord(holders.name, stored); }};
};

TEST_F(StoredPoints, AreWhereTheyWere) {
    VO_Universe* read = storeAndRead();
    ASSERT_EQ(retrieved.points.size(), stored.points.size());
    // Covers the indices 0 to 11 of 14. The last two have no position to compare and are checked
    // on their own below.
    for (size_t i = 0; i + 2 < stored.points.size(); ++i) {
        EXPECT_EQ(retrieved.points[i]->isValid(), true) << i;
        EXPECT_LT(distance(retrieved.points[i]->position(), stored.points[i]->position()), 1e-9) << i;
        // The line and the section point may come back on a base of another type. Just their
        // position has to agree.
        const bool isFree = i == 8 || i == 9;
        EXPECT_TRUE(isFree || typeid(*retrieved.points[i]->base()) == typeid(*stored.points[i]->base())) << i;
    }
    const size_t last = stored.points.size() - 1;
    EXPECT_EQ(retrieved.points[10], retrieved.points[2]);
    EXPECT_EQ(retrieved.points[11]->base(), retrieved.points[3]->base());
    EXPECT_EQ(pointAs<CurvePoint>(retrieved.points[5]->base())->curve(),
              pointAs<CurvePoint>(retrieved.points[6]->base())->curve());
    EXPECT_FALSE(retrieved.points[last - 1]->isValid());
    EXPECT_FALSE(retrieved.points[last]);

    // The points outlive the scene they were read with. The one on the surface has to change its
    // base to a point in space at this moment, which the next line checks.
    VO_freeUniverse(&read, false);
    EXPECT_TRUE(pointAs<SpacePoint>(retrieved.points[2]->base())) << "its surface went with the scene";
}

/// Without a checksum any bytes can come.
TEST_F(StoredPoints, OfDamagedFilesDoNoHarm) {
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    const std::string whole = load(path);
    // Measured after the store and with the whole file already loaded, so that what these hold is
    // in both measurements.
    const qx::LiveMemory before = qx::liveMemory();
    for (size_t at = whole.find("qx.ht.points"); at < whole.size(); ++at)
        for (const unsigned char change : {0x01, 0x02, 0xFF}) {
            std::string damaged = whole;
            damaged[at] = static_cast<char>(damaged[at] ^ change);
            std::filesystem::remove(path);
            // The stream is a temporary and closes at the end of this statement, so the bytes are
            // in the file before it is read.
            std::ofstream(path, std::ios::binary) << damaged;
            hearthPacketFile in;
            VO_Universe* read = in.readSceneStream(path.c_str());
            // The positions themselves don't matter. Asking for them makes the points use whatever
            // the damaged bytes gave them.
            for (const auto& point : retrieved.points)
                if (point) point->position();
            VO_freeUniverse(&read, false);
            // Must happen in each round: points left over would count as live memory at the end,
            // and would mix with those of the next file.
            retrieved = {};
        }
    EXPECT_EQ(qx::liveMemory(), before);
}

}  // namespace

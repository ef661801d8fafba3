// Bodies that somebody else wrote.
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepClass_FaceExplorer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepOffsetAPI_MakeOffsetShape.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <IGESControl_Writer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <gp_Elips.hxx>
#include <random>
#include <set>

#include "base/report.h"
#include "files/iges/reading/file.h"
#include "hand_file.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "round_trip.h"

namespace {

using namespace iges_tests;

const gp_Ax2 upright(gp_Pnt(1, 2, 3), gp_Dir(0, 0, 1));
// The direction has length 3 before it is normalised and is parallel to no coordinate axis, so
// mistakes that an upright body hides show here.
const gp_Ax2 tilted(gp_Pnt(1, 2, 3), gp_Dir(1, 2, 2));

// A cubic in the plane y = 0. A Bezier curve stays within the hull of its poles, here with x from
// 3 to 8, so turning it about the z axis never touches that axis.
TopoDS_Edge bow() {
    TColgp_Array1OfPnt poles(1, 4);
    poles(1) = gp_Pnt(5, 0, 0), poles(2) = gp_Pnt(8, 0, 2), poles(3) = gp_Pnt(3, 0, 5),
    poles(4) = gp_Pnt(6, 0, 8);
    return BRepBuilderAPI_MakeEdge(Handle(Geom_Curve)(new Geom_BezierCurve(poles)));
}

struct Body {
    const char* name;
    TopoDS_Shape shape;
};
// Builds the shapes afresh on each call. The round ones come twice, upright and tilted, to cover
// closed and partial surfaces, seams, poles and an apex.
std::vector<Body> bodies() {
    std::vector<Body> all;
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(gp_Pnt(0, 0, 0), 10, 20, 30).Shape();
    all.push_back({"box", box});
    for (const gp_Ax2& axes : {upright, tilted}) {
        all.push_back({"cylinder", BRepPrimAPI_MakeCylinder(axes, 5, 12).Shape()});
        // Angles are in radians: 4 leaves a gap of about 2.28 in the full turn.
        all.push_back({"part of a cylinder", BRepPrimAPI_MakeCylinder(axes, 5, 12, 4).Shape()});
        all.push_back({"cone", BRepPrimAPI_MakeCone(axes, 5, 2, 12).Shape()});
        // A radius of 0 at the top shrinks that edge to a point, the apex.
        all.push_back({"pointed cone", BRepPrimAPI_MakeCone(axes, 5, 0, 12).Shape()});
        all.push_back({"sphere", BRepPrimAPI_MakeSphere(axes, 5).Shape()});
        // The latitudes run from -0.5 to 0.9, short of both poles, and the longitude covers 2
        // radians.
        all.push_back({"part of a sphere", BRepPrimAPI_MakeSphere(axes, 5, -0.5, 0.9, 2).Shape()});
        all.push_back({"torus", BRepPrimAPI_MakeTorus(axes, 10, 3).Shape()});
        all.push_back({"part of a torus", BRepPrimAPI_MakeTorus(axes, 10, 3, 0.4, 2.5, 5).Shape()});
        // The drill comes in where the tube closes.
        const TopoDS_Shape tube = BRepPrimAPI_MakeCylinder(axes, 5, 12).Shape();
        const gp_Pnt middle = axes.Location().Translated(gp_Vec(axes.Direction()) * 6);
        // The drill starts on the axis at half the height and leaves along the X direction, where
        // the angle of the surface is 0. It so pierces the wall on one side only.
        const TopoDS_Shape drill = BRepPrimAPI_MakeCylinder(gp_Ax2(middle, axes.XDirection()), 2, 20).Shape();
        all.push_back({"cylinder with a hole across its seam", BRepAlgoAPI_Cut(tube, drill).Shape()});
        const TopoDS_Shape ball = BRepPrimAPI_MakeSphere(axes, 5).Shape();
        all.push_back(
            {"sphere with a hole across its seam",
             BRepAlgoAPI_Cut(
                 ball, BRepPrimAPI_MakeCylinder(gp_Ax2(axes.Location(), axes.XDirection()), 2, 20).Shape())
                 .Shape()});
        // This drill starts in the centre and runs along the axis, so it takes away one pole and
        // leaves the other.
        all.push_back({"sphere drilled at a pole",
                       BRepAlgoAPI_Cut(ball, BRepPrimAPI_MakeCylinder(axes, 1, 20).Shape()).Shape()});
    }
    BRepFilletAPI_MakeFillet fillet(box);
    // The explorer reaches each edge through both of its faces, so the 12 edges come up 24 times,
    // always with the same radius.
    for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next())
        fillet.Add(2, TopoDS::Edge(edge.Current()));
    all.push_back({"rounded box", fillet.Shape()});
    // The drill spans z from -1 to 39 and so sticks out at both ends of the box. With x from 2 to
    // 8 and y from 5 to 11 it stays clear of the sides.
    all.push_back(
        {"box with drills",
         BRepAlgoAPI_Cut(box,
                         BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(5, 8, -1), gp_Dir(0, 0, 1)), 3, 40).Shape())
             .Shape()});
    const gp_Ax1 axis(gp_Pnt(0, 0, 0), gp_Dir(0, 0, 1));
    all.push_back({"turned bow", BRepPrimAPI_MakeRevol(bow(), axis).Shape()});
    all.push_back({"half turned bow", BRepPrimAPI_MakeRevol(bow(), axis, 2.0).Shape()});
    all.push_back({"extruded bow", BRepPrimAPI_MakePrism(bow(), gp_Vec(1, 7, 2)).Shape()});
    const TopoDS_Edge arc = BRepBuilderAPI_MakeEdge(gp_Circ(tilted, 4), 0.5, 3.9);
    // The direction is not square to the plane of the arc, so the result is a slanted sheet and no
    // circular cylinder.
    all.push_back({"extruded arc", BRepPrimAPI_MakePrism(arc, gp_Vec(1, 7, 2)).Shape()});
    const Handle(Geom_Surface) bowed =
        BRepAdaptor_Surface(TopoDS::Face(BRepPrimAPI_MakePrism(bow(), gp_Vec(0, 7, 0)).Shape()))
            .Surface()
            .Surface();
    // One offset goes to either side. Along the bow, whose parameter runs from 0 to 1, the face
    // keeps 0.1 to 0.9.
    for (const double distance : {1.0, -1.0})
        all.push_back(
            {"offset",
             BRepBuilderAPI_MakeFace(new Geom_OffsetSurface(bowed, distance), 0.1, 0.9, 0, 7, 1e-6).Shape()});
    return all;
}

/// A place well inside each face of the scene.
std::vector<gp_Pnt> insideFaces() {
    std::vector<gp_Pnt> points;
    DAG_for_each_behind(VO_getWorld(), [&](const Dag_node* node) {
        zq_for_ring(DAG_get_first_trim_region(node), [&](const zq_face* face) {
            double u = 0, v = 0, place[3];
            EXPECT_TRUE(zq_uv_f_act(face, &u, &v, 1e-6));
            // Order 0 asks for the place alone, for which three numbers suffice. No transform of
            // the node is applied, so the points suit only scenes whose surfaces already lie where
            // the body does.
            nurbs::evaluate(nurbs::SurfaceView(*face->surface), u, v, 0, place);
            points.emplace_back(place[0], place[1], place[2]);
        });
    });
    return points;
}

// Adds nothing to the round trip scene but a name for the tests.
class Foreign : public RoundTripScene {};

TEST_F(Foreign, BodiesKeepTheirAreas) {
    // This registers the parameters of the IGES writer, so it has to come before they are set.
    IGESControl_Controller::Init();
    dt_options.retrieve.iges_retrieve_scale = 10;  // its lengths are millimetres
    for (const int withParameters : {0, 1}) {
        // With 0 the trims are written as curves in space only, with 1 also as curves in the
        // parameters of the surface. The reader has to cope with both.
        Interface_Static::SetIVal("write.surfacecurve.mode", withParameters);
        for (const Body& body : bodies()) {
            SCOPED_TRACE(std::string(body.name) + (withParameters ? " with parameters" : ""));
            // Mode 0 writes faces as trimmed surfaces rather than as a boundary representation.
            IGESControl_Writer writer("MM", 0);
            ASSERT_TRUE(writer.AddShape(body.shape));
            writer.ComputeModel();
            ASSERT_TRUE(writer.Write(path.c_str()));
            MO_delete_all();
            // Capturing starts after the scene is emptied, so that only what the import says
            // counts. It must say nothing.
            const qx::ReportCapture told;
            EXPECT_TRUE(igesImportMain(path, VO_getUniverse()));
            EXPECT_EQ(told.text(), "");
            DAG_for_each_behind(VO_getWorld(), [](const Dag_node* node) {
                EXPECT_TRUE(DAG_get_zq_surface(node) || DAG_get_first_child(node))
                    << "what trims are made of stays out";
            });
            // An area does not tell where a face lies. A point from inside the trims does: it has
            // to be within 1e-3 of the body.
            for (const auto& point : insideFaces())
                EXPECT_LT(BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(point), body.shape).Value(),
                          1e-3);
            GProp_GProps properties;
            // Of extruded curves it is right for their splines alone.
            BRepGProp::SurfaceProperties(BRepBuilderAPI_NurbsConvert(body.shape).Shape(), properties, 1e-9);
            // The tolerance is relative. The full cylinder, 5 by 12, has an area of about 534.07,
            // so 0.016 may be lost.
            EXPECT_NEAR(areaOfScene(), properties.Mass(), 3e-5 * properties.Mass());
        }
    }
    // These settings are global and outlive the test, so they are put back for those that follow.
    Interface_Static::SetIVal("write.surfacecurve.mode", 1);
    dt_options.retrieve.iges_retrieve_scale = 1;
}

/// Read, written again, and read by the program that they come from. Some of them lie about the origin, where that is touchy.
TEST_F(Foreign, BodiesComeBackAsTheyWere) {
    IGESControl_Controller::Init();
    dt_options.retrieve.iges_retrieve_scale = 10;
    std::vector<Body> all = bodies();
    const gp_Ax2 lying(gp_Pnt(0, 0, 0), gp::DY());
    // The axis lies along y, so the rings and circles of these bodies run around the origin
    // itself.
    all.push_back({"torus about the origin", BRepPrimAPI_MakeTorus(lying, 250, 70).Shape()});
    all.push_back({"ball about the origin", BRepPrimAPI_MakeSphere(lying, 250).Shape()});
    all.push_back({"tube about the origin", BRepPrimAPI_MakeCylinder(lying, 250, 70).Shape()});
    all.push_back({"cone about the origin", BRepPrimAPI_MakeCone(lying, 250, 0, 70).Shape()});
    for (const Body& body : all) {
        SCOPED_TRACE(body.name);
        IGESControl_Writer writer("MM", 0);
        ASSERT_TRUE(writer.AddShape(body.shape));
        writer.ComputeModel();
        ASSERT_TRUE(writer.Write(path.c_str()));
        MO_delete_all();
        ASSERT_TRUE(igesImportMain(path, VO_getUniverse()));
        // The area is that of the scene as imported, so this test judges the export alone; the
        // import is measured against the bodies in the test above. Storing overwrites the file
        // that was just read.
        const double area = areaOfScene();
        EXPECT_NEAR(stored().area(), area, 1e-4 * area);
    }
    dt_options.retrieve.iges_retrieve_scale = 1;
}

/// Every curve in space leaves its place by up to `hair`, but for those that surfaces are made of.
std::string withLooseTrims(const iges::File& file, double hair) {
    // Moving a profile or an axis would change the surface itself and with it the area that the
    // test expects, so these are gathered first and left alone below.
    std::set<iges::Ref> profiles;
    for (const iges::Entity& entity : file.entities) {
        if (const auto revolved = iges::File::as<iges::RevolvedSurface>(&entity))
            profiles.insert({revolved->axis, revolved->profile});
        if (const auto extruded = iges::File::as<iges::ExtrudedSurface>(&entity))
            profiles.insert(extruded->profile);
    }
    // The fixed seed gives the same offsets on each run, so a failure can be repeated.
    std::mt19937 random(7);
    std::uniform_real_distribution<double> off(-hair, hair);
    std::vector<HandEntity> all;
    for (const iges::Entity& entity : file.entities) {
        std::vector<double> numbers = entity.values.numbers;
        const bool isLoose = entity.use != iges::kInParameters && !profiles.contains(file.refOf(entity));
        // Starting at the end means that there is nothing to move. Only lines and splines get an
        // earlier start.
        size_t from = numbers.size();
        if (entity.type == iges::Line::kind.type) from = 0;
        if (const auto spline = iges::File::as<iges::SplineCurve>(&entity))
            from = static_cast<size_t>(spline->points.data() - entity.values.numbers.data());
        // A line has two points, hence 6 numbers. A spline begins with the highest index of its
        // points: 3 means 4 points and 12 numbers. For a cubic these are numbers 18 to 29, behind
        // 6 leading values, 8 knots and 4 weights, which stay as they are.
        const size_t count =
            entity.type == iges::Line::kind.type ? 6 : 3 * static_cast<size_t>(numbers[0] + 1);
        if (isLoose && from < numbers.size())
            for (size_t i = from; i < from + count; ++i) numbers[i] += off(random);
        numbers.resize(entity.values.count());
        // Each entity goes out in its old place, since references name entities by position. The
        // status holds four pairs of digits, of which the second and third are carried over:
        // subordinate 1 with use 5 gives 00010500.
        all.push_back({entity.type, fmt::format("{}", fmt::join(numbers, ",")), entity.form,
                       iges::File::numberOf(entity.matrix), 0,
                       fmt::format("00{:02}{:02}00", entity.subordinate, entity.use)});
    }
    return fileOf(all);
}

/// Some programs write them with few digits, and in space alone.
TEST_F(Foreign, FacesKeepTheirAreasWhenTrimsAreLoose) {
    IGESControl_Controller::Init();
    Interface_Static::SetIVal("write.surfacecurve.mode", 0);
    TColgp_Array2OfPnt poles(1, 4, 1, 4);
    // The poles span 4 to 16 both ways with heights between -1 and 1, so the drill at (10, 11)
    // with radius 2 cuts a hole that stays clear of the rim.
    for (int i = 1; i <= 4; ++i)
        for (int j = 1; j <= 4; ++j) poles(i, j) = gp_Pnt(4 * i, 4 * j, std::sin(2 * i + j));
    const TopoDS_Shape sheet = BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-6).Shape();
    // The point (3, 6, 9) lies 6 up the tilted axis, half of the height 12. The direction is
    // turned by 1 radian, the middle of the 2 that the cone and the cylinder below cover, so the
    // hole sits well within the curved face.
    const gp_Ax2 through(gp_Pnt(10, 11, -20), gp_Dir(0, 0, 1)),
        across(gp_Pnt(3, 6, 9), tilted.XDirection().Rotated(tilted.Axis(), 1));
    const TopoDS_Shape drill = BRepPrimAPI_MakeCylinder(across, 1, 20).Shape();
    const Body bodies[] = {
        {"sheet", BRepAlgoAPI_Cut(sheet, BRepPrimAPI_MakeCylinder(through, 2, 40).Shape()).Shape()},
        {"cone", BRepAlgoAPI_Cut(BRepPrimAPI_MakeCone(tilted, 5, 2, 12, 2).Shape(), drill).Shape()},
        {"cylinder", BRepAlgoAPI_Cut(BRepPrimAPI_MakeCylinder(tilted, 5, 12, 2).Shape(), drill).Shape()},
        {"pointed cone", BRepPrimAPI_MakeCone(tilted, 5, 0, 12, 3).Shape()},
        {"sphere", BRepPrimAPI_MakeSphere(tilted, 5, -0.5, 0.9, 2).Shape()},
        {"torus", BRepPrimAPI_MakeTorus(tilted, 10, 3, 2).Shape()},
    };
    for (const Body& body : bodies) {
        IGESControl_Writer writer("MM", 0);
        ASSERT_TRUE(writer.AddShape(body.shape));
        writer.ComputeModel();
        ASSERT_TRUE(writer.Write(path.c_str()));
        // The file is read once, before it gets overwritten, and each round loosens this same
        // copy. So the offsets of one round do not add to those of the next.
        iges::File file;
        ASSERT_EQ(file.read(path), iges::File::Read);
        GProp_GProps properties;
        BRepGProp::SurfaceProperties(body.shape, properties, 1e-9);
        for (const double hair : {3e-7, 1e-5, 1e-4, 1e-3}) {
            SCOPED_TRACE(fmt::format("{}, off by {}", body.name, hair));
            MO_delete_all();
            writeByHand(path, withLooseTrims(file, hair));
            const qx::ReportCapture told;
            EXPECT_TRUE(igesImportMain(path, VO_getUniverse()));
            EXPECT_EQ(told.text(), "");
            // The allowance grows with the looseness: 3.03e-5 of the area for the smallest offset,
            // 1.03e-3 for the largest.
            EXPECT_NEAR(areaOfScene(), properties.Mass(), (3e-5 + hair) * properties.Mass());
        }
    }
    Interface_Static::SetIVal("write.surfacecurve.mode", 1);
}

}  // namespace

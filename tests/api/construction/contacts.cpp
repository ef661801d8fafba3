// Programs ask commands where they touch what they are built on.
#include <cmath>
#include <cstdio>
#include <functional>

#include "../../nurbs/face_fixtures.h"
#include "../nodes.h"
#include "api/core/guards.h"
#include "base/os/files.h"
#include "commands/commands.h"
#include "construction/contacts/contact_chain.h"
#include "construction/contacts/pick_item.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoCommand.h"
#include "vorel/VoCommandRef.h"
#include "vorel/VoContact.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoUserCommandGeneric.h"

namespace {

template <class Wrapper>
using Owned = std::unique_ptr<Wrapper>;

struct Reader final : VoUserCommandGeneric {
    Reader() : VoUserCommandGeneric(0, 0) {}
    int isValid() override { return 0; }
};

struct Contacts : Nodes {
    Contacts() {
        VoCommand::add([]() -> VoUserCommand* { return new Reader; }, "Reader");
        const double from[] = {0, 0, 0}, to[] = {0, 0, 4};
        VoSurface pipe;
        EXPECT_EQ(pipe.createCylinder(from, to, 2), kSuccess);
        EXPECT_EQ(node.create(&pipe), kSuccess);
        const Dag_node* const record = VoFriend::getDagNode(&node);
        const zq_surface& surface = *DAG_get_zq_surface(record);
        low = std::lerp(surface.v.start(), surface.v.end(), 0.25);
        high = std::lerp(surface.v.start(), surface.v.end(), 0.75);
        place = MoContact(DagNodeInstance(const_cast<Dag_node*>(record)), MO_CmdContact::AtV, low);
    }
    ~Contacts() override { VoCommand::remove("Reader"); }

    /// What a command names that reads the place.
    Owned<VoCommandRef> named(VoCommand& command) {
        EXPECT_EQ(command.create("Reader"), kSuccess);
        MO_cmd_add_constructor(recordOf<MO_Command>(&command), place);
        return Owned<VoCommandRef>(command.userCommand()->firstConstructorRef());
    }
    VoSurfaceNode node;
    double low = 0, high = 0;
    MoContact place;
};

TEST_F(Contacts, TellWhereCommandsTouch) {
    VoCommand command;
    const Owned<VoCommandRef> reference = named(command);
    const Owned<VoContact> contact(reference->contact()), twin(reference->contact());
    ASSERT_TRUE(contact);
    EXPECT_EQ(contact->contactType(), kContactVIso);
    EXPECT_EQ(contact->paramValue(), low);
    EXPECT_LT(contact->nonisoparamMin(), contact->nonisoparamMax());
    EXPECT_TRUE(contact->areEqual(&node, twin.get(), &node));
    EXPECT_EQ(contact->calculate(&node, 1e-4, true), kSuccess);
    EXPECT_FALSE(Owned<VoCurveOnSurface>(contact->curveOnSurface()) ||
                 Owned<VoTrimCurve>(contact->trimCurve()));

    const Owned<VoCurve> ring(contact->curve()), line(contact->curveUV());
    double length = 0;
    EXPECT_EQ(ring->length(length, true, 1e-6), kSuccess);
    EXPECT_NEAR(length, 4 * M_PI, 1e-4);
    EXPECT_EQ(ring->deleteObject(), kSuccess);
    const Owned<VoCurve> again(contact->curve());
    ASSERT_TRUE(again) << "the contact has its own";
    EXPECT_EQ(again->deleteObject(), kSuccess);
    EXPECT_EQ(line->deleteObject(), kSuccess);

    // Another command goes on from there.
    VoCommand second;
    ASSERT_EQ(second.create("Reader"), kSuccess);
    EXPECT_EQ(second.userCommand()->addConstructorContact(&node, contact.get()), kSuccess);
    const Owned<VoCommandRef> copy(second.userCommand()->firstConstructorRef());
    EXPECT_TRUE(contact->areEqual(&node, Owned<VoContact>(copy->contact()).get(), &node));
    VoCurveNode other;
    EXPECT_EQ(second.userCommand()->addConstructorContact(&other, contact.get()), kInvalidArgument);

    EXPECT_EQ(contact->deleteObject(), kFailure) << "it is the command's";
    command.deleteObject();
    EXPECT_FALSE(VoIsValid(contact.get()) || VoIsValid(twin.get()));
    second.deleteObject();
}

TEST_F(Contacts, AreStoredWithTheirCommand) {
    const std::string path = qxOS::CreateTemporaryFileName();
    {
        VoCommand command;
        named(command);
        ASSERT_EQ(command.install(), kSuccess);
    }
    ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    VoUniverse::deleteAll();
    ASSERT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
    std::remove(path.c_str());
    const MO_CmdReference* input = nullptr;
    for (const MO_Command* command : MO_commands()) input = command->constructors;
    ASSERT_TRUE(input && input->contact);
    EXPECT_EQ(input->contact->contact().type, MO_CmdContact::AtV);
    EXPECT_EQ(input->contact->contact().value, low);
    EXPECT_NEAR(zq_len_bs(input->contact->xyzCurve(true), 1e-6), 4 * M_PI, 1e-4);
}

TEST_F(Contacts, FollowTheirSurface) {
    VoCommand command;
    named(command);
    ASSERT_EQ(command.install(), kSuccess);
    ASSERT_EQ(Owned<VoSurface>(node.surface())->reverseDirection(false, true), kSuccess);
    const Owned<VoCommandRef> reference(command.userCommand()->firstConstructorRef());
    const Owned<VoContact> contact(reference->contact());
    ASSERT_TRUE(contact);
    EXPECT_NEAR(contact->paramValue(), high, 1e-9);
    double point[3], tangent[3];
    const Owned<VoCurve> line(contact->curve());
    EXPECT_EQ(line->eval(0, true, point, tangent), kSuccess);
    EXPECT_NEAR(point[2], 1, 1e-9) << "in space it is where it was";
    EXPECT_EQ(line->deleteObject(), kSuccess);
}

TEST_F(Contacts, StartEmpty) {
    VoContact contact;
    ASSERT_EQ(contact.create(), kSuccess);
    const Owned<VoObject> copy(contact.copyWrapper());
    EXPECT_EQ(contact.contactType(), kContactInvalid);
    EXPECT_EQ(contact.curve(), nullptr);
    EXPECT_EQ(contact.calculate(&node, 1e-4, true), kFailure);
    EXPECT_EQ(contact.numberContacts(), 1);
    EXPECT_EQ(contact.deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(copy.get()));
    EXPECT_EQ(contact.deleteObject(), kInvalidWrapper);
}

// ---- What was picked piece by piece stays one curve, whatever happens to the surfaces

/// A copy of the one curve that the pieces are.
struct Join final : CommandOf<Join> {
    static constexpr int kNumber = 121;
    std::vector<Input<MoContact>> pieces;
    Output<Dag_node*> result;

    template <class Io>
    void fields(Io& io) {
        io("pieces", pieces);
        io("result", result);
    }
    int run() override { return show(result, MoMultiContact(pieces).spaceCurve().release()) ? 0 : 1; }
};
const CommandRow row(Join::kNumber, "Join", kRunsWhenTrimmed, makeCommand<Join>);

using qxLinear::Point;

struct ChainsOfContacts : Nodes {
    /// Ten wide and high, at z = 0; u and v run from 0 to 1.
    static std::unique_ptr<VoSurfaceNode> sheet(double x) {
        zq_surface* surface = zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        surface->u.knots = surface->v.knots = {0, 1};
        for (const int i : {0, 1})
            for (const int j : {0, 1}) surface->cv(i, j)[0] = x + 10 * i, surface->cv(i, j)[1] = 10 * j;
        Dag_node* node = DAG_new_surface_node(surface);
        DAG_insert_beside(VO_getWorld(), node);
        return std::unique_ptr<VoSurfaceNode>(VoFriend::constructSurfaceNode(node));
    }
    static Dag_node* recordOf(const VoSurfaceNode& node) { return VoFriend::getDagNode(&node); }

    /// A hundred places of the curve, and its length, against the line through the corners.
    static void expectThrough(const std::vector<Point>& corners, Dag_node* node) {
        const zq_spline* curve = DAG_get_zq_spline(node);
        ASSERT_TRUE(curve);
        double length = 0;
        for (size_t i = 1; i < corners.size(); ++i) length += distance(corners[i - 1], corners[i]);
        EXPECT_NEAR(zq_len_bs(curve, 1e-6), length, 1e-3);
        for (int k = 0; k <= 100; ++k) {
            Point place;
            zq_eval_bs_0(std::lerp(curve->start(), curve->end(), k / 100.0), curve, place.data());
            double nearest = HUGE_VAL;
            for (size_t i = 1; i < corners.size(); ++i) {
                const qxLinear::Vector side = corners[i] - corners[i - 1];
                const double along = std::clamp(dot(place - corners[i - 1], side) / side.length2(), 0., 1.);
                nearest = std::min(nearest, distance(place, corners[i - 1] + along * side));
            }
            EXPECT_LT(nearest, 1e-3) << k;
        }
    }
};

TEST_F(ChainsOfContacts, FollowEveryEditOfTheirSurfaces) {
    const auto first = sheet(0), second = sheet(10), third = sheet(20);
    // A side, a curve on surface, and the edge of a trimmed surface
    const double from[] = {0, 1, 0}, to[] = {1, 0.5, 0};
    MO_Curve_on_Surface* slope = DAG_create_curve_on_surface(recordOf(*second), zq_bs_line_2pt(from, to));
    zq_face* face = face_tests::makeFace(DAG_get_zq_surface(recordOf(*third)),
                                         {face_tests::makeLoop({{0, 0.5}, {1, 0.8}, {0.5, 0.9}})})
                        .release();
    zq_tedge* edge = face->outer->first;
    for (const double corner : {1, 2}) ASSERT_TRUE(edge = zq_te_divide(edge, corner));
    ASSERT_TRUE(DAG_add_zq_face(recordOf(*third), face));

    auto made = std::make_unique<Join>();
    made->pieces = {MoContact(qxDMD::PickItem(DagNodeInstance(recordOf(*third)), face->outer->first), true),
                    MoContact(DagNodeInstance(recordOf(*first)), MO_CmdContact::AtV, 1),
                    MoContact(DagNodeInstance(recordOf(*second)), slope)};
    Join& join = *made;
    MO_Command* command = MO_cmd_add(Join::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    ASSERT_EQ(MO_cmd_execute(command), 0);
    std::vector<Point> corners{{0, 10, 0}, {10, 10, 0}, {20, 5, 0}, {30, 8, 0}};
    expectThrough(corners, join.result);

    for (const auto* node : {first.get(), second.get(), third.get()}) {
        const Owned<VoSurface> surface(node->surface());
        Dag_node* record = recordOf(*node);
        const struct {
            const char* name;
            std::function<bool()> edit;
        } edits[] = {{"u reversed", [&] { return mo_srf_node_reverse_dir(record, UvChange::ReverseU); }},
                     {"v reversed", [&] { return surface->reverseDirection(false, true) == kSuccess; }},
                     {"exchanged", [&] { return mo_srf_node_reverse_dir(record, UvChange::Swap); }},
                     {"other range", [&] { return MO_reparam_surface_node(record, true, 3, 5); }},
                     {"other knots", [&] { return surface->insert(4.1, VoSurface::kU) == kSuccess; }},
                     {"exchanged again", [&] { return mo_srf_node_reverse_dir(record, UvChange::Swap); }}};
        for (const auto& [name, edit] : edits) {
            SCOPED_TRACE(name);
            EXPECT_TRUE(edit());
            MSG_send_update();
            expectThrough(corners, join.result);
        }
    }
    for (const auto* node : {first.get(), second.get(), third.get()})
        EXPECT_EQ(const_cast<VoSurfaceNode*>(node)->setTranslation(0, 0, 4), kSuccess);
    MSG_send_update();
    for (Point& corner : corners) corner[2] = 4;
    expectThrough(corners, join.result);

    // Places are those of the surface as it was when they were picked.
    ASSERT_TRUE(DAG_add_zq_face(
        recordOf(*first), face_tests::makeFace(DAG_get_zq_surface(recordOf(*first)),
                                               {face_tests::makeLoop({{0, 0}, {0.6, 0}, {0.6, 1}, {0, 1}})})
                              .release()));
    MSG_send_dag_modified_geometry(recordOf(*first));
    MSG_send_update();
    expectThrough(corners, join.result);
}

}  // namespace

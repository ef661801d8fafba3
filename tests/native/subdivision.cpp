#include "../modelling/cages.h"
#include "base/undo.h"
#include "bodies/cage_parts.h"
#include "bodies/limit_surface.h"
#include "bodies/soft_mod_work.h"
#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "commands/deform/soft_modification.h"
#include "commands/subdiv/retopology.h"
#include "commands/subdiv/symmetry.h"
#include "commands/trim/trim_patchwork.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "nurbs/curves/conics.h"
#include "nurbs/records.h"
#include "scene/copies/copies.h"
#include "scene/layers/layers.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

using qxDMD::Subdiv;
using SubdivisionFiles = SceneFiles;

Subdiv* show(const Subdiv::Cage& cage) {
    Subdiv* body = qxDMD::createSubdiv(cage);
    DAG_insert_beside(VO_getWorld(), body->dagNode());
    return body;
}

Subdiv* firstBody(VO_Universe* scene) {
    Subdiv* body = nullptr;
    DAG_for_each_behind(scene->world, [&](const Dag_node* node) { body = body ? body : Subdiv::get(node); });
    return body;
}

TEST_F(SubdivisionFiles, BodiesComeBackWithTheirNumbers) {
    // Gaps between the numbers come of edits.
    Subdiv::Cage cage = cages::random(4, 5);
    cage.removeFace(3);
    const int32_t e = cage.firstEdge(10);
    cages::crease(cage, cage.from(e), cage.to(e), 2.5F);
    cage.editEdge(e).shape = {true, 0.5F, 0.25F};
    Subdiv* body = show(cage);
    DAG_delete_node(body->getFace(8)->node);
    qxDMD::SubdivSymmetry symmetry{false, 0.25, 3};
    body->setSymmetry(symmetry);
    MSG_send_update();

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    Subdiv* copy = firstBody(read);
    ASSERT_TRUE(copy);
    const Subdiv::Cage &was = body->getControlCage(), &is = copy->getControlCage();
    EXPECT_EQ(is.edge(e), was.edge(e));
    was.eachFace([&](int32_t f) {
        EXPECT_TRUE(was.corners(f) == is.corners(f) && was.firstEdge(f) == is.firstEdge(f));
    });
    EXPECT_EQ(copy->symmetry(), symmetry);
    EXPECT_FALSE(copy->getFace(8));

    // In the scene it goes on as it did.
    takeIn(read);
    const zq_surface* patch = DAG_get_zq_surface(copy->getFace(0)->patches[0]);
    const auto before = patch->cvs;
    Subdiv::Cage moved = copy->getControlCage();
    moved.editVertex(0)[2] += 1;
    copy->setControlCage(moved);
    MSG_send_update();
    EXPECT_NE(patch->cvs, before);
    EXPECT_EQ(copy->getFace(8), nullptr);
    body->setControlCage(moved);
    MSG_send_update();
    EXPECT_EQ(patch->cvs, DAG_get_zq_surface(body->getFace(0)->patches[0])->cvs);
}

TEST_F(SubdivisionFiles, BodiesFindTheLayerOfTheirPlane) {
    Subdiv* body = show(cages::sheet(2, 2, [](int, int y) { return 0.3 * y; }));
    const int layer = LY_create(false);
    LY_set_name(layer, "plane");
    body->setSymmetry({.isOn = true, .layer = layer});
    MSG_send_update();
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    Subdiv* copy = firstBody(read);
    LY_set_name(layer, "other");
    takeIn(read);
    EXPECT_NE(copy->symmetry().layer, layer);
    EXPECT_EQ(copy->symmetry().layer, LY_find_by_name("plane"));
}

TEST_F(SubdivisionFiles, SymmetricCagesStaySymmetric) {
    Subdiv* body = show(cages::sheet(2, 2, [](int, int) { return 0.0; }));
    auto made = std::make_unique<MirrorCage>();
    made->parts.value.body = body->dagNode();
    made->layers = {{{1., 0., 0.}, {1., 0., 0.}}};
    MO_Command* command = MO_cmd_add(MirrorCage::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    MSG_send_update();
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    Subdiv* copy = firstBody(read);
    takeIn(read);
    Subdiv::Cage moved = copy->getControlCage();
    moved.editVertex(0)[2] = 1;
    copy->setControlCage(moved);
    MSG_send_update();
    EXPECT_EQ(copy->getControlCage().vertex(2)[2], 1);
    EXPECT_EQ(body->getControlCage().vertex(2)[2], 0);
}

TEST_F(SubdivisionFiles, RetopologyMeshesComeBack) {
    const Subdiv* body = show(cages::sheet(2, 2, [](int, int) { return 0.0; }));
    auto made = std::make_unique<Retopology>();
    made->bodies.emplace_back(qxDMD::CageParts{body->dagNode(), {}, {}, {}});
    made->isActive = true, made->isSuspended = false, made->target = Retopology::Target::Plane;
    RetopologyMesh& mesh = made->mesh;
    for (int i = 0; i < 4; ++i) mesh.addVertex({double(i % 2), double(i / 2), 0.});
    mesh.addFace(std::array{0, 1, 2}, {body->dagNode(), {0, 2}, {1., 2., 3.}});
    mesh.addFace(std::array{3, 2, 1}, {body->dagNode(), {}, {0., 0., 0.}});
    const double from[3] = {1, 0, 0}, to[3] = {0, 1, 0};
    const OwnShape<zq_spline> curve{ZqOwned<zq_spline>(zq_bs_line_2pt(from, to))};
    mesh.editEdge(mesh.find(1, 2)) = {1, {5, 6}, 0.5, false, {{0.5, 0.5, 0.}}, curve};
    mesh.editEdge(mesh.find(2, 1)).curve = curve;
    MO_Command* command = MO_cmd_add(Retopology::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    const RetopologyMesh was = mesh;
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    takeIn(read);
    const Retopology* last = nullptr;
    for (const MO_Command* each : MO_commands())
        if (each != command) last = dynamic_cast<const Retopology*>(each->object.get());
    ASSERT_TRUE(last);
    const RetopologyMesh& is = last->mesh;
    ASSERT_EQ(is.faceCount(), 2);
    EXPECT_NE(is.face(0).body, body->dagNode());
    EXPECT_EQ(is.face(0).body, last->bodies[0]->body);
    EXPECT_EQ(is.face(0).cageFaces, was.face(0).cageFaces);
    EXPECT_EQ(is.face(0).point, was.face(0).point);
    for (int32_t e = 0; e < was.edgeEnd(); ++e) EXPECT_EQ(is.edge(e), was.edge(e)) << e;
    // The first vertex that moves is drawn onto its plane already.
    Subdiv* const again = Subdiv::get(last->bodies[0]->body);
    Subdiv::Cage cage = again->getControlCage();
    cage.editVertex(4)[2] = 1;
    again->setControlCage(cage);
    MSG_send_update();
    EXPECT_EQ(again->getControlCage().vertex(4)[2], 0);
}

TEST_F(SubdivisionFiles, SoftModificationsGoOnWhereTheyWere) {
    using namespace qxDMD::SoftMod;
    Dag_node* node = show(cages::sheet(2, 2, [](int, int) { return 0.0; }))->dagNode();
    const DagNodeInstance object(node);
    auto target = std::make_shared<Target>(object);
    const CVKey keys[] = {{node, 1, 0}, {node, 2, 0}, {node, 3, 0}};
    target->select({keys, 1});
    target->follow(object, {keys + 1, 1});
    target->passive.at(keys[1]).current = {5., 6., 7.};
    target->retire();
    target->follow(object, {keys + 2, 1});
    target->passive.at(keys[2]).secondDistance = 0.25;
    target->passive.at(keys[2]).work = {3, true, false, {{1., 2., 3.}}};
    auto description = std::make_shared<Description>();
    description->vector = {0., 0., 4.};
    description->flag = false;
    description->addTarget(target);
    description->subdivGroups.push_back(std::make_shared<qxDMD::AdjacentSubdivGroup>());
    description->subdivGroups[0]->add(object);
    description->slide = std::make_shared<qxDMA::SoftMod::SlideDescription>();
    description->slide->value = 0.5;
    description->slide->all = {{object, {{.u = 3, .place = {1., 2., 3.}}}}};
    MO_Command* command =
        MO_cmd_add(SoftModification::kNumber, std::make_unique<SoftModification>(description));
    ASSERT_TRUE(MO_cmd_install(command));

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    takeIn(read);
    const SoftModification* last = nullptr;
    for (const MO_Command* each : MO_commands())
        if (each != command) last = dynamic_cast<const SoftModification*>(each->object.get());
    ASSERT_TRUE(last);
    EXPECT_EQ(last->description->vector, description->vector);
    EXPECT_FALSE(last->description->flag);
    ASSERT_EQ(last->description->targets.size(), 1U);
    Target& is = *last->description->targets.begin()->second;
    Dag_node* copy = is.instance.node();
    EXPECT_EQ(is.selected, std::set({CVKey{copy, 1, 0}}));
    ASSERT_EQ(is.passive.size(), 1U);
    const PassiveData& passive = is.passive.at({copy, 3, 0});
    EXPECT_FALSE(passive.firstDistance);
    EXPECT_EQ(passive.secondDistance, 0.25);
    EXPECT_EQ(passive.work.index, 3);
    EXPECT_EQ(passive.work.vectors.size(), 1U);
    ASSERT_EQ(last->description->subdivGroups.size(), 1U);
    EXPECT_TRUE(last->description->subdivGroups[0]->containsNode(copy));
    ASSERT_TRUE(last->description->slide);
    EXPECT_EQ(last->description->slide->all.at(0).object.node(), copy);
    EXPECT_EQ(last->description->slide->all[0].entries, description->slide->all[0].entries);
    EXPECT_FALSE(last->description->nuv);
    // One that follows again gets its place back.
    is.follow(is.instance, std::array{CVKey{copy, 2, 0}});
    EXPECT_EQ(is.passive.at({copy, 2, 0}).current, qxLinear::Point(5., 6., 7.));
}

TEST_F(SubdivisionFiles, DrivenBodiesStayAsTheyWere) {
    // Kept symmetric as well: what one of the two has done mustn't count as an edit for the other.
    Subdiv* body = show(cages::sheet(4, 4, [](int, int) { return 0.0; }));
    auto mirror = std::make_unique<MirrorCage>();
    mirror->parts.value.body = body->dagNode();
    mirror->layers = {{{2., 2., 0.}, {1., 0., 0.}}};
    const double from[] = {0, 2, 0}, to[] = {1.5, 2, 0}, lifted[] = {1.5, 2, 1};
    Dag_node* driver = DAG_new_spline_node(zq_bs_line_2pt(from, to), "driver");
    DAG_insert_beside(VO_getWorld(), driver);
    auto rig = std::make_unique<Deform>();
    ASSERT_TRUE(rig->addBody(body->dagNode()));
    ASSERT_TRUE(rig->addDriver(MoContact(DagNodeInstance(driver)), {}));
    for (MO_Command* command :
         {MO_cmd_add(MirrorCage::kNumber, std::move(mirror)), MO_cmd_add(Deform::kNumber, std::move(rig))}) {
        ASSERT_TRUE(MO_cmd_install(command));
        ASSERT_EQ(MO_cmd_execute(command), 0);
    }
    DAG_replace_zq_spline(driver, zq_bs_line_2pt(from, lifted));
    MSG_send_dag_modified_geometry(driver);
    MSG_send_update();
    const Subdiv::Cage before = body->getControlCage();
    ASSERT_GT(before.vertex(11)[2], 0.1);
    ASSERT_NEAR(before.vertex(11)[2], before.vertex(13)[2], 1e-9);

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    VO_setUniverse(read);
    const Subdiv* again = firstBody(read);
    ASSERT_TRUE(again);
    for (MO_Command* command : MO_commands()) MO_cmd_execute(command);
    MSG_send_update();
    before.eachVertex([&](int32_t v) {
        EXPECT_LT(distance(again->getControlCage().vertex(v), before.vertex(v)), 1e-6) << v;
    });
    VO_setUniverse(scene);
    VO_freeUniverse(&read, false);
}

TEST_F(SubdivisionFiles, PatchworksKeepTheirNeighbours) {
    using namespace qxDMD;
    // The patches of a body, as one that isn't any.
    Subdiv* body = show(cages::sheet(2, 2, [](int, int) { return 0.0; }));
    PatchMesh mesh = MultiSurface::find(body->dagNode())->getTopology().mesh();
    Dag_node* node = DAG_new_node("whole");
    DAG_insert_beside(VO_getWorld(), node);
    mesh.eachFace([&](int32_t f) {
        Dag_node* copy = DAG_copy_node(mesh.face(f));
        DAG_insert_below(node, copy);
        mesh.editFace(f) = copy;
    });
    DAG_delete_node(body->dagNode());
    auto* whole = new MultiSurface;
    DAG_get_DagNode(node)->addAttribute(Owned<DagNodeAttribute>(whole));
    whole->setTopology(MultiSurfaceTopology(mesh));
    Dag_node* second = whole->getPatchNodes()[1];
    whole->setTrimInfo({{{1, {{1., 2., 3.}}, {{second, 4}}}}, 1});

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    const MultiSurface* copy = MultiSurface::find(read->world->next);
    ASSERT_TRUE(copy);
    ASSERT_EQ(copy->getPatchNodes().size(), 4u);
    const auto neighbours = copy->getTopology().sideNeighbours(copy->getPatchNodes()[0], 1);
    ASSERT_EQ(neighbours.size(), 1u);
    EXPECT_EQ(neighbours[0].patch, copy->getPatchNodes()[1]);
    EXPECT_EQ(MultiSurfacePatch::find(neighbours[0].patch)->owner(), copy);
    ASSERT_EQ(copy->getTrimInfo().stages.size(), 1);
    const MsfTrimStage& stage = copy->getTrimInfo().stages[0];
    EXPECT_EQ(stage.pickPoints[0][2], 3);
    EXPECT_EQ(stage.stageMap.at(copy->getPatchNodes()[1]), 4);
    VO_freeUniverse(&read, false);
}

TEST_F(SubdivisionFiles, TrimsOfTheWholeGoOnFollowingTheirCurves) {
    using namespace qxDMD;
    const Subdiv* body = show(cages::sheet(3, 1, [](int, int) { return 0.0; }));
    const double from[] = {0.5, 0, 0}, to[] = {0.5, 1, 0}, middle[] = {0.25, 0, 0}, there[] = {0.25, 1, 0};
    DAG_create_curve_on_surface(body->getFace(1)->node, zq_bs_line_2pt(from, to));
    ASSERT_TRUE(MO_msf_trim_command_create(body->dagNode(), TrimSide::Discard, {{0.2, 0.5, 0.}}));
    ASSERT_TRUE(DAG_is_trimmed_away(body->getFace(0)->node));

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    Dag_node* copy = firstBody(read)->dagNode();
    takeIn(read);
    const std::vector<Dag_node*> patches = MultiSurface::find(copy)->getPatchNodes();
    ASSERT_EQ(patches.size(), 3u);
    EXPECT_TRUE(DAG_is_trimmed_away(patches[0]));
    EXPECT_FALSE(DAG_get_first_trim_region(patches[2]));
    const auto areaLeft = [&] {  // in parameters
        const zq_mmbox* box = zq_box(DAG_get_first_trim_region(patches[1])->outer);
        return box->max[0] - box->min[0];
    };
    EXPECT_NEAR(areaLeft(), 0.5, 1e-6);
    DAG_replace_curve_on_surface(DAG_get_curves_on_surface(patches[1]), zq_bs_line_2pt(middle, there));
    MSG_send_update();
    EXPECT_NEAR(areaLeft(), 0.75, 1e-6);
    EXPECT_TRUE(MO_msf_trim_drop_last_stage(copy));
    EXPECT_FALSE(DAG_is_trimmed_away(patches[0]) || DAG_get_first_trim_region(patches[1]));
}

TEST_F(SubdivisionFiles, ADamagedFileDoesNoHarm) {
    show(cages::box());
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    const std::string good = load(path);
    std::mt19937 random(3);
    for (int round = 0; round < 300; ++round) {
        std::string bad = good;
        for (int i = 0; i < 3; ++i) bad[random() % bad.size()] = char(random());
        std::ofstream(path, std::ios::binary) << bad;
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        if (!read) continue;
        if (Subdiv* body = firstBody(read)) {
            body->getLimitSurface().renew();
            body->update();
        }
        VO_freeUniverse(&read, false);
    }
}

TEST_F(SubdivisionFiles, SetsKeepPartsOfCages) {
    const Subdiv* body = show(cages::sheet(2, 2, [](int, int) { return 0.0; }));
    Set* set = ST_createSet(nullptr);
    const qxDMD::CagePart parts[] = {{ST_SUBDIV_VERTEX, body->dagNode(), 8},
                                     {ST_SUBDIV_EDGE, body->dagNode(), 5},
                                     {ST_SUBDIV_FACE, body->dagNode(), 0},
                                     {ST_SUBDIV_FACE, body->dagNode(), 99}};
    for (const auto& part : parts) ST_addItem(set, part.kind, part.item(), part.body);
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    Dag_node* copy = firstBody(read)->dagNode();
    const Set& its = *read->sets->sets.front();
    EXPECT_EQ(ST_memberCount(&its), 3) << "what the cage doesn't have stays behind";
    for (const auto& part : std::span(parts).first(3))
        EXPECT_TRUE(ST_itemInSet(&its, part.kind, part.item(), copy));
    takeIn(read);
}

}  // namespace

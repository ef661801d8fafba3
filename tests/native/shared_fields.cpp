// Fields that records of many rooms have in common.

#include "files/native/lists.h"
#include "files/native/model/instances.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/structures.h"
#include "fixture.h"

struct Wheel {
    int32_t bolts = 0;
    template <class Io>
    void fields(Io& io) {
        io(bolts);
    }
};

namespace {

DagNodeInstance written, found;
std::unique_ptr<DS_Structure> wheels, foundWheels;
VO_List *list = nullptr, *foundList = nullptr, *foundStrangers = nullptr;

bool moreBolts(const void* wheel) {
    return static_cast<const Wheel*>(wheel)->bolts > 4;
}
int byBolts(const void* a, const void* b) {
    return static_cast<const Wheel*>(a)->bolts - static_cast<const Wheel*>(b)->bolts;
}

const hpfRecordKind<Wheel> wheelKind("test.wheel");
const hpfPacketKind fieldsKind("test.sharedFields", [](hpfReadInterface& read) {
    found = readDagNodeInstance(read);
    foundWheels = readDataStructure<Wheel>(read);
    foundList = readItemList<Wheel>(read);
    foundStrangers = readItemList<Dag_node>(read);
});
const Answered write(storeStep(hpfStep::PrintPreviewBookmarks), [](hpfWriteInterface& out, VO_Universe&) {
    if (!wheels) return;
    writeItemListPacket(out, list);  // ahead of its items
    out.io.startPacket(fieldsKind.name, nullptr);
    writeDagNodeInstance(out, written);
    writeDataStructure<Wheel>(out, wheels.get(), [&](const Wheel& wheel) { wheelKind.write(out, wheel); });
    out.io.writeReference(list);
    out.io.writeReference(list);
    out.io.endPacket();
});

TEST(PacketKinds, ANameTakenTwiceStopsTheProgram) {
    EXPECT_DEATH(hpfRecordKind<Wheel>("test.wheel"), "claim test.wheel");
}

using SharedFields = SceneFiles;

TEST_F(SharedFields, AppearancesAndStructures) {
    Dag_node* group = DAG_new_node("group");
    DAG_insert_beside(VO_getWorld(), group);
    DAG_insert_below(group, DAG_new_node("part"));
    Dag_node* copy = DAG_new_node("copy");
    DAG_insert_instance(group, copy);
    Dag_path path{{copy}};
    written = DagNodeInstance(DAG_get_first_child(group), &path);
    DS_register_filter(9001, moreBolts);
    DS_register_comparator(9001, byBolts);
    Wheel four{4}, six{6}, five{5};
    wheels = DS_create_type(static_cast<int32_t>(DS_Kind::SingleList));
    DS_set_comparator(wheels.get(), byBolts);
    for (Wheel* wheel : {&six, &four, &five}) DS_insert(wheels.get(), wheel);
    DS_set_filter(wheels.get(), moreBolts);
    for (Wheel* wheel : {&six, &four, &six}) VO_list_append(list, wheel);

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    ASSERT_TRUE(found.isValid());
    EXPECT_EQ(found.node()->name, "part");
    EXPECT_EQ(found.parentNode()->name, "copy");
    ASSERT_TRUE(foundWheels);
    EXPECT_EQ(foundWheels->kind, DS_Kind::SingleList);
    EXPECT_EQ(foundWheels->comparator, byBolts);
    EXPECT_EQ(DS_count(foundWheels.get()), 2) << "the filter came along";
    DS_set_filter(foundWheels.get(), nullptr);
    std::vector<int32_t> listed;
    for (const VO_List* item = foundList; item; item = item->next)
        listed.push_back(static_cast<Wheel*>(item->data)->bolts);
    EXPECT_EQ(listed, (std::vector<int32_t>{6, 4, 6}));
    EXPECT_EQ(foundStrangers, nullptr) << "nothing gets in under another type";
    int32_t bolts = 4;
    for (Wheel* wheel : DS_elements<Wheel>(foundWheels.get())) {
        EXPECT_EQ(wheel->bolts, bolts++);
        delete wheel;
    }
    EXPECT_EQ(bolts, 7);
    VO_list_delete_all(list);
    VO_list_delete_all(foundList);
    found = written = {};
    wheels.reset();
    foundWheels.reset();
    VO_freeUniverse(&read, false);
}

}  // namespace

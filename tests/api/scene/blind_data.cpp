// Data of a program's own, on objects and on the scene, as classes derived from VoBlindData read and write them.
#include "vorel/VoBlindData.h"

#include <cstring>

#include "../nodes.h"
#include "scene/hanging/hangers.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"

namespace {

class Price : public VoBlindData {
 public:
    explicit Price(VoObject* part, int type = 7) : VoBlindData(part, type, sizeof(double)) {}
    explicit Price(int type) : VoBlindData(type, sizeof(double)) {}
    double value() const {
        double value = -1;
        if (const char* data = getData()) std::memcpy(&value, data, sizeof value), convert(value);
        return value;
    }
    void setValue(double value) {
        const VoStatusCode status = getData() ? kSuccess : create();
        ASSERT_EQ(status, kSuccess);
        std::memcpy(getData(), &value, sizeof value);
        setEndian();
    }
};

class BlindData : public Nodes {};

TEST_F(BlindData, StaysWithWhatCarriesIt) {
    const Group part = make("part");
    Price price(part.get());
    EXPECT_EQ(price.value(), -1);
    price.setValue(12.5);
    EXPECT_EQ(price.create(), kAlreadyCreated);
    EXPECT_EQ(Price(part.get()).value(), 12.5);
    EXPECT_EQ(Price(part.get(), 8).value(), -1);

    VoBlindData other(part.get(), 7, 16);
    EXPECT_EQ(other.create(), kAlreadyPresent);
    const Price copy = price;
    EXPECT_EQ(Price(part.get()).deleteData(), kSuccess);
    EXPECT_EQ(copy.value(), -1) << "it went by another road";
    EXPECT_EQ(price.deleteData(), kNotFound);

    price.setValue(1);
    part->deleteObject();
    EXPECT_FALSE(price.isValid());
    EXPECT_EQ(price.value(), -1);
    EXPECT_EQ(price.create(), kInvalidWrapper);

    Price ofScene(7);
    ofScene.setValue(3);
    EXPECT_EQ(Price(7).value(), 3);
    EXPECT_FALSE(Price(nullptr).isValid());
    EXPECT_EQ(VoBlindData(9, ~0ULL).create(), kInvalidArgument);
}

TEST_F(BlindData, ComesFromMachinesOfTheOtherByteOrder) {
    const Group part = make("part");
    Price(part.get()).setValue(12.5);
    const Data_block block = MO_get_item_int_hanger(1, VoFriend::getDagNode(part.get()), HL_BLIND_DATA, 7);
    auto* bytes = static_cast<char*>(block.data);
    std::reverse(bytes, bytes + 4);
    std::reverse(bytes + 4, bytes + 8);
    std::reverse(bytes + 8, bytes + 16);
    for (int time = 0; time < 2; ++time) EXPECT_EQ(Price(part.get()).value(), 12.5);
    Price(part.get()).setValue(4);
    EXPECT_EQ(Price(part.get()).value(), 4);
}

}  // namespace

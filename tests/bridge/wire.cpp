#include "bridge/wire.h"

#include <gmock/gmock.h>

#include <random>
#include <stdexcept>

#include "meshes/compact_mesh.h"
#include "nurbs/build.h"
#include "runner_setup.h"

using namespace qxVantor;
using bridge_test::kIdentity;
using testing::ElementsAre;

namespace {

std::shared_ptr<CurveContainer> makeCurve(int degree, int count, bool isRational, bool isPeriodic = false) {
    const auto curve = CurveContainer::create(degree, count, isRational);
    std::vector<Point4> points;
    for (int i = 0; i < count; ++i) points.push_back({double(i), double(i * i), -1, 1});
    EXPECT_TRUE(curve->setCVs(points));
    if (isPeriodic) {
        zq_spline& spline = *curve->getSpline();
        spline.form = ZQ_FORM_PERIODIC;
        for (int i = 0; i < spline.knotCount(); ++i) spline.knots[i] = i;
    }
    return curve;
}

std::vector<char> written(const std::shared_ptr<GeometryContainer>& geometry) {
    WriteSerializer writer;
    writeGeometry(writer, geometry);
    return writer.buffer();
}

TEST(GraphMessages, HaveTheirBytes) {
    const std::string path = "abc";
    WriteSerializer writer;
    writer.writeWString(L"a\U0001F600");
    EXPECT_EQ(writer.buffer().size(), 4u + 3 * 2) << "two units for what lies beyond the first plane";
    EXPECT_EQ(ReadSerializer(writer.buffer()).readWString(), L"a\U0001F600");

    writer = {};
    writer.writeU16(5), writer.writeI64(-5), writer.writeUuid({1, 2, 3, 4}), writer.writeString("xy");
    ReadSerializer reader(writer.buffer());
    EXPECT_EQ(reader.readI16(), 5);
    EXPECT_EQ(reader.readI64(), -5);
    EXPECT_EQ(reader.readUuid(), (Uuid{1, 2, 3, 4}));
    EXPECT_EQ(reader.readString(), "xy");
    EXPECT_THROW(reader.readU8(), std::runtime_error);

    // Lists below 0 are empty, texts and objects are nonsense.
    const std::vector<char> below(4, char(-1));
    EXPECT_EQ(ReadSerializer(below).readCount(1), 0u);
    EXPECT_THROW(ReadSerializer(below).readString(), std::runtime_error);
    ReadSerializer objects(below);
    EXPECT_THROW(readContexts(objects), std::runtime_error);
}

TEST(GraphMessages, NameObjectsWithWhatTheirKindNeeds) {
    const std::vector<std::pair<int, size_t>> kSizes{{1, 18}, {3, 22}, {5, 31}, {7, 27}, {9, 22}, {12, 30}};
    for (const auto& [kind, size] : kSizes) {
        ContextInfo info{GeometryContextType(kind), {7, 8, 9, 10}, 1, 2, true, 3, true, 4};
        WriteSerializer writer;
        writeContexts(writer, {info, {GeometryContextType::Curve}});
        EXPECT_EQ(writer.buffer().size(), 4 + size + 18) << kind;
        ReadSerializer reader(writer.buffer());
        const std::vector<ContextInfo> back = readContexts(reader);
        ASSERT_EQ(back.size(), 2u);
        EXPECT_EQ(back[0].entityId, info.entityId);
        EXPECT_EQ(back[1].firstIndex, 0) << "nothing is left of the one before";
        WriteSerializer again;
        writeContexts(again, back);
        EXPECT_EQ(again.buffer(), writer.buffer()) << kind;
    }
}

TEST(GraphMessages, InputsComeAsScriptsDeclareThem) {
    WriteSerializer writer;
    const Uuid id{5};
    writer.writeU32(4);
    writer.writeUuid(id), writer.writeU16(5);
    for (const int64_t each : {int64_t(-3), int64_t(4294967296), int64_t(1), int64_t(7)})
        writer.writeI64(each);
    writer.writeUuid(id), writer.writeU16(9);  // of a kind that nobody knows
    writer.writeUuid(id), writer.writeU16(8), writer.writeString("x,:y,a:b,,skipped,c,d"), writer.writeU32(1),
        writer.writeBool(true);
    writer.writeUuid(id), writer.writeU16(0);
    ReadSerializer reader(writer.buffer());
    const InputNodes nodes = readInputNodes(reader);
    ASSERT_EQ(nodes.size(), 4u);
    const auto slider = std::dynamic_pointer_cast<IntSliderInputNode>(nodes[0]);
    ASSERT_TRUE(slider);
    EXPECT_THAT((std::vector{slider->getMin(), slider->getMax(), slider->getStep(), slider->getValue()}),
                ElementsAre(-3, 2147483647, 1, 7));
    EXPECT_FALSE(nodes[1]);
    const auto box = std::dynamic_pointer_cast<ComboBoxInputNode>(nodes[2]);
    ASSERT_TRUE(box);
    EXPECT_EQ(box->getOptions(), "a:b,c,d");
    EXPECT_FALSE(nodes[3]->validate()) << "nothing is picked";
}

TEST(GraphShapes, PeriodicCurvesGoOnAtTheirEnds) {
    const std::vector<char> bytes = written(makeCurve(3, 7, false, true));
    ReadSerializer reader(bytes);
    reader.readU16(), reader.readU32(), reader.readU32();
    std::vector<double> places(21), knots(11);
    reader.readF64Array(places.data(), 21);
    reader.readF64Array(knots.data(), 11);
    EXPECT_THAT(knots, ElementsAre(-1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9));
    EXPECT_EQ(reader.remaining(), 0u);
}

TEST(GraphShapes, KnotsThatMakeNoCurveAreRefused) {
    const auto curve = makeCurve(3, 5, false);
    EXPECT_TRUE(curve->setKnotVector({0, 0, 0, 0, 0.5, 1, 1, 1, 1}));
    EXPECT_TRUE(curve->setKnotVector({0, 0, 0, 0, 0.5, 1, 1 - 1e-11, 1, 1})) << "that is the same";
    for (const std::vector<double>& knots : std::vector<std::vector<double>>{{0, 0, 0, 0, 0.5, 0.4, 1, 1, 1},
                                                                             {0, 0, 0, 0, 0, 1, 1, 1, 1},
                                                                             {0, 0, 0, 0, NAN, 1, 1, 1, 1},
                                                                             {0, 1}})
        EXPECT_FALSE(curve->setKnotVector(knots));
    EXPECT_THAT(curve->knots(), ElementsAre(0, 0, 0, 0.5, 1, 1, 1));
    EXPECT_FALSE(curve->setCVs(std::vector<Point4>(6)));
    EXPECT_FALSE(curve->setWeights({1})) << "it has none";
}

TEST(GraphShapes, AnswerWhereTheyLieWithoutAMatrix) {
    EXPECT_THAT(PointContainer({1, 2, 3, 1}, nullptr).getPoint(), ElementsAre(1, 2, 3, 1));
}

TEST(GraphShapes, WhatIsMissingSaysSo) {
    const auto broken = std::make_shared<SurfaceGroupContainer>(
        std::vector{std::make_shared<SurfaceContainer>(L"gone")}, JoinType{}, kIdentity);
    EXPECT_TRUE(broken->isNull());
    for (const auto& [geometry, message] :
         std::vector<std::pair<std::shared_ptr<GeometryContainer>, std::wstring>>{
             {nullptr, L"Unknown error during extracting geometry"},
             {std::make_shared<CurveContainer>(nullptr, kIdentity),
              L"Unknown error during extracting geometry"},
             {std::make_shared<PointContainer>(L"lost"), L"lost"},
             {broken, L"Surface group contains invalid surface(s)"}}) {
        ReadSerializer reader(written(geometry));
        EXPECT_EQ(reader.readU16(), 1);
        EXPECT_EQ(reader.readWString(), message);
    }
}

TEST(GraphShapes, GettersAnswerTheSameTwice) {
    const double moved[4][4] = {{0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {5, 0, 0, 1}};
    const PointContainer point({1, 0, 0, 1}, moved);
    const VectorContainer vector({1, 0, 0, 1}, moved);
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT(point.getPoint(), ElementsAre(5, 1, 0, 1));
        EXPECT_THAT(vector.getEnd(), ElementsAre(0, 1, 0, 1));
    }
}

/// As runners write it.
std::vector<char> receivable(GeometryType kind) {
    WriteSerializer writer;
    writer.writeU16(static_cast<uint16_t>(kind));
    const auto numbers = [&](const std::vector<double>& each) {
        writer.writeF64Array(each.data(), each.size());
    };
    switch (kind) {
        case GeometryType::Curve:
            writer.writeU8(1), writer.writeBool(true), writer.writeU16(0), writer.writeU32(3);
            numbers({0, 0, 0, 1, 0, 0, 2, 1, 0, 0, 0, 1, 2, 2, 1, 1, 1});
            break;
        case GeometryType::Surface:
            writer.writeU8(1), writer.writeU8(1), writer.writeBool(false), writer.writeU32(0);
            writer.writeU32(2), writer.writeU32(2);
            numbers({0, 0, 0, 0, 1, 0, 1, 0, 0, 1, 1, 0, 0, 0, 1, 1, 0, 0, 1, 1});
            writer.writeU32(1), writer.writeU32(1), writer.writeU32(1);
            writer.writeU8(1), writer.writeBool(false), writer.writeU16(0), writer.writeU32(4);
            numbers({0.2, 0.2, 0.8, 0.2, 0.2, 0.8, 0.2, 0.2, 0, 0, 1, 2, 3, 3});
            break;
        case GeometryType::Mesh:
            writer.writeU32(3);
            numbers({0, 0, 0, 1, 0, 0, 0, 1, 0});
            writer.writeU32(1), writer.writeU32(0), writer.writeU32(1), writer.writeU32(2);
            writer.writeU32(0);
            break;
        default:
            writer.writeString("cage\nv 0 0 0\nv 1 0 0\nv 1 1 0\nf 0 1 2\nbehavior-version 9.0.0\nand more");
            break;
    }
    return writer.buffer();
}

/// Of degree 1, with the knots in the middle once more than records can have them.
TEST(GraphShapes, KnotsInExcessGoWithTheirPoints) {
    const auto read = [](GeometryType kind, std::vector<double> along, std::vector<double> knots) {
        WriteSerializer writer;
        const bool isCurve = kind == GeometryType::Curve;
        writer.writeU16(static_cast<uint16_t>(kind));
        writer.writeU8(1);
        if (!isCurve) writer.writeU8(1);
        writer.writeBool(false), writer.writeU16(0);
        if (!isCurve) writer.writeU16(0);
        writer.writeU32(along.size());
        if (!isCurve) writer.writeU32(2);
        for (const double x : along)
            for (const double y : {0., 1.})
                if (!isCurve || y == 0) writer.writeF64(x), writer.writeF64(y), writer.writeF64(0);
        writer.writeF64Array(knots.data(), knots.size());
        if (!isCurve) {
            for (const double knot : {0, 0, 1, 1}) writer.writeF64(knot);
            writer.writeU32(0);
        }
        ReadSerializer reader(writer.buffer());
        const auto geometry = readGeometry(reader);
        EXPECT_EQ(reader.remaining(), 0u);
        if (geometry->isNull()) return std::vector<double>();
        return isCurve ? std::static_pointer_cast<CurveContainer>(geometry)->getSpline()->knots
                       : std::static_pointer_cast<SurfaceContainer>(geometry)->getSurface()->u.knots;
    };
    for (const GeometryType kind : {GeometryType::Curve, GeometryType::Surface}) {
        EXPECT_THAT(read(kind, {0, 1, 1, 3}, {0, 0, 1, 1, 2, 2}), ElementsAre(0, 1, 2));
        EXPECT_THAT(read(kind, {9, 0, 1, 3}, {0, 0, 0, 1, 2, 2}), ElementsAre(0, 1, 2))
            << "the first says nothing";
        EXPECT_THAT(read(kind, {0, 1, 2, 3}, {0, 0, 1, 1, 2, 2}), ElementsAre()) << "that is two";
    }
}

TEST(GraphShapes, WhatRunnersSayIsNotBelieved) {
    std::mt19937 random(1);
    for (const GeometryType kind :
         {GeometryType::Curve, GeometryType::Surface, GeometryType::Mesh, GeometryType::TSpline}) {
        const std::vector<char> sound = receivable(kind);
        ReadSerializer reader(sound);
        EXPECT_EQ(readGeometry(reader)->getType(), kind);
        EXPECT_EQ(reader.remaining(), 0u);
        int refused = 0;
        constexpr int kTimes = 20000;
        for (int i = 0; i < kTimes; ++i) {
            std::vector<char> bytes = sound;
            for (int changes = 1 + int(random() % 3); changes > 0; --changes)
                bytes[random() % bytes.size()] =
                    std::array<char, 4>{-1, 127, 0, char(random())}[random() % 4];
            if (i % 4 == 0) bytes.resize(random() % bytes.size());
            try {
                ReadSerializer damaged(bytes);
                const auto geometry = readGeometry(damaged);
                ASSERT_TRUE(geometry);
                written(geometry);
            } catch (const std::runtime_error&) {
                ++refused;
            }
        }
        EXPECT_GT(refused, kTimes / 5) << static_cast<int>(kind);
    }
}

}  // namespace

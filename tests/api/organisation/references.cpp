// Other scenes that this one shows, as programs meet them.
#include <filesystem>

#include "../../native/fixture.h"
#include "../core/guarded.h"
#include "../wrappers.h"
#include "nurbs/build.h"
#include "scene/layers/table.h"
#include "scene/shapes/geometry.h"
#include "shading/assignment.h"
#include "shading/records.h"
#include "vorel/VoMessage.h"
#include "vorel/VoReferenceFile.h"
#include "vorel/VoReferenceFileSet.h"
#include "vorel/VoReferenceLayer.h"
#include "vorel/VoReferenceObject.h"
#include "vorel/VoReferenceObjectExt.h"
#include "vorel/VoShader.h"
#include "vorel/VoTM.h"
#include "vorel/VoTessellation.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

using testing::ElementsAre;

template <class T>
using Own = std::unique_ptr<T>;

Dag_node* showPlate(const char* name, double height) {
    zq_surface* plate = zq_bld_srf(3, 1, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    plate->u.knots = plate->v.knots = {0, 1};
    const double corners[4][4] = {{0, 0, height, 1}, {4, 0, height, 1}, {0, 3, height, 1}, {4, 3, height, 1}};
    std::copy_n(corners[0], 16, plate->cvs.data());
    Dag_node* node = DAG_new_surface_node(plate, name);
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}

class ReferencedScenes : public Wrappers {
 protected:
    ReferencedScenes() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
        std::filesystem::create_directory(folder);
    }
    ~ReferencedScenes() override { std::filesystem::remove_all(folder); }

    /// A scene of its own with a plate on a layer of its own, painted.
    std::string storeScene(const char* name) const {
        VO_Universe* scene = VO_createUniverse_nostage();
        LayerTable& table = *scene->layers;
        const int layer = layer_table_create_layer(table);
        const LayerColour blue = {0, 0, 200, 255};
        layer_set_colour(table, *layer_table_find(table, layer), &blue);
        Dag_node* plate = showPlate("plate", 1);
        plate->layer = layer;
        AR_ShaderInfo* paint = Ir_new_shader(nullptr);
        paint->name = "paint";
        Ir_new_shader_entry(paint);
        Ir_assign_shader_to_node(plate, paint);
        const std::string path = folder + "/" + name;
        EXPECT_TRUE(hearthPacketFile().storeAllModel(path, true));
        VO_freeUniverse(&scene, false);
        VO_setUniverse(universe);
        return path;
    }

    const std::string folder =
        qxOS::Filename::join(qxOS::GetTemporaryDirectory(), "vorel-" + qxOS::Uuid::generate().asString());
};

TEST_F(ReferencedScenes, ShowWhatIsInThem) {
    const Own<VoReferenceFile> car(VoUniverse::importReferenceFile(storeScene("car.wire").c_str()));
    ASSERT_TRUE(car);
    EXPECT_STREQ(car->name(), "car.wire");
    EXPECT_EQ(car->status(), kReferenceUpToDate);
    EXPECT_EQ(car->numComponents(), 1);
    EXPECT_EQ(car->numLayers(), 2);

    const Own<VoReferenceObject> plate(car->firstObject());
    ASSERT_TRUE(plate);
    EXPECT_STREQ(plate->name(), "plate");
    EXPECT_EQ(plate->getReferenceType(), kSurfaceType);
    EXPECT_EQ(car->nextObjectD(plate.get()), kFailure);
    const Own<VoReferenceLayer> layer(car->getLayer(plate->getLayerID()));
    ASSERT_TRUE(layer);
    unsigned char colour[4];
    ASSERT_EQ(layer->getColour(colour), kSuccess);
    EXPECT_THAT(colour, ElementsAre(0, 0, 200, 255));

    const Own<VoShader> paint(plate->getShader());
    ASSERT_TRUE(paint);
    EXPECT_STREQ(paint->name(), "paint");
    EXPECT_FALSE(Own<VoShader>(plate->getNextShader(paint.get())));

    const Own<VoTessellation> triangles(VoReferenceObjectExt::getTessellation(plate.get()));
    ASSERT_TRUE(triangles);
    EXPECT_GE(triangles->getNumTriangles(), 2);
    EXPECT_EQ(triangles->getVertices()[0].z, 1);

    int pointCount = 0, lineCount = 0;
    const float* points = nullptr;
    const int* starts = nullptr;
    ASSERT_EQ(VoReferenceObjectExt::getWireframeTesselation(plate.get(), pointCount, lineCount, &points,
                                                            nullptr, &starts),
              kSuccess);
    ASSERT_GE(lineCount, 4);
    EXPECT_GE(pointCount, 2 * lineCount);
    EXPECT_EQ(points[3 * starts[1] + 2], 1);

    car->setTranslation(0, 0, 5);
    double matrix[4][4];
    ASSERT_EQ(plate->getTransformationMatrix(matrix), kSuccess);
    EXPECT_EQ(matrix[3][2], 5);
    EXPECT_EQ(car->setScale(1, 0, 1), kInvalidArgument);
    EXPECT_EQ(car->setRotatePivot(1, 2, 3), kSuccess);
    double x, y, z;
    car->rotatePivot(x, y, z);
    EXPECT_EQ(z, 3);
    car->translation(x, y, z);
    EXPECT_EQ(z, 5);

    EXPECT_TRUE(plate->isVisible());
    car->setVisible(false);
    EXPECT_FALSE(plate->isVisible());
    EXPECT_EQ(layer->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(layer.get()));
    EXPECT_FALSE(Own<VoReferenceLayer>(car->getLayer(plate->getLayerID())));
}

TEST_F(ReferencedScenes, NestAndHaveAlternatives) {
    const Own<VoReferenceFileSet> set(VoUniverse::firstReferenceFileSet());
    ASSERT_TRUE(set);
    const std::string scene = storeScene("car.wire");
    const Own<VoReferenceFile> car(VoUniverse::importReferenceFile(scene.c_str()));
    const Own<VoReferenceFile> wheel(VoUniverse::importReferenceFile(storeScene("wheel.wire").c_str()));
    ASSERT_TRUE(car && wheel);
    EXPECT_FALSE(Own<VoReferenceFile>(VoUniverse::importReferenceFile(scene.c_str())));
    EXPECT_EQ(car->addChildReference(car.get()), kFailure);
    EXPECT_EQ(car->addChildReference(wheel.get()), kSuccess);
    EXPECT_EQ(wheel->addChildReference(car.get()), kInvalidArgument);
    EXPECT_EQ(car->numComponents(), 2);

    const Own<VoReferenceFile> each(set->firstReferenceFile());
    EXPECT_STREQ(each->name(), "car.wire");
    EXPECT_EQ(set->nextReferenceFileD(each.get(), true), kFailure);
    EXPECT_EQ(set->nextReferenceFileD(each.get()), kSuccess);
    EXPECT_STREQ(each->name(), "wheel.wire");

    const Own<VoReferenceFileSet> night(VoUniverse::createReferenceAlternative("Night"));
    ASSERT_TRUE(night);
    EXPECT_TRUE(night->isAlternative());
    EXPECT_EQ(night->addReferenceFile(car.get()), kFailure);
    EXPECT_EQ(night->addReferenceFileToAlternative(car.get()), kSuccess);
    const Own<VoReferenceFile> dark(night->firstReferenceFile());
    ASSERT_TRUE(dark && dark->isInstance());
    EXPECT_EQ(VoUniverse::removeReferenceFile(dark.get()), kFailure);
    {
        const VoUndoStep step("remove");
        EXPECT_EQ(VoUniverse::removeReferenceFile(car.get()), kSuccess);
    }
    EXPECT_FALSE(VoIsValid(car.get()) || VoIsValid(wheel.get()) || VoIsValid(dark.get()));
    EXPECT_FALSE(Own<VoReferenceFile>(night->firstReferenceFile()));
    VoUndo::undo();
    const Own<VoReferenceFile> back(set->firstReferenceFile());
    ASSERT_TRUE(back);
    EXPECT_EQ(back->numComponents(), 2);
    EXPECT_TRUE(Own<VoReferenceFile>(night->firstReferenceFile()));
}

TEST_F(ReferencedScenes, AnswerWhateverIsCalled) {
    const Own<VoReferenceFile> car(VoUniverse::importReferenceFile(storeScene("car.wire").c_str()));
    ASSERT_TRUE(car);
    using File = VoReferenceFile;
    using Set = VoReferenceFileSet;
    using Layer = VoReferenceLayer;
    using Object = VoReferenceObject;
    using Ext = VoReferenceObjectExt;
    check("VoReferenceLayer", VoFriend::allocate<Layer>(), car->getLayer(0), &Layer::copyWrapper,
          &Layer::getOwner, &Layer::isVisible, &Layer::getColour, &Layer::symmetricOrigin,
          &Layer::symmetricNormal, &Layer::deleteObject);
    check("VoReferenceObject", VoFriend::allocate<Object>(), car->firstObject(), &Object::copyWrapper,
          &Object::name, &Object::getOwner, &Object::getLayerID, &Object::getReferenceType,
          &Object::isVisible, &Object::getTransformationMatrix, &Object::getShader, &Object::getNextShader,
          &Ext::getDiagColor, &Ext::getDiagTransparency, &Ext::getDiagSpecular, &Ext::getTessellation,
          &Ext::getWireframeTesselation, &Object::deleteObject);
    check("VoReferenceFile", VoFriend::allocate<File>(), static_cast<File*>(car->copyWrapper()),
          &File::copyWrapper, &File::name, &File::fileName, &File::sourceWirefile, &File::curveTolerance,
          &File::surfaceTolerance, &File::isInstance, &File::isVisible, &File::setVisible, &File::hasColour,
          &File::getColour, &File::setColour, &File::getOwner, &File::getParentReference,
          &File::firstChildReference, &File::nextChildReferenceD, &File::addChildReference,
          &File::firstObject, &File::nextObjectD, &File::numComponents, &File::numLayers, &File::getLayer,
          &File::firstShader, &File::nextShaderD, &File::translation, &File::rotation, &File::scale,
          &File::rotatePivot, &File::scalePivot, &File::setTranslation, &File::setRotation, &File::setScale,
          &File::setRotatePivot, &File::setScalePivot, &File::setWorldTranslation, &File::copyTransform,
          of<VoTM&>(&File::localTransformationMatrix), of<double(*)[4]>(&File::localTransformationMatrix),
          of<VoTM&>(&File::globalTransformationMatrix), of<double(*)[4]>(&File::globalTransformationMatrix),
          of<VoTM&>(&File::inverseGlobalTransformationMatrix),
          of<double(*)[4]>(&File::inverseGlobalTransformationMatrix), &File::deleteObject);
    check("VoReferenceFileSet", VoFriend::allocate<Set>(), VoUniverse::firstReferenceFileSet(),
          &Set::copyWrapper, &Set::name, &Set::setName, &Set::isAlternative, &Set::isVisible,
          &Set::setVisible, &Set::hasColour, &Set::getColour, &Set::setColour, &Set::firstReferenceFile,
          &Set::nextReferenceFile, &Set::nextReferenceFileD, &Set::addReferenceFile,
          &Set::addReferenceFileToAlternative, &Set::removeReferenceFileFromAlternative, &Set::deleteObject);
}

int changesHeard = 0;
void hearChange(int, VoReferenceFile*, int changes) {
    changesHeard |= changes;
}

TEST_F(ReferencedScenes, TellProgramsAndWaitForTheirFiles) {
    const std::string scene = storeScene("car.wire");
    const Own<VoReferenceFile> car(VoUniverse::importReferenceFile(scene.c_str()));
    ASSERT_TRUE(car);
    VoMessage::addMessageHandler(kReferenceFileModifiedMessage, reinterpret_cast<void*>(hearChange));
    car->setVisible(false);
    EXPECT_EQ(changesHeard, 1);
    VoMessage::removeMessageHandler(kReferenceFileModifiedMessage, reinterpret_cast<void*>(hearChange));

    const Own<VoReferenceFile> later(VoReferenceFile::createEmptyReference((folder + "/later.wref").c_str()));
    ASSERT_TRUE(later);
    EXPECT_EQ(later->status(), kReferenceDataMissing);
    EXPECT_FALSE(later->firstObject());
    EXPECT_EQ(later->curveTolerance(), -1);
    EXPECT_EQ(car->addChildReference(later.get()), kSuccess);
    EXPECT_EQ(car->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(later.get()));

    const Own<VoReferenceFile> alone(VoReferenceFile::createEmptyReference("alone.wref"));
    EXPECT_EQ(alone->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(alone.get()));
}

}  // namespace

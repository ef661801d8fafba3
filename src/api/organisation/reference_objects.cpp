// Layers and objects of referenced files.
#include <algorithm>
#include <cstring>
#include <string>

#include "api/organisation/references.h"
#include "references/data.h"
#include "references/looks.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"
#include "vorel/VoReferenceFile.h"
#include "vorel/VoReferenceLayer.h"
#include "vorel/VoReferenceObject.h"
#include "vorel/VoReferenceObjectExt.h"
#include "vorel/VoShader.h"
#include "vorel/VoTessellation.h"

using qxDMD::RefKind;
using qxDMD::RefLayer;
using qxDMD::RefObject;

namespace {

RefLayer* of(const VoReferenceLayer* layer) {
    return recordOf<RefLayer>(layer);
}
RefObject* of(const VoReferenceObject* object) {
    return recordOf<RefObject>(object);
}
// Returns kSuccess so that callers can choose between this and kFailure in a single conditional
// expression.
VoStatusCode give(const double from[3], double& x, double& y, double& z) {
    x = from[0], y = from[1], z = from[2];
    return kSuccess;
}

}  // namespace

// ---- Layers

VoReferenceLayer::VoReferenceLayer() = default;

VoObjectType VoReferenceLayer::type() const {
    return kReferenceLayerType;
}
VoObject* VoReferenceLayer::copyWrapper() const {
    return isValid() ? VoFriend::constructReferenceLayer(of(this)) : nullptr;
}
// The key is made from the record's address, and wrappers are invalidated through it before the
// record goes. In the other order they would for a moment refer to a layer that no longer exists.
VoStatusCode VoReferenceLayer::deleteObject() {
    RefLayer* const layer = of(this);
    if (!layer) return kInvalidWrapper;
    VoFriend::invalidateAll(VoHashKey(layer));
    qxDMD::REF_remove_layer(*layer);
    return kSuccess;
}

VoReferenceFile* VoReferenceLayer::getOwner() const {
    return isValid() ? VoFriend::constructReferenceFile(of(this)->file) : nullptr;
}
bool VoReferenceLayer::isVisible() const {
    return isValid() && of(this)->isShown();
}
VoStatusCode VoReferenceLayer::getColour(unsigned char rgba[4]) const {
    // The colour is optional. A layer without one fails in the same way as an invalid wrapper or a
    // null array, and rgba is left as it was.
    const auto colour = isValid() && rgba ? of(this)->colour() : std::nullopt;
    if (!colour) return kFailure;
    std::ranges::copy(*colour, rgba);
    return kSuccess;
}
VoReferenceLayer::SymmetryState VoReferenceLayer::symmetryState() const {
    // The cast needs SymmetryState to use the same numbers as symmetry().
    return isValid() ? static_cast<SymmetryState>(of(this)->symmetry()) : kNotSymmetric;
}
VoStatusCode VoReferenceLayer::symmetricOrigin(double& x, double& y, double& z) const {
    // The plane is handed out whatever symmetryState() says, so success here doesn't mean that the
    // layer is symmetric.
    return isValid() ? give(of(this)->data().plane.origin, x, y, z) : kFailure;
}
VoStatusCode VoReferenceLayer::symmetricNormal(double& x, double& y, double& z) const {
    return isValid() ? give(of(this)->data().plane.normal, x, y, z) : kFailure;
}

// ---- Objects

VoReferenceObject::VoReferenceObject() = default;

VoObjectType VoReferenceObject::type() const {
    return kReferenceObjectType;
}
VoObject* VoReferenceObject::copyWrapper() const {
    return isValid() ? VoFriend::constructReferenceObject(of(this)) : nullptr;
}
VoStatusCode VoReferenceObject::deleteObject() {
    RefObject* const object = of(this);
    if (!object) return kInvalidWrapper;
    // As with layers, wrappers are invalidated while the record still exists.
    VoFriend::invalidateAll(VoHashKey(object));
    qxDMD::REF_remove_object(*object);
    return kSuccess;
}

const char* VoReferenceObject::name() const {
    return isValid() ? of(this)->name().data() : nullptr;
}
VoReferenceFile* VoReferenceObject::getOwner() const {
    return isValid() ? VoFriend::constructReferenceFile(of(this)->file) : nullptr;
}
int VoReferenceObject::getLayerID() const {
    // A layer's own number comes from its data; -1 stands for an invalid wrapper.
    return isValid() ? of(this)->layer()->data().number : -1;
}
int VoReferenceObject::getReferenceType() const {
    // Indexed by RefKind, so the order must follow that enum, and a kind added there needs an
    // entry here. The last entry gives -1, which a caller can't tell from an invalid wrapper.
    constexpr int kTypes[] = {kCurveType, kSurfaceType, kShellType, kMeshType, -1};
    return isValid() ? kTypes[static_cast<size_t>(of(this)->kind())] : -1;
}
bool VoReferenceObject::isVisible() const {
    return isValid() && of(this)->isShown();
}
VoStatusCode VoReferenceObject::getTransformationMatrix(double matrix[4][4]) const {
    if (!isValid() || !matrix) return kFailure;
    of(this)->worldMatrix().get(matrix);
    return kSuccess;
}

namespace {

// Goes from object to look in two steps: the object's index picks an entry of lookOf, and that
// entry is a position in looks. If lookOf[7] is 2, object 7 wears looks[2]; a negative entry means
// that it wears none. A null object or a file without contents also gives null. The result points
// into the contents and isn't a copy.
const qxDMD::RefLook* lookOf(const RefObject* object) {
    const qxDMD::RefContents* contents = object ? object->file->contents() : nullptr;
    const int32_t look = contents ? contents->lookOf[object->index] : -1;
    return look < 0 ? nullptr : &contents->looks[static_cast<size_t>(look)];
}

}  // namespace

VoShader* VoReferenceObject::getShader() const {
    return getNextShader(nullptr);
}
// Keeps no position between calls: the list of worn shaders is fetched anew and the given shader
// looked up in it. With A and B worn, null gives A, A gives B, and B gives null. A shader that
// isn't in the list ends the walk too, because the search then stops at the end and isn't
// advanced.
VoShader* VoReferenceObject::getNextShader(const VoShader* after) const {
    if (!isValid()) return nullptr;
    const std::vector<IR_ShaderEntry*> worn = qxDMD::REF_worn_shaders(*of(this));
    auto found = worn.begin();
    if (after) found = std::ranges::find(worn, recordOf<IR_ShaderEntry>(after));
    if (after && found != worn.end()) ++found;
    return found == worn.end() ? nullptr : api::wrapped<VoFriend::constructShader>(*found);
}

// ---- Shapes

namespace {

/// Whatever wears nothing looks like this, too.
const std::array<float, 6>* diagnosisOf(const VoReferenceObject* object) {
    // Static because its address is returned; a local one would be gone by the time the caller
    // reads it.
    static const qxDMD::RefLook standard;
    if (!of(object)) return nullptr;
    const qxDMD::RefLook* look = lookOf(of(object));
    return &(look ? look : &standard)->diagnosis;
}

}  // namespace

// The getters share one array of six values: red, green, blue and alpha at 0 to 3, transparency at
// 4 and specularity at 5. On failure the caller's variables stay untouched.
VoStatusCode VoReferenceObjectExt::getDiagColor(const VoReferenceObject* object, float& red, float& green,
                                                float& blue, float& alpha) {
    const auto* values = diagnosisOf(object);
    if (!values) return kFailure;
    red = (*values)[0], green = (*values)[1], blue = (*values)[2], alpha = (*values)[3];
    return kSuccess;
}
VoStatusCode VoReferenceObjectExt::getDiagTransparency(const VoReferenceObject* object, float& transparency) {
    const auto* values = diagnosisOf(object);
    if (!values) return kFailure;
    transparency = (*values)[4];
    return kSuccess;
}
VoStatusCode VoReferenceObjectExt::getDiagSpecular(const VoReferenceObject* object, float& specularity) {
    const auto* values = diagnosisOf(object);
    if (!values) return kFailure;
    specularity = (*values)[5];
    return kSuccess;
}

// The wrapper gets a copy of the mesh, allocated for it, so it doesn't rely on the picture staying
// around. An object without triangles gives null, not an empty tessellation.
VoTessellation* VoReferenceObjectExt::getTessellation(const VoReferenceObject* object) {
    const RefObject* record = of(object);
    const auto picture = record ? record->picture() : nullptr;
    if (!picture || picture->mesh.triangles.empty()) return nullptr;
    return VoFriend::constructTessellation(new qxGeom::CompactMesh(picture->mesh));
}

// Lends arrays instead of copying them. The two counts are filled in on success, while each of the
// three pointers may be null if the caller doesn't want that array. Lengths and starts describe
// the lines, and points is one flat run of floats.
VoStatusCode VoReferenceObjectExt::getWireframeTesselation(const VoReferenceObject* object, int& pointCount,
                                                           int& lineCount, const float** points,
                                                           const int** lengths, const int** starts) {
    const RefObject* record = of(object);
    if (!record || record->kind() == RefKind::Mesh || record->kind() == RefKind::Group) return kFailure;
    // The arrays handed out below live inside this picture, so they can be read only as long as it
    // exists.
    const qxDMD::RefPicture* picture = record->file->lend(record->index);
    if (!picture) return kFailure;
    const qxDMD::RefLines& lines = picture->lines;
    pointCount = static_cast<int>(lines.points.size());
    lineCount = static_cast<int>(lines.lengths.size());
    // Calling front() on an empty vector is undefined, so no points means a null pointer. Points
    // lie one behind another, which lets the first one's floats serve as the start of them all.
    if (points) *points = lines.points.empty() ? nullptr : lines.points.front().data();
    if (lengths) *lengths = lines.lengths.data();
    if (starts) *starts = lines.starts.data();
    return kSuccess;
}

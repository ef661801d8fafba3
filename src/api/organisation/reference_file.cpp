/*
 * Lets a program inspect, place and arrange a referenced file through a wrapper around its RefFile
 * record. Most methods first check the wrapper, then read the record or pass the work to the qxDMD
 * functions. Walks over children, objects and shaders start with a first method that makes a new
 * wrapper, and go on with a D method that moves the given wrapper to the next record. Changes of
 * place are made on a copy of the transform, which change() then stores whole. Translation,
 * rotation and scale are kept relative to the parent, while pivots are given and returned in world
 * space.
 */
#include "vorel/VoReferenceFile.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "api/organisation/references.h"
#include "base/finite.h"
#include "base/linear/matrix.h"
#include "scene/places/transform.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"
#include "vorel/VoReferenceObject.h"
#include "vorel/VoShader.h"
#include "vorel/VoTM.h"

using qxDMD::RefFile;
using qxDMD::RefPlacement;
using qxDMD::RefTransform;
using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

RefFile* of(const VoReferenceFile* file) {
    return recordOf<RefFile>(file);
}
// Null for an empty wrapper as well as for a valid file whose contents are not there, so callers
// need only this one test before they ask for tolerances, layers or shaders.
const qxDMD::RefContents* contentsOf(const VoReferenceFile* file) {
    return of(file) ? of(file)->contents() : nullptr;
}
VoReferenceFile* wrap(RefFile* file) {
    return api::wrapped<VoFriend::constructReferenceFile>(file);
}

// Gone objects keep their index, so they have to be stepped over. With four objects of which 1 and
// 2 are gone, a search from 1 gives object 3. When none is left the index equals the count, and
// callers take a null from object() as the end.
qxDMD::RefObject* firstObjectFrom(RefFile& file, size_t index) {
    const size_t count = file.contents() ? file.contents()->numObjects() : 0;
    while (index < count && file.isObjectGone(index)) ++index;
    return file.object(index);
}

// The list mixes entries of several kinds, so those that are not shaders are passed over; null
// means that the end was reached.
IR_ShaderEntry* firstShaderFrom(IR_ShaderEntry* entry) {
    while (entry && entry->kind != IR_RenderInfoType::Shader) entry = entry->next;
    return entry;
}

}  // namespace

VoReferenceFile::VoReferenceFile() = default;

VoReferenceFile* VoReferenceFile::createEmptyReference(const char* path) {
    return path && VO_getUniverse() ? wrap(qxDMD::REF_new_empty_file(path)) : nullptr;
}

VoObjectType VoReferenceFile::type() const {
    return kReferenceFileType;
}
VoObject* VoReferenceFile::copyWrapper() const {
    return wrap(of(this));
}
VoStatusCode VoReferenceFile::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    qxDMD::REF_remove_file(*of(this));
    return kSuccess;
}

// The part of the scene path after the last slash, or the whole path when there is none:
// parts/door gives door. The pointer leads into the record's own string, so it must not be used
// after that string changes or goes away.
const char* VoReferenceFile::name() const {
    if (!isValid()) return nullptr;
    const std::string& scene = of(this)->source->scene;
    const size_t folder = scene.rfind('/');
    return scene.c_str() + (folder == std::string::npos ? 0 : folder + 1);
}
const char* VoReferenceFile::fileName() const {
    return isValid() ? of(this)->source->dataPath.c_str() : nullptr;
}
const char* VoReferenceFile::sourceWirefile() const {
    return isValid() ? of(this)->source->scene.c_str() : nullptr;
}
VoReferenceFile::UUID VoReferenceFile::getUuid() const {
    UUID uuid{};
    if (isValid()) std::ranges::copy(of(this)->source->uuid, uuid.words);
    return uuid;
}
// A tolerance of -1 means that the contents are not there, even though the wrapper itself may be
// valid.
double VoReferenceFile::curveTolerance() const {
    const qxDMD::RefContents* contents = contentsOf(this);
    return contents ? contents->curveTolerance : -1;
}
double VoReferenceFile::surfaceTolerance() const {
    const qxDMD::RefContents* contents = contentsOf(this);
    return contents ? contents->surfaceTolerance : -1;
}

ReferenceFileStatus VoReferenceFile::status() const {
    // The cast relies on both enumerations giving their states the same numbers, so a change to
    // one has to be made in the other.
    return isValid() ? static_cast<ReferenceFileStatus>(of(this)->status()) : kReferenceStatusUnknown;
}

bool VoReferenceFile::isInstance() const {
    return isValid() && of(this)->original;
}
bool VoReferenceFile::isVisible() const {
    return isValid() && of(this)->isVisible;
}
VoStatusCode VoReferenceFile::setVisible(bool visible) {
    return api::setVisible(of(this), &RefPlacement::isVisible, visible);
}
bool VoReferenceFile::hasColour() const {
    return isValid() && of(this)->colour.isSet;
}
bool VoReferenceFile::getColour(unsigned char rgba[4]) const {
    return api::getColour(of(this), rgba);
}
VoStatusCode VoReferenceFile::setColour(unsigned char rgba[4]) {
    return api::setColour(of(this), &RefPlacement::colour, rgba);
}

// ---- The tree of files

VoReferenceFileSet* VoReferenceFile::getOwner() const {
    return isValid() ? api::wrapped<VoFriend::constructReferenceFileSet>(of(this)->fileset) : nullptr;
}
VoReferenceFile* VoReferenceFile::getParentReference() const {
    return isValid() ? wrap(of(this)->parent) : nullptr;
}
VoReferenceFile* VoReferenceFile::firstChildReference() const {
    return isValid() ? wrap(of(this)->firstChild) : nullptr;
}
// Moves the given wrapper on to its next sibling instead of making a new one. It has to stand on a
// direct child of this file, and on the last child it stays where it is and kFailure is returned.
VoStatusCode VoReferenceFile::nextChildReferenceD(VoReferenceFile* child) const {
    if (!isValid()) return kInvalidWrapper;
    RefFile* const file = of(child);
    if (!file || file->parent != of(this)) return kInvalidArgument;
    if (!file->next) return kFailure;
    VoFriend::setDataOf(child, file->next);
    return kSuccess;
}
VoStatusCode VoReferenceFile::addChildReference(VoReferenceFile* child) {
    if (!isValid()) return kInvalidWrapper;
    RefFile *const file = of(this), *const added = of(child);
    if (!added) return kInvalidArgument;
    if (added == file) return kFailure;
    // Files in an alternative set can be neither parent nor child here. A file that is in no set
    // yet passes this test, but the parent needs a set, because the child is put into that same
    // set.
    for (const RefFile* each : {file, added})
        if (each->fileset && each->fileset->isAlternative) return kInvalidArgument;
    if (!file->fileset) return kFailure;
    return qxDMD::REF_put_file(*added, *file->fileset, file) ? kSuccess : kInvalidArgument;
}

// ---- What is in it

VoReferenceObject* VoReferenceFile::firstObject() const {
    return isValid() ? api::wrapped<VoFriend::constructReferenceObject>(firstObjectFrom(*of(this), 0))
                     : nullptr;
}
VoStatusCode VoReferenceFile::nextObjectD(VoReferenceObject* object) const {
    auto* const record = recordOf<qxDMD::RefObject>(object);
    // An object of another file is refused, since its index would mean nothing in this one.
    if (!isValid() || !record || record->file != of(this)) return kFailure;
    // The search starts one behind the present index, so the same object is not found again. The
    // wrapper is moved only when something was found.
    qxDMD::RefObject* const next = firstObjectFrom(*record->file, record->index + 1);
    if (!next) return kFailure;
    VoFriend::setDataOf(object, next);
    return kSuccess;
}
int VoReferenceFile::numComponents() const {
    if (!contentsOf(this)) return 0;
    return static_cast<int>(qxDMD::countObjects(*of(this)));
}
int VoReferenceFile::numLayers() const {
    const qxDMD::RefContents* contents = contentsOf(this);
    if (!contents) return 0;
    int count = 0;
    // Each layer that is still there adds one, since the negated bool counts as 1: three layers
    // with one gone give 2.
    for (size_t i = 0; i < contents->layers.size(); ++i) count += !of(this)->isLayerGone(i);
    return count;
}
VoReferenceLayer* VoReferenceFile::getLayer(int number) const {
    return isValid() ? api::wrapped<VoFriend::constructReferenceLayer>(of(this)->layerOfNumber(number))
                     : nullptr;
}
VoShader* VoReferenceFile::firstShader() const {
    if (!contentsOf(this)) return nullptr;
    return api::wrapped<VoFriend::constructShader>(firstShaderFrom(of(this)->shaders()));
}
VoStatusCode VoReferenceFile::nextShaderD(VoShader* shader) const {
    auto* const entry = recordOf<IR_ShaderEntry>(shader);
    // Starts behind the present entry and skips what is not a shader. At the end the wrapper keeps
    // its last shader, and kFailure ends the caller's loop.
    IR_ShaderEntry* const next = isValid() && entry ? firstShaderFrom(entry->next) : nullptr;
    if (!next) return kFailure;
    VoFriend::setDataOf(shader, next);
    return kSuccess;
}

// ---- Where it stands

namespace {

VoStatusCode give(const double* from, double& x, double& y, double& z) {
    x = from[0], y = from[1], z = from[2];
    return kSuccess;
}
VoStatusCode give(const Point& from, double& x, double& y, double& z) {
    return give(from.data(), x, y, z);
}

// The member pointer chooses translation, rotation or scale. The whole transform is copied, three
// numbers are replaced and the result is stored through change(), so the other parts keep their
// values.
VoStatusCode put(RefFile& file, double (RefTransform::*part)[3], double x, double y, double z) {
    if (!qx::areFinite(std::initializer_list{x, y, z})) return kInvalidArgument;
    RefTransform transform = file.transform;
    // A reference into the copy, so the assignments below do not touch the file itself before
    // change() is called.
    double(&numbers)[3] = transform.*part;
    numbers[0] = x, numbers[1] = y, numbers[2] = z;
    change(&file, &RefPlacement::transform, transform);
    return kSuccess;
}

// Turns a world position into the numbers that the transform stores. If the parent space is only a
// shift by 10 along x, world x 12 becomes 2. A parent space that cannot be inverted is replaced by
// the identity, which leaves the numbers as they are.
Point inParentSpace(const RefFile& file, double x, double y, double z) {
    return Point(x, y, z) * file.parentSpace().inverse().value_or(AffineMatrix());
}

// The given function sets either the rotate or the scale pivot on a copy of the transform. If it
// refuses the point, kFailure is returned and the file keeps its old transform.
VoStatusCode putPivot(RefFile* file, bool (*set)(DagTransform&, const Point&), double x, double y, double z) {
    if (!file) return kInvalidWrapper;
    if (!qx::areFinite(std::initializer_list{x, y, z})) return kInvalidArgument;
    RefTransform transform = file->transform;
    if (!set(transform, inParentSpace(*file, x, y, z))) return kFailure;
    change(file, &RefPlacement::transform, transform);
    return kSuccess;
}

// The member function chooses the local or the global matrix. Where an inverse is asked for and
// none exists, the caller receives the identity together with kSuccess, so the status does not
// reveal it.
VoStatusCode give(const VoReferenceFile* file, AffineMatrix (RefFile::*which)() const, bool inverse,
                  double (*matrix)[4]) {
    if (!of(file)) return kInvalidWrapper;
    if (!matrix) return kInvalidArgument;
    const AffineMatrix found = (of(file)->*which)();
    (inverse ? found.inverse().value_or(AffineMatrix()) : found).get(matrix);
    return kSuccess;
}

}  // namespace

VoStatusCode VoReferenceFile::translation(double& x, double& y, double& z) const {
    return isValid() ? give(of(this)->transform.translation, x, y, z) : kInvalidWrapper;
}
VoStatusCode VoReferenceFile::rotation(double& x, double& y, double& z) const {
    return isValid() ? give(of(this)->transform.rotation, x, y, z) : kInvalidWrapper;
}
VoStatusCode VoReferenceFile::scale(double& x, double& y, double& z) const {
    return isValid() ? give(of(this)->transform.scale, x, y, z) : kInvalidWrapper;
}
VoStatusCode VoReferenceFile::rotatePivot(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    // The pivot is kept in the parent's space and multiplied out to world space here, the opposite
    // of the conversion in putPivot(), so a pivot that was set can be read back in the same terms.
    return give(DAG_get_rotate_pivot(of(this)->transform) * of(this)->parentSpace(), x, y, z);
}
VoStatusCode VoReferenceFile::scalePivot(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    return give(DAG_get_scale_pivot(of(this)->transform) * of(this)->parentSpace(), x, y, z);
}

VoStatusCode VoReferenceFile::setTranslation(double x, double y, double z) {
    return isValid() ? put(*of(this), &RefTransform::translation, x, y, z) : kInvalidWrapper;
}
VoStatusCode VoReferenceFile::setRotation(double x, double y, double z) {
    return isValid() ? put(*of(this), &RefTransform::rotation, x, y, z) : kInvalidWrapper;
}
VoStatusCode VoReferenceFile::setScale(double x, double y, double z) {
    if (!isValid()) return kInvalidWrapper;
    // Mirroring is allowed, as only the size of a factor counts: -1 passes, but 0 would flatten
    // the file and leave its matrix without an inverse. The negated test refuses NaN too, and
    // infinity is left for put() to stop.
    for (const double factor : {x, y, z})
        if (!(std::abs(factor) >= qxLinear::epsilonTol)) return kInvalidArgument;
    return put(*of(this), &RefTransform::scale, x, y, z);
}
VoStatusCode VoReferenceFile::setRotatePivot(double x, double y, double z) {
    return putPivot(of(this), DAG_transform_set_rotate_pivot, x, y, z);
}
VoStatusCode VoReferenceFile::setScalePivot(double x, double y, double z) {
    return putPivot(of(this), DAG_transform_set_scale_pivot, x, y, z);
}
// The numbers are converted before they are stored, so translation() afterwards returns them
// relative to the parent and not as they were given here.
VoStatusCode VoReferenceFile::setWorldTranslation(double x, double y, double z) {
    if (!isValid()) return kInvalidWrapper;
    const Point place = inParentSpace(*of(this), x, y, z);
    return put(*of(this), &RefTransform::translation, place[0], place[1], place[2]);
}
// Copies the numbers relative to the parent, pivots included. Two files under different parents
// can therefore still stand at different places in the world.
VoStatusCode VoReferenceFile::copyTransform(const VoReferenceFile* other) {
    if (!isValid()) return kInvalidWrapper;
    if (!of(other)) return kInvalidArgument;
    change(of(this), &RefPlacement::transform, of(other)->transform);
    return kSuccess;
}

VoStatusCode VoReferenceFile::localTransformationMatrix(VoTM& matrix) const {
    return localTransformationMatrix(VoFriend::getMatrix(matrix));
}
VoStatusCode VoReferenceFile::localTransformationMatrix(double matrix[4][4]) const {
    return give(this, &RefFile::localMatrix, false, matrix);
}
VoStatusCode VoReferenceFile::globalTransformationMatrix(VoTM& matrix) const {
    return globalTransformationMatrix(VoFriend::getMatrix(matrix));
}
VoStatusCode VoReferenceFile::globalTransformationMatrix(double matrix[4][4]) const {
    return give(this, &RefFile::globalMatrix, false, matrix);
}
VoStatusCode VoReferenceFile::inverseGlobalTransformationMatrix(VoTM& matrix) const {
    return inverseGlobalTransformationMatrix(VoFriend::getMatrix(matrix));
}
VoStatusCode VoReferenceFile::inverseGlobalTransformationMatrix(double matrix[4][4]) const {
    return give(this, &RefFile::globalMatrix, true, matrix);
}

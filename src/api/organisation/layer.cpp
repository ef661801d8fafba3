/*
 * Wraps a layer, held only as a number, so that API callers can create it, move it in the layer
 * tree and change its visibility, picking, colour and symmetry. The create methods reach bind,
 * which ties the wrapper to a number; afterwards the methods pass number() to the LY_ functions.
 * An unbound wrapper answers with kInvalidWrapper or a neutral value. Changes to the tree, to
 * symmetry and to what is shown end in shown(), which runs performUpdate after a success. Layer 0
 * is refused by several of the changes.
 */
#include "vorel/VoLayer.h"

#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "scene/layers/layers.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace {

// Turns the number that stands for no layer into null, so callers of the tree methods can loop
// until null.
VoLayer* wrapperOf(int number) {
    return number == LY_NONE ? nullptr : VoFriend::constructLayer(number);
}

VoStatusCode done(bool success) {
    return success ? kSuccess : kFailure;
}
/// What waited until somebody sees it follows, and so does what reads reflections.
VoStatusCode shown(bool success) {
    // A failed change has nothing to follow it, so the update is skipped.
    if (success) performUpdate();
    return done(success);
}

}  // namespace

VoLayer::VoLayer() = default;

VoObjectType VoLayer::type() const {
    return kLayerType;
}

int VoLayer::number() const {
    // The key holds the number shifted by a fixed offset, which is the id of layer 0. If that were
    // 100, key 107 would mean layer 7. -1 marks an unbound wrapper.
    return isValid() ? key().getNum() - VoFriend::createLayerIDForSetData(0) : -1;
}

// ---- Making and naming

VoStatusCode VoLayer::bind(int number, const char* name) {
    if (!VO_getWorld()) return api::noScene();
    // Neither layer 0 nor the number for no layer can be bound by creating.
    if (!number || number == LY_NONE) return kFailure;
    // The result isn't looked at, so a name that isn't taken doesn't keep the wrapper from being
    // bound. create(int) passes null here.
    LY_set_name(number, name);
    setData(nullptr, VoFriend::createLayerIDForSetData(number));
    return kSuccess;
}

VoStatusCode VoLayer::create(int& number, const char* name) {
    if (isValid()) return kAlreadyCreated;
    // Lives until the return, so that creating and naming both fall inside its scope.
    const nesting::Postponed messages;
    // The caller's number is set even when bind fails afterwards.
    number = LY_create(true);
    return bind(number, name);
}
VoStatusCode VoLayer::create(const char* name) {
    int number = 0;
    return create(number, name);
}
VoStatusCode VoLayer::create(int number) {
    // The same status covers two cases: this wrapper is bound already, or the number is in use.
    if (isValid() || LY_exists(number)) return kAlreadyCreated;
    const nesting::Postponed messages;
    return LY_ensure_layer(number) ? bind(number, nullptr) : kFailure;
}
VoStatusCode VoLayer::createFolder(int& number, const char* name) {
    if (isValid()) return kAlreadyCreated;
    const nesting::Postponed messages;
    number = LY_create_folder();
    return bind(number, name);
}
VoStatusCode VoLayer::createFolder(const char* name) {
    int number = 0;
    return createFolder(number, name);
}

const char* VoLayer::name() const {
    return isValid() ? LY_layer_name_of(number()) : nullptr;
}

VoStatusCode VoLayer::setName(const char* name) {
    if (!isValid()) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    // Layer 0 keeps its name: the test fails before LY_set_name is called.
    return done(number() && LY_set_name(number(), name));
}

VoStatusCode VoLayer::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    // Layer 0 can't be deleted. After a deletion the update runs at once.
    return shown(number() && LY_delete_layer_of(number()));
}

VoObject* VoLayer::copyWrapper() const {
    return isValid() ? VoFriend::constructLayer(number()) : nullptr;
}

// ---- The tree

VoLayer* VoLayer::neighbour(int (*numberOf)(int)) const {
    // The comma reports the error and then yields null, since fail returns a status and this
    // method a pointer.
    if (!isValid()) return fail(31010, kInvalidWrapper), nullptr;
    return wrapperOf(numberOf(number()));
}

VoLayer* VoLayer::nextLayer() const {
    return neighbour(LY_next_layer_number);
}
VoLayer* VoLayer::prevLayer() const {
    return neighbour(LY_prev_layer_number);
}
VoLayer* VoLayer::childLayer() const {
    // The tree function gives a layer, while neighbour wants a number, hence the conversion. The
    // lambda captures nothing, so it can pass as a plain function pointer.
    return neighbour([](int number) { return LY_layer_number(LY_first_child_of(number)); });
}
VoLayer* VoLayer::parentLayer() const {
    return neighbour([](int number) { return LY_layer_number(LY_parent_folder_of(number)); });
}

bool VoLayer::isFolder() const {
    if (!isValid()) return fail(31010, kInvalidWrapper), false;
    return LY_is_folder(number());
}

VoStatusCode VoLayer::assignChild(int layer) {
    if (!isValid()) return fail(31010, kInvalidWrapper);
    if (!layer || !LY_is_folder(number())) return kFailure;
    LY_set_parent(number(), layer);
    // LY_set_parent gives no answer that is used here, so success is read back from the tree: the
    // child's parent must now be this layer.
    return shown(LY_layer_number(LY_parent_folder_of(layer)) == number());
}
VoStatusCode VoLayer::assignParent(int folder) {
    if (!isValid()) return fail(31010, kInvalidWrapper);
    // Here this layer is the one that moves, so it must not be layer 0, and the target must be a
    // folder.
    if (!number() || !LY_is_folder(folder)) return kFailure;
    LY_set_parent(folder, number());
    return shown(LY_layer_number(LY_parent_folder_of(number())) == folder);
}
VoStatusCode VoLayer::assignSiblingOnLeft(int layer) {
    if (!isValid()) return fail(31010, kInvalidWrapper);
    // The given layer moves, not this one. Nothing can be put left of layer 0, although
    // assignSiblingOnRight does allow placing a layer after it.
    if (!layer || !number()) return kFailure;
    LY_place_left_of(layer, number());
    return shown(LY_next_layer_number(layer) == number());
}
VoStatusCode VoLayer::assignSiblingOnRight(int layer) {
    if (!isValid()) return fail(31010, kInvalidWrapper);
    if (!layer) return kFailure;
    LY_place_after(layer, number());
    // Checked from the moved layer's side: its predecessor must be this layer.
    return shown(LY_prev_layer_number(layer) == number());
}

// ---- What it does to objects

bool VoLayer::invisible() const {
    return isValid() && LY_invisible_flag_of(number());
}
VoStatusCode VoLayer::setInvisible(bool on) {
    if (!isValid()) return kInvalidWrapper;
    // Asking for the state the layer is already in gives kFailure, both here and below. Hiding
    // needs no update; only showing brings up what has waited.
    if (on) return done(LY_layer_visible_of(number()) && LY_hide_of(number()));
    return shown(!LY_layer_shown_of(number()) && LY_show_of(number()));
}

VoStatusCode VoLayer::pickability(VoLayerPickType& type) const {
    if (!isValid()) return kInvalidWrapper;
    // Inactive wins: a layer marked snappable but not active still reads as not pickable.
    type = !LY_layer_active_of(number())         ? kLayerNotPickable
           : LY_is_marked_snappable_of(number()) ? kLayerReference
                                                 : kLayerPickable;
    return kSuccess;
}
VoStatusCode VoLayer::setPickability(VoLayerPickType type) {
    if (!isValid()) return kInvalidWrapper;
    // Relies on the order of the enum, with kLayerNotPickable lowest and kLayerPickable highest.
    if (type < kLayerNotPickable || type > kLayerPickable) return kInvalidArgument;
    // Making a layer unpickable leaves its snappable mark alone; the other two types set or clear
    // it, so pickability() reads back what was asked.
    if (type != kLayerNotPickable) LY_set_snappable_of(number(), type == kLayerReference);
    type == kLayerNotPickable ? LY_make_unpickable_of(number()) : LY_make_pickable_of(number());
    return kSuccess;
}

bool VoLayer::playback() const {
    return isValid() && LY_playback_of(number());
}
VoStatusCode VoLayer::setPlayback(bool on) {
    if (!isValid()) return kInvalidWrapper;
    // Layer 0 has no playback to switch, which is reported as 31003.
    if (!number()) return fail(31003);
    LY_set_playback_of(number(), on);
    return kSuccess;
}

bool VoLayer::isPicked() const {
    return isValid() && LY_is_picked_of(number());
}
VoStatusCode VoLayer::pick() {
    return isValid() ? done(LY_set_picked(number(), true)) : kInvalidWrapper;
}
VoStatusCode VoLayer::unpick() {
    return isValid() ? done(LY_set_picked(number(), false)) : kInvalidWrapper;
}

bool VoLayer::visibleInLayerBar() const {
    return isValid() && LY_in_layers_bar_of(number());
}
VoStatusCode VoLayer::setVisibleInLayerBar(bool on) {
    if (!isValid()) return kInvalidWrapper;
    LY_set_in_layers_bar_of(number(), on);
    return kSuccess;
}

VoStatusCode VoLayer::customColor(unsigned char& red, unsigned char& green, unsigned char& blue,
                                  unsigned char& alpha) const {
    if (!isValid()) return kInvalidWrapper;
    const LayerColour* colour = LY_custom_color(number());
    // A layer without a custom colour leaves the four arguments untouched.
    if (!colour) return kFailure;
    red = (*colour)[0];
    green = (*colour)[1];
    blue = (*colour)[2];
    alpha = (*colour)[3];
    return kSuccess;
}
VoStatusCode VoLayer::setCustomColor(unsigned char red, unsigned char green, unsigned char blue,
                                     unsigned char alpha) {
    if (!isValid()) return kInvalidWrapper;
    const LayerColour colour = {red, green, blue, alpha};
    LY_set_custom_color_of(number(), &colour);
    return kSuccess;
}

// ---- Symmetry

bool VoLayer::isSymmetric() const {
    return isValid() && LY_layer_symmetric_of(number());
}
VoStatusCode VoLayer::setSymmetric(bool on) {
    if (!isValid()) return kInvalidWrapper;
    if (!LY_set_symmetric_of(number(), on)) return kFailure;
    // The mirrors follow once the flag is set, and the update comes last so that it finds both
    // done.
    MO_symm_follow_layer(LY_get_layer(number()));
    return shown(true);
}

namespace {

// A plane by point and normal. PlanePart picks one of the two members, so read and write serve
// origin and normal alike.
struct Plane {
    double origin[3] = {0, 0, 0};
    double normal[3] = {0, 1, 0};
};
using PlanePart = double (Plane::*)[3];

VoStatusCode read(int layer, PlanePart part, double& x, double& y, double& z) {
    Plane plane;
    // x, y and z are written only after the plane was obtained.
    if (!LY_get_symmetry_plane(layer, plane.origin, plane.normal)) return kFailure;
    x = (plane.*part)[0];
    y = (plane.*part)[1];
    z = (plane.*part)[2];
    return kSuccess;
}

/// The errors are those of a layer without a plane, and of a plane that isn't taken.
VoStatusCode write(int layer, PlanePart part, const double (&value)[3], int noPlane, int refused) {
    Plane plane;
    // The setter takes origin and normal together, so the present plane is read first and only one
    // part of it replaced.
    if (!LY_get_symmetry_plane(layer, plane.origin, plane.normal)) return fail(noPlane);
    for (int i = 0; i < 3; ++i) (plane.*part)[i] = value[i];
    const double length = std::hypot(plane.normal[0], plane.normal[1], plane.normal[2]);
    // A zero normal has length 0 and is refused, while (0, 2, 0) passes without being scaled to
    // length 1. One NaN or infinity among the new values makes the sum non-finite, so a bad origin
    // is caught as well.
    const bool isPlane = length > 0 && std::isfinite(length + value[0] + value[1] + value[2]);
    if (!isPlane) return fail(refused);
    if (!LY_set_symmetry_plane(layer, plane.origin, plane.normal)) return fail(refused);
    // Mirrors are brought up to date only after the new plane is stored, as they are reflected in
    // it.
    MO_symm_update_layer_mirrors(layer);
    return shown(true);
}

}  // namespace

VoStatusCode VoLayer::symmetricOrigin(double& x, double& y, double& z) const {
    if (!isValid()) return fail(31008, kInvalidWrapper);
    // isSymmetric is also false for an unbound wrapper, so the test above has to come first for
    // the two cases to get their own numbers.
    if (!isSymmetric()) return fail(31009, kInvalidWrapper);
    return read(number(), &Plane::origin, x, y, z);
}
VoStatusCode VoLayer::symmetricNormal(double& x, double& y, double& z) const {
    if (!isValid()) return fail(31010, kInvalidWrapper);
    if (!isSymmetric()) return fail(31011, kInvalidWrapper);
    return read(number(), &Plane::normal, x, y, z);
}
VoStatusCode VoLayer::setSymmetricOrigin(double x, double y, double z) {
    // Covers both an unbound wrapper and a layer without symmetry, with no error number.
    if (!isSymmetric()) return kInvalidWrapper;
    return write(number(), &Plane::origin, {x, y, z}, 31005, 31004);
}
VoStatusCode VoLayer::setSymmetricNormal(double x, double y, double z) {
    if (!isSymmetric()) return kInvalidWrapper;
    return write(number(), &Plane::normal, {x, y, z}, 31007, 31006);
}

int VoLayer::color() const {
    return -1;
}
VoStatusCode VoLayer::setColor(int) {
    return kFailure;
}
VoStatusCode VoLayer::pickNodesOnLayer() {
    return kFailure;
}
bool VoLayer::drawInstances() const {
    return true;
}
VoStatusCode VoLayer::setDrawInstances(bool) {
    return fail(56005);
}

int VoLayer::startNumber() {
    return LY_start_number();
}
VoStatusCode VoLayer::setStartNumber(int number) {
    // This setting belongs to no single layer, so only the number is checked, not the wrapper.
    if (!LY_is_valid_number(number)) return kInvalidArgument;
    LY_set_start_number(number);
    return kSuccess;
}

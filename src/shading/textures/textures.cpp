/*
 * Creates, copies, compares and places textures, and does the computing for ramps and curvature.
 * Ir_CreateTexture looks a name up among the kinds, fills in that kind's defaults and lets
 * `complete` add textures of its own, which comes back through Ir_CreateTexture for files and
 * ramps. A texture in space keeps its placement in the record until it gets a node; from then on
 * the node holds the valid one, and deleting the node writes it back. Code that wants the
 * placement therefore has to ask whether there is a node first.
 */
#include "shading/textures/textures.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <utility>

#include "application/undo.h"
#include "options/global.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/leaf_nodes.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"

#include "shading/shader_entries.h"
#include "universe/universe.h"
#include "vorel/shaderFunctions.h"

// ---- Owning one

AR_OwnedTexture::AR_OwnedTexture(const AR_OwnedTexture& other)
    : m_texture(other ? new AR_TextureInfo(*other.get()) : nullptr) {}
AR_OwnedTexture::~AR_OwnedTexture() {
    delete m_texture;
}
bool operator==(const AR_OwnedTexture& a, const AR_OwnedTexture& b) {
    // Two empty owners are equal here, whereas Ir_compare_texture answers false as soon as one
    // pointer is null.
    return a && b ? Ir_compare_texture(a.get(), b.get()) : !a && !b;
}

// The placement is read from the other's node where it has one, because its own `placement` is not
// kept up while the node stands.
AR_TextureInfo::AR_TextureInfo(const AR_TextureInfo& other)
    : name(other.name), placement(other.node ? DAG_transform_get(other.node) : other.placement) {
    qx::copyFields(other, *this);
}
AR_TextureInfo::~AR_TextureInfo() {
    Ir_unfile_texture(this);
}

void announceChange(AR_TextureInfo* texture) {
    Ir_announce_entry_modified(texture->entry);
}

// ---- Kinds

namespace {

template <class List>
struct KindsOf;
// Takes the list of kinds out of the variant type itself, so the rows stand in the same order as
// the alternatives and `data.kind()` can index them. AR_FileTexture is fifth in that list, so its
// row is at 4.
template <class... Kinds>
struct KindsOf<AR_OneOfSeveral<Kinds...>> {
    static constexpr const AR_TextureKind* rows[] = {&Kinds::kind...};
};
constexpr auto& kKinds = KindsOf<AR_TextureData>::rows;

}  // namespace

const AR_TextureKind& AR_TextureInfo::kind() const {
    return *kKinds[data.kind()];
}

double Ir_default_scale_factor() {
    double scale = 1;
    // A setting that is missing, zero or negative counts as 1, so new placements never collapse or
    // flip.
    return tuiGetDouble(nullptr, "ma_default_scale_factor", &scale) && scale > 0 ? scale : 1;
}

bool AR_TextureInfo::isInSpace() const {
    return kind().form == AR_TextureForm::Solid || kind().form == AR_TextureForm::Environment;
}

qxLinear::AffineMatrix AR_TextureInfo::placeInWorld() const {
    return node ? MO_true_global_affine(node, true) : DAG_transform_to_matrix(placement);
}

const AR_TextureKind* Ir_texture_kind(std::string_view name) {
    const auto found = std::ranges::find_if(
        kKinds, [&](const AR_TextureKind* kind) { return name == kind->name || name == kind->otherName; });
    return found == std::end(kKinds) ? nullptr : *found;
}

AR_TextureInfo* Ir_CreateTexture(std::string_view kindName) {
    const AR_TextureKind* kind = Ir_texture_kind(kindName);
    if (!kind) return nullptr;
    auto* texture = new AR_TextureInfo;
    // The row's distance from the start of kKinds is the number of the alternative to become.
    texture->data.become(static_cast<int>(std::ranges::find(kKinds, kind) - kKinds));
    texture->uRepeat = kind->uRepeat;
    texture->vRepeat = kind->vRepeat;
    texture->blurMultiplier = kind->blur;
    texture->name = kind->newName;
    for (double& scale : texture->placement.scale) scale *= Ir_default_scale_factor();
    // Comes last, and only for records that have a `complete`; the others compile to nothing here.
    texture->data.visit([](auto& record) {
        if constexpr (requires { record.complete(); }) record.complete();
    });
    return texture;
}

bool Ir_compare_texture(const AR_TextureInfo* a, const AR_TextureInfo* b) {
    const auto placement = [](const AR_TextureInfo* texture) {
        return texture->node ? DAG_transform_get(texture->node) : texture->placement;
    };
    constexpr int kWherever = 2;
    // Placement counts only for textures in space, and not at all in copy mode 2.
    return a && b && !qx::differingField(*a, *b) &&
           (!a->isInSpace() || Ir_getShaderCopyMode() == kWherever || placement(a) == placement(b));
}

static constinit int shaderCopyMode = 0;
int Ir_getShaderCopyMode() {
    return shaderCopyMode;
}
void Ir_setShaderCopyMode(int mode) {
    shaderCopyMode = mode;
}

// ---- Placement

void Ir_create_texture_dag(AR_TextureInfo* texture) {
    if (texture->node || !texture->isInSpace()) return;
    VO_undo_call_unsupported("Ir_create_texture_dag", false);
    const qxHearthBase::Unrecorded unrecorded;
    DAG_new_texture_node(texture, (texture->name + "_tform").c_str());
    DAG_set_disp_invisible(texture->node, true);
    DAG_insert_beside(VO_getWorld(), texture->node);
    DAG_transform_set(texture->node, texture->placement);
}

void Ir_delete_texture_dag(AR_TextureInfo* texture) {
    // The texture lets go of its node before anything is deleted, so a second call finds null and
    // returns.
    Dag_node* node = std::exchange(texture->node, nullptr);
    if (!node) return;
    VO_undo_call_unsupported("Ir_delete_texture_dag", false);
    const qxHearthBase::Unrecorded unrecorded;
    // Has to be read before the node goes; a node created later starts from it.
    texture->placement = DAG_transform_get(node);
    DAG_put_contents(node, DAG_GROUP_EMPTY, nullptr);
    DAG_delete_node(node);
}

// ---- What kinds of textures do themselves

namespace {

void makeFileTexture(AR_TextureMap& map) {
    // Maps that already have a texture keep it, so completing twice changes nothing.
    if (!map.texture) map.texture = AR_OwnedTexture(Ir_CreateTexture("file"));
}

void makeRamp(AR_TextureMap& map, int interpolation, std::span<const AR_Color> colors) {
    if (map.texture) return;
    map.texture = AR_OwnedTexture(Ir_CreateTexture("Ramp"));
    auto& ramp = *map.texture->data.as<AR_RampTexture>();
    ramp.interpolation = interpolation;
    ramp.entries.clear();
    // Spreads the colors evenly from 0 to 1, so there must be at least two: eleven land at 0, 0.1,
    // 0.2 and so on. The last value alternates between 0 and 1.
    for (size_t i = 0; i < colors.size(); ++i)
        ramp.entries.push_back({static_cast<float>(i) / (colors.size() - 1), colors[i], i % 2 ? 1.0F : 0.0F});
}

}  // namespace

void AR_CubeTexture::complete() {
    for (AR_TextureMap* side : {&right, &left, &top, &bottom, &back, &front}) makeFileTexture(*side);
}

void AR_VolumeTexture::complete() {
    if (images.empty()) images.resize(1);
    for (AR_TextureMap& image : images) makeFileTexture(image);
}

void AR_CurvatureTexture::complete() {
    static constexpr AR_Color kColors[] = {{255, 0, 0},  {255, 100, 0}, {255, 200, 0}, {150, 255, 0},
                                           {0, 255, 0},  {0, 255, 100}, {0, 255, 200}, {0, 140, 255},
                                           {58, 0, 255}, {193, 0, 255}, {255, 0, 127}};
    makeRamp(ramp, 1, kColors);
}

void AR_HighlightTexture::complete() {
    AR_Color stripes[11] = {};
    // Odd places turn white and even ones stay black, so the ramp begins and ends in black.
    for (int i = 1; i < 11; i += 2) stripes[i] = {255, 255, 255};
    makeRamp(ramp, 0, stripes);
}

// Tells where the chosen measure lies between `min` and `max`, without limiting it to 0 to 1. With
// type 0, curvatures 2 and 4 give a mean of 3, which is 0.3 of a range from 0 to 10.
double AR_CurvatureTexture::share(double curvature1, double curvature2) const {
    constexpr double kTiny = 1e-6;
    const auto divide = [](double a, double b) {
        // Tested before the small divisor, so that zero by zero, as with an empty range and a
        // measure right at it, gives 1.
        if (std::abs(a - b) < kTiny) return 1.0;
        if (std::abs(b) < kTiny) return std::copysign(std::numeric_limits<double>::max(), b);
        return a / b;
    };
    const double measures[] = {(curvature1 + curvature2) * 0.5, curvature1 * curvature2, curvature1,
                               curvature2};
    const double bending = measures[std::clamp(type, 0, 3)];
    const double shown = value == 1 ? divide(1, bending) : bending;
    // The limits keep the result within what a float can hold, since `position` casts it to one.
    return std::clamp(divide(shown - min, double{max} - min), -1e30, 1e30);
}

float AR_CurvatureTexture::position(double curvature1, double curvature2) const {
    auto where = static_cast<float>(share(curvature1, curvature2));
    if (where < 1e-5F) where = 0;
    if (where > 0.99999F) where = 1;
    // Bends the share logarithmically while keeping both ends: 0 stays 0, 1 stays 1, and 0.5
    // becomes about 0.24.
    return scale == 1 ? (std::pow(10.0F, where) - 1) / 9 : where;
}

// ---- Ramps

int AR_RampTexture::add(const AR_RampEntry& entry) {
    // Written as a negation so that NaN is refused too.
    if (!(entry.position >= 0 && entry.position <= 1)) return -1;
    // Keeps entries sorted by position, with a new one after its equals: adding 0.5 to 0, 0.5, 1
    // returns 2.
    const auto place = std::ranges::upper_bound(entries, entry.position, {}, &AR_RampEntry::position);
    return static_cast<int>(entries.insert(place, entry) - entries.begin());
}

bool AR_RampTexture::remove(int index) {
    if (index < 0 || index >= std::ssize(entries)) return false;
    entries.erase(entries.begin() + index);
    return true;
}

int AR_RampTexture::move(int index, float position) {
    // The position is checked before removal; otherwise `add` could refuse the entry when it is
    // already gone.
    if (index < 0 || index >= std::ssize(entries) || !(position >= 0 && position <= 1)) return -1;
    AR_RampEntry entry = entries[index];
    entry.position = position;
    remove(index);
    // The index may change: moving entry 0 of 0, 0.5, 1 to 0.7 returns 1.
    return add(entry);
}

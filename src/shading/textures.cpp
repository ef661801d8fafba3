/*
 * Creates, copies and compares textures, and finds their kinds by name. The kinds stand in one
 * table in the order of the types in AR_TextureData, so the index that a texture's data reports is
 * also its row. Creation goes the other way, from a name to a row to the data of that kind.
 */
#include "shading/textures.h"

#include <algorithm>
#include <iterator>

#include "shading/shader_entries.h"

// ---- Owning one

AR_OwnedTexture::AR_OwnedTexture(const AR_OwnedTexture& other)
    : m_texture(other ? new AR_TextureInfo(*other.get()) : nullptr) {}
AR_OwnedTexture::~AR_OwnedTexture() {
    delete m_texture;
}
// Two empty owners are equal; an empty one never equals one that holds a texture.
bool operator==(const AR_OwnedTexture& a, const AR_OwnedTexture& b) {
    return a && b ? Ir_compare_texture(a.get(), b.get()) : !a && !b;
}

AR_TextureInfo::AR_TextureInfo(const AR_TextureInfo& other) : name(other.name) {
    qx::copyFields(other, *this);
}
// The entry holds a bare pointer to this record, so it has to go before the record does.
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
template <class... Kinds>
struct KindsOf<AR_OneOfSeveral<Kinds...>> {
    static constexpr const AR_TextureKind* rows[] = {&Kinds::kind...};
};
constexpr auto& kKinds = KindsOf<AR_TextureData>::rows;

}  // namespace

const AR_TextureKind& AR_TextureInfo::kind() const {
    return *kKinds[data.kind()];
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
    // The position in the table is the number of the kind, so the data gets the type whose row was
    // found. This comes first because it decides which parameters the texture has.
    texture->data.become(static_cast<int>(std::ranges::find(kKinds, kind) - kKinds));
    texture->uRepeat = kind->uRepeat;
    texture->vRepeat = kind->vRepeat;
    texture->blurMultiplier = kind->blur;
    texture->name = kind->newName;
    return texture;
}

bool Ir_compare_texture(const AR_TextureInfo* a, const AR_TextureInfo* b) {
    return a && b && !qx::differingField(*a, *b);
}

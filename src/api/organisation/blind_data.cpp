/*
 * Keeps a caller's raw bytes on a scene object, or on the universe itself, as a hanger filed under
 * a user type. The block in the hanger is a Header followed by the caller's bytes, and this class
 * holds no pointer to it: header() finds and checks it anew for getData(), setEndian() and
 * convert(). create() hangs a block and deleteData() takes it off. The mark in the Header tells
 * whether the numbers need their bytes reversed on this machine, which convert() does for one
 * value at a time.
 */
#include "vorel/VoBlindData.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <vector>

#include "api/core/friend.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/records.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"

/// Stands before the bytes.
struct VoBlindData::Header {
    /// As the machine wrote it whose numbers the bytes are. The second one marks those of the other order.
    static constexpr uint32_t kOwnOrder = 0xcafebabe, kOtherOrder = 0xdeafbeef;
    uint32_t order;
    uint32_t size;

    bool isForeign() const { return order == kOtherOrder || order == __builtin_bswap32(kOwnOrder); }
    // Four marks pass: both constants and both with their bytes reversed. Data marked 0xcafebabe
    // on a machine of the opposite order reads here as 0xbebafeca and is foreign. Data marked
    // 0xdeafbeef there reads as 0xefbeafde: foreign to that machine, so in this one's order, hence
    // known but not foreign.
    bool isKnown() const {
        return isForeign() || order == kOwnOrder || order == __builtin_bswap32(kOtherOrder);
    }
};

namespace {

constexpr int kTrimRegion = 4, kScene = -1;

/// What carries the data.
struct Item {
    int kind = ITEM_NONE;
    void* record = nullptr;

    Hanger* hangers() const {
        return kind == kScene ? static_cast<VO_Universe*>(record)->hangers : MO_get_hanger_list(kind, record);
    }
    void setHangers(Hanger* list) const {
        if (kind == kScene)
            static_cast<VO_Universe*>(record)->hangers = list;
        else
            MO_set_hanger_list(list, record, kind);
    }
};

Item itemOf(VoObject* object) {
    if (!object) return {};
    if (dynamic_cast<const VoDagNode*>(object)) return {ITEM_NODE, VoFriend::recordOf<void>(object)};
    constexpr std::pair<VoObjectType, int> kinds[] = {
        {kCurveCVType, ITEM_CURVE_CV},    {kSurfaceCVType, ITEM_SURFACE_CV},
        {kPolygonType, ITEM_POLYGON},     {kCurveOnSurfaceType, ITEM_CURVE_ON_SURFACE},
        {kPolysetType, DAG_POLYSET},      {kPolysetVertexType, ITEM_MESH_VERTEX},
        {kShaderType, ITEM_SHADER_ENTRY}, {kTrimRegionType, kTrimRegion},
    };
    // Objects that aren't DAG nodes are told apart by their exact type. One that matches no row
    // gives an Item with a null record, which the callers take as "cannot carry data".
    for (const auto& [type, kind] : kinds)
        if (object->type() == type) return {kind, VoFriend::recordOf<void>(object)};
    return {};
}

Item carrier(VoObject* owner, bool isOfScene) {
    // A scene wrapper has no owner, so without a universe this falls through to itemOf(nullptr)
    // and gives the empty Item.
    return isOfScene && VO_getUniverse() ? Item{kScene, VO_getUniverse()} : itemOf(owner);
}

VoObject* copyOf(const std::unique_ptr<VoObject>& owner) {
    return owner ? owner->copyWrapper() : nullptr;
}

template <class Number>
void turnRound(Number& value) {
    auto* bytes = reinterpret_cast<char*>(&value);
    std::reverse(bytes, bytes + sizeof value);
}

}  // namespace

VoBlindData::VoBlindData(int userType, unsigned long long size)
    : m_isOfScene(true), m_type(userType), m_size(size) {}

VoBlindData::VoBlindData(VoObject* owner, int userType, unsigned long long size)
    : m_owner(itemOf(owner).record ? owner->copyWrapper() : nullptr),
      m_isOfScene(false),
      m_type(userType),
      m_size(size) {}

VoBlindData::VoBlindData(const VoBlindData& other)
    : m_owner(copyOf(other.m_owner)),
      m_isOfScene(other.m_isOfScene),
      m_type(other.m_type),
      m_size(other.m_size) {}

VoBlindData& VoBlindData::operator=(const VoBlindData& other) {
    if (this == &other) return *this;
    m_owner.reset(copyOf(other.m_owner));
    m_isOfScene = other.m_isOfScene;
    m_type = other.m_type;
    m_size = other.m_size;
    return *this;
}

VoBlindData::~VoBlindData() = default;

bool VoBlindData::isValid() const {
    return carrier(m_owner.get(), m_isOfScene).record != nullptr;
}

/// Looked up each time: the data, or what carries them, may have gone by another road.
VoBlindData::Header* VoBlindData::header() const {
    const Item item = carrier(m_owner.get(), m_isOfScene);
    const Hanger* hanger = item.record ? MO_find_hanger(item.hangers(), HL_BLIND_DATA, m_type) : nullptr;
    const auto* block = hanger ? static_cast<const Data_block*>(hanger->data) : nullptr;
    // The sign is tested before the cast below, which would turn a negative size into a huge one.
    if (!block || !block->data || block->size < 0) return nullptr;
    // The stored size counts the 8 bytes of the Header too: a wrapper made for 16 bytes accepts a
    // block of 24 and no other.
    if (static_cast<uint64_t>(block->size) != m_size + sizeof(Header)) return nullptr;
    auto* header = static_cast<Header*>(block->data);
    return header->isKnown() ? header : nullptr;
}

VoStatusCode VoBlindData::create() {
    if (header()) return kAlreadyCreated;
    const Item item = carrier(m_owner.get(), m_isOfScene);
    if (!item.record) return kInvalidWrapper;
    // The block's size is an int32_t, so the data may have at most 2147483647 - 8 = 2147483639
    // bytes.
    if (m_size > std::numeric_limits<int32_t>::max() - sizeof(Header)) return kInvalidArgument;
    // Reached when a hanger of this type exists but header() refused it, for instance because it
    // was made with another size. It is left as it is.
    if (MO_find_hanger(item.hangers(), HL_BLIND_DATA, m_type)) return kAlreadyPresent;

    // The vector starts out zeroed, so new data reads as zeros until the caller writes to it.
    std::vector<char> bytes(sizeof(Header) + m_size);
    const Header header{Header::kOwnOrder, static_cast<uint32_t>(m_size)};
    std::memcpy(bytes.data(), &header, sizeof header);
    const Data_block block{HL_BLIND_DATA, static_cast<int32_t>(bytes.size()), bytes.data()};
    item.setHangers(insert_hanger(item.hangers(), HL_BLIND_DATA, m_type, MO_copy_data_block(block)));
    return kSuccess;
}

VoStatusCode VoBlindData::deleteData() {
    const Item item = carrier(m_owner.get(), m_isOfScene);
    if (!item.record) return kInvalidWrapper;
    // Goes by type alone, so it also removes a block whose size or mark header() would refuse.
    if (!MO_find_hanger(item.hangers(), HL_BLIND_DATA, m_type)) return kNotFound;
    item.setHangers(MO_delete_hangers(item.hangers(), HL_BLIND_DATA, m_type, false));
    return kSuccess;
}

char* VoBlindData::getData() const {
    Header* found = header();
    // The caller's bytes start right behind the Header. The pointer leads into the hung block
    // itself, so it must not be used after deleteData().
    return found ? reinterpret_cast<char*>(found + 1) : nullptr;
}

void VoBlindData::setEndian() {
    // Changes the mark and none of the bytes. Convert the numbers and write them back first: from
    // here on convert() leaves values as they are.
    if (Header* found = header()) found->order = Header::kOwnOrder;
}

// Turns the caller's value in place and leaves the stored bytes alone. Without valid data the
// value stays unchanged.
#define CONVERT(Number)                                    \
    void VoBlindData::convert(Number& value) const {       \
        const Header* found = header();                    \
        if (found && found->isForeign()) turnRound(value); \
    }
CONVERT(short)
CONVERT(int)
CONVERT(float)
CONVERT(double)

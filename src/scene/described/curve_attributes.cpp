/*
 * Makes, copies, exchanges and frees the records of a description, and hangs lists of them on the
 * first control node of a spline or surface. What depends on a record's kind goes through one
 * table of functions that make a record or exchange fields; key points and `second` are handled
 * outside it. The hanger's index is the kind of a lone record, or kSeveral for a longer list. A
 * list that couldn't be hung still belongs to the caller, so the copying operations free theirs.
 */
#include "scene/described/curve_attributes.h"

#include <algorithm>
#include <iterator>
#include <type_traits>
#include <utility>

#include "base/os/memory.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "scene/hanging/hangers.h"
#include "scene/shapes/geometry.h"

// ---- Records

Attributes::~Attributes() {
    for (Keypoint* keyPoint : VO_ll_items(keyPoints)) qx::freeRecord(keyPoint);
}

template <int32_t Kind, class Fields>
AttributeRecord<Kind, Fields>::~AttributeRecord() {
    // Only free-form records have this field. The choice must be made at compile time, as the
    // statement wouldn't compile for the other kinds.
    if constexpr (Kind == ATTRIBUTE_CURVE) zq_delete(&this->spline);
}

namespace {

template <class Record>
Attributes* make(const Attributes* source) {
    auto* record = qx::newRecord<Record>();
    if (!source) return record;
    using Fields = typename Record::OwnFields;
    // Only the kind's own fields are copied. Links and key points stay as in a new record, so the
    // copy isn't tied into the source's list.
    static_cast<Fields&>(*record) = static_cast<const Record&>(*source);
    // The assignment above copied the pointer alone; without a spline of its own the copy would
    // free the source's.
    if constexpr (std::is_same_v<Record, CurveAttributes>) record->spline = zq_copy(record->spline);
    return record;
}

template <class Record>
void exchangeFields(Attributes* a, Attributes* b) {
    using Fields = typename Record::OwnFields;
    // The casts aren't checked, so both must really be of type Record. Links stay out of it: each
    // record keeps its place in its list.
    std::swap(static_cast<Fields&>(static_cast<Record&>(*a)), static_cast<Fields&>(static_cast<Record&>(*b)));
}

struct KindRow {
    int32_t kind;
    Attributes* (*make)(const Attributes* source);  ///< a copy of the source's fields; null: as new
    void (*exchange)(Attributes* a, Attributes* b);
};
template <class Record>
constexpr KindRow rowOf(int32_t kind) {
    return {kind, make<Record>, exchangeFields<Record>};
}
// A row must pair a kind with the record type declared for it, as its functions cast unchecked. A
// kind without a row can't be allocated, and copying a list counts on a row for each record in it.
constexpr KindRow kKinds[] = {
    rowOf<ArcAttributes>(ATTRIBUTE_ARC),
    rowOf<AxisAttributes>(ATTRIBUTE_AXIS),
    rowOf<ConicAttributes>(ATTRIBUTE_CONIC),
    rowOf<CurveAttributes>(ATTRIBUTE_CURVE),
    rowOf<LineAttributes>(ATTRIBUTE_LINE),
    rowOf<PlaneAttributes>(ATTRIBUTE_PLANE),
    rowOf<GeneralAttributes>(ATTRIBUTE_GENERAL),
    rowOf<RevolvedAttributes>(ATTRIBUTE_REVOLVED),
    rowOf<CentreRadiusAttributes>(ATTRIBUTE_CENTRE_RADIUS),
    rowOf<RectangleAttributes>(ATTRIBUTE_RECTANGLE),
};

const KindRow* rowFor(int32_t kind) {
    const auto* row = std::ranges::find(kKinds, kind, &KindRow::kind);
    return row == std::end(kKinds) ? nullptr : row;
}

Attributes* makeOfKind(int32_t kind, const Attributes* source) {
    const KindRow* row = rowFor(kind);
    return row ? row->make(source) : nullptr;
}

}  // namespace

void MO_release_attributes(Hanger* hanger) {
    MO_free_attribute_list(static_cast<Attributes*>(hanger->data));
}

Attributes* MO_alloc_attribute(int32_t kind, int32_t second) {
    Attributes* record = makeOfKind(kind, nullptr);
    if (record) record->second = second;
    return record;
}

void MO_free_attribute(Attributes* record) {
    if (!record) return;
    // Sent while the record can still be read. Nothing here unlinks it: whoever frees one record
    // of a list takes it out first.
    MSG_send_attributes_deleted(record);
    qx::freeRecord(record);
}

void MO_free_attribute_list(Attributes* list) {
    for (Attributes* record : VO_ll_items(list)) MO_free_attribute(record);
}

Attributes* MO_copy_attribute_list(const Attributes* list) {
    Attributes *copies = nullptr, *last = nullptr;
    for (; list; list = list->next) {
        Attributes* copy = makeOfKind(list->kind, list);
        // The first time round this passes `copies` itself, which becomes the head; later it
        // passes the last copy, so appending goes on from there.
        last = VO_ll_append(last ? last : copies, copy);
        copy->second = list->second;
        for (const Keypoint* k = list->keyPoints; k; k = k->next)
            MO_add_key_point(copy, k->id, k->flags & 1, k->display, k->position);
    }
    return copies;
}

void MO_exchange_attribute_values(Attributes* a, Attributes* b) {
    if (!a || !b || a->kind != b->kind) return;
    rowFor(a->kind)->exchange(a, b);
    std::swap(a->second, b->second);
    std::swap(a->keyPoints, b->keyPoints);
}

void MO_take_attribute_values(Attributes* record, Attributes* made) {
    // The exchange swaps this number too. With 4 in the record and 1 in the new one, both hold 4
    // by then, and the record keeps its own.
    if (record && made) made->second = record->second;
    MO_exchange_attribute_values(record, made);
    // By now this holds the former values and key points, so pointers to those end here. Where the
    // kinds differ nothing was exchanged, and it is freed all the same.
    MO_free_attribute(made);
}

bool MO_add_key_point(Attributes* record, int32_t id, bool mark, uint16_t display, const double position[3]) {
    if (!record) return false;
    auto* keyPoint = qx::newRecord<Keypoint>();
    for (int i = 0; i < 3; ++i) keyPoint->position[i] = position[i];
    keyPoint->id = id;
    keyPoint->flags = mark;
    keyPoint->display = display;
    VO_ll_append(record->keyPoints, keyPoint);
    return true;
}

void MO_remove_key_point(Attributes* record, Keypoint* keyPoint) {
    if (!record || !keyPoint) return;
    VO_ll_remove(record->keyPoints, keyPoint);
    qx::freeRecord(keyPoint);
}

Keypoint* MO_find_key_point(const Attributes* record, int32_t id) {
    Keypoint* keyPoint = record ? record->keyPoints : nullptr;
    while (keyPoint && keyPoint->id != id) keyPoint = keyPoint->next;
    return keyPoint;
}

// ---- On nodes and splines

namespace {

/// Marks the hanger of a list of several records; one alone goes by its kind.
constexpr int32_t kSeveral = 3;

Attributes* listOf(const Hanger* hanger) {
    return hanger ? static_cast<Attributes*>(hanger->data) : nullptr;
}

template <class Record>
Record* ofKind(const Dag_node* node, int32_t kind) {
    Attributes* list = MO_get_curve_attributes(node);
    // Only the first record is looked at: a line followed by an arc passes as a line.
    return list && list->kind == kind ? static_cast<Record*>(list) : nullptr;
}

template <class ControlNode>
bool hang(ControlNode* cv, Attributes* list, int32_t kind) {
    if (!cv) return false;
    cv->hangers = insert_hanger(cv->hangers, HL_ATTRIBUTES, list->next ? kSeveral : kind, list);
    return true;
}

}  // namespace

Attributes* MO_get_curve_attributes(const Dag_node* node) {
    return listOf(DAG_get_key_points_hanger(node));
}

Attributes* MO_spline_first_attribute(zq_spline* spline) {
    return listOf(DAG_attributes_hanger(spline));
}

Attributes* MO_surface_first_attribute(zq_surface* surface) {
    return listOf(DAG_attributes_hanger(surface));
}

Attributes* MO_get_typed_curve_attributes(const Dag_node* node) {
    Attributes* list = MO_get_curve_attributes(node);
    return list && list->kind ? list : nullptr;
}
ConicAttributes* MO_get_conic_attributes(const Dag_node* node) {
    return ofKind<ConicAttributes>(node, ATTRIBUTE_CONIC);
}
LineAttributes* MO_get_line_attributes(const Dag_node* node) {
    return ofKind<LineAttributes>(node, ATTRIBUTE_LINE);
}
RectangleAttributes* MO_get_kind12_attributes(const Dag_node* node) {
    return ofKind<RectangleAttributes>(node, ATTRIBUTE_RECTANGLE);
}

bool MO_attach_attribute(zq_spline* spline, Attributes* list) {
    return spline && list && hang(zq_first_cv_node(spline), list, list->kind);
}
bool MO_attach_attribute(zq_surface* surface, Attributes* list) {
    return surface && list && hang(zq_cv_node(surface, 0, 0), list, list->kind);
}

Attributes* MO_detach_attributes(zq_spline* spline) {
    Hanger* hanger = DAG_attributes_hanger(spline);
    if (!hanger) return nullptr;
    zq_cnode* cv = zq_first_cv_node(spline);
    cv->hangers = MO_unlink_hanger(cv->hangers, hanger);
    // Emptied before the hanger is freed, so that the list which the caller gets can't go with it.
    auto* list = static_cast<Attributes*>(std::exchange(hanger->data, nullptr));
    free_hanger(hanger);
    return list;
}

bool MO_node_attach_attribute(Dag_node* node, Attributes* list, int32_t kind) {
    if (!node || !list) return false;
    Hanger* hanger = DAG_get_key_points_hanger(node);
    if (Attributes* present = listOf(hanger)) {
        Attributes* last = VO_ll_last(present);
        // The new list may hold several records, so its head is tied behind the last one present.
        // `kind` plays no part here: with a line added to a lone arc, the index goes from 1 to 3.
        last->next = list;
        list->prev = last;
        hanger->index = kSeveral;
        return true;
    }
    // The kind only picks the geometry; the hanger's index comes from the list. An axis can't
    // begin a list here, only be appended to one.
    switch (kind) {
        case ATTRIBUTE_ARC:
        case ATTRIBUTE_CONIC:
        case ATTRIBUTE_CURVE:
        case ATTRIBUTE_LINE:
        case ATTRIBUTE_GENERAL:
        case ATTRIBUTE_RECTANGLE:
            return MO_attach_attribute(DAG_get_zq_spline(node), list);
        case ATTRIBUTE_PLANE:
        case ATTRIBUTE_REVOLVED:
        case ATTRIBUTE_CENTRE_RADIUS:
            return MO_attach_attribute(DAG_get_zq_surface(node), list);
        default:
            return false;
    }
}

bool MO_copy_node_attributes(const Dag_node* from, Dag_node* to) {
    const Attributes* list = MO_get_curve_attributes(from);
    if (!list) return true;
    Attributes* copy = MO_copy_attribute_list(list);
    if (MO_node_attach_attribute(to, copy, copy->kind)) return true;
    MO_free_attribute_list(copy);
    return false;
}

bool MO_copy_spline_attributes(zq_spline* from, zq_spline* to) {
    Attributes* copy = MO_copy_attribute_list(MO_spline_first_attribute(from));
    // With nothing to copy the list is null and refused here, which gives the answer false.
    if (MO_attach_attribute(to, copy)) return true;
    MO_free_attribute_list(copy);
    return false;
}

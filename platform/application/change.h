// Undoable edits of a record's fields:
//
//     change(camera, &AR_camera_info::focusDistance, 250);
//     change(camera, &AR_camera_info::eye, {0, -500, 120});
//     change(camera, &AR_camera_info::fStop, 5.6F);  // an array whose values are all the same
//
// The record's list of fields (base/fields.h) has the range, and what is told after the change, an undo and a redo:
// `void announceChange(Record*)`, declared beside the list, or the field's own `Announce`.
#pragma once
#include "application/undo.h"
#include "base/fields.h"

namespace qxHearthBase {

/// What the list says about one field, found by its place.
template <class Record>
struct FieldFinder {
    const void* place;
    qx::Field about{""};
    void (*tell)(Record*) = [](Record* record) { announceChange(record); };

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& field, const Abouts&... abouts) {
        if (&field != place) return;
        if constexpr (!qx::isByHand<Abouts...>) about = qx::Field(name, abouts...);
        (take(abouts), ...);
    }
    void take(const Announce<Record>& own) { tell = own.tell; }
    template <class Other>
    void take(const Other&) {}
};

template <class Record, class Owner, class T>
class FieldChange final : public ModelCommand<FieldChange<Record, Owner, T>> {
 public:
    FieldChange(qxUndo::Group* group, Record* record, T Owner::*field, const T& value, void (*tell)(Record*))
        : ModelCommand<FieldChange>(group), m_record(this, record), m_field(field), m_tell(tell) {
        qx::copyValue(value, m_other);
    }
    bool apply() override { return swap(); }
    bool undo() override { return swap(); }

 private:
    bool swap() {
        std::swap(m_record->*m_field, m_other);
        m_tell(m_record);
        return true;
    }

    Touched<Record> m_record;
    T Owner::*m_field;
    T m_other;  ///< the new value before the change, the old one after it
    void (*m_tell)(Record*);
};

}  // namespace qxHearthBase

/// Brings the value into the field's range and sets it. False when that leaves the field as it is: nothing is recorded or told.
template <class Record, class Owner, class T>
bool change(Record* record, T Owner::*field, const std::type_identity_t<T>& value) {
    if (!record) return false;
    qxHearthBase::FieldFinder<Record> found{&(record->*field)};
    qx::walkFields(found, *record);
    T wanted;
    qx::copyValue(value, wanted);
    if constexpr (qx::HoldsNumbers<T>) qx::repairValue(wanted, found.about, record->*field);
    if constexpr (qx::Described<T>) qx::repairFields(wanted, record->*field);
    if (qx::isSameValue(wanted, record->*field)) return false;
    return qxHearthBase::runCommand<qxHearthBase::FieldChange<Record, Owner, T>>(record, field, wanted,
                                                                                 found.tell);
}
template <class Record, class Owner, class T, size_t size>
bool change(Record* record, T (Owner::*field)[size], std::type_identity_t<T> everyValue) {
    T values[size];
    std::fill_n(values, size, everyValue);
    return change(record, field, values);
}

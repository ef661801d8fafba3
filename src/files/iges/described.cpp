/*
 * Writes curves and planes from their attribute records, so that an arc goes out as an arc and not
 * as a spline. addDescribedCurve() walks the linked records twice: canBeWritten() has to accept
 * each of them before addRecord() adds the first. The records of the scene are left alone, because
 * moved() applies the placement to copies and free pieces are copied before they are transformed.
 * Several records end up as parts of one composite curve.
 */
#include "files/iges/described.h"

#include "files/iges/curves.h"
#include "files/iges/points.h"
#include "nurbs/transform.h"
#include "scene/described/exchanged.h"

namespace iges {

namespace {

/// The fields in another place. The record itself takes no part in the scene's life.
template <class Record>
typename Record::OwnFields moved(const Attributes& from, const Placement& placement) {
    using Fields = typename Record::OwnFields;
    Record record;
    // Only the own fields are copied, so the local record takes over no links such as next from
    // the scene's. The cast trusts the caller that the kind of the record matches Record.
    static_cast<Fields&>(record) = static_cast<const Record&>(from);
    MO_transform_attribute(&record, placement.matrix);
    return record;
}

bool canBeWritten(const Attributes& record, const Placement& placement) {
    // Some placements would turn a record into another kind of shape, and those are refused before
    // the kind is looked at.
    if (MO_attribute_needs_conversion(&record, placement.matrix)) return false;
    switch (record.kind) {
        case ATTRIBUTE_ARC:
        case ATTRIBUTE_AXIS:
        case ATTRIBUTE_LINE:
            return true;
        case ATTRIBUTE_CONIC:
            return MO_conic_attribute_iges_data(static_cast<const ConicAttributes&>(record)).has_value();
        case ATTRIBUTE_CURVE:
            // A record without a spline is refused here, so addRecord() has one to copy.
            return static_cast<const CurveAttributes&>(record).spline;
        default:
            return false;
    }
}

Ref addLine(EntityList& list, const LineFields& line, Role role) {
    list.noteExtent(line.first);
    list.noteExtent(line.second);
    // The entity views the numbers of the line passed in. In addRecord() that is a temporary,
    // which lives until this call has returned.
    return list.add(Line{line.first, line.second}, role);
}

Ref addArc(EntityList& list, const ArcFields& arc, Role role) {
    list.noteExtent(arc.start);
    list.noteExtent(arc.end);
    // An arc entity lies in a plane of constant z, so the arc is expressed in such a plane and a
    // transformation carries it to its place. The transformation is added first because the arc
    // needs its reference.
    const MO_PlanarForm planar = MO_arc_attribute_iges_data(arc);
    const Ref transformation = list.add(Transformation{rowsOf(planar.matrix)}, kPart);
    return list.add(CircularArc{planar.height, planar.centre, planar.start, planar.end}, role,
                    transformation);
}

Ref addConic(EntityList& list, const Attributes& record, const Placement& placement, Role role) {
    // The planar form is computed from a whole record, so the moved fields are put into a fresh
    // one. It has to be computed after the move, since its matrix and coefficients depend on the
    // place.
    ConicAttributes conic;
    static_cast<ConicFields&>(conic) = moved<ConicAttributes>(record, placement);
    const std::optional<MO_PlanarConic> planar = MO_conic_attribute_iges_data(conic);
    if (!planar) return Ref::None;
    const Ref transformation = list.add(Transformation{rowsOf(planar->matrix)}, kPart);
    return list.add(ConicArc{static_cast<int16_t>(planar->form), planar->coefficients, planar->height,
                             planar->start, planar->end},
                    role, transformation);
}

Ref addRecord(EntityList& list, const Attributes& record, const Placement& placement, const Options& options,
              Role role) {
    switch (record.kind) {
        case ATTRIBUTE_ARC:
            return addArc(list, moved<ArcAttributes>(record, placement), role);
        case ATTRIBUTE_AXIS:
            return addLine(list, moved<AxisAttributes>(record, placement), role);
        case ATTRIBUTE_LINE:
            return addLine(list, moved<LineAttributes>(record, placement), role);
        case ATTRIBUTE_CONIC:
            return addConic(list, record, placement, role);
        // Everything without a case above is taken for a free curve. A kind that canBeWritten()
        // newly accepts therefore needs its own case here, or it would be cast to the wrong type.
        default: {
            // The copy is owned here and freed on leaving the block. It is needed because both the
            // transformation and addCurve() may change the spline.
            const ZqOwned<zq_spline> piece(zq_bs_copy(static_cast<const CurveAttributes&>(record).spline));
            zq_transform(piece.get(), placement.matrix);
            return addCurve(list, *piece, options, role);
        }
    }
}

}  // namespace

Ref addDescribedCurve(EntityList& list, const Attributes* attributes, const Placement& placement,
                      const Options& options) {
    if (!attributes) return Ref::None;
    // The whole chain is checked before anything is added, since a refusal halfway would leave
    // parts in the list that belong to no curve.
    for (const Attributes* record = attributes; record; record = record->next)
        if (!canBeWritten(*record, placement)) return Ref::None;
    // A single record stands for itself and gets the default role. Three records give three
    // entities with the role kPart and a composite, whose reference is returned.
    if (!attributes->next) return addRecord(list, *attributes, placement, options, {});
    std::vector<Ref> pieces;
    for (const Attributes* record = attributes; record; record = record->next)
        pieces.push_back(addRecord(list, *record, placement, options, kPart));
    return addComposite(list, pieces, {});
}

Ref addPlane(EntityList& list, const Attributes* attributes, const Placement& placement) {
    // Only the first record is looked at, and its kind is tested before the cast in moved() relies
    // on it.
    if (!attributes || attributes->kind != ATTRIBUTE_PLANE ||
        MO_attribute_needs_conversion(attributes, placement.matrix))
        return Ref::None;
    // Kept in a local because the entity views its coefficients and centre while it is added.
    const PlaneFields plane = moved<PlaneAttributes>(*attributes, placement);
    list.noteExtent(plane.centre);
    return list.add(Plane{.coefficients = plane.coefficients, .place = plane.centre, .size = plane.length},
                    {});
}

}  // namespace iges

#include "commands/editors/sheets.h"

#include "geometry/edits/reshape.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/geometry.h"
#include "shapes/joints/joined_rows.h"

ZqOwned<zq_surface> MO_sheet_of(const DagNodeInstance& instance) {
    if (instance.isSurface()) return ZqOwned<zq_surface>(zq_srf_copy(DAG_get_zq_surface(instance.node())));
    const zq_spline* curve = DAG_get_zq_spline(instance.node());
    return curve && curve->spans > 0 ? sheetOf(*curve) : nullptr;
}

void MO_show_sheet(const DagNodeInstance& instance, const zq_surface& sheet) {
    if (instance.isSurface()) {
        const ZqOwned<zq_surface> copy(zq_srf_copy(&sheet));
        MO_reshape_surface(instance.node(), *copy);
    } else if (const ZqOwned<zq_spline> curve = curveOf(sheet)) {
        MO_reshape_curve(instance.node(), 1, *curve);
    }
}

OwnShape<zq_surface> MO_sheet_after(const NewParameters& now, const OwnShape<zq_surface>& kept,
                                    bool isCurve) {
    if (!isCurve || !kept) return now.shape(kept);
    const OwnShape<zq_spline> curve = now.shape(OwnShape<zq_spline>(curveOf(*kept)));
    return curve ? OwnShape<zq_surface>(sheetOf(*curve)) : kept;
}

#include "commands/trim/divided_piece.h"

#include <algorithm>
#include <utility>

#include "commands/commands.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"

namespace {

const CommandRow row(DividedPiece::kNumber, kIsNoHistory, makeCommand<DividedPiece>);

template <class Shape>
bool isSame(const Shape& a, const Shape& b) {
    if constexpr (requires { a.u; })
        return a.cvs == b.cvs && a.u.knots == b.u.knots && a.v.knots == b.v.knots;
    else
        return a.cvs == b.cvs && a.knots == b.knots;
}

}  // namespace

int DividedPiece::run() {
    const zq_surface *its = DAG_get_zq_surface(source), *own = DAG_get_zq_surface(piece);
    if (!its || !own) return 1;
    if (!isSame(*its, *own)) DAG_replace_zq_surface(piece, zq_copy(its));
    for (size_t i = 0; i < std::min(curves.size(), counterparts.size()); ++i) {
        const MO_Curve_on_Surface* curve = curves[i];
        MO_Curve_on_Surface* counterpart = counterparts[i];
        const bool areThere = curve && counterpart && curve->surfaceNode == source.value &&
                              counterpart->surfaceNode == piece.value;
        if (areThere && !isSame(*curve->spline, *counterpart->spline))
            DAG_replace_curve_on_surface(counterpart, zq_copy(curve->spline), MO_cos_inside(curve));
    }
    return 0;
}

void MO_follow_source(Dag_node* source, Dag_node* piece) {
    auto made = std::make_unique<DividedPiece>();
    made->source = source;
    made->piece = piece;
    for (const auto& [curve, counterpart] :
         MO_cos_counterparts(DAG_get_spline_surface(source), DAG_get_spline_surface(piece))) {
        made->curves.emplace_back(curve);
        made->counterparts.emplace_back(counterpart);
    }
    MO_Command* command = MO_cmd_add(DividedPiece::kNumber, std::move(made));
    if (!MO_cmd_install(command)) MO_cmd_free(&command);
}

// A line on a face where a fillet takes over, or something that ends one.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "commands/fillets/way_out.h"
#include "commands/tolerances.h"
#include "shapes/fillets/surface_fillets.h"
#include "shapes/regions/uv_curve.h"

struct Dag_node;
namespace nurbs {
class CurveSearch;
}

struct FilletLine {
    struct End {
        bool stopsEarly = false;  ///< the fillet was cut off there, and the face goes on beside it
        bool isAtCorner = false;  ///< another fillet meets it there
        double width = 0;         ///< of the fillet
        double toCorner = 0;      ///< of both sides
        std::optional<std::array<double, 2>> under = {};  ///< the way to below the fillet, in parameters
        qxLinear::Point place = {};
        qxLinear::Point across = {};  ///< where the fillet leaves its other side
        bool turnsOff = false;        ///< the line runs along the border, and its face goes on behind the end
        bool hasStep = false;         ///< along an edge to the next line
        bool meetsFormer = false;     ///< it ends where it crosses an earlier fillet's line
    };
    struct Behind {
        double share;  ///< of the line
        FaceUv place;
    };

    Dag_node* surface = nullptr;
    const zq_face* face = nullptr;
    ZqOwned<zq_spline> curve = nullptr;
    std::array<End, 2> ends = {};
    std::vector<Behind> behind = {};   ///< what stays, if anything does; it may be in pieces
    ZqOwned<zq_spline> rim = nullptr;  ///< the line in space, where a fillet begins
    std::shared_ptr<const nurbs::CurveSearch> near = nullptr;  ///< on that
    CosInside taken = CosInside::Unknown;  ///< the side on which something else takes over
    double strip = 0;                      ///< as wide, at the face's border
    const zq_surface* fillet = nullptr;    ///< null for what ends one
    const zq_surface* ended = nullptr;     ///< that one, where it is known

    double parameterAt(bool atEnd) const { return atEnd ? curve->end() : curve->start(); }
    /// A place of the face lies below the line's fillet.
    bool takes(const FaceUv& place) const;
    /// It ends there instead.
    void cutAt(double parameter, bool atEnd);
    /// Round a corner of its own radius a fillet's line stands still, and beside that it speeds up at once. What was fitted to it wavers
    /// there, and would cut crumbs off, or nothing: the line turns at once.
    void calm(double tolerance);
};

/// Nothing where a line lies beside its face.
std::optional<FilletLine> MO_fillet_line(Dag_node* surface, const zq_face& face, FilletContact contact,
                                         const zq_surface& fillet, int side, std::array<bool, 2> stopsEarly,
                                         const Tolerances& tolerances);
/// Of what ends a fillet. It may stop so far before the face's border.
FilletLine MO_line_at_end(Dag_node* surface, const zq_face& face, ZqOwned<zq_spline> line,
                          const FaceUv& behind, double reach, const Tolerances& tolerances);

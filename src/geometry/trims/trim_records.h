// What a trimmed surface remembers beside its faces: the points that the user picked at each trim stage, and the faces
// as they were after each. The record hangs on the surface's geometry record, which owns it.
#pragma once
#include <array>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/linear/fwd.h"
#include "scene/records.h"
#include "scene/shapes/surface_curves.h"

/// The piece that a divide split off, and which of its curves came from which curve of the divided surface.
struct TrimDivideMap {
    using Curves = std::map<MO_Curve_on_Surface*, MO_Curve_on_Surface*>;

    Dag_node* node = nullptr;
    Curves curves;  ///< complete once MO_trim_map_merge_pending has run
    /// Pairs from a file wait here while their records are still being read into them, so they keep their address.
    std::list<std::pair<MO_Curve_on_Surface*, MO_Curve_on_Surface*>> pending;
};

/// The map with everything that waited. A curve that is there already gets the new counterpart.
TrimDivideMap::Curves& MO_trim_map_merge_pending(TrimDivideMap& map);

struct TrimDivideList {
    std::vector<TrimDivideMap> pieces;
    bool valid = true;  ///< false while the pieces are being rebuilt
};

/// A stretch of a curve on surface that bounds a region, in shares of the curve's parameters.
struct TrimEdgeRange {
    double low = 0;
    double high = 0;
    bool increasing = true;  ///< the trim edge runs with the curve's parameter
};

/// Where a curve on a surface runs.
struct TrimCourse {
    std::array<double, 2> start{}, end{};
    double bulge = 0;  ///< to its right
    CosInside inside = CosInside::Unknown;

    bool isClosed() const;
};
TrimCourse MO_trim_course(const MO_Curve_on_Surface& curve);

/// A point that the user picked to say which regions a trim is about.
struct trim_selector {
    double u = 0;
    double v = 0;
    uint32_t side = 0;  ///< 0 keep the picked regions, 1 discard them, 2 trim by all closed regions, 3 divide
    int32_t stage = 0;
    void* history = nullptr;  ///< the command that picked it, null for the user's own
    std::unique_ptr<TrimDivideList> divides;

    struct Edge {
        MO_Curve_on_Surface* curve;
        std::vector<TrimEdgeRange> ranges;
        TrimCourse course{};  ///< the curve's by then: it may have been turned round since
    };
    std::vector<Edge> edges;  ///< what bounded the region, in the order of the surface's curves
};

using TrimSelectors = std::vector<std::unique_ptr<trim_selector>>;

// ---- The face ring

inline zq_face* MO_face_ring_first(const Trim_info* trims) {
    return trims->face;
}
inline void MO_face_ring_set_first(Trim_info* trims, zq_face* face) {
    trims->face = face;
}
/// Appends a face that stands alone.
void MO_face_ring_insert(Trim_info* trims, zq_face* face);
/// Lays the faces on a surface; null takes them off theirs.
void MO_face_ring_set_owner(Trim_info* trims, zq_surface* surface);
void MO_face_ring_free(Trim_info* trims);
/// Lays all faces of the record on a surface, those of its stages too.
void MO_trim_record_set_surface(Trim_info* trims, zq_surface* surface);
/// The same for a surface of another shape.
void MO_trim_record_reshape(Trim_info* trims, zq_surface* surface);

// ---- Records

/// A record with the stages and selectors of another and no faces. The copies belong to no history.
std::unique_ptr<Trim_info> MO_trim_record_clone_header(const Trim_info* trims);
/// The same with copies of the faces, on the same surface.
std::unique_ptr<Trim_info> MO_trim_record_copy(const Trim_info* trims);
void MO_trim_record_clear(Trim_info* trims);

// ---- Selectors

/// Those of all stages, in order. None for null.
inline std::span<const std::unique_ptr<trim_selector>> MO_trim_record_selectors(const Trim_info* trims) {
    if (!trims) return {};
    return trims->selectors;
}

/// Files a selector behind those of its stage and of earlier ones.
void MO_trim_record_insert_selector(Trim_info* trims, std::unique_ptr<trim_selector> selector);
/// Files it last, whatever its stage: files keep their order.
void MO_trim_record_append_selector(Trim_info* trims, std::unique_ptr<trim_selector> selector);
void MO_trim_record_add_selector(Trim_info* trims, double u, double v, uint32_t side, int32_t stage,
                                 void* history);

template <class Predicate>
void MO_trim_record_remove_selectors_if(Trim_info* trims, Predicate matches) {
    if (trims) std::erase_if(trims->selectors, [&](const auto& selector) { return matches(*selector); });
}
void TR_deleteTrimSelectors(Trim_info* trims, int32_t firstStage);  ///< of this stage and all later ones
void MO_trim_record_remove_stage(Trim_info* trims, int32_t stage);
void MO_trim_record_remove_history(Trim_info* trims, const void* history);

/// The first selector of the history, of the stage, or of both. Null when neither is asked for.
trim_selector* MO_trim_record_find_selector(const Trim_info* trims, std::optional<const void*> history,
                                            std::optional<int32_t> stage);
/// -1 without selectors.
int32_t MO_trim_record_max_stage(const Trim_info* trims);
std::vector<std::pair<double, double>> MO_trim_record_stage_points(const Trim_info* trims, int32_t stage);
bool MO_trim_record_stage_has_history(const Trim_info* trims, int32_t stage);

/// No selector remembers the curve any more, neither as a bound of its region nor as one that a divide handed on.
void MO_trim_record_forget_cos(Trim_info* trims, const MO_Curve_on_Surface* curve);
/// The curve runs as it does now. It may have been turned round.
void MO_trim_edge_follow(trim_selector::Edge& edge);
void MO_trim_record_replace_history(Trim_info* trims, const void* history, void* replacement);
constexpr int32_t kEveryTrimStage = -1;
void MO_trim_record_set_history(Trim_info* trims, void* history, int32_t stage = kEveryTrimStage);
void MO_trim_record_clear_side_two_stages(Trim_info* trims);
/// Takes the picked points through a map of the parameter plane.
void MO_trim_record_transform_uv(Trim_info* trims, const double matrix[4][4]);

// ---- What a stage leaves behind for the way back

inline std::span<const std::unique_ptr<trim_selector>> MO_trim_record_saved(const Trim_info* trims) {
    if (!trims) return {};
    return trims->savedSelectors;
}
void MO_trim_record_clear_saved(Trim_info* trims);
/// Sets copies of a stage's selectors aside; a negative stage has none.
void MO_trim_record_save_stage(Trim_info* trims, int32_t stage);

/// Keeps a copy of the present faces as those after the stage, which counts from 1.
void MO_trim_record_set_stage_faces(Trim_info* trims, int32_t stage);
zq_face* MO_trim_record_stage_faces(const Trim_info* trims, int32_t stage);
